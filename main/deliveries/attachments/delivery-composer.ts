/** What the user writes to agents in the inbox: a new message, a reply or a forwarded delivery, with files attached to it. */
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import type { AttachedFile, ComposedDelivery } from '../../../window-bridge/delivery-requests.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AgentManager } from '../../agents/manager/agent-manager.ts'
import type { DeliveryStore } from '../delivery-store.ts'
import { buildDeliveryThreadPrompt } from '../delivery-texts.ts'
import { listThreadWithForwarded } from '../thread-history.ts'
import type { DeliveryAttachments } from './delivery-attachments.ts'

/**
 * Ids with this prefix have their list in memory, in #drafts; other ids are looked up in the
 * delivery store.
 */
const DRAFT = 'draft:'
/** Of all that is attached to one message. */
const MAX_ATTACHMENT_BYTES = 100 * 1024 * 1024
const NOBODY = 'Nobody would read this: the agent is gone. Choose another one under "To".'

type Dependencies = {
  deliveryStore: DeliveryStore
  deliveryAttachments: DeliveryAttachments
  agentManager: () => Pick<
    AgentManager,
    'getAgentConfig' | 'rememberUserDeliveryMessage' | 'userMessages' | 'whenLoaded'
  >
  log: (message: string) => void
}

/** What goes wrong is thrown, as a sentence for the user. */
export class DeliveryComposer {
  readonly #dependencies: Dependencies
  /** Of messages that are still being written. */
  readonly #drafts = new Map<string, DeliveryAttachment[]>()
  /**
   * The end of the queue that #inTurn builds. There is one queue for all owners, and this promise
   * never rejects.
   */
  #lastChange: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Does not wait for the queue, so a page may get the list from before a change that is still
   * running. Unknown ids give an empty list, not an error.
   */
  listAttachments(ownerId: string): DeliveryAttachment[] {
    if (ownerId.startsWith(DRAFT)) return this.#drafts.get(ownerId) ?? []
    return this.#dependencies.deliveryStore.getById(ownerId)?.attachments ?? []
  }

