/*
 * Sends requests over the attachment channels as a page would and checks the answers, using real
 * files in a temporary folder and fakes for the desktop shell and local programs. Before each test
 * the setup builds everything anew and registers the answers in one PageCallRegistry, through
 * which every request then goes. The tests steer the answers by setting what the shell has picked,
 * by emitting files as given, and by moving a shared clock. A path has to be granted in that way
 * before its text can be extracted, and a text once read outlives the grant until it is forgotten.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import sharp from 'sharp'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { FakeDesktopShell } from '../../test/fakes/desktop-shell.ts'
import { docx, pdf } from '../../test/fakes/documents.ts'
import { FakePrograms } from '../../test/fakes/local-programs.ts'
import type { ChannelName } from '../../window-bridge/ipc.ts'
import type { RequestOn } from '../../window-bridge/messages.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { PickedPaths } from '../app/picked-paths.ts'
import { MediaFiles } from '../media/media-files.ts'
import { answerAttachmentRequests } from './attachment-requests.ts'
import { DocumentTexts } from './document-texts.ts'
import { PastedImages } from './pasted-images.ts'

const MINUTE_MS = 60_000
/** Nothing here looks at it. */
const window = {} as AppWindow

/**
 * Shared by the tests and replaced before each of them. The code under test gets the clock as a
 * function, so a test that changes `now` moves the time for grants, pasted pictures and media
 * files at once.
 */
let folder: string
let now: number
let programs: FakePrograms
let logged: string[]
let shell: FakeDesktopShell
let pageCalls: PageCallRegistry
let pickedPaths: PickedPaths
let documentTexts: DocumentTexts
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-attachments-'))
  // Time stands still unless a test moves it, so two pictures pasted in one test meet the same
  // millisecond.
  now = 1_800_000_000_000
  programs = new FakePrograms(folder)
  logged = []
  shell = new FakeDesktopShell()
  pageCalls = new PageCallRegistry()
  const log = (message: string) => void logged.push(message)
  // The document texts and the answers must share this one instance, or a file granted through one
  // would be unknown to the other. Both objects stay in variables because a test makes them
  // forget.
  pickedPaths = new PickedPaths(() => now)
  documentTexts = new DocumentTexts({ pickedPaths, programs, log })
  answerAttachmentRequests(pageCalls.answer, {
    ...shell,
    homeFolder: folder,
    locateAgentsFolder: () => join(folder, 'agents'),
    overlay: { mainWindow: window },
    pickedPaths,
    documentTexts,
    pastedImages: new PastedImages(() => now),
    traceStore: { holds: () => false },
    media: { files: new MediaFiles({ homeFolder: folder, userDataRoot: () => folder, now: () => now }) },
    screenCaptures: { captureScreenForChat: async () => null },
    log: (tag, message) => log(`${tag} ${message}`),
  })
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The channel's name decides which arguments are accepted and which type comes back. The cast
 * takes that type on trust: nothing compares the answer with it at run time.
 */
async function ask<Channel extends ChannelName>(channel: Channel, ...args: Parameters<RequestOn<Channel>>) {
  const answer = await pageCalls.request(window, channel, args)
  return answer as Awaited<ReturnType<RequestOn<Channel>>>
}

/**
 * With a size, the file is lengthened by zero bytes, so a file of 20 MB needs no such buffer in
 * memory. A subfolder in the name must exist already.
 */
function addFile(name: string, content: string | Buffer = '', size?: number): string {
  const path = join(folder, name)
  writeFileSync(path, content)
  if (size !== undefined) truncateSync(path, size)
  return path
}

