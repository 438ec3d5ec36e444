/*
 * Runs the page requests about providers and models through the real manager, model and record
 * classes, against a temporary folder and a local server that plays Ollama. Each test gets its
 * `ask` function from `createApp`, calls channels through it as a page would, and then checks the
 * answers together with the side effects that were gathered in arrays. The folder and the server
 * live in module variables that are renewed before each test, so `createApp` may only be called
 * inside one.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakeSystem } from '../../test/fakes/desktop-shell.ts'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import type { ModelPullProgress } from '../../window-bridge/providers.ts'
import { NO_CONNECTION } from '../../window-bridge/result.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import { LocalModels } from './local-models.ts'
import { ProviderManager } from './provider-manager.ts'
import { answerProviderRequests } from './provider-requests.ts'

let folder: string
let ollama: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-provider-requests-'))
  ollama = await startOutside()
})
// A test may have stopped the server already, as the one about listing does, so `stop` has to bear
// a second call.
afterEach(() => {
  ollama.stop()
  rmSync(folder, { recursive: true })
})

/**
 * A function, because `folder` has no value yet when the module loads and changes with each test.
 */
const preferencesPath = () => join(folder, 'preferences.json')

function createApp() {
  const progress: ModelPullProgress[] = []
  const refreshes: string[] = []
  const providerManager = new ProviderManager({
    preferences: new JsonRecordFile({ locate: preferencesPath, log: () => {} }),
    secrets: new FakeSystem().secrets,
    isOllamaSignedIn: () => false,
    environment: {},
    now: Date.now,
    log: () => {},
  })
  const localModels = new LocalModels({
    // `LocalModels` asks Ollama's usual local port. Only that prefix is swapped for the test
    // server's base, so the path behind it stays as the real code built it.
    fetch: (address, options) => fetch(String(address).replace('http://127.0.0.1:11434', ollama.base), options),
    ensureOllamaDaemon: async () => true,
    refreshOllamaProviderModels: async () => void refreshes.push('refreshed'),
    reportProgress: (step) => progress.push(step),
    log: () => {},
  })
  const pageCalls = new PageCallRegistry()
  const toldClis: string[][] = []
  // Notes which providers the manager lists at the very moment of the call, not just that a call
  // came. A notification sent before the manager has changed would leave the old ids here.
  const notifyCliConnectorStateChanged = () => void toldClis.push(providerManager.listProviders().map(({ id }) => id))
  answerProviderRequests(pageCalls.answer, { providerManager, localModels, notifyCliConnectorStateChanged })
  const ask = (channel: string, ...args: unknown[]) => pageCalls.request({} as never, channel, args)
  return { providerManager, progress, refreshes, toldClis, ask }
}

test('a key that the user saves works at once, never shows in a page, and can be removed', async () => {
  const { providerManager, toldClis, ask } = createApp()
  assert.deepEqual(await ask('dori:add-provider-key', 'user-openai', ' sk-secret\n'), { success: true })
  assert.equal(providerManager.getApiKeyForType('openai'), 'sk-secret')
  const providers = await ask('dori:get-providers')
  assert.partialDeepStrictEqual(providers, [{ id: 'user-openai', hasKey: true, models: ['gpt-5.4', 'gpt-5.4-nano'] }])
  assert.equal(JSON.stringify(providers).includes('secret'), false)

  // Both are refused before anything is saved: the first is empty, the second has curly quotes, as
  // pasted text may have. The key from before must outlive them.
  for (const noKey of ['', 'sk-“curly”']) {
    assert.partialDeepStrictEqual(await ask('dori:add-provider-key', 'user-openai', noKey), { success: false })
  }
  assert.equal(providerManager.getApiKeyForType('openai'), 'sk-secret')

  assert.deepEqual(await ask('dori:remove-provider-key', 'user-openai'), { success: true })
  assert.deepEqual(await ask('dori:get-providers'), [])
  // One entry for the save and one for the removal. The two refused keys add none, since their
  // error comes before the notification.
  assert.deepEqual(toldClis, [['user-openai'], []])
})

test('the models of the local Ollama are listed, and none while it does not run', async () => {
  const { ask, refreshes } = createApp()
  const model = { name: 'llama3.1:8b', size: 5, modified_at: 'today' }
  // The same model twice, once without `details`: its quantization then has to come out as null
  // instead of failing the whole list.
  ollama.on('GET api/tags', json({ models: [{ ...model, details: { quantization_level: 'Q4' } }, model] }))
  const listed = { name: 'llama3.1:8b', size: 5, modified: 'today' }
  assert.deepEqual(await ask('model:list-local'), [
    { ...listed, quantization: 'Q4' },
    { ...listed, quantization: null },
  ])
  assert.equal(refreshes.length, 1)
  // With the server gone, listing answers an empty list, while a pull has to tell the user why
  // nothing happened.
  ollama.stop()
  assert.deepEqual(await ask('model:list-local'), [])
  assert.deepEqual(await ask('model:pull', 'm'), { success: false, error: NO_CONNECTION })
})

test('a download reports its progress, however the lines are cut', async () => {
  const { ask, progress, refreshes } = createApp()
  // The first piece ends in the middle of the name `total`, so its line can be read only after the
  // second piece has come. The line `nonsense` is no JSON and must not end the download.
  ollama.on(
    'POST api/pull',
    pieces('{"status":"pulling","to', 'tal":2,"completed":1}\nnonsense\n{"status":"success"}\n'),
  )
  assert.deepEqual(await ask('model:pull', 'm'), { success: true })
  assert.partialDeepStrictEqual(progress, [
    { modelName: 'm', status: 'pulling', total: 2, completed: 1 },
    { modelName: 'm', status: 'success' },
  ])
  assert.equal(refreshes.length, 1)
})

test('a download that fails is never reported as done', async () => {
  const BROKEN_OFF = 'the connection to Ollama ended. Get it again, and it goes on where it was.'
  // Breaks the connection once the line is written, without a proper end. The case above it in the
  // list of answers ends properly but never says `success`; both must count as broken off.
  const cutOff: Answer = (_call, response) => void response.write('{"status":"pulling"}\n', () => response.destroy())
  const answers: [answer: Answer, error: string][] = [
    [pieces('{"error":"no such model"}\n'), 'no such model'],
    [json({}, 500), 'HTTP 500'],
    [pieces('{"status":"pulling"}\n'), BROKEN_OFF],
    [cutOff, BROKEN_OFF],
  ]
  for (const [answer, error] of answers) {
    // A new app for each case, so that `progress` holds the steps of this download alone.
    const { ask, progress } = createApp()
    ollama.on('POST api/pull', answer)
    assert.deepEqual(await ask('model:pull', 'm'), { success: false, error })
    // Steps without an error drop out here, so the error must be reported exactly once, with the
    // same words as in the answer.
    assert.deepEqual(
      progress.flatMap((step) => step.error ?? []),
      [error],
    )
  }
})

function pieces(...texts: string[]): Answer {
  return async (_call, response) => {
    for (const text of texts) {
      response.write(text)
      // The pause lets each text go out on its own. Written back to back, they could arrive as one
      // chunk, and the cut within a line would go untested.
      await new Promise((done) => setTimeout(done, 5))
    }
    response.end()
  }
}