  addAttachment(ownerId: string, file: AttachedFile): Promise<DeliveryAttachment> {
    return this.#inTurn(async () => {
      const { deliveryStore, deliveryAttachments } = this.#dependencies
      if (!ownerId.startsWith(DRAFT) && !deliveryStore.getById(ownerId)) {
        throw new Error(`Delivery "${ownerId}" not found.`)
      }
      // Checked inside the turn, when earlier additions are already in the list: of two files of
      // 60 MB added at once, the second meets 120 MB and is refused. A file attached twice counts
      // twice, though it is stored once.
      requireRoom(totalAttachmentBytes(this.listAttachments(ownerId)) + file.buffer.length)
      const attachment = await deliveryAttachments.storeDeliveryAttachment(ownerId, file)
      this.#setAttachments(ownerId, [...this.listAttachments(ownerId), attachment])
      return attachment
    })
  }

  removeAttachment(ownerId: string, attachmentId: string): Promise<void> {
    return this.#inTurn(async () => {
      // Drops each entry with this id. The same file attached twice shares one id and one stored
      // file, so an entry left behind would point to nothing.
      const kept = this.listAttachments(ownerId).filter(({ id }) => id !== attachmentId)
      this.#setAttachments(ownerId, kept)
      await this.#dependencies.deliveryAttachments.deleteAttachment(ownerId, attachmentId)
    })
  }

  /** Answers all that is attached to the draft by then. */
  copyForForward(sourceDeliveryId: string, draftId: string): Promise<DeliveryAttachment[]> {
    // The limit is checked for both lists together before anything is copied: 60 MB attached and
    // 45.5 MB forwarded fail with "105.5 MB", and the draft stays as it was. Files that cannot be
    // copied are missing from the copies, and so from the draft.
    return this.#inTurn(async () => {
      if (!draftId.startsWith(DRAFT)) throw new Error(`draftId must start with "${DRAFT}"`)
      const forwarded = this.listAttachments(sourceDeliveryId)
      const attached = this.listAttachments(draftId)
      if (forwarded.length === 0) return attached
      const size = totalAttachmentBytes([...attached, ...forwarded])
      if (size > MAX_ATTACHMENT_BYTES) throw new Error(`Forward would exceed 100 MB cap (${inMegabytes(size)} MB).`)
      const { deliveryAttachments } = this.#dependencies
      const copies = await deliveryAttachments.copyDeliveryAttachments(sourceDeliveryId, draftId, forwarded)
      this.#setAttachments(draftId, [...attached, ...copies])
      return this.listAttachments(draftId)
    })
  }

  /** Answers the id of the delivery. The agent replies in its thread later. */
  send(message: ComposedDelivery): Promise<string> {
    return this.#inTurn(async () => {
      const { deliveryStore, deliveryAttachments } = this.#dependencies
      const { draftId, title, body, toAgentId, toAgentName, color, parentDeliveryId, threadId } = message
      const agentManager = this.#dependencies.agentManager()
      await agentManager.whenLoaded() // or nobody would answer it
      const agent = agentManager.getAgentConfig(toAgentId)
      if (!agent) throw new Error(NOBODY)
      const attachments = this.#drafts.get(draftId) ?? []
      // Comes before the files are moved, because their new folder is named after the id that the
      // record gets here.
      const record = deliveryStore.append({
        agentId: toAgentId,
        agentName: toAgentName || toAgentId,
        color: color ?? '',
        content: body ? `${title}\n\n${body}` : title,
        sender: 'user',
        ...(parentDeliveryId && { parentDeliveryId }),
        ...(threadId && { threadId }),
        ...(agent.orgId && { orgId: agent.orgId }),
      })
      const { id, content, timestamp } = record
      if (attachments.length > 0) {
        try {
          this.#setAttachments(id, await deliveryAttachments.moveDeliveryAttachments(draftId, id, attachments))
        } catch (error) {
          await deliveryStore.delete(id) // the user still has the draft, and sends it again
          throw error
        }
      }
      // Only now, after the move: had it failed, the list would still be needed for the next try.
      this.#drafts.delete(draftId)

      const thread = { agentId: toAgentId, deliveryId: id, threadId: record.threadId }
      agentManager.rememberUserDeliveryMessage({
        ...thread,
        content,
        timestamp,
        ...(parentDeliveryId && { parentDeliveryId }),
      })
      const isReply = Boolean(parentDeliveryId)
      // Thread and delivery are read after the attachments were set, so the prompt can name the
      // files where they are now. For a reply the agent gets the body without the title, or the
      // title if the body is empty.
      const task = buildDeliveryThreadPrompt({
        thread: listThreadWithForwarded(deliveryStore, record.threadId),
        current: deliveryStore.getById(id) ?? record, // with its attachments
        userBody: isReply ? body || title : content,
        isReply,
      })
      // Not awaited, as the queue would stand still until this promise settles. If it rejects, the
      // delivery stays and the page already has its id; the failure is only logged.
      agentManager.userMessages
        .messageAgent(toAgentId, task, { replyTo: { id, threadId: record.threadId } })
        .catch((error) =>
          this.#dependencies.log(`compose dispatch to agent ${toAgentId} failed: ${errorMessage(error)}`),
        )
      return id
    })
  }

  #setAttachments(ownerId: string, attachments: DeliveryAttachment[]) {
    if (ownerId.startsWith(DRAFT)) this.#drafts.set(ownerId, attachments)
    else this.#dependencies.deliveryStore.updateAttachments(ownerId, attachments, totalAttachmentBytes(attachments))
  }

  /** Each change reads a list, works on files and writes the list again: another one between would be lost. */
  #inTurn<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    // A change must not await another method that uses this queue: it would wait for a turn that
    // comes only after its own end.
    const answer = this.#lastChange.then(change)
    // The caller still gets the error through answer. Without this catch, one failed change would
    // make all later ones reject without running.
    this.#lastChange = answer.catch(() => {})
    return answer
  }
}

/**
 * Exactly 104,857,600 bytes still fit. Also used for freshly picked files, before they are read
 * into memory.
 */
export function requireRoom(bytes: number): void {
  if (bytes <= MAX_ATTACHMENT_BYTES) return
  throw new Error(`Attachments over 100 MB cap (${inMegabytes(bytes)} MB). Remove one or attach less.`)
}

function totalAttachmentBytes(attachments: readonly DeliveryAttachment[]): number {
  // Entries without a known size count as 0.
  return attachments.reduce((total, { size }) => total + (size ?? 0), 0)
}

const inMegabytes = (bytes: number) => (bytes / 1_048_576).toFixed(1)
