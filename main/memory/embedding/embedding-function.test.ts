/*
 * Drives the embedding function through its real worker thread, with a fake outside world in place
 * of the model host, and checks how raw model output becomes a vector. The first two tests share
 * one temporary folder and move a hand-set clock, so the five-minute pause after a failed load
 * passes without waiting. They cover a failed fetch, the retry, reuse of the fetched files and a
 * proxy that changes while the thread lives. The last test is a plain table of inputs and needs
 * neither thread nor folder.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { writeEmbeddingModel } from '../../../test/fakes/embedding-model.ts'
import { startOutside } from '../../../test/fakes/outside.ts'
import { createEmbeddingFunction, EmbeddingModelMissing } from './embedding-function.ts'
import { EMBEDDING_MODEL } from './embedding-model.ts'
import { coerceEmbeddingVector, cosineSimilarity } from './vectors.ts'

let folder: string
let outside: Awaited<ReturnType<typeof startOutside>>
before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-model-'))
  outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = outside.base
})
after(() => {
  delete process.env.TARVIO_OUTSIDE_BASE
  outside.stop()
  rmSync(folder, { recursive: true })
})

test('the model is fetched at the first use, and texts about one subject lie near each other', async () => {
  const logged: string[] = []
  let time = 0
  const modelsFolder = join(folder, 'models')
  const fetchedFiles = join(modelsFolder, EMBEDDING_MODEL, 'onnx')
  mkdirSync(fetchedFiles, { recursive: true })
  // spawnSync returns once the child has exited, so this pid stands for a dead process, while the
  // parent's pid belongs to a live one. Only the dead one's half-fetched file may be removed.
  const ended = spawnSync(process.execPath, ['--version']).pid
  for (const pid of [ended, process.ppid]) writeFileSync(join(fetchedFiles, `model.onnx.tmp.${pid}.-x1`), 'half')
  const embed = createEmbeddingFunction({ modelsFolder, now: () => time, log: (message) => logged.push(message) })!
  const proxy = (_call: unknown, response: ServerResponse) => void response.end('<p>You must not go there</p>')
  for (const part of ['', 'onnx/']) outside.on(`GET huggingface.co/${EMBEDDING_MODEL}/resolve/main/${part}*`, proxy)
  // The clock stands still, so the second call is refused from the remembered failure, and one
  // message is logged for both.
  for (let call = 0; call < 2; call++) await assert.rejects(embed('pizza'), EmbeddingModelMissing)
  assert.equal(logged.length, 1)

  writeEmbeddingModel(join(folder, 'hub'))
  for (const file of ['config.json', 'tokenizer.json', 'tokenizer_config.json', 'onnx/model.onnx']) {
    outside.on(`GET huggingface.co/${EMBEDDING_MODEL}/resolve/main/${file}`, (_call, response) => {
      response.end(readFileSync(join(folder, 'hub', EMBEDDING_MODEL, file)))
    })
  }
  // Exactly the pause: 300000 is no longer less than 300000, so the next call reaches the worker
  // again.
  time += 5 * 60_000
  const [food, pizza, meeting] = await Promise.all(
    ['my favourite food', 'loves pizza', 'monday meeting report'].map((text) => embed(text)),
  )
  assert.ok(cosineSimilarity(food!, pizza!) > 0.7)
  assert.ok(cosineSimilarity(food!, meeting!) < 0.3)

  assert.deepEqual(readdirSync(fetchedFiles), ['model.onnx', `model.onnx.tmp.${process.ppid}.-x1`])

  // A new function starts a thread of its own with no model loaded, so an unchanged call count
  // shows that the files came from the folder.
  const fetched = outside.calls.length
  await createEmbeddingFunction({ modelsFolder, now: () => time, log: assert.fail })!('pizza')
  assert.equal(outside.calls.length, fetched)
})

test('the model is also fetched through a proxy that becomes known after the first attempt', async (t) => {
  const proxy = createServer()
  proxy.on('connect', (_request, socket) => socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n'))
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  t.after(() => proxy.close())
  t.after(() => delete process.env.https_proxy)
  let time = 0
  const embed = createEmbeddingFunction({ modelsFolder: join(folder, 'late'), now: () => time, log() {} })!
  Object.assign(process.env, { https_proxy: 'http://127.0.0.1:1', TARVIO_OUTSIDE_BASE: '' })
  await assert.rejects(embed('pizza'))
  process.env.https_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  time += 5 * 60_000
  // Listening starts before the call, or the event could pass unheard. The 502 fails this attempt
  // too; what counts is which host the proxy was asked for.
  const asked = once(proxy, 'connect')
  await assert.rejects(embed('pizza'))
  assert.equal((await asked)[0].url, 'huggingface.co:443')
})

/**
 * null means that coercing must throw. A single nested list is unwrapped, but two are ambiguous;
 * strings become numbers only inside `data`.
 */
const outputs: [output: unknown, vector: number[] | null][] = [
  [{ data: new Float32Array([0.5, 1]), dims: [1, 2] }, [0.5, 1]],
  [{ data: ['1', 2] }, [1, 2]],
  [[[1, 2]], [1, 2]],
  [[], null],
  [[[1], [2]], null],
  ['1', null],
]
test('vectors are found in every form that runtimes answer', () => {
  for (const [output, vector] of outputs) {
    if (vector) assert.deepEqual(coerceEmbeddingVector(output), vector)
    else assert.throws(() => coerceEmbeddingVector(output), /did not return a numeric vector/)
  }
})
