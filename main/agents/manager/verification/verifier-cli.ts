/** Puts a question to whichever coding CLI the user has signed in to. It may not act: the question holds what others have written. */
import { existsSync, mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { LocalExecutors } from '../../../cli/local-runs/local-executors.ts'
import type { CliSignIns } from '../../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'

const CHOICE_TIME_MS = 30_000
const TIMEOUT_S = 60

/**
 * Ties each CLI to the executor method that runs it and the model it is given. The names and the
 * executors needed below are derived from this table, but the order of preference stands apart in
 * #findVerifierCli.
 */
const CLIS = {
  claude: { execute: 'executeClaudeLocal', model: 'claude-sonnet-4-6' },
  codex: { execute: 'executeCodexLocal', model: 'gpt-5.5' },
  gemini: { execute: 'executeGeminiLocal', model: 'gemini-2.5-flash' },
} as const

type CliName = keyof typeof CLIS

type Dependencies = {
  localExecutors: Pick<LocalExecutors, (typeof CLIS)[CliName]['execute']>
  programs: Pick<LocalPrograms, 'findWithLoginShell'>
  signIns: Pick<CliSignIns, 'codex' | 'gemini'>
  homeFolder: string
  now: () => number
  log: (message: string) => void
}

export class VerifierCli {
  readonly #dependencies: Dependencies
  /** Looking for programs takes its time. */
  #choice: { cli: Promise<CliName | null>; madeAt: number } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Empty when there is no CLI, or it has nothing to say. */
  async ask(prompt: string): Promise<string> {
    const { localExecutors, log } = this.#dependencies
    const cli = await this.#pickVerifierCli()
    if (!cli) return ''
    const { execute, model } = CLIS[cli]
    // Each question gets a new, empty working folder, so the CLI does not start inside a project
    // of the user.
    const cwd = mkdtempSync(join(tmpdir(), 'tarvio-verifier-'))
    try {
      const options = { cwd, model, timeoutSec: TIMEOUT_S, verifyOnly: true }
      const agent = { agentId: 'verifier', agentName: 'verifier', sessionId: null }
      const { success, finalAnswer } = await localExecutors[execute](prompt, options, agent)
      // An unsuccessful run counts as no answer. If the executor rejects instead, the error
      // reaches the caller once the folder is removed.
      return success ? finalAnswer : ''
    } finally {
      // A folder that can't be removed is only logged; a rejection here would take the place of
      // the answer.
      await rm(cwd, { recursive: true, force: true }).catch((error) =>
        log(`[VERIFY] ${cwd} was not removed: ${errorMessage(error)}`),
      )
    }
  }

  #pickVerifierCli(): Promise<CliName | null> {
    const now = this.#dependencies.now()
    if (!this.#choice || now - this.#choice.madeAt >= CHOICE_TIME_MS) {
      // The promise is kept, not its result, so questions that arrive during a search share it.
      // Finding no CLI is remembered for the same 30 seconds, counted from the start of the
      // search.
      this.#choice = { cli: this.#findVerifierCli(), madeAt: now }
    }
    return this.#choice.cli
  }

  async #findVerifierCli(): Promise<CliName | null> {
    const { programs, signIns, homeFolder } = this.#dependencies
    const isSignedIn: Record<CliName, () => boolean> = {
      claude: () => existsSync(join(homeFolder, '.claude', '.credentials.json')),
      codex: () => signIns.codex().authenticated,
      gemini: () => signIns.gemini().authenticated,
    }
    for (const cli of ['claude', 'codex', 'gemini'] as const) {
      // The sign-in is checked first, which spares the login shell for CLIs that can't be used
      // anyway. A search that fails counts as not found, and the next CLI gets its turn.
      if (isSignedIn[cli]() && (await programs.findWithLoginShell(cli).catch(() => null))) return cli
    }
    return null
  }
}
