/**
 * The accounts behind the coding CLIs of this computer: whether each program is there and signed in, and the sign-in that
 * the program itself runs in the user's browser.
 */
import type { CliAuthResult, CliCheckResult } from '../../window-bridge/local-clis.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { GeminiCliSignIn } from '../app/sign-in/google/gemini-cli-sign-in.ts'
import type { SyncUnifiedSkills } from '../app/skill-sync.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'

/**
 * Two minutes, because the program waits for a person to work through a page in the browser.
 * #runSignIn hands it to programs.run, and a run that reaches it is reported as 'Authentication
 * timed out'.
 */
const SIGN_IN_TIMEOUT_MS = 120_000

type Dependencies = {
  programs: LocalPrograms
  signIns: CliSignIns
  geminiCliSignIn: GeminiCliSignIn
  /** A CLI that is signed in gets the user's skills. */
  syncUnifiedSkills: SyncUnifiedSkills
  openExternal: (url: string) => Promise<void>
  logMain: (message: string) => void
}

export class CliAccounts {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Looks for the program first, since signIns.claude needs its path. A missing program is told as
   * setup still going on, not as a failed check.
   */
  async checkClaudeCode(): Promise<CliCheckResult> {
    const path = await this.#find('claude')
    if (!path) {
      return { installed: false, error: 'Claude setup is still finishing in Tarvio.', authenticated: false }
    }
    const { authenticated } = await this.#dependencies.signIns.claude(path)
    // The skills go out on a mere check as well, so an account that was signed in outside this
    // class, say in a terminal, gets them too.
    if (authenticated) this.#dependencies.syncUnifiedSkills('claude-check')
    return { installed: true, path, authenticated }
  }

  async signInToClaudeCode(): Promise<CliAuthResult> {
    const path = await this.#find('claude')
    if (!path) return { success: false, error: 'Claude setup is still finishing. Try again when setup completes.' }
    const failure = await this.#runSignIn(path, ['auth', 'login'])
    if (failure) return failure
    // Asked only after the run has ended, as its end doesn't show whether the user signed in.
    // There are three answers: undefined means that none could be had and gives an error, false
    // gives a failure without an error text, and true sends the skills out.
    const loggedIn = await this.#dependencies.signIns.askClaude(path)
    if (loggedIn === undefined) return { success: false, error: 'Authentication check failed' }
    if (loggedIn) this.#dependencies.syncUnifiedSkills('claude-auth')
    return { success: loggedIn }
  }

  async checkCodex(): Promise<CliCheckResult> {
    const path = await this.#find('codex')
    if (!path) return { installed: false }
    const { authenticated } = this.#dependencies.signIns.codex()
    if (authenticated) this.#dependencies.syncUnifiedSkills('codex-check')
    return { installed: true, path, authenticated }
  }

  async signInToCodex(): Promise<CliAuthResult> {
    const path = await this.#find('codex')
    if (!path) return { success: false, error: 'ChatGPT setup is still finishing. Try again when setup completes.' }
    const failure = await this.#runSignIn(path, ['login'])
    if (failure) return failure
    // Read again after the run, since the state from before it would miss the new sign-in.
    const { authenticated } = this.#dependencies.signIns.codex()
    if (!authenticated) return { success: false, error: 'Authentication was not completed' }
    this.#dependencies.syncUnifiedSkills('codex-auth')
    return { success: true }
  }

  async checkGemini(): Promise<CliCheckResult> {
    const { geminiCliSignIn, syncUnifiedSkills, logMain } = this.#dependencies
    const path = await this.#find('gemini')
    if (!path) return { installed: false, authenticated: false }
    const authenticated = geminiCliSignIn.hasGeminiCliCredentials()
    if (authenticated) {
      // A failure to select the sign-in method is only logged: the credentials are there, so the
      // account still counts as authenticated and gets the skills.
      try {
        geminiCliSignIn.selectGeminiOAuthPersonal()
      } catch (error) {
        logMain(`[gemini] the CLI may ask how to sign in: ${errorMessage(error)}`)
      }
      syncUnifiedSkills('gemini-check')
    }
    return { installed: true, authenticated, path }
  }

  async signInToGemini(): Promise<CliAuthResult> {
    const { geminiCliSignIn, openExternal, syncUnifiedSkills } = this.#dependencies
    const path = await this.#find('gemini')
    if (!path) return { success: false, error: 'Gemini setup is still finishing. Try again when setup completes.' }
    // Unlike the other two, this doesn't go through #runSignIn. The path found above only proves
    // that the program is there, and openExternal is handed over for the browser.
    const result = await geminiCliSignIn.signInGeminiCli({ openExternal })
    if (result.success) syncUnifiedSkills('gemini-auth')
    return result
  }

  #find(program: string) {
    return this.#dependencies.programs.findWithLoginShell(program)
  }

  /** Null when the program came to an end; whether the user has signed in by then is for the caller to ask. */
  async #runSignIn(program: string, args: string[]): Promise<CliAuthResult | null> {
    const run = await this.#dependencies.programs.run(program, args, SIGN_IN_TIMEOUT_MS)
    // A run with the reason 'failed' counts as ended, just like one that is ok. In signInToCodex
    // both lead on to signIns.codex(), which decides. Other reasons return a failure at once, and
    // the caller passes it on without asking for the sign-in.
    if (run.ok || run.reason === 'failed') return null
    return { success: false, error: run.reason === 'timed-out' ? 'Authentication timed out' : run.error }
  }
}
