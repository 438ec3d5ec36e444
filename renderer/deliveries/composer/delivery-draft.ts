/** A message to an agent while the user writes it. Its files wait in the main process, under the draft's id, until it is sent. */
import { create } from 'zustand'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import type { DeliveriesBridge } from '../../../window-bridge/deliveries-bridge.ts'
import type { AttachedFile } from '../../../window-bridge/delivery-requests.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { isFolder } from '../../chat/file-attachments.ts'
import { formatMb } from '../attachments/file-size.ts'

/** Of all files of one message. */
export const MAX_ATTACHMENT_BYTES = 100 * 1024 * 1024

export type Recipient = { id: string; name: string }
export type ComposerPrefill = {
  mode?: 'reply' | 'forward'
  title?: string
  to?: Recipient
  parentDeliveryId?: string
  threadId?: string
  draftId?: string
  /** Stored under the draft's id already. */
  initialAttachments?: DeliveryAttachment[]
}

type State = {
  mode: ComposerPrefill['mode']
  draftId: string
  to: Recipient | null
  title: string
  body: string
  attachments: DeliveryAttachment[]
  /** The system's dialog for files is open, or they are being read. */
  picking: boolean
  /** How many files are on their way to the main process. */
  uploading: number
  /**
   * Kept apart from `error`, so that a failed upload and a failed send do not overwrite each
   * other.
   */
  uploadError: string
  sending: boolean
  error: string
}

type Actions = {
  /**
   * Limited to what the user edits directly; files and progress change only through the other
   * actions, which keep them in step with the main process.
   */
  write(change: Partial<Pick<State, 'to' | 'title' | 'body'>>): void
  pickFiles(): Promise<void>
  attachDropped(files: File[]): Promise<void>
  attachPasted(files: File[]): Promise<void>
  removeAttachment(attachmentId: string): Promise<void>
  /** `agent` is the recipient as it is listed now. */
  send(agent: AgentStatusRow | undefined): Promise<void>
}

type Dependencies = {
  bridge: Pick<
    DeliveriesBridge,
    'addDeliveryAttachment' | 'removeDeliveryAttachment' | 'pickAttachmentFiles' | 'sendComposedDelivery'
  >
  now: () => number
  /**
   * This or `onFailed` may come after the composer was closed, as closing does not cancel a `send`
   * under way.
   */
  onSent: (deliveryId: string) => void
  onFailed: () => void
}

/** What is read only when its turn has come. */
type NewFile = { name: string; mimeType?: string; size: number; read: () => Promise<Uint8Array> }

export type DeliveryDraft = ReturnType<typeof createDeliveryDraft>

/**
 * A forward asks for an id before its draft exists, because the copied attachments are stored
 * under it.
 */
export const makeDraftId = () => `draft:${crypto.randomUUID()}`

/**
 * The body may be empty, but a title of blanks is not enough. Sending during picking or uploading
 * would leave the files behind that are still on their way.
 */
export const canSend = ({ to, title, sending, picking, uploading }: State) =>
  to !== null && title.trim() !== '' && !sending && !picking && uploading === 0

/**
 * Makes one store for one message. `prefill.draftId` has to be the id under which
 * `initialAttachments` are stored, since removing and sending go by that id.
 */
