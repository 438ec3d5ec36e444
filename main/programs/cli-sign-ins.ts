/** Whether the user has signed in to the command-line tools that the app drives. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../window-bridge/shapes.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import type { LocalPrograms } from './local-programs.ts'

export type ToolAuthState = { authenticated: boolean /** What the answer rests on. */; source: string }

const STATUS_TIMEOUT_MS = 5_000

type Dependencies = { homeFolder: string; environment: NodeJS.ProcessEnv; programs: LocalPrograms }

export class CliSignIns {
  readonly #dependencies: Dependencies
  /** As Claude Code has last said it; the pages ask it at each start. Until then it is taken for signed in. */
  isSignedOutOfClaude = false
  /** As the Ollama that runs has last said it. */
  isSignedInToOllama: boolean | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Claude Code knows best itself, because it may keep its credentials in the system's keyring. */
  async claude(program: string | null): Promise<ToolAuthState> {
    const loggedIn = program ? await this.askClaude(program) : undefined
    if (typeof loggedIn === 'boolean') return { authenticated: loggedIn, source: 'claude auth status' }

    const { environment } = this.#dependencies
    const files = [
      join(environment.CLAUDE_CONFIG_DIR || this.#inHome('.claude'), '.credentials.json'),
      this.#inHome('.config/claude/credentials'),
      this.#inHome('.claude/credentials.json'),
    ]
    const existing = files.find((path) => existsSync(path))
    return { authenticated: existing !== undefined, source: existing ?? files[0]! }
  }

  /** Answers at once. */
  mayRun(cli: 'claude' | 'codex' | 'gemini'): boolean {
    if (!this.#dependencies.programs.find(cli)) return false
    return cli === 'claude' ? !this.isSignedOutOfClaude : this[cli]().authenticated
  }

  codex(): ToolAuthState {
    const { environment } = this.#dependencies
    const source = join(environment.CODEX_HOME || this.#inHome('.codex'), 'auth.json')
    if (readJsonFile(source).ok) return { authenticated: true, source }
    return environment.OPENAI_API_KEY
      ? { authenticated: true, source: 'OPENAI_API_KEY' }
      : { authenticated: false, source }
  }

  gemini(): ToolAuthState {
    return { authenticated: existsSync(this.#inHome('.gemini/oauth_creds.json')), source: 'gemini-oauth-creds' }
  }

  /** Ollama makes its key when it first starts, so that only its own word is certain. */
  ollama(): ToolAuthState {
    const authenticated = this.isSignedInToOllama ?? existsSync(this.#inHome('.ollama/id_ed25519'))
    return { authenticated, source: 'ollama-ed25519-key' }
  }

  /** Undefined when the installed version does not know the question. */
  async askClaude(program: string): Promise<boolean | undefined> {
    const { output } = await this.#dependencies.programs.run(program, ['auth', 'status'], STATUS_TIMEOUT_MS)
    try {
      const status: unknown = JSON.parse(output)
      if (isRecord(status) && typeof status.loggedIn === 'boolean') {
        this.isSignedOutOfClaude = !status.loggedIn
        return status.loggedIn
      }
    } catch {
      // An older version takes the words for a prompt or refuses them.
    }
    return undefined
  }

  #inHome(path: string) {
    return join(this.#dependencies.homeFolder, path)
  }
}
