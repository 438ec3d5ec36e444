/** The thread of the models that orbs use: each keeps a processor busy for seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { env, type PipelineType, pipeline } from '@huggingface/transformers'
import { trustCertificatesOf } from '../../../desktop/user-certificates.ts'
import { changeProxyTo } from '../../../desktop/user-proxy.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { removeForeignAnswers } from '../../files/remove-foreign-answers.ts'
import { tellLoaded } from '../../native-thread.ts'
import type { PipelineReply, PipelineRequest } from './orb-pipelines.ts'
import { toPlainJson } from './pipeline-output.ts'

// Answers each request message with one reply under the same id: the model's output as plain JSON,
// or the error's text. The library's settings are taken from workerData once, before any message
// can start a load. Models stay in a map for later requests.
tellLoaded()
trustCertificatesOf(process.env)
const { modelsFolder, remoteHost } = workerData as { modelsFolder: string; remoteHost: string }
env.cacheDir = modelsFolder
env.remoteHost = remoteHost
env.allowLocalModels = false

type Model = (input: unknown, options: object) => Promise<unknown>
/**
 * Holds promises, not finished models, so requests that overlap share one load.
 */
const models = new Map<string, Promise<Model>>()
/** By which the thread goes now. */
const proxy: NodeJS.ProcessEnv = {}

parentPort!.on('message', async ({ id, task, model, input, options, environment }: PipelineRequest) => {
  changeProxyTo(environment, proxy)
  // Task `summarization` without a model gives `summarization:default`.
  const key = `${task}:${model ?? 'default'}`
  let reply: PipelineReply
  try {
    const loading = models.get(key) ?? (pipeline(task as PipelineType, model) as Promise<unknown> as Promise<Model>)
    // Must come before the first await, since another message can be handled while this one waits.
    models.set(key, loading)
    const loaded = await loading.catch((error) => {
      models.delete(key) // it may be had later
      removeForeignAnswers(modelsFolder)
      throw error
    })
    // Requests may finish out of order; the id tells whose answer this is.
    reply = { id, output: toPlainJson(await loaded(input, options)) }
  } catch (error) {
    reply = { id, error: errorMessage(error) }
  }
  parentPort!.postMessage(reply)
})
