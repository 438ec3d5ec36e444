/** The user's files, with the user's own rights. What the system says of a failure goes to the model as it is. */
import { lstat, readdir, rename, rmdir, stat, unlink } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { ToolAttachment } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { binaryFileError } from '../../files/binary-file.ts'
import { extractDocumentText, isDocument, readScannedPages } from '../../files/document-text.ts'
import { findWrittenName } from '../../files/find-written-name.ts'
import { isPicture, readPicture } from '../../files/read-picture.ts'
import { readTextChunks } from '../../files/read-text-chunks.ts'
import { requireRegularFile, requireReplaceable } from '../../files/regular-file.ts'
import { withMarkForExcel } from '../../files/with-mark-for-excel.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { BuiltinTool, ToolArguments, ToolOutput, ToolTurn } from '../builtin-tool.ts'
import { contentOf, textOf } from './argument-values.ts'
import { cutWithNote } from './cut-with-note.ts'
import type { ToolExecutors } from './define-tools.ts'
import { expandPath } from './expand-path.ts'
import { fitsAnswer } from './fits-answer.ts'
import { keepWhole } from './keep-whole.ts'

/**
 * Counted in UTF-16 units, not bytes. The notes for cut texts spell the number out, so they have
 * to change with it.
 */
const MAX_TEXT_LENGTH = 10_000
/**
 * Also limits how many entries are looked up on disk; the total still counts all names.
 */
const ENTRIES_LISTED = 100
const READ_AT_ONCE = 1_048_576
/**
 * These are refused by name, before anything is read. Other binary files are noticed by a null
 * character near their beginning.
 */
const BINARY_ENDING = /\.(zip|gz|tar|exe|dmg|mp3|mp4|mov|wav|ico|woff|woff2|ttf|otf)$/i

type Dependencies = {
  homeFolder: string
  /** The user may want to open it now. */
  fileWritten: (path: string) => void
}

export function createFileTools({ homeFolder, fileWritten }: Dependencies) {
  // For a target that need not exist: the name stays as the model wrote it. `pathOf` goes on to
  // look for the spelling that is on disk, for paths that should be there already.
  const newPathOf = (value: unknown, turn: ToolTurn) => expandPath(textOf(value), homeFolder, turn)
  const pathOf = (value: unknown, turn: ToolTurn) => findWrittenName(newPathOf(value, turn))
  return {
    write_file: tellingFailure(async (args, turn) => {
      const path = pathOf(args['path'], turn)
      const written = await writeText(path, args['content'])
      // Reached only when the write succeeded, since `writeText` throws otherwise.
      fileWritten(path)
      return written
    }),
    read_file: tellingFailure(({ path }, turn) => readAsText(pathOf(path, turn), turn.signal)),
    move_file: tellingFailure(async (args, turn) => {
      const [from, to] = [pathOf(args['from'], turn), newPathOf(args['to'], turn)]
      // Has to come before `rename`, which replaces an existing file without asking.
      await requireFreePlace(from, to)
      await rename(from, to)
      return { success: true, from, to }
    }),
    delete_file: tellingFailure(async ({ path }, turn) => {
      const deleted = pathOf(path, turn)
      // `lstat` looks at a link itself, so a link to a folder is unlinked and the folder behind it
      // stays. `rmdir` takes only an empty folder; one with content fails, and the model is told
      // so.
      const isFolder = (await lstat(deleted)).isDirectory()
      await (isFolder ? rmdir(deleted) : unlink(deleted))
      return { success: true, deleted }
    }),
    async list_files({ path, show_hidden: showHidden }, turn) {
      try {
        // The `await` is needed: without it a rejection would leave the function past this
        // `catch`.
        return await listFolder(pathOf(path, turn) || homeFolder, Boolean(showHidden))
      } catch (error) {
        return { error: errorMessage(error) }
      }
    },
  } satisfies ToolExecutors
}

/**
 * Lets the tools throw wherever something is wrong: the rejection becomes an ordinary answer with
 * `success: false` and the message.
 */
function tellingFailure(execute: (args: ToolArguments, turn: ToolTurn) => Promise<ToolOutput>): BuiltinTool['execute'] {
  return (args, turn) => execute(args, turn).catch((error) => ({ success: false, error: errorMessage(error) }))
}

/** A move would replace what stands there, and nobody has agreed to lose it. */
async function requireFreePlace(from: string, to: string): Promise<void> {
  // A missing source throws here and ends the move, while a missing target is the normal case and
  // becomes null. With `lstat`, a broken link at the target also counts as something that stands
  // there.
  const [moved, standing] = [await lstat(from), await lstat(to).catch(() => null)]
  // Both numbers are compared because inode numbers are unique only within one device.
  const isSame = standing?.ino === moved.ino && standing.dev === moved.dev // where case does not count, to change the case
  if (standing && !isSame) throw new Error(`There is already a file or folder ${to}`)
}

