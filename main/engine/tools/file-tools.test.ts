/*
 * Drives the file tools on the real home folder of a test device, first through a table of calls
 * and then through a listing of more than a hundred entries. Each row gives a tool, its arguments
 * and the part of the answer that has to be there. The rows share one folder, so a row may need
 * what an earlier one wrote, moved or deleted. When they are done, the names that are left and the
 * paths reported as written are compared too.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { docx, pdf, scan } from '../../../test/fakes/documents.ts'
import type { ToolArguments } from '../builtin-tool.ts'
import { createFileTools } from './file-tools.ts'
import { createTestDevice, takeWhole, turn } from './tools-fixture.ts'

type Step = [tool: keyof ReturnType<typeof createFileTools>, args: ToolArguments, answer: object]

/**
 * Stored under an ending in capitals, which has to be recognised as well. The row for it expects
 * image/jpeg, not the type of the file.
 */
const PNG_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=='

/** Each stands on what those before it have done. HOME is the home folder. */
const steps: Step[] = [
  ['write_file', {}, { success: false, error: 'No path provided' }],
  ['write_file', { path: '~/new/dir/a.txt', content: 'é' }, { success: true, path: 'HOME/new/dir/a.txt', size: 2 }],
  ['write_file', { path: '$HOME/new/dir/a.txt', content: 'b' }, { message: 'Wrote 1 bytes to HOME/new/dir/a.txt' }],
  ['read_file', { path: '~/new/dir/a.txt' }, { success: true, content: 'b', size: 1 }],
  ['write_file', { path: '~/new/dir/a.txt', text: 'c' }, { success: false, error: 'No content provided' }],
  ['read_file', { path: 'new/dir/a.txt' }, { path: 'HOME/new/dir/a.txt', content: 'b' }],
  ['write_file', { path: 'a.json', content: { a: [1] } }, { path: 'HOME/a.json' }],
  ['read_file', { path: '~/a.json' }, { content: '{\n  "a": [\n    1\n  ]\n}' }],
  ['write_file', { path: '~/a.json', content: [1] }, { success: true }],
  ['read_file', { path: '~/a.json' }, { content: '[\n  1\n]' }],
  ['write_file', { path: '~/a.json', content: '' }, { size: 0 }],
  ['write_file', { path: '~/excel.csv', content: 'Köln,1' }, { size: 7 }],
  ['write_file', { path: '~/excel.csv', content: 'Köln;1' }, { size: 10 }],
  ['read_file', { path: '~/excel.csv' }, { content: 'Köln;1' }],
  ['write_file', { path: '~/excel.csv', content: 'Köln,1' }, { size: 10 }],
  ['delete_file', { path: '~/excel.csv' }, { success: true }],
  ['read_file', { path: '~/unicode.csv' }, { content: 'é\t1', size: 3 }],
  [
    'read_file',
    { path: '~/table.xlsx' },
    { error: 'Binary file (.xlsx, 5 bytes) — cannot display as text. Use execute_command to process it.' },
  ],
  ['read_file', { path: '~/missing' }, { success: false }],
  [
    'read_file',
    { path: '~/F\u00fcr uns/At 3 PM.txt' },
    { content: 'Mac', path: 'HOME/Fu\u0308r uns/At 3\u202fPM.txt' },
  ],
  ['read_file', { path: '~/new' }, { success: false, error: 'HOME/new is not a regular file' }],
  ['read_file', { path: '~/pipe' }, { success: false, error: 'HOME/pipe is not a regular file' }],
  ['write_file', { path: '~/pipe', content: 'x' }, { success: false, error: 'HOME/pipe is not a regular file' }],
  [
    'read_file',
    { path: '~/photo.PNG' },
    { success: true, __image_attachments: [{ type: 'image', name: 'photo.PNG', mimeType: 'image/jpeg' }] },
  ],
  [
    'read_file',
    { path: '~/long.log' },
    {
      content: `${'a'.repeat(9_999)}\n\n[... file truncated at 10000 chars]`,
      size: 2_000_001,
      note: 'Only the beginning of 2000001 characters. Read the rest with execute_command, which shows 5000 at a time.',
    },
  ],
  [
    'read_file',
    { path: '~/quotes.csv' },
    {
      size: 6_000,
      note: 'Only the beginning of 6000 characters. Read the rest with execute_command, which shows 5000 at a time.',
    },
  ],
  ['read_file', { path: '~/page.pdf' }, { success: true, content: 'Hello PDF', size: 9, format: 'pdf-extracted' }],
  [
    'read_file',
    { path: '~/scan.pdf' },
    {
      note: 'It holds only pictures. You are shown 5 of 7 pages, from the first.',
      __image_attachments: [1, 2, 3, 4, 5].map((page) => ({ name: `scan.pdf, page ${page}`, mimeType: 'image/jpeg' })),
    },
  ],
  ['read_file', { path: '~/letter.docx' }, { content: 'Dear Ada\n\n', format: 'docx-extracted' }],
  ['read_file', { path: '~/broken.pdf' }, { error: 'Could not extract PDF text: Invalid PDF structure.' }],
  ['move_file', { from: '~/new/dir/a.txt' }, { success: false }],
  [
    'move_file',
    { from: '~/new/dir/a.txt', to: '~/long.log' },
    { error: 'There is already a file or folder HOME/long.log' },
  ],
  ['move_file', { from: '~/new/dir/a.txt', to: '~/b.txt' }, { success: true, to: 'HOME/b.txt' }],
  ['delete_file', { path: '~/new' }, { success: false }],
  ['delete_file', { path: '~/new/dir' }, { success: true, deleted: 'HOME/new/dir' }],
  ['delete_file', { path: '~/b.txt' }, { success: true }],
  ['delete_file', { path: '~/b.txt' }, { success: false }],
]

