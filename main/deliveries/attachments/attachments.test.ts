import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import sharp from 'sharp'
import { PageCallRegistry } from '../../app/page-calls.ts'
import { DeliveryStore } from '../delivery-store.ts'
import { answerComposerRequests } from './composer-requests.ts'
import { attachmentKindForMime, DeliveryAttachments } from './delivery-attachments.ts'
import { DeliveryComposer } from './delivery-composer.ts'

const DRAFT = 'draft:1'
const MEGABYTE = 1_048_576
/**
 * The ending is in capitals so that the first test can see it come out as '.txt' in the id.
 */
const text = (content: string, name = 'notes.TXT') => ({ name, mimeType: 'text/plain', buffer: Buffer.from(content) })

function openComposer(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-attachments-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const common = { now: () => 1, log: () => {} }
  const deliveryStore = new DeliveryStore({
    ...common,
    locateFile: () => join(folder, 'deliveries.jsonl'),
    locateWork: () => null,
  })
  const deliveryAttachments = new DeliveryAttachments({ ...common, locateFolder: () => join(folder, 'files') })
  // Collects what reaches the agent, in order of sending: sent[0] is the first message, sent[1]
  // the forward.
  const sent: { task: string; replyTo: object | undefined }[] = []
  const messageAgent = async (_id: string, task: string, { replyTo }: { replyTo?: object } = {}) => {
    sent.push({ task, replyTo })
    return { output: '' }
  }
  // Only 'ann' exists, and she belongs to 'second'. For another id the config is undefined, which
  // is how a deleted agent looks.
  const agentManager = () =>
    ({
      getAgentConfig: (id: string) => (id === 'ann' ? { orgId: 'second' } : undefined),
      rememberUserDeliveryMessage() {},
      whenLoaded: async () => {},
      userMessages: { messageAgent },
    }) as never
  const deliveryComposer = new DeliveryComposer({ ...common, deliveryStore, deliveryAttachments, agentManager })
  // Read at each call, so a test may change it after opening. A null stands for a dialog that was
  // closed without a choice.
  const chosen: { files: string[] | null; place: string | null } = { files: null, place: null }
  const system = { chooseFiles: async () => chosen.files, chooseSavePath: async () => chosen.place }
  const calls = new PageCallRegistry()
  answerComposerRequests(calls, { ...common, deliveryComposer, deliveryAttachments, system })
  // biome-ignore lint/suspicious/noExplicitAny: each request answers a record of its own
  const ask = (channel: string, ...args: unknown[]): Promise<any> =>
    calls.request({ gone: false } as never, channel, args)
  // The owner is a draft by default; the id of a delivery adds to a message that exists already.
  const add = (file: object, owner = DRAFT) => ask('dori:delivery-attach-add', owner, file)
  // The fields of the message come last and so replace the defaults. Without a body, the title is
  // the only text.
  const write = (message: object) =>
    ask('dori:delivery-compose-send', { draftId: DRAFT, title: 'Hello', body: '', toAgentId: 'ann', ...message })
  return { folder, files: join(folder, 'files'), deliveryStore, sent, chosen, ask, add, write }
}

test('a message takes its files along, and forwarded ones go with it', async (t) => {
  const { files, deliveryStore, sent, ask, add, write } = openComposer(t)
  // All three run at once, and two have the same name and content. These two must end as one file,
  // so the folder holds two.
  await Promise.all([add(text('one')), add(text('two')), add(text('one'))])
  assert.equal(readdirSync(join(files, DRAFT)).length, 2)
  const { id } = await write({ body: 'See the notes' })
  const delivery = deliveryStore.getById(id)
  assert.partialDeepStrictEqual(delivery, { title: 'Hello', sender: 'user', orgId: 'second', attachmentsTotalBytes: 9 })
  // The files do not stay behind: the draft's folder is gone once the message is sent.
  assert.equal(existsSync(join(files, DRAFT)), false)
  const [first, second] = await ask('dori:delivery-attach-list-for', id)
  assert.match(first.id, /^[0-9a-f]{16}\.txt$/)
  assert.deepEqual((await ask('dori:delivery-attach-read', id, second.id)).buffer, Uint8Array.from(Buffer.from('two')))

  // With its file deleted behind the store's back, the first attachment is still on record.
  // Cloning has to leave it out and go on with the second, instead of failing as a whole.
  rmSync(first.storagePath)
  const { attachments } = await ask('dori:delivery-attach-clone-from', { sourceDeliveryId: id, draftId: DRAFT })
  assert.deepEqual(
    attachments.map((attachment: typeof first) => attachment.id),
    [second.id],
  )
  // The body is empty here, so the title takes its place as the user's latest text, after the
  // earlier message. The reply belongs to the thread of the forward itself, not to that of the
  // original.
  const forward = await write({ title: 'Fwd: Hello', parentDeliveryId: id })
  assert.match(sent[1]!.task, /See the notes[\s\S]*Latest user message in reply to "Hello":\nFwd: Hello\n/)
  assert.deepEqual(sent[1]!.replyTo, { id: forward.id, threadId: forward.id })

  // Removing works on a sent message too, and takes away both the record and the file. The empty
  // folder may stay; readdirSync would throw without it.
  await ask('dori:delivery-attach-remove', forward.id, second.id)
  assert.deepEqual(
    [await ask('dori:delivery-attach-list-for', forward.id), readdirSync(join(files, forward.id))],
    [[], []],
  )
})