test('what was made for the user can be seen and opened for good', async () => {
  mkdirSync(join(folder, 'tarvio/videos'), { recursive: true })
  const film = addFile('tarvio/videos/fox.mp4')
  const program = addFile('tarvio/videos/fox.desktop')
  const link = join(folder, 'tarvio/videos/key.mp4')
  // The link lies among the videos, but the file it leads to lies outside of them, directly in the
  // home folder.
  symlinkSync(addFile('key.mp4'), link)
  addFile('sales.xlsx')
  addFile('cart.ts')
  // Called a PDF file, yet it leads to the .desktop program. It has to be refused like the program
  // itself, so the name of a link must not decide.
  const disguised = join(folder, 'sales.pdf')
  symlinkSync(program, disguised)
  const paths = [film, '~/sales.xlsx', '~/cart.ts', program, disguised, '~/none.pdf']
  const answers = await Promise.all(paths.map((path) => ask('tarvio:open-file', path)))
  const refused = { ok: false, error: 'file-not-approved' }
  assert.deepEqual(answers, [{ ok: true }, { ok: true }, { ok: true }, refused, refused, refused])
  // What the system might run is shown in its folder.
  const there = paths.slice(0, -1).map((path) => path.replace('~', folder))
  // Compared as sets, since the requests run at the same time and may be handed over in a
  // different order. The missing file is left out: there is nothing to show.
  assert.deepEqual(new Set(shell.system.handedOver), new Set(there))
  assert.equal(await ask('dori:read-image-as-dataurl', link), null)
})

test('chosen files come in their order, pictures with their data as long as they are not too large', async () => {
  const pipe = join(folder, 'pipe.png')
  // Reading a named pipe that nobody writes to would wait forever. It is expected as a picture by
  // its name, with size 0 and without data.
  execFileSync('mkfifo', [pipe])
  // The zeros of big.png stay below the reading limit of 200 MB but are no picture that could be
  // made smaller; that failure costs the data and not the attachment. The ending .yml is missing
  // from the table of types, which knows .yaml, hence application/octet-stream.
  const paths = [addFile('a.JPG', 'jpg'), addFile('big.png', '', 20_000_000), pipe, addFile('b.yml', 'b: 1')]
  shell.system.picked = paths
  const attachments = (await ask('tarvio:attach-files'))!
  // The id is random and the path depends on the temporary folder, so both are left out of the
  // comparison.
  assert.deepEqual(
    attachments.map(({ id, path, ...shown }) => shown),
    [
      { type: 'image', name: 'a.JPG', mimeType: 'image/jpeg', size: 3, dataUrl: 'data:image/jpeg;base64,anBn' },
      { type: 'image', name: 'big.png', mimeType: 'image/png', size: 20_000_000 },
      { type: 'image', name: 'pipe.png', mimeType: 'image/png', size: 0 },
      { type: 'file', name: 'b.yml', mimeType: 'application/octet-stream', size: 4 },
    ],
  )
  shell.system.picked = null
  assert.equal(await ask('tarvio:attach-files'), null)
})

test('of a photo that is too large for models, a smaller copy is shown', async () => {
  // Noise hardly compresses. 2,700 × 2,700 pixels of 3 bytes are 21,870,000 bytes, and compression
  // level 0 keeps the file above the 20,000,000 that the test needs.
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const photo = sharp({ create: { width: 2_700, height: 2_700, channels: 3, background: 'white', noise } })
  const picture = await photo.png({ compressionLevel: 0 }).toBuffer()
  shell.system.picked = [addFile('photo.png', picture)]
  const [chosen] = (await ask('tarvio:attach-files'))!
  const pasted = (await ask('tarvio:paste-image', `data:image/png;base64,${picture.toString('base64')}`))!
  // Pasted pictures are stored in the system's temporary folder and not in the test's own, so
  // removing that one afterwards would leave this file behind.
  rmSync(pasted.path)
  // The size remains that of the original, while the data is a JPEG copy; 5,000,000 characters of
  // base64 hold about 3.75 MB.
  for (const { size, dataUrl } of [chosen!, pasted]) {
    assert.ok(size! > 20_000_000)
    assert.match(dataUrl!.slice(0, 30), /^data:image\/jpeg;base64,/)
    assert.ok(dataUrl!.length < 5_000_000)
  }
})

