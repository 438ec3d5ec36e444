/** The files of an unpacked repository, with the texts of those that may say something about an agent. */
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { encodingOf } from '../../../../window-bridge/text-encoding.ts'
import { type AgentFrontmatter, parseFrontmatter } from './frontmatter.ts'

const SKIPPED_FOLDERS = ['node_modules', '__pycache__', 'dist', 'build', '.git']
const READ_ENDINGS = /\.(md|json|ya?ml)$/i
const MAX_TEXT_BYTES = 262_144

export class RepoTree {
  /** By path; null for a file whose text was not read. Paths have slashes on every system. */
  readonly #texts = new Map<string, string | null>()
  readonly #headers = new Map<string, AgentFrontmatter>()
  readonly warnings: string[] = []
  #paths: string[] | undefined

  /** Looks around without holding up the app, however large the repository is. */
  static async read(rootDir: string): Promise<RepoTree> {
    const tree = new RepoTree()
    await tree.#readFolder(rootDir, '')
    return tree
  }

  get totalFiles(): number {
    return this.#texts.size
  }

  has(path: string): boolean {
    return this.#texts.has(path)
  }

  /** Those in `folder` and below it, for which `isWanted` holds, sorted. The folder ends in a slash; empty for all. */
  listFiles(folder: string, isWanted: (path: string) => boolean): string[] {
    this.#paths ??= [...this.#texts.keys()].sort()
    const [first, last] = [this.#findPlace(folder), this.#findPlace(`${folder}\uffff`)]
    return this.#paths.slice(first, last).filter(isWanted).sort(ORDER.compare)
  }

  readContent(path: string): string {
    const text = this.#texts.get(path)
    if (text === undefined) throw new Error(`no-such-file:${path}`)
    if (text === null) throw new Error('content-not-preloaded')
    return text
  }

  /** Of a markdown file; fails as `readContent` does. */
  readFrontmatter(path: string): AgentFrontmatter {
    return this.#headers.get(path) ?? parseFrontmatter(this.readContent(path))
  }

  /** A repository may hold thousands of plugins, each of which is looked for in its own folder. */
  #findPlace(path: string): number {
    const paths = this.#paths!
    let [low, high] = [0, paths.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (paths[middle]! < path) low = middle + 1
      else high = middle
    }
    return low
  }

  async #readFolder(rootDir: string, folder: string): Promise<void> {
    const entries = await readdir(join(rootDir, folder), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory() && !SKIPPED_FOLDERS.includes(entry.name)) await this.#readFolder(rootDir, path)
      else if (entry.isFile()) this.#texts.set(path, await this.#readText(rootDir, path))
    }
  }

  async #readText(rootDir: string, path: string): Promise<string | null> {
    if (!READ_ENDINGS.test(path)) return null
    try {
      const { size } = await stat(join(rootDir, path))
      if (size > MAX_TEXT_BYTES) {
        this.warnings.push(`oversized-file:${path}:${size}`)
        return null
      }
      const bytes = await readFile(join(rootDir, path))
      const text = new TextDecoder(encodingOf(bytes)).decode(bytes)
      if (/\.md$/i.test(path)) this.#headers.set(path, parseFrontmatter(text))
      return text
    } catch (error) {
      this.warnings.push(`preload-error:${path}:${errorMessage(error)}`)
      return null
    }
  }
}

const ORDER = new Intl.Collator()