export function createDeliveryDraft(dependencies: Dependencies, prefill: ComposerPrefill = {}) {
  const { bridge, now, onSent, onFailed } = dependencies
  const { mode, title = '', to = null, parentDeliveryId, threadId, initialAttachments = [] } = prefill
  const draftId = prefill.draftId ?? makeDraftId()
  // The end of the chain of batches. It starts fulfilled, so the first batch need not wait for
  // another.
  let lastBatch: Promise<unknown> = Promise.resolve()

  return create<State & Actions>((set, get) => {
    /** Batches wait for each other, or two could together be larger than a message may be. */
    function attach(count: number, prepare: () => Promise<NewFile[]>): Promise<void> {
      if (count === 0 || get().sending) return Promise.resolve()
      // Counted at the call and not when the batch gets its turn, so `canSend` stays false until
      // the last waiting batch is done.
      set({ uploadError: '', uploading: get().uploading + count })
      const batch = lastBatch.then(async () => {
        // A failure of one batch ends up in `outcome`, so the chain goes on and later batches
        // still run.
        const outcome = await settle(prepare().then(upload))
        if (!outcome.ok) set({ uploadError: outcome.error })
        // The whole count is given back even if the batch stopped halfway; anything less would
        // keep `canSend` false for good.
        set({ uploading: get().uploading - count })
      })
      lastBatch = batch
      return batch
    }

    /** Throws a sentence for the user. Files before that stay attached. */
    async function upload(files: NewFile[]) {
      for (const { name, mimeType, size, read } of files) {
        // The sum starts with the new file's size and reads the list again for each file. With 60
        // MB attached, a file of 50 MB makes 110 MB and is refused before `read` is called;
        // exactly 100 MB still passes.
        const total = get().attachments.reduce((sum, attachment) => sum + attachment.size, size)
        if (total > MAX_ATTACHMENT_BYTES) {
          throw new Error(`Attachments over 100 MB cap (${formatMb(total)}). Remove one or attach less.`)
        }
        const file: AttachedFile = { name, ...(mimeType && { mimeType }), buffer: await read() }
        const answer = await bridge.addDeliveryAttachment(draftId, file)
        if (!answer.ok) throw new Error(answer.error)
        // The list is read again after the waiting, since the user may have removed an attachment
        // in the meantime.
        set({ attachments: [...get().attachments, answer.attachment] })
      }
    }

    return {
      mode,
      draftId,
      to,
      title,
      body: '',
      attachments: initialAttachments,
      picking: false,
      uploading: 0,
      uploadError: '',
      sending: false,
      error: '',

      write: (change) => set(change),
      async pickFiles() {
        if (get().picking || get().sending) return
        set({ picking: true })
        const picked = await settle(bridge.pickAttachmentFiles())
        // No value counts as no files, and `attach` then returns without touching the state.
        const files = picked.ok ? (picked.value ?? []) : []
        // `attach` raises `uploading` before it returns, so `picking` can be dropped right after
        // it with no moment between in which `canSend` would be true. The error of the dialog is
        // set after this call too, because `attach` clears `uploadError`.
        const uploads = attach(files.length, async () =>
          files.map(({ buffer, ...file }) => ({ ...file, size: buffer.length, read: async () => buffer })),
        )
        set({ picking: false, ...(!picked.ok && { uploadError: picked.error }) })
        await uploads
      },
      attachDropped: (files) =>
        attach(files.length, async () => {
          // One folder refuses the whole drop: the check is over before the first upload starts,
          // so none of the files beside it is attached.
          if ((await Promise.all(files.map(isFolder))).includes(true)) {
            throw new Error("Folders aren't supported yet — attach files individually.")
          }
          return files.map(asNewFile)
        }),
      attachPasted: (files) =>
        attach(files.length, async () =>
          files.map((file) => ({ ...asNewFile(file), name: file.name || nameForPasted(file, now()) })),
        ),
      async removeAttachment(attachmentId) {
        if (get().sending) return
        const answer = await settle(bridge.removeDeliveryAttachment(draftId, attachmentId))
        // If the call fails, the entry stays in the list and still counts towards the size limit.
        if (answer.ok) set({ attachments: get().attachments.filter(({ id }) => id !== attachmentId) })
      },
      async send(agent) {
        const { to: recipient, title: subject, body } = get()
        // Checked here as well as at the button. A second call while the first is under way ends
        // here, and `recipient!` below relies on this check.
        if (!canSend(get())) return
        set({ sending: true, error: '' })
        try {
          // The files are not part of the request; the main process finds them by `draftId`.
          const answer = await bridge.sendComposedDelivery({
            draftId,
            title: subject.trim(),
            body: body.trim(),
            toAgentId: recipient!.id,
            ...(agent && { toAgentName: agent.name, color: agent.color }),
            parentDeliveryId,
            threadId,
          })
          // A refusal takes the same way as a rejected call: into `error`, then to `onFailed`.
          if (!answer.ok) throw new Error(answer.error)
          onSent(answer.id)
        } catch (error) {
          // Set before `onFailed`, so a composer that is brought back already shows the reason.
          // Title, body and attachments stay, and the same draft can be sent again.
          set({ error: errorMessage(error) })
          onFailed()
        }
        set({ sending: false })
      },
    }
  })
}

function asNewFile(file: File): NewFile {
  // The size of a `File` is known without reading it, so the bytes are loaded only once the file
  // has passed the size check.
  const read = async () => new Uint8Array(await file.arrayBuffer())
  return { name: file.name, ...(file.type && { mimeType: file.type }), size: file.size, read }
}

/**
 * At time 5, `image/png` gives `pasted-5.png`, and a file without a type gives `pasted-5.bin`.
 */
const nameForPasted = ({ type }: File, time: number) => `pasted-${time}.${type.split('/')[1] || 'bin'}`
