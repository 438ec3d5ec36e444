import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { MemorySyncRecord } from '../../../window-bridge/memory.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import { FileMemory } from './file-memory.ts'
import { splitFrontmatter } from './front-matter.ts'
import { MemorySync } from './memory-sync.ts'
import type { MemoryNote } from './structured-memory.ts'

const HOUR_MS = 3_600_000
let dir: string
let notes: FileMemory
let memorySync: MemorySync
let synced: MemorySyncRecord[]
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'tarvio-notes-'))
  synced = []
  memorySync = new MemorySync({ now: () => 7, log: assert.fail })
  memorySync.setMemorySyncHook((record) => synced.push(record))
  notes = new FileMemory({ dir, memorySync, now: Date.now })
})
afterEach(() => rmSync(dir, { recursive: true }))

const note: MemoryNote = { filename: 'a.md', name: 'A', description: 'About a', type: 'user', content: 'Body' }
const readFile = (name: string) => readFileSync(join(dir, name), 'utf8')

test('a note is a markdown file with a header, and has one line in the index', () => {
  notes.save(note)
  notes.save({ ...note, filename: 'b.md' })
  notes.save({ ...note, description: 'x'.repeat(200) })
  assert.equal(readFile('b.md'), '---\nname: A\ndescription: About a\ntype: user\n---\n\nBody')
  const [first, second, ...rest] = readFile('MEMORY.md').split('\n')
  assert.deepEqual([first, second?.length, rest], ['- [A](b.md) — About a', 150, ['']])

  const long = { ...note, filename: `${'f'.repeat(100)}.md`, name: 'n'.repeat(100) }
  for (const { filename } of [long, long, note]) notes.save({ ...long, filename })
  assert.equal(readFile('MEMORY.md').split('\n').length, 4)
  for (const filename of ['b.md', long.filename]) notes.delete(filename)
  assert.match(readFile('MEMORY.md'), /^- \[n{100}\]\(a\.md\) — About a\n$/)
  assert.deepEqual(readdirSync(dir).sort(), ['.sync-ids.json', 'MEMORY.md', 'a.md'])
})

test('a note is found again whatever its name holds', () => {
  const names = [
    'two\nlines',
    '- item',
    '[x]',
    '{x: 1}',
    'a: b',
    ' padded ',
    '2024',
    'null',
    '"',
    '#1',
    "it's",
    'é 🎉',
    '---',
  ]
  for (const [index, name] of names.entries()) notes.save({ ...note, filename: `${index}.md`, name })
  assert.deepEqual(
    notes
      .list()
      .map(({ name }) => name)
      .sort(),
    names.toSorted(),
  )
  assert.equal(readFile('MEMORY.md').trimEnd().split('\n').length, names.length)
  assert.deepEqual(splitFrontmatter('no header\n---\n'), { frontmatter: {}, body: 'no header\n---\n' })
})

test('old and foreign files are read as far as they are notes', () => {
  writeFileSync(join(dir, 'old.md'), '---\nname: 2024\ndescription: a year\ntype: fact\n---\nx')
  writeFileSync(join(dir, 'older.md'), '---\r\nname: 2024\r\ndescription: a year\r\ntype: project\r\n---\r\nx')
  writeFileSync(join(dir, 'code.md'), '---js\n{ name: process.exit(1) }\n---\nx')
  writeFileSync(join(dir, 'mine.md'), 'name: [')
  assert.deepEqual(
    notes.list().map(({ filename, name }) => [filename, name]),
    [['older.md', '2024']],
  )
})

test('names lead to notes of the folder only', () => {
  symlinkSync('/etc/hostname', join(dir, 'link.md'))
  execFileSync('mkfifo', [join(dir, 'pipe.md')])
  for (const filename of ['pipe.md', '../a.md', '.sync-ids.json', 'link.md', 'a/b.md', '', '..', 'missing.md']) {
    assert.equal(notes.read(filename), null, filename)
  }
  assert.equal(notes.read(`${'é'.repeat(150)}.md`), null) // too long for a file
  for (const filename of ['../a.md', 'link.md', '.hidden.md']) {
    assert.throws(() => notes.save({ ...note, filename }), /cannot name a note/)
    notes.delete(filename)
  }
  assert.deepEqual(notes.forget('missing.md'), { deleted: false, source: 'none' })
})

