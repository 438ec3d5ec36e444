/*
 * Tests the draft of a message and the store that opens and closes composers, with bridges whose
 * answers the tests release by hand. That way an upload or a send can be caught halfway, while
 * other files are added or the dialog is closed. The stores go on only when promises settle, so
 * the tests wait after each release before they look at the state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeliveryAttachment, DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { AttachedFile, ComposedDelivery } from '../../../window-bridge/delivery-requests.ts'
import { formatSize } from '../attachments/file-size.ts'
import { type ComposerPrefill, canSend, createDeliveryDraft, MAX_ATTACHMENT_BYTES } from './delivery-draft.ts'
import { createWriting } from './writing.ts'

/**
 * Promise callbacks that are ready run before `setImmediate`, so the stores have taken in an
 * answer by the time this resolves.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve))
const ann = { id: 'ann', name: 'Ann' }
const stored = (fields: Partial<DeliveryAttachment>) =>
  ({ id: 'x', name: 'x', size: 1, ...fields }) as DeliveryAttachment

/** The main process stores each file when the test says so, under an id made of what is in it. */
function openDraft(prefill: ComposerPrefill = {}) {
  // In the order in which the bridge was asked. Each upload stays open until its `finish` is
  // called.
  const uploads: { name: string; finish: (error?: string) => Promise<void> }[] = []
  const sent: ComposedDelivery[] = []
  const outcomes: string[] = []
  let refusal = ''
  const useDraft = createDeliveryDraft(
    {
      bridge: {
        addDeliveryAttachment: (_ownerId, { name, buffer }: AttachedFile) =>
          new Promise((resolve) => {
            // A byte array written as text lists its bytes, so a file holding `a` gets the id
            // `97`. Two files with the same content thus share one id, whatever their names.
            const attachment = stored({ id: `${buffer}`, name, size: buffer.length })
            // With a text the upload fails for that reason, without one it succeeds. It returns
            // the wait, so `await finish()` is enough before checking the state.
            const finish = (error?: string) => {
              resolve(error ? { ok: false, error } : { ok: true, attachment })
              return settled()
            }
            uploads.push({ name, finish })
          }),
        removeDeliveryAttachment: async () => ({ ok: true }),
        pickAttachmentFiles: async () => null,
        sendComposedDelivery: async (message) => {
          sent.push(message)
          // An empty `refusal` lets the message through. It is read at each send, so a test can
          // change the outcome between two attempts.
          return refusal ? { ok: false, error: refusal } : { ok: true, id: '1' }
        },
      },
      // A fixed clock makes the name of a pasted file predictable: the nameless image becomes
      // `pasted-7.png`.
      now: () => 7,
      onSent: () => outcomes.push('sent'),
      onFailed: () => outcomes.push('failed'),
    },
    { title: ' Hello ', to: ann, ...prefill },
  )
  const names = () => useDraft.getState().attachments.map(({ name }) => name)
  return { useDraft, uploads, names, sent, outcomes, refuse: (error: string) => (refusal = error) }
}

test('files that are given while others are on their way all arrive, and nothing is sent before', async () => {
  const { useDraft, uploads, names, sent } = openDraft()
  const { attachDropped, attachPasted, removeAttachment, send } = useDraft.getState()
  void attachDropped([new File(['a'], 'a.txt'), new File(['b'], 'b.txt')])
  void attachPasted([new File(['a'], '', { type: 'image/png' })])
  await settled()
  // All three files count as uploading, yet the bridge was asked for one only: they are stored one
  // after another, even across a drop and a paste.
  assert.deepEqual([uploads.length, useDraft.getState().uploading], [1, 3])
  // With uploads under way this must return without reaching the bridge.
  await send(undefined)
  assert.equal(sent.length, 0)
  await uploads[0]!.finish()
  // A failure in the middle must not hold up the queue: the third file is still stored, and only
  // `b.txt` is absent from the names.
  await uploads[1]!.finish('The disk is full')
  assert.equal(useDraft.getState().uploadError, 'The disk is full')
  await uploads[2]!.finish()
  assert.deepEqual(names(), ['a.txt', 'pasted-7.png'])
  assert.equal(canSend(useDraft.getState()), true)
  await removeAttachment('97') // both hold the same
  assert.deepEqual(names(), [])
})