async function writeText(path: string, content: unknown): Promise<ToolOutput> {
  if (!path) throw new Error('No path provided')
  // Some models call it `text`, and the file that stands there would be emptied.
  if (content === undefined || content === null) throw new Error('No content provided')
  await requireReplaceable(path)
  // The mark counts in the size: `Köln;1` is 7 bytes and becomes 10 with it. It must be decided
  // before the write, as the outcome depends on the file that stands there: `Köln,1` gives 7 bytes
  // in a new file, but 10 over a marked one.
  const text = withMarkForExcel(path, contentOf(content))
  writeFileAtomically(path, text)
  const size = Buffer.byteLength(text)
  return { success: true, path, size, message: `Wrote ${size} bytes to ${path}` }
}

async function readAsText(path: string, signal: AbortSignal): Promise<ToolOutput> {
  if (!path) throw new Error('No path provided')
  // Documents and pictures have readers of their own and must branch off before the checks for
  // binary content, which would refuse them.
  if (isDocument(path)) return readDocument(path)
  if (isPicture(path)) return showPicture(path)
  const { size } = await requireRegularFile(path)
  if (BINARY_ENDING.test(path)) throw binaryFileError(path, size)
  // `length` is the number of characters in the decoded text and is what the model gets as `size`.
  // The bytes on disk appear only in the binary error.
  const { start, length } = await readStart(path, signal)
  if (start.includes('\0')) throw binaryFileError(path, size)
  const content = cutWithNote(start, MAX_TEXT_LENGTH, '[... file truncated at 10000 chars]')
  return { success: true, path, size: length, ...noteRest(content, length), content }
}

async function showPicture(path: string): Promise<ToolOutput> {
  return { success: true, path, __image_attachments: [{ ...jpeg(basename(path), await readPicture(path)), path }] }
}

function jpeg(name: string, data: string): ToolAttachment {
  const mimeType = 'image/jpeg'
  return { type: 'image', name, mimeType, dataUrl: `data:${mimeType};base64,${data}` }
}

/** In front of the text: the end of so long an answer is cut off, and what is said there of its length is not the file's. */
function noteRest(content: string, length: number): { note?: string } {
  // Measured as JSON, so 6,000 quotes get the note although nothing was cut from them. A text cut
  // at 10,000 characters is above the limit of 9,500 in any case.
  if (fitsAnswer(content)) return {}
  const note = `Only the beginning of ${length} characters. Read the rest with execute_command, which shows 5000 at a time.`
  return { note }
}

/** The file may be larger than memory. One that is no text is not read to its end. */
async function readStart(path: string, signal: AbortSignal) {
  let start = ''
  let length = 0
  for await (const chunk of readTextChunks(path, { highWaterMark: READ_AT_ONCE, signal })) {
    // One character more than the limit is kept, so that a text of exactly 10,000 can be told from
    // a longer one. That is also why the test is `<=`: after exactly 10,000, the next chunk still
    // has to add one. Later chunks are only counted.
    if (length <= MAX_TEXT_LENGTH) start = (start + chunk).slice(0, MAX_TEXT_LENGTH + 1)
    // Leaving the loop also ends the reading. The length is then incomplete, but the caller throws
    // before using it.
    if (start.includes('\0')) break
    length += chunk.length
  }
  return { start, length }
}

async function readDocument(path: string): Promise<ToolOutput> {
  const kind = extname(path).slice(1)
  const text = await extractDocumentText(path).catch((error) => {
    throw new Error(`Could not extract ${kind.toUpperCase()} text: ${errorMessage(error)}`)
  })
  const start = cutWithNote(text, MAX_TEXT_LENGTH, '[... truncated at 10000 chars]')
  const content = start || `(no text extracted from ${kind.toUpperCase()})`
  const format = `${kind.toLowerCase()}-extracted`
  // False when the answer fits, and spreading false adds no fields. Otherwise the full `text` is
  // stored, not the shortened `content`, and its note lands in front of the content.
  const rest = !fitsAnswer(content) && (await keepWhole(text)) // no command reads on in the document itself
  const whole = { success: true, path, size: text.length, format, ...rest, content }
  // Pages are turned into pictures only when no text at all was found.
  if (text) return whole
  const { note, pages } = await readScannedPages(path)
  const pictures = pages.map((page, index) => jpeg(`${basename(path)}, page ${index + 1}`, page))
  return { ...whole, ...(note && { note, __image_attachments: pictures }) }
}

async function listFolder(path: string, showHidden: boolean): Promise<ToolOutput> {
  const names = (await readdir(path)).filter((name) => showHidden || !name.startsWith('.'))
  // The lookups run side by side, and each catches its own failure, so one bad entry cannot spoil
  // the list. `Promise.all` keeps the order of the names.
  const items = names.slice(0, ENTRIES_LISTED).map(async (name) => {
    try {
      // `stat` follows links, so a link to a folder is shown as a folder. Whatever is no folder is
      // called a file.
      const entry = await stat(`${path}/${name}`)
      return { name, type: entry.isDirectory() ? 'folder' : 'file', size: entry.size }
    } catch {
      return { name, type: 'unknown' } // a broken link, or gone by now
    }
  })
  const note = `Only ${ENTRIES_LISTED} are listed. Find others with search_files or execute_command.`
  // What stands behind a long list is cut off.
  return { path, total: names.length, ...(names.length > items.length && { note }), items: await Promise.all(items) }
}