test('pages reach only what their user has given them, and for ten minutes', async () => {
  const [text, picture] = [addFile('a.py', 'text'), addFile('a.png', 'png')]
  const link = join(folder, 'link.png')
  symlinkSync(picture, link)
  // Asked one after the other, so what is handed over to the system has a fixed order. The picture
  // is asked for through its link although the user picks the file itself: the grant has to hold
  // for the file behind the link.
  const answers = async () => [
    await ask('tarvio:open-file', text),
    await ask('dori:read-image-as-dataurl', link),
    await ask('dori:extract-file-text', text),
  ]
  const refused = { ok: false, error: 'file-not-approved' }
  assert.deepEqual(await answers(), [refused, null, null])
  shell.system.picked = [picture]
  await ask('tarvio:attach-files')
  shell.windows.fileGiven.emit(text) // dropped on the page
  const image = { dataUrl: 'data:image/png;base64,cG5n', mimeType: 'image/png', byteLength: 3 }
  assert.deepEqual(await answers(), [{ ok: true }, image, 'text'])
  assert.deepEqual(shell.system.handedOver, [text, text]) // shown in its folder, then opened
  now += 11 * MINUTE_MS
  // With the file gone and its grant expired, the text can come from nowhere but the texts that
  // DocumentTexts remembers.
  rmSync(text)
  assert.deepEqual(await answers(), [refused, null, 'text'], 'a document is sent long after it was attached')

  shell.windows.fileGiven.emit(picture)
  // The grant was renewed just before, so there is one to forget. The texts need their own call,
  // because a remembered text is answered even without a grant.
  pickedPaths.forgetPickedPaths()
  documentTexts.forgetTexts()
  assert.deepEqual(await answers(), [refused, null, null], 'somebody else has signed in')
})

const FIELD = '<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (Ada) /Rect [0 0 9 9] >>'
/**
 * The font is named but not embedded, so the reader has to know the character map itself. Its
 * codes are two bytes each: \212\313 in octal is 0x8ACB, which is 請.
 */
const JAPANESE_FONT = `/Subtype /Type0 /BaseFont /A /Encoding /UniJIS-UCS2-H /DescendantFonts [<< /Type /Font
  /Subtype /CIDFontType0 /BaseFont /A /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 2 >> >>]`
/**
 * The empty cell in the middle must keep its place, as in "Jan |  | 80", or 80 would move to
 * another column.
 */