test('what is remembered gets a file of its own; what is appended does not', () => {
  assert.equal(notes.remember('Likes Lisbon\nand trains', 'travel'), 'likes-lisbon-and-trains.md')
  assert.equal(notes.remember('Likes Lisbon and trains'), 'likes-lisbon-and-trains-2.md')
  assert.equal(notes.remember('Likes Lisbon\nand trains'), 'likes-lisbon-and-trains.md')
  assert.equal(notes.remember('Памятка'), 'reference-memory.md')
  assert.equal(notes.remember('Memory'), 'memory-2.md') // some systems take memory.md for the index

  const long = 'A heading that is longer than the sixty characters which a name may have'
  const filename = notes.appendNamedNote(long, 'one\n\n  two  ', { description: '' }) // without one, it would not be found
  assert.equal(notes.appendNamedNote(long.toUpperCase(), 'two\nthree', { description: 'new' }), filename)
  assert.equal(notes.appendNamedNote(long, 'three'), filename)
  assert.deepEqual(notes.readMemoryFile(filename), {
    content: 'one\n\n  two\nthree',
    description: 'new',
    type: 'reference',
  })
  assert.equal(notes.appendNamedNote(long, ' \n'), '')
})

test('recalling prefers names, then descriptions, then how often the text says it', () => {
  notes.save({ ...note, filename: '1.md', content: 'train train' })
  notes.save({ ...note, filename: '2.md', name: 'Trains' })
  notes.save({ ...note, filename: '3.md', content: `${'x'.repeat(21)}🎉${'x'.repeat(78)} train ${'y'.repeat(200)}` })
  notes.saveConversationExchange('Which train?', '', { title: 'Travel' })
  const found = notes.searchEntries(' TRAIN ')
  assert.deepEqual(
    found.map(({ key, score }) => [key, score]),
    [
      ['Trains', 5],
      ['A', 3],
      ['Travel', 2],
      ['A', 2],
    ],
  )
  assert.match(found[3]!.content, /^…x{78} train y+…$/)
  assert.deepEqual(
    notes.searchEntries('train, travel?').map(({ key }) => key),
    ['Travel'],
  )
  assert.deepEqual(
    notes.searchEntries('travel money').map(({ key }) => key),
    ['Travel'],
  )
  assert.deepEqual(notes.searchEntries('money'), [])
  const today = new Date().toDateString()
  assert.equal(notes.buildRecallContext('trains'), `[Structured memory]\n- 2.md | About a | ${today}\nBody`)
  assert.equal(notes.buildRecallContext(' '), '')
  notes.save({ ...note, filename: '4.md', name: 'Bills', content: 'Two invoices' })
  assert.deepEqual(
    notes.searchEntries('invoice address').map(({ key }) => key),
    ['Bills'],
  )
})

const exchanges = [
  ['What is a nice restaurant in Lisbon?', 'Go to Ramiro, what a place.'],
  ['What is the best way to boil eggs?', 'Six minutes in a small pan.'],
  ['你能推荐里斯本的餐厅吗', '拉米罗'],
  ['What is the name of a good dentist?', 'Dr Lind is a good one.'],
  ['What is a VAT number?', 'It is a number for taxes.'],
] as const
const recalled: [message: string, exchanges: number[], rule: string][] = [
  ['Which restaurant in Lisbon did you suggest again?', [0], 'two words are shared'],
  ['Which restaurant was open?', [], 'one of several is too little'],
  ['What is a dentist?', [3], 'the only word that not every note holds'],
  ['What is a?', [], 'nothing but such words'],
  ['我们上次说的里斯本餐厅是哪家？', [2], 'a script without spaces'],
  ['Dr Lind is a good', [3], 'word for word'],
  ['My dentist of Lisbon wants a number for taxes', [4, 3], 'who shares more comes first'],
]
test('what was said before comes back by the telling words of a question', () => {
  const files = exchanges.map(([question, answer]) => notes.saveConversationExchange(question, answer))
  const recall = (message: string, earlier?: string[]) =>
    Array.from(notes.buildRecallContext(message, 3, earlier).matchAll(/^- (.+?) \|/gm), ([, file]) =>
      files.indexOf(file!),
    )
  for (const [message, found, rule] of recalled) assert.deepEqual(recall(message), found, rule)
  assert.deepEqual(recall('Which restaurant in Lisbon again?', [exchanges[0][0]]), [], 'the model has it before it')
})