test('a message that cannot take its files along, or that nobody would read, is not sent at all', async (t) => {
  const { folder, files, deliveryStore, add, write, ask } = openComposer(t)
  await add(text('one'))
  // A plain file where the folder belongs makes storing fail on any system, also for an
  // administrator, whom file modes would not stop.
  renameSync(files, join(folder, 'aside'))
  writeFileSync(files, 'the disk is in trouble')
  assert.equal((await write({})).ok, false)
  assert.match((await write({ toAgentId: 'deleted' })).error, /the agent is gone/)
  // Neither failure may leave a delivery in the list, or the user would see a message as sent that
  // lacks its files or has no reader.
  assert.deepEqual(deliveryStore.list(), [])
  rmSync(files)
  renameSync(join(folder, 'aside'), files)
  // The draft has kept its file through both failures, so the same message can be sent once the
  // folder is back.
  const { id } = await write({})
  assert.equal((await ask('dori:delivery-attach-list-for', id)).length, 1)
})

test('pictures get a small one, transparent ones on white, and damaged ones none', async (t) => {
  const { ask, add } = openComposer(t)
  // Transparent black: if the transparency were simply dropped, the small picture would be black.
  const background = { r: 0, g: 0, b: 0, alpha: 0 }
  const buffer = await sharp({ create: { width: 640, height: 64, channels: 4, background } })
    .png()
    .toBuffer()
  const { attachment } = await add({ name: 'ink.png', mimeType: 'image/png', buffer })
  const small = sharp((await ask('dori:delivery-attach-thumbnail', DRAFT, attachment.id)).buffer)
  // 640 by 64 is halved to 320 by 32, which keeps the proportions.
  assert.partialDeepStrictEqual(await small.metadata(), { format: 'jpeg', width: 320, height: 32 })
  // The darkest value of the first channel is 255, so no black has come through from under the
  // transparency.
  assert.equal((await small.stats()).channels[0]!.min, 255)

  // The first 60 bytes still begin like a PNG but hold no whole picture. The file is attached all
  // the same, just without a thumbnailPath.
  const damaged = await add({ name: 'ink.png', mimeType: 'image/png', buffer: buffer.subarray(0, 60) })
  assert.deepEqual([damaged.ok, 'thumbnailPath' in damaged.attachment], [true, false])
})

test('no id leads out of the folder of attachments, and mistakes are answered', async (t) => {
  const { add, ask, folder } = openComposer(t)
  // This file really exists one level above the attachments, so a path that got there would find
  // something to read.
  writeFileSync(join(folder, 'secret'), 'x')
  // Both parts of a path are tried: the owner, as '' for the root itself, '..' or a climb behind
  // the 'draft:' prefix, and the attachment id within a proper draft.
  const refusals: [error: RegExp, answer: Promise<object>][] = [
    [/attachment path escapes root/, ask('dori:delivery-attach-read', '', 'secret')],
    [/attachment path escapes root/, ask('dori:delivery-attach-read', '..', 'secret')],
    [/attachment path escapes root/, add(text('x'), 'draft:/../..')],
    [/attachment path escapes container/, ask('dori:delivery-attach-read', DRAFT, '../../secret')],
    [/Delivery "gone" not found/, add(text('x'), 'gone')],
    [
      /draftId must start with "draft:"/,
      ask('dori:delivery-attach-clone-from', { sourceDeliveryId: 'a', draftId: 'b' }),
    ],
    [/cannot use/, add({ name: 'x', buffer: 'text' })],
  ]
  // The requests resolve with ok: false and a text, rather than reject, so the page can show the
  // reason.
  for (const [error, answer] of refusals) {
    const refused = (await answer) as { ok: boolean; error: string }
    assert.equal(refused.ok, false)
    assert.match(refused.error, error)
  }
})

test('a message holds 100 MB at most, and a larger file is not even read when it is picked', async (t) => {
  const { folder, chosen, deliveryStore, add, ask } = openComposer(t)
  const { id } = deliveryStore.append({ agentId: 'ann', agentName: 'Ann', content: 'x' })
  // Only writes a size into the record, which spares the test a real file of that size.
  const holds = (size: number) => deliveryStore.updateAttachments(id, [{ id: 'film', size } as never], size)
  // 50 MB on record and 60 MB more make the 110.0 MB of the message.
  holds(50 * MEGABYTE)
  const error = 'Attachments over 100 MB cap (110.0 MB). Remove one or attach less.'
  assert.deepEqual(await add({ name: '', buffer: Buffer.alloc(60 * MEGABYTE) }, id), { ok: false, error })
  // Three bytes are left: 'abc' fills the limit exactly and is taken, and the single byte after it
  // is refused.
  holds(100 * MEGABYTE - 3)
  assert.deepEqual([(await add(text('abc'), id)).ok, (await add(text('d'), id)).ok], [true, false])

  const path = join(folder, 'a.bin')
  writeFileSync(path, 'abc')
  assert.equal(await ask('dori:delivery-compose-pick-files'), null)
  // A folder and a path that no longer exists are passed over without an error, so one file comes
  // back.
  chosen.files = [path, folder, join(folder, 'gone')]
  const picked = await ask('dori:delivery-compose-pick-files')
  assert.deepEqual(picked, [{ name: 'a.bin', mimeType: 'application/octet-stream', buffer: Uint8Array.of(97, 98, 99) }])
  // Lengthens the file to 110 MB without writing its content. Unlike an add, this request rejects
  // when the limit is passed.
  truncateSync(path, 110 * MEGABYTE)
  await assert.rejects(ask('dori:delivery-compose-pick-files'), { message: error })
})

/**
 * Expected kind for each type; audio has no kind of its own here and falls under 'other'.
 */
const kinds = { 'image/bmp': 'image', 'application/gzip': 'archive', 'text/csv': 'document', 'audio/mp3': 'other' }
test('files are shown by their kind', () => {
  assert.deepEqual(Object.keys(kinds).map(attachmentKindForMime), Object.values(kinds))
})
