/** The thread of the embedding model. */
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { env, pipeline } from '@huggingface/transformers'
import { trustCertificatesOf } from '../../../desktop/user-certificates.ts'
import { changeProxyTo } from '../../../desktop/user-proxy.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { removeForeignAnswers } from '../../files/remove-foreign-answers.ts'
import { removeLeftovers } from '../../files/remove-leftovers.ts'
import { tellLoaded } from '../../native-thread.ts'
import type { EmbeddingModelFiles, EmbeddingReply, EmbeddingRequest } from './embedding-function.ts'
import { EMBEDDING_MODEL } from './embedding-model.ts'
import { coerceEmbeddingVector } from './vectors.ts'

/** The model reads about the first 500 words and leaves out the rest. */
const MAX_TEXT_LENGTH = 20_000
/** The runtime's name for a file that it is still fetching. */
const UNFINISHED_NAME = /\.tmp\.(\d+)\.-?[0-9a-z]+$/

tellLoaded()
const { modelsFolder, remoteHost } = workerData as EmbeddingModelFiles
env.cacheDir = modelsFolder
env.remoteHost = remoteHost
env.allowLocalModels = false // only what lies in the folder or comes from the host, nothing from the package's own folder
for (const part of ['', 'onnx']) removeLeftovers(join(modelsFolder, EMBEDDING_MODEL, part), UNFINISHED_NAME)

/** By which the thread goes now. */
const proxy: NodeJS.ProcessEnv = {}
type Model = Awaited<ReturnType<typeof loadModel>>
let model: Promise<Model> | undefined

parentPort!.on('message', async (request: EmbeddingRequest) => {
  parentPort!.postMessage(await embed(request))
})

async function embed({ id, text, environment }: EmbeddingRequest): Promise<EmbeddingReply> {
  let loaded: Model
  try {
    model ??= loadModel(environment)
    loaded = await model
  } catch (error) {
    model = undefined
    removeForeignAnswers(join(modelsFolder, EMBEDDING_MODEL))
    return { id, error: errorMessage(error), missing: true }
  }
  try {
    const output = await loaded(text.slice(0, MAX_TEXT_LENGTH), { pooling: 'mean', normalize: true })
    return { id, vector: coerceEmbeddingVector(output) }
  } catch (error) {
    return { id, error: errorMessage(error), missing: false }
  }
}

function loadModel(environment: NodeJS.ProcessEnv) {
  changeProxyTo(environment, proxy)
  trustCertificatesOf(environment)
  return pipeline('feature-extraction', EMBEDDING_MODEL, { dtype: 'fp32' })
}
