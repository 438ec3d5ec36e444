/*
 * Runs AgentFiles on real temporary folders and checks both its answers and what is left on disk.
 * Before each test, a new root gets the folders of two agents, mia and leo, and a new instance
 * with its own queue; afterwards the root is removed. Leo's plan.md is what calls for mia must
 * neither read nor change.
 */
import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { AgentFiles } from './agent-files.ts'

let root: string
let files: AgentFiles
/**
 * Not emptied between tests: the one on copying expects its own failure as the first entry, so no
 * earlier test may log.
 */
const log: string[] = []
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvio-agents-'))
  mkdirSync(join(root, 'mia'))
  mkdirSync(join(root, 'leo'))
  writeFileSync(join(root, 'leo/plan.md'), 'of another agent')
  files = new AgentFiles({ locateAgentsFolder: () => root, onChange() {}, log: (line) => log.push(line) })
})
afterEach(() => rmSync(root, { recursive: true }))

const ok = { success: true }
const refused = { success: false }

test('files are written, read, listed, renamed and deleted in the order of the calls', async () => {
  // Nothing is awaited in between: each call joins the queue as it is made, so the order in this
  // array is the order of work.
  const answers = await Promise.all([
    files.write('mia', 'notes/b/plan.md', 'Plan ✅'),
    files.write('mia', 'notes/a.bin', new Uint8Array([0, 255])),
    files.readText('mia', 'notes/b/plan.md'),
    files.readBase64('mia', 'notes/a.bin'),
    files.rename('mia', 'notes/a.bin', 'notes/c/A.bin'),
    files.createDir('mia', 'notes/Z'),
    files.write('mia', 'notes/ä.txt', ''),
    files.write('mia', 'notes/z.txt', ''),
    files.listDir('mia', 'notes'),
    files.delete('mia', 'notes'),
    files.listDir('mia', ''),
  ])
  assert.equal(answers[2]?.content, 'Plan ✅')
  assert.equal(answers[3]?.base64, 'AP8=')
  // Folders come first, then names by collation, so Z follows c and ä precedes z. a.bin is missing
  // because the rename moved it into c, which it created.
  assert.deepEqual(
    answers[8].map(({ name }) => name),
    ['b', 'c', 'Z', 'ä.txt', 'z.txt'],
  )
  assert.deepEqual(answers[10], [])
  // In latin1, ü is the single byte 0xFC, which is not valid UTF-8 here, so reading has to detect
  // the encoding.
  await files.write('mia', 'old list.csv', Buffer.from('Müller', 'latin1'))
  assert.equal((await files.readText('mia', 'old list.csv'))?.content, 'Müller')
})

/**
 * `notes/../plan.md` would end inside the folder, yet a `..` segment is refused wherever it leads,
 * and a backslash counts as a separator too.
 */
const outside = ['../leo/plan.md', 'notes/../plan.md', 'notes\\..\\plan.md', '/etc/hosts', 'a\0b', '/']
for (const path of outside) {
  test(`the path ${JSON.stringify(path)} is refused`, async () => {
    assert.deepEqual(await files.listDir('mia', path), [])
    assert.equal(await files.readText('mia', path), null)
    assert.partialDeepStrictEqual(await files.write('mia', path, 'x'), refused)
    assert.deepEqual(await files.rename('mia', path, 'mine.md'), refused)
    assert.deepEqual(await files.delete('mia', path), refused)
    // With `assert.fail` as the chooser, the test fails if a refused folder still opens the
    // dialog.
    assert.deepEqual(await files.pickAndCopy('mia', path, assert.fail), { success: false, copied: [] })
  })
}

