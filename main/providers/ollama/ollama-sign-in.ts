/** Whether the user can use Ollama's cloud, and the sign-in that Ollama's own program runs in the browser. */
import { spawn } from 'node:child_process'
import type { Done } from '../../../window-bridge/providers.ts'
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { FOREIGN_OLLAMA_TEXT, isOllamaForeign } from './ollama-fetch.ts'

const SIGN_IN_TIMEOUT_MS = 120_000
const SIGN_IN_PAGE = /https:\/\/(www\.)?ollama\.com\/connect\S*/

type Dependencies = {
  programs: LocalPrograms
  signIns: CliSignIns
  openAddress: (url: string) => Promise<void>
  onSignedIn: () => void
}

export class OllamaSignIn {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getOllamaInstallStatus(): { installed: boolean; authenticated: boolean } {
    const { programs, signIns } = this.#dependencies
    return { installed: programs.find('ollama') !== null, authenticated: signIns.ollama().authenticated }
  }

  async runOllamaSignin(): Promise<Done> {
    const { programs, openAddress, onSignedIn } = this.#dependencies
    const program = programs.find('ollama')
    if (!program) return { success: false, error: 'Ollama not installed' }
    // Who listens there names the page, and would have their own key signed in.
    if (await isOllamaForeign()) return { success: false, error: FOREIGN_OLLAMA_TEXT }
    return new Promise((resolve) => {
      const signIn = spawn(program, ['signin'], { env: programs.environmentFor(program) })
      const settle = (result: Done) => {
        clearTimeout(timeout)
        resolve(result)
      }
      const timeout = setTimeout(() => {
        signIn.kill()
        settle({ success: false, error: 'Signin timed out' })
      }, SIGN_IN_TIMEOUT_MS)
      signIn.once('error', ({ message }) => settle({ success: false, error: message }))
      signIn.once('close', (code) => {
        if (code === 0) onSignedIn()
        settle(code === 0 ? { success: true } : { success: false, error: 'Signin failed' })
      })

      signIn.stderr.resume()
      signIn.stdout.setEncoding('utf8').on('data', (text: string) => {
        const page = SIGN_IN_PAGE.exec(text)
        if (page) openAddress(page[0]).catch(() => {}) // the program opens it too
      })
    })
  }
}
