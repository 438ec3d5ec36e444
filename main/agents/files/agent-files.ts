/**
 * What the user does with the files of an agent. Nothing here leaves the agent's folder, except through links that lie in it.
 * Each call waits for the one before, and what is refused or fails is answered as that, without a reason.
 */
import { constants, type Dirent } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, readFile, rename, rm, rmdir, stat, unlink } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import type {
  AgentFileBytes,
  AgentFileText,
  AgentFileWritten,
  AgentFsEntry,
} from '../../../window-bridge/agent-files.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { encodingOf } from '../../../window-bridge/text-encoding.ts'
import { hasChangedSince, readFileVersion } from '../../files/file-version.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { writeLargeFileAtomically } from '../../files/write-file-atomically.ts'

const AGENT_FS_MAX_READ_BYTES = 5_000_000
const FILES_AT_ONCE = 32
const NO_STATS = { size: 0, mtimeMs: 0 }

type Success = { success: boolean }

type Dependencies = {
  /** Of the account that is signed in now. */
  locateAgentsFolder: () => string
  /** A file or folder was written, deleted or moved. */
  onChange: (agentId: string, path: string) => void
  log: (message: string) => void
}

export class AgentFiles {
  readonly #dependencies: Dependencies
  #lastWork: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  listDir(agentId: string, path: string): Promise<AgentFsEntry[]> {
    return this.#work(agentId, [path], [], async (folder) => {
      const describe = async (entry: Dirent): Promise<AgentFsEntry> => {
        const { size, mtimeMs: modifiedAt } = await stat(join(folder, entry.name)).catch(() => NO_STATS)
        return { name: entry.name, isDirectory: entry.isDirectory(), size, modifiedAt }
      }
      const found = await readdir(folder, { withFileTypes: true })
      const entries: AgentFsEntry[] = []
      while (entries.length < found.length) {
        const next = found.slice(entries.length, entries.length + FILES_AT_ONCE)
        entries.push(...(await Promise.all(next.map(describe))))
      }
      const { compare } = new Intl.Collator()
      return entries.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name))
    })
  }

  readText(agentId: string, path: string): Promise<AgentFileText | null> {
    return this.#read(agentId, path, (bytes) => ({
      content: new TextDecoder(encodingOf(bytes), { ignoreBOM: true }).decode(bytes),
    }))
  }

  readBase64(agentId: string, path: string): Promise<AgentFileBytes | null> {
    return this.#read(agentId, path, (bytes) => ({ base64: bytes.toString('base64') }))
  }

  /** With the `version` that the text was made from, it does not take the place of what others have written since. */
  async write(
    agentId: string,
    path: string,
    content: string | Uint8Array,
    version?: string,
  ): Promise<AgentFileWritten> {
    let hasChanged = false
    let written = ''
    const { success } = await this.#change(agentId, [path], async (file) => {
      hasChanged = typeof version === 'string' && hasChangedSince(file, version)
      if (hasChanged) throw new Error('Others have written the file')
      await writeLargeFileAtomically(file, content)
      written = readFileVersion(file)
    })
    return success ? { success, version: written } : { success: false, hasChanged }
  }

  createDir(agentId: string, path: string): Promise<Success> {
    const failed: Success = { success: false }
    return this.#work(agentId, [path], failed, async (folder) => {
      await mkdir(folder, { recursive: true })
      return { success: true }
    })
  }

  delete(agentId: string, path: string): Promise<Success> {
    return this.#change(agentId, [path], async (target) => {
      if ((await lstat(target)).isDirectory()) await emptyFolder(target)
      await rm(target, { recursive: true, maxRetries: 3 }) // somebody may have written there meanwhile
    })
  }

  /** Never replaces another file. */
  rename(agentId: string, from: string, to: string): Promise<Success> {
    return this.#change(agentId, [from, to], async (source, destination) => {
      const moved = await lstat(source)
      const existing = await lstat(destination).catch(() => null)
      // Where names may differ in case only, a change of case finds the file itself.
      if (existing && (existing.ino !== moved.ino || existing.dev !== moved.dev)) throw new Error('The name is taken')
      await mkdir(dirname(destination), { recursive: true })
      await rename(source, destination)
    })
  }

  /** `chooseFiles` answers null when the user thinks better of it. */
  async pickAndCopy(
    agentId: string,
    path: string,
    chooseFiles: () => Promise<string[] | null>,
  ): Promise<Success & { copied: string[] }> {
    const folder = await this.#work(agentId, [path], null, async (located) => {
      await mkdir(located, { recursive: true })
      return located
    })
    if (!folder) return { success: false, copied: [] }
    const chosen = (await chooseFiles()) ?? []
    return this.#inTurn(async () => {
      const copied: string[] = []
      for (const source of chosen) {
        try {
          copied.push(await copyUnderFreeName(source, folder))
        } catch (error) {
          this.#dependencies.log(`copy failed: ${source} → ${errorMessage(error)}`)
        }
      }
      return { success: true, copied }
    })
  }

  #read<Content extends object>(
    agentId: string,
    path: string,
    decode: (bytes: Buffer) => Content,
  ): Promise<(Content & { size: number; modifiedAt: number; version: string }) | null> {
    return this.#work(agentId, [path], null, async (file) => {
      const stats = await stat(file)
      if (!stats.isFile() || stats.size > AGENT_FS_MAX_READ_BYTES) return null
      const version = readFileVersion(file)
      return { ...decode(await readFile(file)), size: stats.size, modifiedAt: stats.mtimeMs, version }
    })
  }

  /** The agent's folder itself is not to be written, deleted or moved. */
  #change(agentId: string, paths: string[], change: (...located: string[]) => Promise<void>): Promise<Success> {
    const failed: Success = { success: false }
    if (paths.some((path) => this.#locate(agentId, path) === this.#locate(agentId, ''))) return Promise.resolve(failed)
    return this.#work(agentId, paths, failed, async (...located) => {
      await change(...located)
      for (const path of paths) this.#tellChange(agentId, path)
      return { success: true }
    })
  }

  /** The change was made, whatever follows from it. */
  #tellChange(agentId: string, path: string) {
    try {
      this.#dependencies.onChange(agentId, path)
    } catch (error) {
      this.#dependencies.log(`what follows from a change of ${path} failed: ${errorMessage(error)}`)
    }
  }

  #work<Answer>(
    agentId: string,
    paths: string[],
    refusal: Answer,
    work: (...located: string[]) => Promise<Answer>,
  ): Promise<Answer> {
    const located = paths.map((path) => this.#locate(agentId, path)).filter((path) => path !== null)
    if (located.length < paths.length) return Promise.resolve(refusal)
    return this.#inTurn(() => work(...located).catch(() => refusal))
  }

  #inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const done = this.#lastWork.then(work)
    this.#lastWork = done
    return done
  }

  /** null for what would lead out of the agent's folder. */
  #locate(agentId: string, path: string): string | null {
    if (!isFileName(agentId) || path.includes('\0') || path.split(/[\\/]/).includes('..')) return null
    const folder = resolve(this.#dependencies.locateAgentsFolder(), agentId)
    const located = resolve(folder, path)
    return located === folder || located.startsWith(folder + sep) ? located : null
  }
}

/**
 * In small groups: `rm` would begin with all files at once, and thousands of them hold up the app. What can't be called by its
 * name, as files from old archives, is left to it.
 */
async function emptyFolder(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true })
  const pathOf = ({ name }: Dirent) => join(folder, name)
  for (const inner of entries.filter((entry) => entry.isDirectory()).map(pathOf)) {
    await emptyFolder(inner)
    await rmdir(inner).catch(() => {})
  }
  const files = entries.filter((entry) => !entry.isDirectory()).map(pathOf)
  while (files.length > 0) await Promise.all(files.splice(-FILES_AT_ONCE).map((file) => unlink(file).catch(() => {})))
}

/** Answers the name, which gets a number when it is taken: `report (1).txt`. */
async function copyUnderFreeName(source: string, folder: string): Promise<string> {
  const name = basename(source)
  const ending = name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.')) : ''
  const stem = name.slice(0, name.length - ending.length)
  for (let number = 0; ; number++) {
    const free = number === 0 ? name : `${stem} (${number})${ending}`
    try {
      await copyFile(source, join(folder, free), constants.COPYFILE_EXCL)
      return free
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