test('all files together fill a message to the last byte, and no further', async () => {
  // One byte is left below the cap. The first file takes it; the second would go one byte past and
  // is refused before the bridge is asked, so there is only one upload.
  const { useDraft, uploads } = openDraft({ initialAttachments: [stored({ size: MAX_ATTACHMENT_BYTES - 1 })] })
  void useDraft.getState().attachDropped([new File(['a'], 'a'), new File(['b'], 'b')])
  await settled()
  await uploads[0]!.finish()
  assert.equal(uploads.length, 1)
  const { uploadError } = useDraft.getState()
  assert.equal(uploadError, 'Attachments over 100 MB cap (100.0 MB). Remove one or attach less.')
})

test('a message that could not be sent stays as it was written', async () => {
  const { useDraft, sent, outcomes, refuse } = openDraft({ threadId: 't' })
  // The blank body and the spaces around the title stay in the draft after a refusal. They are
  // trimmed only in what is sent, as `sent[1]` shows.
  useDraft.getState().write({ body: ' ' })
  refuse('No room')
  await useDraft.getState().send(undefined)
  assert.partialDeepStrictEqual(useDraft.getState(), { title: ' Hello ', error: 'No room', sending: false })
  refuse('')
  await useDraft.getState().send({ ...ann, color: '#fff' } as never)
  assert.deepEqual(outcomes, ['failed', 'sent'])
  // The first send was given no agent, so the key has to be absent altogether, not present with
  // undefined. The second takes name and color from the agent passed to `send`.
  assert.equal('toAgentName' in sent[0]!, false)
  assert.partialDeepStrictEqual(sent[1], { title: 'Hello', body: '', toAgentName: 'Ann', color: '#fff', threadId: 't' })
})

test('a message that fails after its dialog was closed comes back; a slow forward takes nothing away', async () => {
  // Both are replaced when the bridge is called. A later send overwrites `refuse`, which therefore
  // fails the latest one.
  let refuse = (_error: Error) => {}
  let copied = () => {}
  const bridge = {
    sendComposedDelivery: () => new Promise((_, reject) => (refuse = reject)),
    cloneAttachmentsForForward: () => new Promise<void>((resolve) => (copied = resolve)),
  } as never
  const inbox = { getState: () => ({ markRead() {}, refresh: async () => {} }) } as never
  const useWriting = createWriting({ bridge, inbox, now: () => 7 })
  const { compose, reply, forward, closeComposer } = useWriting.getState()
  reply({ id: '1', agentId: 'ann', agentName: 'Ann', title: 'Sales' } as DeliveryRecord)
  const answer = useWriting.getState().composer!
  void answer.getState().send(undefined)
  closeComposer()
  // Called without a wait after `send`, so this also relies on `send` reaching the bridge before
  // it first pauses; otherwise `refuse` would still do nothing.
  refuse(new Error('Away'))
  await settled()
  // The very same draft has to return, with its text and the error, and not a copy.
  assert.equal(useWriting.getState().composer, answer)
  assert.partialDeepStrictEqual(answer.getState(), { title: 'Re: Sales', error: 'Away' })

  void answer.getState().send(undefined)
  closeComposer()
  // Now another composer is open when the send fails. The failed answer must not push it aside; it
  // comes back only after that one is closed.
  compose()
  refuse(new Error('Away'))
  await settled()
  assert.notEqual(useWriting.getState().composer, answer)
  closeComposer()
  assert.equal(useWriting.getState().composer, answer)

  closeComposer()
  void forward({ id: '1', title: 'Sales', attachments: [stored({})] } as unknown as DeliveryRecord)
  // Opened while the forward still waits for its attachments to be copied. When the copy is done,
  // the forward must leave this newer composer in place.
  compose()
  const written = useWriting.getState().composer
  copied()
  await settled()
  assert.equal(useWriting.getState().composer, written)
})

test('sizes are told in the unit that fits', () => {
  // Values at the bounds: 1023 is the last size told in bytes, and 1024 divided by 1024 gives the
  // first `1.0 KB`.
  const sizes = [1023, 1024, 1024 ** 2, 1024 ** 3].map(formatSize)
  assert.deepEqual(sizes, ['1023 B', '1.0 KB', '1.0 MB', '1.00 GB'])
})
