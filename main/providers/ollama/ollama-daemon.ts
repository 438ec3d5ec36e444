/**
 * The Ollama program on the user's machine, which serves local models and hands calls on to Ollama's cloud. The app uses the
 * daemon that runs, starts one where there is none, and ends only the one that it has started.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { ForeignPortError } from '../../own-port.ts'
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { spawnWithApp } from '../../programs/spawn-with-app.ts'
import { OLLAMA_ADDRESS } from '../builtin-providers.ts'
import type { ProviderManager } from '../provider-manager.ts'

const PROBE_TIMEOUT_MS = 2_000
const START_TIMEOUT_MS = 10_000
const START_POLL_MS = 500
const FORCE_AFTER_MS = 3_000
const ANSWER_TIMEOUT_MS = 5_000
const PULL_TIMEOUT_MS = 30_000
/** Those that the routed model Y4 stands for. */
const CLOUD_MODELS = ['qwen3-coder-next:cloud', 'minimax-m2.7:cloud', 'gemma4:31b-cloud']

type Dependencies = {
  programs: LocalPrograms
  signIns: Pick<CliSignIns, 'isSignedInToOllama'>
  providerManager: Pick<ProviderManager, 'offerLocalModels'>
  fetch: typeof fetch
  /** The daemon writes its output into the app's own log. */
  logFile: string
  log: (message: string) => void
}

export class OllamaDaemon {
  readonly #dependencies: Dependencies
  /** Only while a daemon runs that this app has started. */
  #process: ChildProcess | undefined
  #starting: Promise<boolean> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Fails when another user's program holds the port: none can be started then. */
  async #isUp(): Promise<boolean> {
    try {
      return (await this.#ask('/api/version', PROBE_TIMEOUT_MS)).ok
    } catch (error) {
      if (error instanceof ForeignPortError) throw error
      return false
    }
  }

  findOllamaBinary(): string | null {
    const path = this.#dependencies.programs.find('ollama')
    this.#log(path ? `found binary at ${path}` : 'ollama binary not found')
    return path
  }

  /** False when no daemon runs and none could be started. Callers that come while one is starting share it. */
  ensureOllamaDaemon(): Promise<boolean> {
    const refuse = (error: unknown) => {
      this.#log(errorMessage(error))
      return false
    }
    this.#starting ??= this.#ensure()
      .catch(refuse)
      .finally(() => {
        this.#starting = undefined
      })
    return this.#starting
  }

  stopOllamaDaemon(): void {
    const daemon = this.#process
    if (!daemon) {
      this.#log('skipping kill — Tarvio did not start this daemon')
      return
    }
    this.#log('sending SIGTERM...')
    this.#process = undefined
    daemon.kill('SIGTERM')
    const force = setTimeout(() => {
      this.#log('escalating to SIGKILL')
      daemon.kill('SIGKILL')
    }, FORCE_AFTER_MS).unref()
    daemon.once('exit', () => clearTimeout(force))
  }

  /** Does nothing to one that the app has not started. */
  async restartOwnDaemon(): Promise<void> {
    await this.#starting // ended in the middle, it would be waited for in vain
    const daemon = this.#process
    if (!daemon) return
    const ended = once(daemon, 'exit')
    this.stopOllamaDaemon()
    await ended
    await this.ensureOllamaDaemon()
  }

  /** What fails here is tried again at the next start of the app. */
  async pullOllamaCloudModels(): Promise<void> {
    for (const name of CLOUD_MODELS) {
      try {
        if ((await this.#ask('/api/show', ANSWER_TIMEOUT_MS, { name })).ok) continue
        this.#log(`Pulling ${name}...`)
        await this.#ask('/api/pull', PULL_TIMEOUT_MS, { name })
      } catch {
        this.#log(`Failed to pull ${name}, will retry later`)
      }
    }
  }

  /** Lets the Ollama provider offer the models on this machine, and those of the cloud where the user has signed in to it. */
  async refreshOllamaProviderModels(): Promise<void> {
    await this.#starting
    const { signIns, providerManager } = this.#dependencies
    const [installed, isSignedIn] = await Promise.all([this.#listModels(), this.#isSignedIn()])
    signIns.isSignedInToOllama = isSignedIn ?? signIns.isSignedInToOllama
    if (installed) providerManager.offerLocalModels(installed)
  }

  async #ensure(): Promise<boolean> {
    if (await this.#isUp()) {
      this.#log('already running')
      return true
    }
    const program = this.findOllamaBinary()
    if (!program) return false

    this.#log('spawning ollama serve...')
    this.#process = this.#spawn(program)
    const startedAt = performance.now()
    while (performance.now() - startedAt < START_TIMEOUT_MS) {
      await sleep(START_POLL_MS)
      if (await this.#isUp()) {
        this.#log('daemon ready')
        return true
      }
    }
    this.#log('daemon failed to start within 10s')
    this.#process?.kill('SIGKILL')
    this.#process = undefined
    return false
  }

  #spawn(program: string): ChildProcess {
    const output = this.#openLog()
    const env = this.#dependencies.programs.environmentFor(program)
    const daemon = spawnWithApp(program, ['serve'], { env, stdio: ['ignore', output, output] })
    daemon.unref()
    if (output !== 'ignore') closeSync(output)

    const forget = (reason: string) => {
      this.#log(reason)
      if (this.#process === daemon) this.#process = undefined
    }
    daemon.once('exit', (code, signal) => forget(`process exited (code=${code}, signal=${signal})`))
    daemon.once('error', (error) => forget(`process error: ${error.message}`))
    return daemon
  }

  #openLog(): number | 'ignore' {
    try {
      return openSync(this.#dependencies.logFile, 'a', 0o600) // it may be gone, and is the user's alone
    } catch (error) {
      this.#log(`could not open log file, continuing without daemon logs: ${errorMessage(error)}`)
      return 'ignore'
    }
  }

  /** null when the daemon does not say. */
  async #listModels(): Promise<string[] | null> {
    try {
      const { ok, text } = await this.#ask('/api/tags', ANSWER_TIMEOUT_MS)
      const { models } = JSON.parse(text)
      return ok ? models.map((model: unknown) => isRecord(model) && model['name']).filter(isText) : null
    } catch {
      return null
    }
  }

  /** Undefined when the daemon does not say, as without a connection. */
  async #isSignedIn(): Promise<boolean | undefined> {
    try {
      const { ok, text } = await this.#ask('/api/me', PROBE_TIMEOUT_MS, {})
      const answer: unknown = JSON.parse(text)
      if (!isRecord(answer)) return undefined
      if (ok) return isText(answer['name'])
      return answer['error'] === 'unauthorized' ? false : undefined
    } catch {
      return undefined
    }
  }

  /** Reads the answer to its end: the daemon gives up a download that nobody listens to. */
  async #ask(path: string, timeoutMs: number, body?: object): Promise<{ ok: boolean; text: string }> {
    const answer = await this.#dependencies.fetch(OLLAMA_ADDRESS + path, {
      signal: AbortSignal.timeout(timeoutMs),
      ...(body && { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
    })
    return { ok: answer.ok, text: await answer.text() }
  }

  #log(message: string) {
    this.#dependencies.log(`[ollama-daemon] ${message}`)
  }
}