// `fileWritten` collects into a set, which keeps each path once and in the order of its first
// write.
test('files are written, read, moved and deleted, and every failure is told', async (t) => {
  const { homeFolder } = createTestDevice(t)
  const written = new Set<string>()
  const tools = createFileTools({ homeFolder, fileWritten: (path) => written.add(path) })
  // The sizes are chosen for the limits. `long.log` has 9,999 letters and 995,001 emoji of two
  // UTF-16 units each, 2,000,001 in all; a cut at 10,000 would halve the first emoji, so 9,999
  // letters are expected. The 6,000 quotes are below that limit but take 12,002 characters as
  // JSON, so they need a note. `unicode.csv` is big-endian UTF-16 with a mark in front, and must
  // still come out as three characters.
  const files = {
    'photo.PNG': Buffer.from(PNG_PIXEL, 'base64'),
    'long.log': `${'a'.repeat(9_999)}${'😀'.repeat(995_001)}`,
    'quotes.csv': '"'.repeat(6_000),
    'page.pdf': pdf('Hello PDF'),
    'letter.docx': docx('Dear Ada'),
    'scan.pdf': scan(7),
    'table.xlsx': 'PK\0\0\0',
    'unicode.csv': Buffer.from('\ufeffé\t1', 'utf16le').swap16(),
  }
  for (const [name, text] of Object.entries({ ...files, 'broken.pdf': 'x' }))
    writeFileSync(join(homeFolder, name), text)
  // Opening a pipe to read waits until something writes to it, so the tools must refuse it before
  // they open it. This needs the `mkfifo` command on the machine.
  execFileSync('mkfifo', [join(homeFolder, 'pipe')])
  // On disk the ü is a u with a combining mark, and a narrow no-break space stands before PM. The
  // row asks with a single ü and a plain space, and expects the path as it is on disk.
  mkdirSync(join(homeFolder, 'Fu\u0308r uns'))
  writeFileSync(join(homeFolder, 'Fu\u0308r uns/At 3\u202fPM.txt'), 'Mac')
  for (const [tool, args, answer] of steps) {
    // Going through JSON drops undefined fields, as on the way to the model, and lets one
    // replacement turn every path into its HOME form.
    const given = JSON.stringify(await tools[tool](args, turn)).replaceAll(homeFolder, 'HOME')
    assert.partialDeepStrictEqual(JSON.parse(given), answer, `${tool} ${JSON.stringify(args)}`)
    // Some rows expect only a failure, because the words come from the system. Even then a text
    // that is not empty has to tell it.
    if ('success' in answer && !answer.success) assert.ok(JSON.parse(given).error)
  }
  // 15,000 characters are more than an answer shows, so the whole text has to be reachable through
  // what the answer says. Both sides are trimmed because extraction adds line breaks at the end,
  // as the row for the short letter shows.
  writeFileSync(join(homeFolder, 'letter.docx'), docx('long '.repeat(3_000)))
  assert.equal(takeWhole(await tools.read_file({ path: '~/letter.docx' }, turn)).trim(), 'long '.repeat(3_000).trim())
  // `new` is still here because only the empty folder inside it could be deleted. The list is in
  // the order of `sort()`, with capitals first.
  const left = [
    'Fu\u0308r uns',
    'a.json',
    'broken.pdf',
    'letter.docx',
    'long.log',
    'new',
    'page.pdf',
    'photo.PNG',
    'pipe',
    'quotes.csv',
    'scan.pdf',
    'table.xlsx',
    'unicode.csv',
  ]
  assert.deepEqual(readdirSync(homeFolder).sort(), left)
  // Three paths for many writes: repeated ones count once, and the refused write to `pipe` is not
  // reported. The move to `b.txt` is no write either.
  assert.deepEqual(
    [...written],
    ['new/dir/a.txt', 'a.json', 'excel.csv'].map((name) => join(homeFolder, name)),
  )
})

test('a folder is listed without its hidden files, the first hundred in full', async (t) => {
  const { homeFolder } = createTestDevice(t)
  const { list_files } = createFileTools({ homeFolder, fileWritten() {} })
  // A link to nothing: its name is listed, but asking for its details fails, hence the type
  // `unknown`.
  symlinkSync('nowhere', join(homeFolder, '0'))
  mkdirSync(join(homeFolder, '1'))
  for (let number = 0; number < 110; number++) writeFileSync(join(homeFolder, `a${number}`), 'text')
  writeFileSync(join(homeFolder, '.hidden'), '')
  // Without a path the home folder is listed.
  const answer = await list_files({}, turn)
  const { items, total } = answer
  assert.partialDeepStrictEqual(items, [{ type: 'unknown' }, { type: 'folder' }, { name: 'a0', type: 'file', size: 4 }])
  // 110 files, the link and the folder make 112. The hidden file is not counted until it is asked
  // for, which gives 113 below.
  assert.deepEqual([(items as object[]).length, total], [100, 112])
  assert.match(
    JSON.stringify(answer),
    /"total":112,"note":"Only 100 are listed.*"items"/,
    'a long list is cut at its end',
  )
  assert.partialDeepStrictEqual(await list_files({ show_hidden: true }, turn), { total: 113 })
  assert.match(String((await list_files({ path: '~/missing' }, turn)).error), /ENOENT/)
})