test('of many notes a model sees the newest listed', () => {
  writeFileSync(join(dir, 'MEMORY.md'), Array.from({ length: 200 }, (_, day) => `- [Day](${day}.md)\n`).join(''))
  notes.save({ ...note, filename: 'today.md' })
  assert.match(notes.buildContextBlock(), /^## Memory\n\n- \[Day\]\(1\.md\)\n[^#]*\(199\.md\)\n- \[A\]\(today\.md\)/)
})

test('a model is warned of notes that it sees listed and that are more than a day old', () => {
  assert.equal(notes.buildContextBlock(), '')
  for (const [filename, hours] of [
    ['new.md', 12],
    ['old.md', 36],
  ] as const) {
    notes.save({ ...note, filename })
    const changed = (Date.now() - hours * HOUR_MS) / 1_000
    utimesSync(join(dir, filename), changed, changed)
  }
  const block = notes.buildContextBlock()
  assert.match(
    block,
    /^## Memory\n\n- \[A\]\(new\.md\) — About a\n- .*\n\n### Staleness Warnings\n\n- old\.md is 2d old — .*\n\n###/,
  )
  for (let number = 0; number < 30; number++) {
    notes.save({ ...note, filename: `${number}.md` })
    utimesSync(join(dir, `${number}.md`), 1, 1)
  }
  assert.match(
    notes.buildContextBlock(),
    /Warnings\n\n- old\.md is 2d old.*\n(?:- \d+\.md .*\n){19}- 11 others are older still/,
  )
})

const key = `sk-${'a1B2'.repeat(8)}`
test('a key that the user asked to remember stays on this computer', () => {
  const filename = notes.remember(`The key of the project that we began last month is ${key}`)
  notes.save({ ...note, filename, name: `x ${key}`, description: key, content: key })
  notes.delete(filename)
  notes.delete(filename)
  assert.equal(readFile('MEMORY.md').includes('sk-'), false)
  assert.deepEqual(
    synced.map(({ kind, deleted_at }) => [kind, deleted_at]),
    [
      ['fact', undefined],
      ['episode', undefined],
      ['note', 7],
    ],
  )
  assert.equal(new Set(synced.map(({ memory_id }) => memory_id)).size, 1)
  assert.equal(/sk-a|a1b2/i.test(JSON.stringify(synced)), false)
})

test('with an agent, all its notes leave the cloud', () => {
  for (const filename of ['a.md', 'b.md', 'c.md']) notes.save({ ...note, filename })
  notes.delete('c.md')
  const saved = synced.splice(0, 2)
  memorySync.folderDeleted(dir)
  const deletions = synced.slice(2).map(({ memory_id, deleted_at }) => [memory_id, deleted_at])
  assert.deepEqual(
    deletions,
    saved.map(({ memory_id }) => [memory_id, 7]),
  )
})

const secrets: [text: string, masked: string][] = [
  ['Authorization: Bearer abc.def-1', 'Authorization: <redacted>'],
  ['Bearer ab+cd/ef== is the token', '<redacted> is the token'],
  [`ghp_${'a'.repeat(36)}`, '<redacted>'],
  [`AIzaSy-${'a'.repeat(32)}`, '<redacted>'],
  [`xoxb-1234567890-${'a'.repeat(24)}`, '<redacted>'],
  [`bot1234567890:AA-${'a'.repeat(32)}/getMe`, 'bot<redacted>/getMe'],
  [`sk_${'a'.repeat(39)}`, '<redacted>'],
  [
    'https://ada:pass@example.com/mcp?api_key=abc&page=2',
    'https://ada:<redacted>@example.com/mcp?api_key=<redacted>&page=2',
  ],
  ['-----BEGIN PRIVATE KEY-----\nMIIE+/\n-----END PRIVATE KEY-----', '<redacted>'],
  [`AKIA${'A1'.repeat(8)}`, '<redacted>'],
  [`${'a'.repeat(16)}.${'b-'.repeat(8)}.${'c_'.repeat(8)}`, '<redacted>'],
  ['a'.repeat(40), '<redacted>'],
  ['a'.repeat(39), 'a'.repeat(39)],
  ['a task-management-for-everybody-tool', 'a task-management-for-everybody-tool'],
  ['ssh://git@example.com/secret_management_for_everybody', 'ssh://git@example.com/secret_management_for_everybody'],
]
test('secrets are masked, and ordinary words are not', () => {
  for (const [text, masked] of secrets) assert.equal(redactMemorySecrets(text), masked)
})
