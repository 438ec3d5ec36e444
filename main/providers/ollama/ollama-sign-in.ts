/** Whether the user can use Ollama's cloud, and the sign-in that Ollama's own program runs in the browser. */
import { spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Done } from '../../../window-bridge/providers.ts'
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { OllamaDaemon } from './ollama-daemon.ts'
import { FOREIGN_OLLAMA_TEXT, isOllamaForeign } from './ollama-fetch.ts'

const SIGN_IN_TIMEOUT_MS = 120_000
const SIGN_IN_POLL_MS = 1_000
const SIGN_IN_PAGE = /https:\/\/(www\.)?ollama\.com\/connect\S*/

const TIMED_OUT: Done = { success: false, error: 'Signin timed out' }

type Dependencies = {
  programs: LocalPrograms
  signIns: CliSignIns
  ollamaDaemon: Pick<OllamaDaemon, 'ensureOllamaDaemon' | 'refreshOllamaProviderModels'>
  openAddress: (url: string) => Promise<void>
  onSignedIn: () => void
}

export class OllamaSignIn {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async getOllamaInstallStatus(): Promise<{ installed: boolean; authenticated: boolean }> {
    const { programs, signIns, ollamaDaemon } = this.#dependencies
    const installed = programs.find('ollama') !== null
    // The refresh stores the daemon's answer about the account in the shared `signIns`, so it has
    // to end before `authenticated` is read below.
    if (installed) await ollamaDaemon.refreshOllamaProviderModels()
    return { installed, authenticated: signIns.ollama().authenticated }
  }

  async runOllamaSignin(): Promise<Done> {
    const { programs, ollamaDaemon, onSignedIn } = this.#dependencies
    const program = programs.find('ollama')
    if (!program) return { success: false, error: 'Ollama not installed' }
    // Who listens there names the page, and would have their own key signed in.
    if (await isOllamaForeign()) return { success: false, error: FOREIGN_OLLAMA_TEXT }
    await ollamaDaemon.ensureOllamaDaemon()
    // Taken before the program runs, so that one limit spans both steps: if the program needs 100
    // seconds, about 20 are left for the polling.
    const startedAt = performance.now()
    const answer = await this.#openSignInPage(program)
    if (!answer.success) return answer
    // Asks once before the first pause, so a user who has signed in already does not wait. The
    // limit is looked at only after a negative answer, and a sign-in seen late still counts.
    while (!(await this.getOllamaInstallStatus()).authenticated) {
      if (performance.now() - startedAt > SIGN_IN_TIMEOUT_MS) return TIMED_OUT
      await sleep(SIGN_IN_POLL_MS)
    }
    onSignedIn()
    return { success: true }
  }

  /** Ollama's program names the page, and most versions end before the user has signed in there. */
  #openSignInPage(program: string): Promise<Done> {
    const { programs, openAddress } = this.#dependencies
    return new Promise((resolve) => {
      const signIn = spawn(program, ['signin'], { env: programs.environmentFor(program) })
      // More than one event can arrive, as when the kill after the timeout is followed by `close`.
      // Only the first call decides the result, because a promise settles once.
      const settle = (result: Done) => {
        clearTimeout(timeout)
        resolve(result)
      }
      const timeout = setTimeout(() => {
        signIn.kill()
        settle(TIMED_OUT)
      }, SIGN_IN_TIMEOUT_MS)
      signIn.once('error', ({ message }) => settle({ success: false, error: message }))
      // `close` comes after the output streams have ended, so the page's address has been read by
      // then. A program ended by a signal has a null code and counts as failed.
      signIn.once('close', (code) => {
        settle(code === 0 ? { success: true } : { success: false, error: 'Signin failed' })
      })

      // Nobody reads the error output, but it must be drained: a full pipe would block the
      // program.
      signIn.stderr.resume()
      signIn.stdout.setEncoding('utf8').on('data', (text: string) => {
        const page = SIGN_IN_PAGE.exec(text)
        if (page) openAddress(page[0]).catch(() => {}) // the program opens it too
      })
    })
  }
}
