/**
 * Turns texts into vectors that lie near each other when the texts mean something alike. The model runs in a thread of its
 * own, which starts with the first text: a long text keeps it busy for a tenth of a second, and the app would stand still
 * for that time.
 */
import { mkdirSync } from 'node:fs'
import type { Worker } from 'node:worker_threads'
import { startNativeThread } from '../../native-thread.ts'
import { outsideAddress } from '../../outside-address.ts'

export type EmbedText = (text: string) => Promise<number[]>

/** There is no model, or not yet: it is fetched at the first use. Whoever asked can go on without vectors. */
export class EmbeddingModelMissing extends Error {}

export type EmbeddingModelFiles = {
  modelsFolder: string
  /** Where files come from that the folder does not hold. */
  remoteHost: string
}
export type EmbeddingRequest = {
  id: number
  text: string
  /** May have got a proxy since the thread was started. */
  environment: NodeJS.ProcessEnv
}
export type EmbeddingReply =
  | { id: number; vector: number[] }
  | { id: number; error: string /** The model could not be loaded. */; missing: boolean }

type Dependencies = { modelsFolder: string; now: () => number; log: (message: string) => void }
type Waiting = { resolve: (vector: number[]) => void; reject: (error: Error) => void }

const TRY_AGAIN_AFTER_MS = 5 * 60_000

/** Undefined when there can be no search by meaning on this computer. */
export function createEmbeddingFunction({ modelsFolder, now, log }: Dependencies): EmbedText | undefined {
  try {
    mkdirSync(modelsFolder, { recursive: true })
  } catch (error) {
    log(`[MemoryService] Could not create embedding function — semantic search disabled: ${error}`)
    return undefined
  }

  const waiting = new Map<number, Waiting>()
  let worker: Worker | undefined
  let lastId = 0
  let missing: { since: number; reason: string } | undefined

  const settle = (reply: EmbeddingReply) => {
    const caller = waiting.get(reply.id)
    waiting.delete(reply.id)
    if (waiting.size === 0) worker?.unref()
    if ('vector' in reply) {
      missing = undefined
      caller?.resolve(reply.vector)
    } else caller?.reject(reply.missing ? noteMissing(reply.error) : new Error(reply.error))
  }
  const noteMissing = (reason: string) => {
    if (missing?.reason !== reason) log(`[MemoryService] no search by meaning for now, the model is missing: ${reason}`)
    missing = { since: now(), reason }
    return new EmbeddingModelMissing(reason)
  }
  const startWorker = () => {
    const files: EmbeddingModelFiles = { modelsFolder, remoteHost: outsideAddress('https://huggingface.co/') }
    const started = startNativeThread(new URL('./embedding-worker.ts', import.meta.url), files)
    started.on('message', settle)
    started.on('error', (error) => {
      worker = undefined
      for (const id of waiting.keys()) settle({ id, error: error.message, missing: true })
    })
    return started
  }

  return (text) => {
    // The clock may have been set back since, by hours right after the computer has started.
    if (missing && Math.abs(now() - missing.since) < TRY_AGAIN_AFTER_MS) {
      return Promise.reject(new EmbeddingModelMissing(missing.reason))
    }
    worker ??= startWorker()
    worker.ref()
    const request: EmbeddingRequest = { id: ++lastId, text, environment: { ...process.env } }
    worker.postMessage(request)
    return new Promise((resolve, reject) => waiting.set(request.id, { resolve, reject }))
  }
}
