/** Models that run on this computer for orbs. The thread starts with the first call. */
import { mkdirSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { outsideAddress } from '../../outside-address.ts'

export type PipelineRequest = { id: number; task: string; model: string | undefined; input: unknown; options: object }
export type PipelineReply = { id: number; output: unknown } | { id: number; error: string }

type Waiting = { resolve: (output: unknown) => void; reject: (error: Error) => void }

export class OrbPipelines {
  readonly #getModelsFolder: () => string
  readonly #workers = new Map<string, Worker>()
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0

  constructor(getModelsFolder: () => string) {
    this.#getModelsFolder = getModelsFolder
  }

  run(task: string, model: string | undefined, input: unknown, options: object = {}): Promise<unknown> {
    const key = `${task}:${model ?? 'default'}`
    const worker = this.#workers.get(key) ?? this.#start(key)
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      worker.postMessage({ id, task, model, input, options } satisfies PipelineRequest)
    })
  }

  /** Gives back its memory. */
  unload(key: string): void {
    void this.#workers.get(key)?.terminate()
    this.#workers.delete(key)
  }

  /** Each model has a thread of its own, so that it can be unloaded whole. */
  #start(key: string): Worker {
    const modelsFolder = this.#getModelsFolder()
    mkdirSync(modelsFolder, { recursive: true })
    const workerData = { modelsFolder, remoteHost: outsideAddress('https://huggingface.co/') }
    const worker = new Worker(new URL('./pipeline-worker.ts', import.meta.url), { workerData })
    const asked = new Set<number>()
    const post = worker.postMessage.bind(worker)
    worker.postMessage = (request: PipelineRequest) => {
      asked.add(request.id)
      post(request)
    }
    worker.unref()
    worker.on('message', (reply: PipelineReply) => {
      asked.delete(reply.id)
      this.#settle(reply)
    })
    const end = (error: unknown) => {
      if (this.#workers.get(key) === worker) this.#workers.delete(key)
      for (const id of asked)
        this.#settle({ id, error: error instanceof Error ? error.message : 'The model was unloaded' })
      asked.clear()
    }
    worker.on('error', end)
    worker.on('exit', end)
    this.#workers.set(key, worker)
    return worker
  }

  #settle(reply: PipelineReply) {
    const caller = this.#waiting.get(reply.id)
    this.#waiting.delete(reply.id)
    if ('error' in reply) caller?.reject(new Error(reply.error))
    else caller?.resolve(reply.output)
  }
}
