/** Which models the local Ollama has, and the download of the one that the app falls back on. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { linesOf } from '../../../answer-lines.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'
import { isOllamaForeign } from '../../../providers/ollama/ollama-fetch.ts'

export const DEFAULT_OLLAMA_MODEL = 'llama3.2:3b'

const DAEMON_ADDRESS = 'http://127.0.0.1:11434'
const TIMEOUT_MS = 5_000

/** `checked` is false when nobody could say whether the model is there. */
export type OllamaModelCheck = { model: string; present: boolean; checked: boolean; error?: string }

export type OllamaPullProgress = {
  model: string
  phase: 'checking' | 'starting-daemon' | 'pulling' | 'completed' | 'error'
  status: string
  digest?: string
  /** In bytes. */
  total?: number
  completed?: number
  percent?: number
}

export type OllamaPullResult =
  { ok: true; model: string; alreadyPresent?: true } | { ok: false; model: string; error: string }

type Dependencies = {
  programs: LocalPrograms
  ensureOllamaDaemon: () => Promise<boolean>
  /** Lets the Ollama provider offer what the daemon has now. */
  refreshOllamaProviderModels: () => Promise<void>
  fetch: typeof fetch
}

type PullOptions = {
  model?: string
  signal?: AbortSignal
  onProgress: (progress: OllamaPullProgress) => void
}

export class OllamaModels {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Asks the running daemon. */
  async probeOllamaModel(model: string): Promise<OllamaModelCheck> {
    try {
      const { ok, status } = await this.#show(model)
      if (ok) return { model, present: true, checked: true }
      if (status === 404) return { model, present: false, checked: true }
      return { model, present: false, checked: true, error: `Ollama model probe failed (${status})` }
    } catch (error) {
      return { model, present: false, checked: false, error: errorMessage(error) }
    }
  }

  /** Asks the daemon, and the program itself when no daemon runs. */
  async listOllamaModels(program: string | null, model: string): Promise<OllamaModelCheck> {
    if (!program) return { model, present: false, checked: false, error: 'Ollama is not installed' }
    const probe = await this.probeOllamaModel(model)
    if (probe.checked || (await isOllamaForeign())) return probe
    const list = await this.#dependencies.programs.run(program, ['list'], TIMEOUT_MS)
    if (!list.ok) {
      const error = probe.error || list.error || 'Unable to list Ollama models'
      return { model, present: false, checked: false, error }
    }
    const [, ...rows] = list.output.split('\n')
    return { model, present: rows.some((row) => row.trim().split(/\s+/)[0] === model), checked: true }
  }

  /** The model counts as there only when the daemon reported no error on the way. */
  async pullOllamaModel({ model = DEFAULT_OLLAMA_MODEL, signal, onProgress }: PullOptions): Promise<OllamaPullResult> {
    const report = (progress: Omit<OllamaPullProgress, 'model'>) => onProgress({ model, ...progress })
    const fail = (error: string): OllamaPullResult => {
      report({ phase: 'error', status: error })
      return { ok: false, model, error }
    }
    try {
      report({ phase: 'checking', status: 'checking ollama binary' })
      if (!this.#dependencies.programs.find('ollama')) return fail('Ollama is not installed')

      report({ phase: 'starting-daemon', status: 'starting ollama daemon' })
      if (!(await this.#dependencies.ensureOllamaDaemon())) return fail('Ollama daemon did not start')

      report({ phase: 'checking', status: 'checking model' })
      if ((await this.#show(model)).ok) {
        report({ phase: 'completed', status: 'already present', percent: 100 })
        return { ok: true, model, alreadyPresent: true }
      }

      const answer = await this.#post('/api/pull', { name: model, stream: true }, signal)
      if (!answer.ok) return fail((await answer.text()).trim() || `Ollama pull failed (${answer.status})`)
      let lastError = ''
      for await (const line of linesOf(answer)) {
        const progress = readProgress(JSON.parse(line))
        if (progress.phase === 'error') lastError = progress.status
        report(progress)
      }
      if (lastError) return fail(lastError)
      await this.#dependencies.refreshOllamaProviderModels()
      report({ phase: 'completed', status: 'success', percent: 100 })
      return { ok: true, model }
    } catch (error) {
      return fail(errorMessage(error))
    }
  }

  async #show(model: string): Promise<{ ok: boolean; status: number }> {
    const answer = await this.#post('/api/show', { name: model }, AbortSignal.timeout(TIMEOUT_MS))
    await answer.body?.cancel()
    return answer
  }

  #post(path: string, body: object, signal?: AbortSignal) {
    const headers = { 'content-type': 'application/json' }
    return this.#dependencies.fetch(DAEMON_ADDRESS + path, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
      signal,
    })
  }
}

function readProgress(line: unknown): Omit<OllamaPullProgress, 'model'> {
  const { error, status, digest, total, completed } = isRecord(line) ? line : {}
  const progress = {
    ...(isText(digest) && { digest }),
    ...(isNumber(total) && { total }),
    ...(isNumber(completed) && { completed }),
    ...(isNumber(total) && total && isNumber(completed) && { percent: percentOf(completed, total) }),
  }
  if (error) return { ...progress, phase: 'error', status: isText(error) ? error : JSON.stringify(error) }
  const text = isText(status) && status ? status : 'pulling'
  return { ...progress, phase: text === 'success' ? 'completed' : 'pulling', status: text }
}

function percentOf(completed: number, total: number): number {
  return Math.min(100, Math.max(0, Math.round((completed / total) * 100)))
}