const cells = ['Jan', '', '80'].map((text) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`)
const TABLE_ROW = `<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl>`
/**
 * One below the limit of 8,000. With "b" a text fits exactly; an emoji counts as two units in a
 * JavaScript string, so cutting at 8,000 would leave half of it, and it is dropped whole.
 */
const long = 'a'.repeat(7_999)
/**
 * A text of null means that nothing readable is found, while an empty file gives an empty text.
 * Names must differ between rows, since texts are remembered by path and a changed file is told by
 * its time and size alone.
 */
const documents: { what: string; name: string; content: string | Buffer; text: string | null }[] = [
  { what: 'a text that just fits', name: 'a.MD', content: `${long}b`, text: `${long}b` },
  {
    what: 'a longer one, cut between two characters',
    name: 'a.csv',
    content: `${long}😀`,
    text: `${long}\n[truncated]`,
  },
  { what: 'a PDF file', name: 'a.pdf', content: pdf('Hello'), text: 'Hello' },
  {
    what: 'one of many pages',
    name: 'long.pdf',
    content: pdf('Hi', 21),
    text: Array.from({ length: 21 }, (_, index) => `[Page ${index + 1}]\nHi`).join('\n'),
  },
  {
    what: 'a form, with what was filled in',
    name: 'form.pdf',
    content: pdf('Name').replace('/Resources', `/Annots [${FIELD}] /Resources`),
    text: 'Name\n[name: Ada]',
  },
  {
    what: 'a Japanese one without its fonts',
    name: 'japanese.pdf',
    content: pdf('\\212\\313\\154\\102\\146\\370').replace('/Subtype /Type1 /BaseFont /Helvetica', JAPANESE_FONT),
    text: '請求書',
  },
  {
    what: 'a Word document, whose lines and cells stay apart',
    name: 'a.docx',
    content: docx(`Ringstr. 5</w:t><w:br/><w:t>12345 Bonn</w:t></w:r></w:p>${TABLE_ROW}<w:p><w:r><w:t>Ada`),
    text: 'Ringstr. 5\n12345 Bonn\n\nJan |  | 80\n\nAda',
  },
  {
    what: 'one that unpacks to more than it seems',
    name: 'b.docx',
    content: docx('a'.repeat(110_000_000)),
    text: null,
  },
  { what: 'a program that is called a text', name: 'a.txt', content: '\x7fELF\0\0', text: null },
  { what: 'a web page that is called a PDF file', name: 'b.pdf', content: '<html>', text: null },
  { what: 'a PDF file that is called a Word document', name: 'c.docx', content: pdf('Hello'), text: null },
  { what: 'what Excel calls Unicode text', name: 'b.txt', content: Buffer.from('\ufeffé\t1', 'utf16le'), text: 'é\t1' },
  { what: 'an older list of Excel', name: 'old.csv', content: Buffer.from('Müller;1', 'latin1'), text: 'Müller;1' },
  { what: 'an empty file', name: 'empty.txt', content: '', text: '' },
  { what: 'a text without an ending', name: 'Dockerfile', content: 'FROM node', text: 'FROM node' },
  { what: 'a kind that nobody reads', name: 'a.rtf', content: 'text', text: null },
]
test('documents give their text, whatever they claim to be', async () => {
  for (const { what, name, content, text } of documents) {
    const path = addFile(name, content)
    shell.windows.fileGiven.emit(path)
    assert.equal(await ask('dori:extract-file-text', path), text, what)
  }
  // Neither is a regular file. Documents are read one after the other, so waiting for a pipe would
  // also hold up those attached later.
  const pipe = join(folder, 'pipe.txt')
  execFileSync('mkfifo', [pipe])
  for (const path of [pipe, folder]) {
    shell.windows.fileGiven.emit(path)
    assert.equal(await ask('dori:extract-file-text', path), null)
  }
})

test("where our reader finds no text, the user's Python may", async () => {
  // The program gets -c, the script and the path; this one prints the first and the third, which
  // shows what it was called with.
  programs.install('python3', `echo "$1 $3" | tail -c 100`)
  // A shell would replace $(id) with a command's output. The unchanged name in the answer shows
  // that the path arrives as an argument of its own. The single space in the document is trimmed
  // to nothing, which brings the fallback into play.
  const path = addFile('scanned $(id).pdf', pdf(' '))
  shell.windows.fileGiven.emit(path)
  assert.equal(await ask('dori:extract-file-text', path), `-c ${path}`)
})

test('pasted pictures get a file each, also two in one millisecond; what is no picture gets none', async () => {
  const paste = (dataUrl: string) => ask('tarvio:paste-image', dataUrl)
  // The plus sign in the subtype does not match the pattern for pasted pictures. The next one
  // matches but holds no bytes. Neither raises the count, so the first stored picture is still
  // number 1.
  assert.equal(await paste('data:image/svg+xml;base64,YQ=='), null)
  assert.equal(await paste('data:image/png;base64,'), null)
  const pictures = [await paste('data:image/png;base64,YQ=='), await paste('data:image/png;base64,Yg==')]
  const contents = pictures.map((picture) => readFileSync(picture!.path, 'utf8'))
  // Removed before anything is compared, so that a failing check leaves no files behind.
  for (const picture of pictures) rmSync(picture!.path)
  assert.deepEqual(contents, ['a', 'b'])
  assert.partialDeepStrictEqual(pictures, [
    { type: 'image', name: 'pasted image 1.png', mimeType: 'image/png', size: 1 },
    { name: 'pasted image 2.png', dataUrl: 'data:image/png;base64,Yg==' },
  ])
  // These letters stand for 3,750,000 zero bytes, which are no picture to make smaller; the data
  // has to come back as it was pasted.
  const large = `data:image/bmp;base64,${'A'.repeat(5_000_000)}`
  const ofOtherKind = (await paste(large))!
  rmSync(ofOtherKind.path)
  assert.equal(ofOtherKind.dataUrl, large)
})

test('a picture that is copied for a coding CLI stays what it is', async () => {
  // Each subtype with the ending expected for it: "+xml" is dropped and jpeg becomes jpg. The data
  // is "<svg>" for all four, since the bytes are stored without a look at them.
  for (const [type, ending] of Object.entries({ 'svg+xml': '.svg', tiff: '.tiff', jpeg: '.jpg', png: '.png' })) {
    const path = (await ask('dori:save-screenshot-temp', `data:image/${type};base64,PHN2Zz4=`, 'my drawing'))!
    const content = readFileSync(path, 'utf8')
    rmSync(path)
    assert.deepEqual([extname(path), content], [ending, '<svg>'])
  }
})
