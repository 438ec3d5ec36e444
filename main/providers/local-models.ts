/** The models that the user's own Ollama holds, as the pages list, download and delete them. */
import type { Done, LocalModel, ModelPullProgress } from '../../window-bridge/providers.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText, listOf, recordOf } from '../../window-bridge/shapes.ts'
import { linesOf } from '../answer-lines.ts'
import { OLLAMA_ADDRESS } from './builtin-providers.ts'

type Dependencies = {
  fetch: typeof fetch
  ensureOllamaDaemon: () => Promise<boolean>
  /** Lets the Ollama provider offer what the daemon has now. */
  refreshOllamaProviderModels: () => Promise<void>
  reportProgress: (progress: ModelPullProgress) => void
  log: (message: string) => void
}

const BROKEN_OFF = 'the connection to Ollama ended. Get it again, and it goes on where it was.'

type InstalledModel = { name: string; size: number; modified_at: string }

const isModelList = recordOf<{ models: InstalledModel[] }>({
  models: listOf(recordOf<InstalledModel>({ name: isText, size: isNumber, modified_at: isText })),
})

export class LocalModels {
  readonly #dependencies: Dependencies
  /** Most users have no daemon, and each open menu asks for it: the log tells of it once. */
  #isMissing = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Empty also when no daemon runs. What the user sees here is served from then on. */
  async list(): Promise<LocalModel[]> {
    const { fetch, refreshOllamaProviderModels } = this.#dependencies
    try {
      const answer = await fetch(`${OLLAMA_ADDRESS}/api/tags`)
      const body: unknown = await answer.json()
      // An answer that parses as JSON shows that a daemon is there, even with an error status.
      // Clearing the flag here lets the next outage have its own line in the log.
      this.#isMissing = false
      if (!answer.ok || !isModelList(body)) return []
      await refreshOllamaProviderModels()
      return body.models.map(toLocalModel)
    } catch (error) {
      if (!this.#isMissing) this.#dependencies.log(`[ollama] local models cannot be listed: ${errorMessage(error)}`)
      this.#isMissing = true
      return []
    }
  }

  async pull(model: string): Promise<Done> {
    const { ensureOllamaDaemon, refreshOllamaProviderModels, reportProgress } = this.#dependencies
    // Adds the model's name to what one line of the answer says, since those lines are read here
    // without it and the listener needs to know whose download moves on.
    const report = (progress: Omit<ModelPullProgress, 'modelName'>) => reportProgress({ modelName: model, ...progress })
    let hasBegun = false
    try {
      // The result is not looked at: with no daemon the request below fails, and the message of
      // that failure is what the user gets.
      await ensureOllamaDaemon()
      const answer = await this.#send('POST', '/api/pull', { name: model, stream: true })
      if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
      // Splits the failures in two. Before this line the catch tells the failure's own words, such
      // as "HTTP 404"; after it the download was under way, and BROKEN_OFF is told instead.
      hasBegun = true
      for await (const line of linesOf(answer)) {
        const progress = readProgress(line)
        // Comes before the report, so that the provider's list has been renewed by the time a
        // listener hears of the success.
        if (progress?.status === 'success') await refreshOllamaProviderModels()
        if (progress) report(progress)
        // Ollama can report a failure as a line within an answer whose status was fine. It is
        // returned and not thrown, because the catch would put BROKEN_OFF in place of its text.
        if (progress?.error) return { success: false, error: progress.error }
        if (progress?.status === 'success') return { success: true }
      }
      // The lines have run out with neither a success nor an error, so the download is incomplete.
      throw new Error(BROKEN_OFF)
    } catch (failure) {
      const error = hasBegun ? BROKEN_OFF : errorMessage(failure)
      report({ status: 'error', error })
      return { success: false, error }
    }
  }

  async delete(model: string): Promise<Done> {
    try {
      const answer = await this.#send('DELETE', '/api/delete', { name: model })
      if (!answer.ok) return { success: false, error: `HTTP ${answer.status}` }
      await this.#dependencies.refreshOllamaProviderModels()
      return { success: true }
    } catch (error) {
      return { success: false, error: errorMessage(error) }
    }
  }

  #send(method: string, path: string, body: object) {
    const headers = { 'content-type': 'application/json' }
    return this.#dependencies.fetch(OLLAMA_ADDRESS + path, { method, headers, body: JSON.stringify(body) })
  }
}

function toLocalModel(model: InstalledModel): LocalModel {
  // The guard for the list does not look at `details`, so its shape is checked here. A missing or
  // odd one gives a null quantization and still lists the model.
  const details = 'details' in model && isRecord(model.details) ? model.details : {}
  const quantization = isText(details['quantization_level']) ? details['quantization_level'] : null
  return { name: model.name, size: model.size, modified: model.modified_at, quantization }
}

function readProgress(line: string): Omit<ModelPullProgress, 'modelName'> | null {
  try {
    // A line holding just `null` parses, but taking fields from it throws, so it ends in the catch
    // like broken JSON and `pull` skips it.
    const { status, total, completed, error } = JSON.parse(line)
    return { status, total, completed, error }
  } catch {
    return null
  }
}
