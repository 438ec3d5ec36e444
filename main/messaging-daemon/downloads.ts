/** Files that people send. Their names come from strangers, so each gets one of our own, and the given one stays a text. */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { extname, join } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import { writeLargeFileAtomically } from '../files/write-file-atomically.ts'
import type { ExternalMediaItem } from '../messaging/daemon-contract.ts'
import type { Connector, InboundFile } from './connector.ts'

const ENDINGS: Record<InboundFile['kind'], string> = { image: '.jpg', audio: '.ogg', video: '.mp4', doc: '.bin' }
/** For files without a name, as recordings and pictures mostly are. */
const ENDINGS_BY_TYPE: Record<string, string> = {
  'application/pdf': '.pdf',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': '.docx',
  'text/plain': '.txt',
  'audio/mp4': '.m4a',
  'audio/mpeg': '.mp3',
  'image/png': '.png',
}

type Dependencies = { folder: string; log: (message: string) => void }

export class Downloads {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What can't be fetched has no path in the answer. */
  fetchAll(connector: Connector, files: InboundFile[]): Promise<ExternalMediaItem[]> {
    return Promise.all(
      files.map(async ({ reference, ...file }) => {
        const filePath = reference ? await this.#fetch(connector, file, reference) : null
        return { ...file, ...(filePath && { filePath }) }
      }),
    )
  }

  async #fetch(connector: Connector, file: InboundFile, reference: string): Promise<string | null> {
    const { folder, log } = this.#dependencies
    try {
      const bytes = await connector.download(reference)
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      const path = join(folder, `${randomUUID()}${endingOf(file)}`)
      await writeLargeFileAtomically(path, bytes)
      return path
    } catch (error) {
      log(`a file could not be downloaded: ${errorMessage(error)}`)
      return null
    }
  }
}

/** Whoever reads the file goes by its ending. */
function endingOf({ kind, filename = '', mimeType = '' }: InboundFile): string {
  const given = extname(filename).toLowerCase()
  if (/^\.[a-z0-9]{1,8}$/.test(given)) return given
  return Object.hasOwn(ENDINGS_BY_TYPE, mimeType) ? ENDINGS_BY_TYPE[mimeType]! : ENDINGS[kind]
}
