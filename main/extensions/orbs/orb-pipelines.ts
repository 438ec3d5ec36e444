/** Models that run on this computer for orbs. The thread starts with the first call. */
import { mkdirSync } from 'node:fs'
import type { Worker } from 'node:worker_threads'
import { startNativeThread } from '../../native-thread.ts'
import { outsideAddress } from '../../outside-address.ts'

export type PipelineRequest = {
  id: number
  task: string
  model: string | undefined
  input: unknown
  options: object
  /** May have got another proxy since the thread was started. */
  environment: NodeJS.ProcessEnv
}
export type PipelineReply = { id: number; output: unknown } | { id: number; error: string }

type Waiting = { resolve: (output: unknown) => void; reject: (error: Error) => void }
type Loaded = { worker: Worker; waiting: Map<number, Waiting>; end: NodeJS.Timeout }

/** Without a call. A model that writes texts holds a gigabyte, and the app runs for weeks. */
const IDLE_MS = 1_800_000

export class OrbPipelines {
  readonly #getModelsFolder: () => string
  readonly #loaded = new Map<string, Loaded>()
  #lastId = 0

  constructor(getModelsFolder: () => string) {
    this.#getModelsFolder = getModelsFolder
  }

  run(task: string, model: string | undefined, input: unknown, options: object = {}): Promise<unknown> {
    const key = `${task}:${model ?? 'default'}`
    const { worker, waiting, end } = this.#loaded.get(key) ?? this.#start(key)
    end.refresh()
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      const environment = { ...process.env }
      worker.postMessage({ id, task, model, input, options, environment } satisfies PipelineRequest)
    })
  }

  /** Gives back its memory. */
  unload(key: string): void {
    void this.#loaded.get(key)?.worker.terminate()
    this.#loaded.delete(key)
  }

  /** Each model has a thread of its own, so that it can be unloaded whole. */
  #start(key: string): Loaded {
    const modelsFolder = this.#getModelsFolder()
    mkdirSync(modelsFolder, { recursive: true })
    const files = { modelsFolder, remoteHost: outsideAddress('https://huggingface.co/') }
    const worker = startNativeThread(new URL('./pipeline-worker.ts', import.meta.url), files)
    const waiting: Loaded['waiting'] = new Map()
    const unloadUnused = () => (waiting.size > 0 ? loaded.end.refresh() : this.unload(key))
    const loaded: Loaded = { worker, waiting, end: setTimeout(unloadUnused, IDLE_MS).unref() }
    worker.unref()
    worker.on('message', (reply: PipelineReply) => {
      const caller = waiting.get(reply.id)
      waiting.delete(reply.id)
      if ('error' in reply) caller?.reject(new Error(reply.error))
      else caller?.resolve(reply.output)
    })
    const end = (reason: unknown) => {
      clearTimeout(loaded.end)
      if (this.#loaded.get(key) === loaded) this.#loaded.delete(key)
      const error = reason instanceof Error ? reason : new Error('The model was unloaded')
      for (const { reject } of waiting.values()) reject(error)
      waiting.clear()
    }
    worker.on('error', end)
    worker.on('exit', end)
    this.#loaded.set(key, loaded)
    return loaded
  }
}
