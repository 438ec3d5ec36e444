/** Reads single files of public repositories, and asks GitHub about them. */
import { outsideAddress } from '../../outside-address.ts'

const TIMEOUT_MS = 15_000

export type FetchedText = { ok: boolean; status: number; body: string }

export class GitHubFiles {
  readonly #fetch: typeof fetch

  constructor(fetchIt: typeof fetch) {
    this.#fetch = fetchIt
  }

  /** Of the branch `main`. Rejects when GitHub can't be reached. */
  read(repo: string, path: string): Promise<FetchedText> {
    const file = path.split('/').map(encodeURIComponent).join('/')
    return this.#fetchUrl(`https://raw.githubusercontent.com/${repo}/main/${file}`)
  }

  /** Of a path of its REST interface. */
  ask(path: string): Promise<FetchedText> {
    return this.#fetchUrl(`https://api.github.com${path}`)
  }

  async #fetchUrl(address: string): Promise<FetchedText> {
    const response = await this.#fetch(outsideAddress(address), { signal: AbortSignal.timeout(TIMEOUT_MS) })
    return { ok: response.ok, status: response.status, body: await response.text() }
  }
}

export function gitHubAddress(repo: string): string {
  return `https://github.com/${repo}`
}

/** undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
