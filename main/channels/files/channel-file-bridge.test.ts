import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { docx } from '../../../test/fakes/documents.ts'
import type { ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { createChannelStores } from '../channel-fixture.ts'
import { ChannelFileBridge } from './channel-file-bridge.ts'
import { ChannelFileStore } from './channel-file-store.ts'

/** A channel of the user and Ada into which a folder is linked. */
function openChannel(t: TestContext) {
  // The helper is given the test's context, and its stores are passed on both to the bridge and to
  // the test, so that both look at the same channel and folder.
  const stores = createChannelStores(t)
  const { channelStore, now, file, folder } = stores
  const channelFileStore = new ChannelFileStore({ file, now })
  const pushed: ChannelFileChange[] = []
  const bridge = new ChannelFileBridge({
    ...stores,
    channelFileStore,
    channelFileWatcher: { recordSelfWrite() {} },
    broadcastToWindows: ((_channel: string, change: ChannelFileChange) => pushed.push(change)) as PushToPages,
  })
  const { id: channelId } = channelStore.createChannel({
    name: 'Garden',
    createdBy: 'user',
    initialMemberAgentIds: ['ada'],
  })
  // The linked folder lies inside the temporary folder, which leaves room beside it for targets
  // that a path must not reach.
  const linkPath = join(folder, 'linked')
  mkdirSync(linkPath)
  const facts = { channelId, name: 'Plans', ext: null, size: 0, modifiedAt: 1, createdBy: 'user' }
  const { id: folderId } = channelFileStore.createLinkedChannelFile({ ...facts, mode: 'linked-folder', linkPath })
  const ada = { agentId: 'ada', channelId }
  return { ...stores, bridge, channelFileStore, pushed, linkPath, ada, inFolder: { ...ada, folderId } }
}

/**
 * A row without an error must succeed. The subPath is unknown because the bridge has to cope with
 * values that are no strings at run time, whatever its types say.
 */
const ways: { rule: string; subPath: unknown; error?: string }[] = [
  { rule: 'a new file in new folders', subPath: 'new/deep/plan.txt' },
  { rule: 'needless dots and slashes', subPath: './new//plan.txt' },
  { rule: 'a link that stays inside', subPath: 'inside/plan.txt' },
  { rule: 'a folder above', subPath: 'new/../../plan.txt', error: 'subPath must not contain ".." segments.' },
  { rule: 'the root', subPath: '/plan.txt', error: String.raw`subPath must be relative (no leading "/" or "\\").` },
  { rule: 'a link to elsewhere', subPath: 'out/plan.txt', error: 'subPath escapes the linked folder.' },
  { rule: 'new folders behind such a link', subPath: 'out/new/plan.txt', error: 'subPath escapes the linked folder.' },
  { rule: 'a link to a missing place elsewhere', subPath: 'lost', error: 'subPath escapes the linked folder.' },
  { rule: 'no path', subPath: ' ', error: 'sub_path is required for folder entry writes.' },
  { rule: 'no text', subPath: {}, error: 'subPath must be a string.' },
]

for (const { rule, subPath, error } of ways) {
  test(`writing in a linked folder ${error ? 'is refused' : 'works'} for ${rule}`, async (t) => {
    const { bridge, folder, linkPath, inFolder } = openChannel(t)
    mkdirSync(join(folder, 'elsewhere'))
    mkdirSync(join(linkPath, 'real'))
    // The targets are relative to the linked folder: "inside" ends within it, "out" in the folder
    // beside it, and "lost" at a place that does not exist. A mere test for existence would take
    // "lost" for a new file and not see where it leads.
    symlinkSync('real', join(linkPath, 'inside'))
    symlinkSync('../elsewhere', join(linkPath, 'out'))
    symlinkSync('../missing', join(linkPath, 'lost'))
    const written = await bridge.writeFolderEntry({ ...inFolder, subPath: subPath as string, content: 'Tulips' })
    if (error) assert.deepEqual(written, { ok: false, error })
    else assert.equal(readFileSync(join(linkPath, subPath as string), 'utf8'), 'Tulips')
    // The refusal has to come before folders are made: for out/new/plan.txt, creating the parents
    // first would leave "new" behind in the folder elsewhere.
    assert.equal(existsSync(join(folder, 'elsewhere/new')), false)
  })
}

const BINARY = 'File appears to be binary. Use a different tool to reference binary files.'
/**
 * Limits and sizes count bytes, not characters. The byte order mark takes 3 bytes, so the first
 * text has 3 + 6 + 1 + 1 = 11. The flower takes 4, so a limit of 3 falls in its middle and leaves
 * "a" of 6 bytes. A limit of 0 still yields one byte. In Latin-1, "ü" is a single byte that UTF-8
 * does not allow, which is told apart from binary content.
 */
const texts: { rule: string; bytes: Buffer | string; maxBytes?: number; result: object }[] = [
  {
    rule: 'a short text whole',
    bytes: '\ufeffTulips\t\n',
    result: { content: '\ufeffTulips\t\n', truncated: false, size: 11 },
  },
  {
    rule: 'no more than asked for',
    bytes: '0123456789',
    maxBytes: 4,
    result: { content: '0123', truncated: true, size: 10 },
  },
  { rule: 'at least one byte', bytes: '0123456789', maxBytes: 0, result: { content: '0', truncated: true } },
  { rule: 'only whole characters', bytes: 'a🌷b', maxBytes: 3, result: { content: 'a', truncated: true, size: 6 } },
  { rule: 'an empty file', bytes: '', result: { content: '', truncated: false, size: 0 } },
  { rule: 'nothing with a zero byte', bytes: 'a\0b', result: { error: BINARY } },
  { rule: 'nothing full of control bytes', bytes: '\x01\x02text', result: { error: BINARY } },
  {
    rule: 'no other encoding',
    bytes: Buffer.from('Blüte', 'latin1'),
    result: { error: 'File could not be decoded as UTF-8.' },
  },
]

for (const { rule, bytes, maxBytes, result } of texts) {
  test(`of a file, a member reads ${rule}`, async (t) => {
    const { bridge, linkPath, inFolder } = openChannel(t)
    writeFileSync(join(linkPath, 'plan.txt'), bytes)
    // The comparison is partial, so a row names only the fields that matter to its rule.
    assert.partialDeepStrictEqual(await bridge.readFolderEntry({ ...inFolder, subPath: 'plan.txt', maxBytes }), result)
  })
}

test('agents read the text of a Word file, and nobody writes over it', async (t) => {
  const { bridge, linkPath, inFolder } = openChannel(t)
  const file = { ...inFolder, subPath: 'offer.docx' }
  const document = docx('Twelve roses')
  writeFileSync(join(linkPath, 'offer.docx'), document)
  // The limit applies to the text taken out of the document, not to the bytes of the file: 6 cuts
  // "Twelve roses" after its first word.
  assert.partialDeepStrictEqual(await bridge.readFolderEntry({ ...file, maxBytes: 6 }), {
    content: 'Twelve',
    truncated: true,
  })
  // For the user no text is extracted: the file goes the way of plain text and is refused as
  // binary.
  assert.partialDeepStrictEqual(await bridge.readFolderEntry({ ...file, agentId: 'user' }), { error: BINARY })
  assert.equal((await bridge.writeFolderEntry({ ...file, content: 'Ten roses' })).ok, false)
  // Comparing the bytes shows that the refusal came before anything was written.
  assert.deepEqual(readFileSync(join(linkPath, 'offer.docx')), document)
})

// Opening a pipe without a writer would block, and reading the log whole would take gigabytes. The
// bridge therefore has to look at the kind of file first and read no more than the limit.
test('a named pipe, a huge log and a missing file keep nobody waiting', async (t) => {
  const { bridge, linkPath, inFolder } = openChannel(t)
  const log = join(linkPath, 'app.log')
  writeFileSync(log, 'x'.repeat(2_000))
  // Truncating to a greater length fills the file up with zero bytes. The limit of 2,000 ends
  // exactly where the written text does, so none of these zeros is read and the file does not
  // count as binary.
  truncateSync(log, 3_000_000_000)
  const read = (subPath: string) => bridge.readFolderEntry({ ...inFolder, subPath, maxBytes: 2_000 })
  assert.partialDeepStrictEqual(await read('app.log'), { truncated: true, size: 3_000_000_000 })
  assert.deepEqual(await read('gone.txt'), { ok: false, error: 'File is missing on disk.' })
  // A single dot is a valid path and leads to the linked folder itself.
  assert.deepEqual(await read('.'), { ok: false, error: 'Path is a directory, not a file.' })
  // Windows has no mkfifo, so the rest is checked on the other platforms.
  if (process.platform === 'win32') return
  execFileSync('mkfifo', [join(linkPath, 'pipe')])
  assert.deepEqual(await read('pipe'), { ok: false, error: 'Path is not a regular file.' })
  // A write must be refused as well, since it would put a regular file in place of the pipe or
  // wait for a reader.
  const written = await bridge.writeFolderEntry({ ...inFolder, subPath: 'pipe', content: '' })
  assert.deepEqual(written, { ok: false, error: 'Path is not a regular file.' })
})

test('the pages hear of what an agent writes, and of no write of the user; neither touches what lies beside', async (t) => {
  const { bridge, linkPath, inFolder, pushed } = openChannel(t)
  const script = join(linkPath, 'run.sh')
  writeFileSync(script, 'old')
  // An unusual mode shows whether replacing the content keeps the permissions of the file.
  chmodSync(script, 0o750)
  // Somebody's own file with a likely name for a temporary copy: an atomic write must not use or
  // remove it.
  writeFileSync(`${script}.tmp`, 'mine')
  await bridge.writeFolderEntry({ ...inFolder, agentId: 'user', subPath: 'run.sh', content: 'by the user' })
  assert.deepEqual(pushed, [])
  // Ada has not read this file, and her write is accepted: the check concerns a version that she
  // has known, not the lack of one.
  await bridge.writeFolderEntry({ ...inFolder, subPath: 'run.sh', content: 'by Ada' })
  await bridge.writeFolderEntry({ ...inFolder, subPath: 'new/plan.txt', content: 'Tulips' })
  // The kind follows from whether the file was there before the write. The user's earlier write is
  // missing from the list, and "by Ada" gives the 6 bytes.
  assert.partialDeepStrictEqual(pushed, [
    { kind: 'change', changedSubPath: 'run.sh', size: 6 },
    { kind: 'add', changedSubPath: 'new/plan.txt', changedRealPath: join(linkPath, 'new/plan.txt') },
  ])
  // The mask leaves the permission bits and drops those for the type of file.
  assert.equal(statSync(script).mode & 0o777, 0o750)
  assert.equal(readFileSync(`${script}.tmp`, 'utf8'), 'mine')
})

test('an agent does not undo what others have written since it read a file', async (t) => {
  const { bridge, inFolder } = openChannel(t)
  const subPath = 'sale.txt'
  const write = async (agentId: string, content: string) =>
    (await bridge.writeFolderEntry({ ...inFolder, agentId, subPath, content })).ok
  const read = () => bridge.readFolderEntry({ ...inFolder, subPath })
  assert.ok(await write('user', 'Bikes'))
  // This read is what ties Ada to a version; without it, her write below would not be refused.
  await read()
  assert.ok(await write('user', 'Bikes and bells'))
  assert.equal(await write('ada', 'Bikes, cheap'), false)
  assert.partialDeepStrictEqual(await read(), { content: 'Bikes and bells' })
  // The new read makes the first write possible. The second needs no read in between, because an
  // agent's own write becomes the version it knows.
  for (const content of ['Bikes and bells, cheap', 'Bikes and bells, very cheap'])
    assert.ok(await write('ada', content))
})

test('an agent that has read only the beginning of a file does not cut off the rest', async (t) => {
  const { bridge, linkPath, inFolder } = openChannel(t)
  const file = { ...inFolder, subPath: 'sale.txt' }
  const write = async (content: string) => (await bridge.writeFolderEntry({ ...file, content })).ok
  writeFileSync(join(linkPath, 'sale.txt'), 'Bikes and bells')
  // Five of the 15 bytes are read, so writing back an edited "Bikes" would lose " and bells".
  await bridge.readFolderEntry({ ...file, maxBytes: 5 })
  assert.equal(await write('Bikes, cheap'), false)
  assert.equal(readFileSync(join(linkPath, 'sale.txt'), 'utf8'), 'Bikes and bells')
  await bridge.readFolderEntry(file)
  // A partial read after a whole one takes nothing away as long as the file is still the same: Ada
  // has seen all of it.
  await bridge.readFolderEntry({ ...file, maxBytes: 5 })
  assert.ok(await write('Bikes and bells, cheap'))
})

test('the user does not undo unawares what an agent has written since the page read a file', async (t) => {
  const { bridge, inFolder } = openChannel(t)
  const file = { ...inFolder, subPath: 'sale.txt' }
  const asUser = { ...file, agentId: 'user' }
  await bridge.writeFolderEntry({ ...file, content: 'Bikes' })
  const read = await bridge.readFolderEntry(asUser)
  // Besides checking the answer, this narrows its type, so that the version can be used below.
  assert.ok(read.ok && read.version)
  // Each save by the user is answered with a new version, which the page has to send with its next
  // save in place of the one it read.
  const saved = await bridge.writeFolderEntry({ ...asUser, content: 'Bikes, cheap', version: read.version })
  assert.ok(saved.ok && saved.version)
  // Ada has to read again, since the user has changed the file after her own first write.
  await bridge.readFolderEntry(file)
  await bridge.writeFolderEntry({ ...file, content: 'Bikes, cheap, and bells' })
  // This version dates from before Ada's second write. The reason in the answer lets a page
  // recognise this case without comparing sentences.
  const late = { ...asUser, content: 'Bikes, very cheap', version: saved.version }
  assert.partialDeepStrictEqual(await bridge.writeFolderEntry(late), { ok: false, reason: 'changed' })
  assert.partialDeepStrictEqual(await bridge.readFolderEntry(file), { content: 'Bikes, cheap, and bells' })
})

test("an agent's write is told of the file and of the folder in which it is linked too", async (t) => {
  const { bridge, linkPath, inFolder, pushed, channelFileStore } = openChannel(t)
  const { channelId, folderId } = inFolder
  const file = { channelId, name: 'plan.txt', ext: null, size: 0, modifiedAt: 1, createdBy: 'user' }
  // The same path is now reachable by two entries: as a file of its own and as plan.txt in the
  // linked folder. The file itself does not exist yet.
  const link = { ...file, mode: 'linked-file', linkPath: join(linkPath, 'plan.txt') } as const
  const { id: fileId } = channelFileStore.createLinkedChannelFile(link)
  await bridge.writeFolderEntry({ ...inFolder, subPath: 'plan.txt', content: 'Tulips' })
  await bridge.writeFile({ ...inFolder, fileId, content: 'Asters' })
  const places = pushed.map((change) => `${change.fileId} ${change.changedSubPath}`)
  const [alone, inItsFolder] = [`${fileId} null`, `${folderId} plan.txt`]
  // Each write is told twice, first for the entry through which it was made and then for the other
  // one. An entry of its own has no path within a folder, hence null.
  assert.deepEqual(places, [inItsFolder, alone, alone, inItsFolder])
})

test('an uploaded text is kept under its name until it is removed or its channel is deleted', async (t) => {
  const { bridge, ada, channelFolders, channelStore, pushed } = openChannel(t)
  const attach = (name: string) => bridge.attachFile({ ...ada, name, content: 'Tulips' })
  // The name has 254 characters. Cutting it to 200 leaves 196 times "x" and the extension, whose
  // case is kept in the name and lowered in ext.
  const attached = await attach(`${'x'.repeat(250)}.TXT`)
  assert.ok(attached.ok)
  const { id: fileId, name, ext, blobPath } = attached.file
  assert.deepEqual([name.length, name.slice(-4), ext], [200, '.TXT', '.txt'])
  const copy = join(channelFolders.locateFolder(ada.channelId), blobPath!)
  const written = await bridge.writeFile({ ...ada, fileId, content: 'Asters 🌷' })
  // Seven bytes for "Asters " and four for the flower.
  assert.partialDeepStrictEqual(written, { file: { size: 11 } })
  assert.partialDeepStrictEqual(await bridge.readFile({ ...ada, fileId }), { content: 'Asters 🌷' })
  // The name given here is the one already cut, and it is the stored name that has to be free.
  assert.deepEqual(await attach(name), { ok: false, error: `There is already a "${name}" in this channel.` })
  // What follows the dot is too long to count as an extension, so it is left out of the name of
  // the copy on disk; with it, the name would exceed 450 bytes.
  assert.equal((await attach(`1.${'計'.repeat(150)}`)).ok, true) // as long as a file's name may be, were it a file's name
  for (const refused of ['../plan', 'a/b', ' ', 'a..b']) assert.equal((await attach(refused)).ok, false)

  // The answer shows the entry as the last write left it, not as it was attached.
  assert.deepEqual(await bridge.unlinkFile({ ...ada, fileId }), { ok: true, file: (written as { file: object }).file })
  assert.equal(existsSync(copy), false)
  // The refused names and the taken one have told the pages nothing.
  assert.deepEqual(
    pushed.map(({ kind }) => kind),
    ['add', 'change', 'add', 'unlink'],
  )
  channelStore.deleteChannel(ada.channelId)
  // The folder may go only after deleteChannel has returned. Each round gives pending work a turn;
  // if the folder stayed, the test would not end.
  while (existsSync(channelFolders.locateFolder(ada.channelId))) await new Promise(setImmediate)
})

test('who is no member of a channel learns nothing of its files, and each channel has its own', async (t) => {
  const { bridge, ada, inFolder, channelStore } = openChannel(t)
  const stranger = { ...inFolder, agentId: 'bruno' }
  const refused = { ok: false, error: 'You are not a member of that channel.' }
  assert.deepEqual(await bridge.listFiles(stranger), refused)
  assert.deepEqual(await bridge.listFolderEntries(stranger), refused)
  // A channelId that is no string gets the same answer as a stranger, not an error from the
  // database.
  assert.deepEqual(await bridge.listFiles({ agentId: 'ada', channelId: {} as string }), refused)
  const { id: channelId } = channelStore.createChannel({
    name: 'Kitchen',
    createdBy: 'user',
    initialMemberAgentIds: ['ada'],
  })
  // Ada is a member of both channels, so it is the entry's own channel that decides here, and the
  // answer does not reveal that the entry exists in another one.
  assert.deepEqual(await bridge.unlinkFile({ ...ada, channelId, fileId: inFolder.folderId }), {
    ok: false,
    error: `Channel file "${inFolder.folderId}" not found in this channel.`,
  })
})

test('a folder lists its folders first, without packages and versions', async (t) => {
  const { bridge, linkPath, inFolder } = openChannel(t)
  for (const name of ['node_modules', '.git', 'seeds']) mkdirSync(join(linkPath, name))
  for (const name of ['b.txt', 'Ä.txt', 'a.txt']) writeFileSync(join(linkPath, name), 'Tulips')
  const listing = await bridge.listFolderEntries(inFolder)
  assert.ok(listing.ok)
  // Folders come before files, and "Ä" sorts beside "a"; by character codes it would follow "b".
  assert.deepEqual(
    listing.entries.map(({ name, isDirectory }) => [name, isDirectory]),
    [
      ['seeds', true],
      ['a.txt', false],
      ['Ä.txt', false],
      ['b.txt', false],
    ],
  )
  // The total counts the two skipped folders too: six found, four listed.
  assert.deepEqual([listing.totalCount, listing.truncated], [6, false])
})

test('a file that an agent wrote elsewhere is linked once', async (t) => {
  const { bridge, ada, folder, pushed, channelFileStore } = openChannel(t)
  const absolutePath = join(folder, 'report.MD')
  writeFileSync(absolutePath, 'Tulips')
  symlinkSync(absolutePath, join(folder, 'link'))
  const first = await bridge.autoLinkAgentFile({ ...ada, absolutePath })
  // The second path is a symbolic link to the same file, and has to be resolved before it is
  // compared with what is linked.
  const second = await bridge.autoLinkAgentFile({ ...ada, absolutePath: join(folder, 'link') })
  assert.partialDeepStrictEqual(first, { alreadyLinked: false, file: { name: 'report.MD', ext: '.md', size: 6 } })
  assert.deepEqual(second, { ...first, alreadyLinked: true })
  assert.deepEqual(
    pushed.map(({ kind }) => kind),
    ['add'],
  )
  mkdirSync(join(folder, 'other'))
  writeFileSync(join(folder, 'other', 'report.MD'), 'Roses')
  await bridge.autoLinkAgentFile({ ...ada, absolutePath: join(folder, 'other', 'report.MD') })
  // Another file of the same name is still linked, and the number goes before its extension.
  assert.deepEqual(
    channelFileStore.listChannelFiles(ada.channelId).map(({ name }) => name),
    ['Plans', 'report.MD', 'report (2).MD'],
  )
})