test('an agent’s name leads to its folder only, and that folder stays', async () => {
  // `x/../leo` would resolve to a folder that does hold a plan.md, so null here means refused, not
  // missing.
  for (const agentId of ['', '.', '..', 'x/../leo', '../x'])
    assert.equal(await files.readText(agentId, 'plan.md'), null)
  assert.deepEqual(await files.delete('mia', '.'), refused)
  assert.deepEqual(await files.rename('mia', '', 'moved'), refused)
  assert.ok(existsSync(join(root, 'mia')))
})

test('a file never takes the place of another, and a deleted link leaves what it leads to', async () => {
  await files.write('mia', 'a.md', 'a')
  await files.write('mia', 'b.md', 'b')
  symlinkSync(join(root, 'leo'), join(root, 'mia/link'))
  assert.deepEqual(await files.rename('mia', 'a.md', 'b.md'), refused)
  // Source and destination have the same inode and device, so the name does not count as taken.
  assert.deepEqual(await files.rename('mia', 'a.md', 'a.md'), ok)
  assert.deepEqual(await files.delete('mia', 'link'), ok)
  await files.createDir('mia', 'unpacked/old')
  // The byte 0xE9 alone is not valid UTF-8, so the name that readdir gives does not lead back to
  // the file; unlinking it fails quietly and the final `rm` has to remove it.
  writeFileSync(Buffer.from(join(root, 'mia/unpacked/old/caf\xe9'), 'latin1'), '')
  assert.deepEqual(await files.delete('mia', 'unpacked'), ok)
  assert.equal(
    readFileSync(join(root, 'mia/b.md'), 'utf8') + readFileSync(join(root, 'leo/plan.md'), 'utf8'),
    'bof another agent',
  )
})

test('a text does not take the place of what others have written since it was read', async () => {
  await files.write('mia', 'plan.md', 'one')
  const { version } = (await files.readText('mia', 'plan.md'))!
  writeFileSync(join(root, 'mia/plan.md'), 'two')
  assert.deepEqual(await files.write('mia', 'plan.md', 'mine', version), { success: false, hasChanged: true })
  const written = await files.write('mia', 'plan.md', 'mine')
  assert.ok(written.success)
  // The version that a write answers serves for the next one, without reading in between.
  assert.partialDeepStrictEqual(await files.write('mia', 'plan.md', 'mine, too', written.version), ok)
  rmSync(join(root, 'mia/plan.md'))
  // The version is outdated, but with the file gone there is no text of others to lose.
  assert.partialDeepStrictEqual(await files.write('mia', 'plan.md', 'mine', version), ok)
})

test('what is too large or no file is not read', async () => {
  writeFileSync(join(root, 'mia/large'), Buffer.alloc(5_000_000))
  assert.equal((await files.readBase64('mia', 'large'))?.size, 5_000_000)
  // One byte over the limit; exactly 5,000,000 is still read.
  writeFileSync(join(root, 'mia/large'), Buffer.alloc(5_000_001))
  assert.equal(await files.readBase64('mia', 'large'), null)
  assert.equal(await files.readText('mia', ''), null)
})

test('chosen files are copied beside those of the same name; one that is gone is left out', async () => {
  for (const name of ['report.txt', 'report (1).txt', '.env']) writeFileSync(join(root, 'mia', name), '')
  for (const name of ['report.txt', '.env']) writeFileSync(join(root, name), 'new')
  const chosen = ['report.txt', 'gone.txt', '.env'].map((name) => join(root, name))
  // Numbers 0 and 1 are taken for report.txt, so it gets 2. The only dot of .env comes first and
  // begins no ending, so the number goes last.
  const copied = ['report (2).txt', '.env (1)']
  assert.deepEqual(await files.pickAndCopy('mia', '', async () => chosen), { success: true, copied })
  assert.equal(readdirSync(join(root, 'mia')).length, 5)
  assert.match(log.join(), /^copy failed: .*gone\.txt → ENOENT/)
  // Null from the chooser counts as choosing nothing, which is a success.
  assert.deepEqual(await files.pickAndCopy('mia', 'new', async () => null), { success: true, copied: [] })
})
