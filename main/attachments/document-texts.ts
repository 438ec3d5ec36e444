/** The text of attached documents, as far as a prompt has room for it. */
import { extname } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import type { PickedPaths } from '../app/picked-paths.ts'
import { markCut } from '../cut-text.ts'
import { extractDocumentText, isDocument } from '../files/document-text.ts'
import { readTextChunks } from '../files/read-text-chunks.ts'
import { requireRegularFile } from '../files/regular-file.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'

const MAX_TEXT_LENGTH = 8_000
/** No character takes more. */
const MAX_TEXT_BYTES = MAX_TEXT_LENGTH * 4
const KNOWN_TEXTS = 200

/** For documents that our own reader finds no text in: the user's Python may have a library that does. */
type Fallback = { name: string; script: string; timeoutMs: number }
const PDF_FALLBACK: Fallback = {
  name: 'python3/PyPDF2',
  timeoutMs: 15_000,
  script: `
import subprocess, sys
path = sys.argv[1]
try:
    from PyPDF2 import PdfReader
    pages = PdfReader(path).pages
    text = "\\n".join(pages[number].extract_text() for number in range(min(20, len(pages))))
except Exception:
    text = subprocess.run(["textutil", "-convert", "txt", "-stdout", path], capture_output=True, text=True).stdout
print(text[:${MAX_TEXT_LENGTH + 1}])`,
}
const DOCX_FALLBACK: Fallback = {
  name: 'python-docx',
  timeoutMs: 10_000,
  script: `
import docx, sys, zipfile
if any(file.file_size > 100_000_000 for file in zipfile.ZipFile(sys.argv[1]).infolist()):
    sys.exit("The document is too large")
text = "\\n".join(paragraph.text for paragraph in docx.Document(sys.argv[1]).paragraphs)
print(text[:${MAX_TEXT_LENGTH + 1}])`,
}

type Dependencies = {
  pickedPaths: Pick<PickedPaths, 'isPickedPathGranted'>
  programs: Pick<LocalPrograms, 'run'>
  log: (message: string) => void
}

export class DocumentTexts {
  readonly #dependencies: Dependencies
  /** By path, the longest known first. */
  readonly #known = new Map<string, { version: string; text: Promise<string | null> }>()
  /** One document after the other, since a hundred may be attached at once. */
  #lastReading: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * null for what the user has not given to the app, and for what holds no text that can be read. To be called once when a
   * document is attached: its text then stays known, while the right to read it may have ended before the prompt is sent.
   */
  async extractFileText(path: string): Promise<string | null> {
    const { pickedPaths, log } = this.#dependencies
    try {
      if (!pickedPaths.isPickedPathGranted(path)) return (await this.#known.get(path)?.text) ?? null
      const { mtimeMs, size } = await requireRegularFile(path)
      const version = `${mtimeMs} ${size}`
      const known = this.#known.get(path)
      return await (known?.version === version ? known.text : this.#read(path, version))
    } catch (error) {
      log(`unexpected failure: ${errorMessage(error)}`)
      return null
    }
  }

  /** For the next user, who has attached nothing yet. */
  forgetTexts(): void {
    this.#known.clear()
  }

  #read(path: string, version: string): Promise<string | null> {
    const text = this.#lastReading.then(() => this.#readNow(path))
    this.#lastReading = text.catch(() => {})
    this.#known.delete(path)
    this.#known.set(path, { version, text })
    if (this.#known.size > KNOWN_TEXTS) this.#known.delete(this.#known.keys().next().value!)
    return text
  }

  async #readNow(path: string): Promise<string | null> {
    const ending = extname(path).toLowerCase()
    if (isDocument(path)) return this.#extract(path, ending === '.pdf' ? PDF_FALLBACK : DOCX_FALLBACK)
    if (ending === '.rtf') return null // the beginning of such a file says how its letters look
    const text = (await Array.fromAsync(readTextChunks(path, { end: MAX_TEXT_BYTES }))).join('')
    return text.includes('\0') ? null : markCut(text, MAX_TEXT_LENGTH) // whatever the file is called, no text holds that
  }

  async #extract(path: string, fallback: Fallback): Promise<string | null> {
    const { programs, log } = this.#dependencies
    try {
      const text = (await extractDocumentText(path, MAX_TEXT_LENGTH)).trim()
      if (text) return markCut(text, MAX_TEXT_LENGTH)
    } catch (error) {
      log(errorMessage(error))
    }
    const answer = await programs.run('python3', ['-c', fallback.script, path], fallback.timeoutMs)
    if (!answer.ok) log(`${fallback.name} fallback failed: ${answer.error}`)
    return answer.ok && answer.output.trim() ? markCut(answer.output.trim(), MAX_TEXT_LENGTH) : null
  }
}
