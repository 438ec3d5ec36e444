import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TabAttachment } from '../../window-bridge/prompt-context.ts'
import { readPictureFile } from './chosen-files.ts'

/** Other subtypes, such as that of SVG, hold more than letters and digits. */
const HEAD = /^data:image\/(\w+);base64,/
const HEAD_OF_ANY = /^data:image\/([\w.+-]+);base64,/
/** Page titles may be longer than a file's name can be. */
const MAX_NAME_LENGTH = 60

/** Gives each pasted picture a file, since coding CLIs read pictures by their path. */
export class PastedImages {
  readonly #now: () => number
  #count = 0

  constructor(now: () => number) {
    this.#now = now
  }

  /** null for what is no picture. */
  async storePastedImage(dataUrl: string): Promise<TabAttachment | null> {
    const [head, subtype] = HEAD.exec(dataUrl) ?? []
    if (!head) return null
    const content = Buffer.from(dataUrl.slice(head.length), 'base64')
    if (content.length === 0) return null
    const path = await writeNewFile(join(tmpdir(), `tarvio-paste-${this.#now()}`), `.${subtype}`, content)
    const smaller = await readPictureFile(path).catch(() => null) // of a kind that can't be made smaller
    const name = `pasted image ${++this.#count}.${subtype}`
    const mimeType = `image/${subtype}`
    const size = content.length
    return { id: randomUUID(), type: 'image', name, path, mimeType, dataUrl: smaller?.dataUrl ?? dataUrl, size }
  }

  /** For a picture that a coding CLI is to look at, such as one of a browser's tab. Answers its path. */
  saveScreenshot(dataUrl: string, name: string): Promise<string> {
    const [head = '', subtype = 'jpeg'] = HEAD_OF_ANY.exec(dataUrl) ?? []
    const stem = join(
      tmpdir(),
      `tarvio-screenshot-${name.slice(0, MAX_NAME_LENGTH).replace(/[^a-zA-Z0-9]/g, '-')}-${this.#now()}`,
    )
    const ending = `.${subtype.replace('jpeg', 'jpg').replace('+xml', '')}`
    return writeNewFile(stem, ending, Buffer.from(dataUrl.slice(head.length), 'base64'))
  }
}

/** Two pictures may be pasted in the same millisecond. */
async function writeNewFile(stem: string, ending: string, content: Buffer): Promise<string> {
  for (let number = 1; ; number++) {
    const path = number === 1 ? stem + ending : `${stem}-${number}${ending}`
    try {
      await writeFile(path, content, { flag: 'wx', mode: 0o600 })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
