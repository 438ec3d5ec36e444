import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomApiAddResult, CustomApiTestResult, NewCustomApi } from '../../../window-bridge/providers.ts'
import { type ApiFields, createAddApi, visibleModels } from './add-api.ts'
import { detectFromKey } from './detect-from-key.ts'

const companies: [key: string, brand?: string, host?: string][] = [
  [' sk-ant-api03-x\n', 'Anthropic', 'api.anthropic.com'],
  ['sk-proj-x', 'OpenAI', 'api.openai.com'],
  ['sk-or-v1-x', 'OpenRouter', 'openrouter.ai'],
  ['sk-x', 'OpenAI', 'api.openai.com'],
  ['AIzax', 'Google', 'generativelanguage.googleapis.com'],
  ['gsk_x', 'Groq', 'api.groq.com'],
  ['export OPENAI_API_KEY="sk-x"', 'OpenAI', 'api.openai.com'],
  ['SK-x'],
  ['  '],
]

test('the beginning of a key tells to which company it may go', () => {
  for (const [key, brand, host] of companies) {
    const detected = detectFromKey(key)
    assert.deepEqual([detected?.brand, detected && new URL(detected.baseUrl).host], [brand, host ?? null], key)
  }
})

/** The dialog before an endpoint that lists and saves as the test says. */
function openDialog(
  listed: Partial<CustomApiTestResult>,
  refusals: Record<string, Extract<CustomApiAddResult, { ok: false }>> = {},
) {
  const saved: NewCustomApi[] = []
  const store = createAddApi({
    customApiDiscoverModels: async () => ({ ok: true, ...listed }),
    async customApiAdd(model) {
      if (refusals[model.modelId]) return refusals[model.modelId]!
      saved.push(model)
      return { ok: true, provider: { ...model, id: model.modelId, kind: 'chat', iconUrl: null } }
    },
  })
  const connect = (fields: Partial<ApiFields>) => {
    store.getState().edit(fields)
    return store.getState().connect()
  }
  return { saved, connect, get: store.getState }
}

test('the chat models of a pasted key are saved where they were found, whatever is typed meanwhile', async () => {
  const { saved, connect, get } = openDialog({ models: ['gpt-5.4', 'text-embedding-3-small'] })
  const connecting = connect({ apiKey: "'sk-x'" })
  get().edit({ apiKey: 'sk-ant-other' })
  await connecting
  assert.deepEqual(visibleModels(get()), ['gpt-5.4'])
  assert.partialDeepStrictEqual(await get().save(), { provider: { id: 'gpt-5.4' }, isComplete: true })
  assert.partialDeepStrictEqual(saved, [{ apiKey: 'sk-x', baseUrl: 'https://api.openai.com/v1', name: 'OpenAI' }])
})

test('a key that nobody knows is used at the address and under the name that the user gives', async () => {
  const { saved, connect, get } = openDialog({ models: ['embedding-1'], baseUrl: 'http://127.0.0.1:9/v1' })
  await connect({ apiKey: 'mine' })
  assert.equal(get().stage, 'connect')
  await connect({ isAdvanced: true, baseUrl: ' http://127.0.0.1:9 ' })
  assert.deepEqual(await get().save(), { isComplete: false }, 'it has no name yet')
  get().edit({ name: 'Home' })
  await get().save()
  assert.partialDeepStrictEqual(saved, [{ name: 'Home', baseUrl: 'http://127.0.0.1:9/v1', kind: 'embedding' }])
})

test('the newest usual model is saved first, since it answers where nobody has chosen one', async () => {
  const lists = [
    ['codex-mini', 'gpt-3.5-turbo', 'gpt-4.1', 'gpt-5.4', 'gpt-5.10', 'gpt-5.10-pro', 'o4-mini'],
    ['claude-3-haiku-20240307', 'claude-opus-4-7', 'claude-sonnet-4-20250514', 'claude-sonnet-4-6'],
    ['models/gemini-2.0-flash', 'models/gemini-2.5-flash', 'models/gemini-2.5-flash-lite', 'models/gemma-3-4b-it'],
    ['ai21/jamba', 'anthropic/claude-sonnet-4.6', 'openai/gpt-5.4', 'z-ai/glm-5'],
  ]
  const first = []
  for (const models of lists) {
    const { saved, connect, get } = openDialog({ models })
    await connect({ apiKey: 'sk-x' })
    await get().save()
    first.push(saved[0]?.modelId)
  }
  assert.deepEqual(first, ['gpt-5.10', 'claude-sonnet-4-6', 'models/gemini-2.5-flash', 'anthropic/claude-sonnet-4.6'])
})

const refusedBy = (failure: CustomApiTestResult['failure'], error: string) => ({
  ok: false as const,
  error,
  testResult: { ok: false, failure },
})

test('what could not be saved stays selected; an endpoint that is gone is not asked again and again', async () => {
  const models = ['d', 'c', 'b', 'a']
  const { saved, connect, get } = openDialog(
    { models },
    { d: refusedBy('other', 'Unexpected 500'), b: refusedBy('network', 'Could not reach it') },
  )
  await connect({ apiKey: 'sk-x' })
  assert.partialDeepStrictEqual(await get().save(), { provider: { id: 'c' }, isComplete: false })
  assert.deepEqual([saved.length, get().selectedModels], [1, ['d', 'b', 'a']])
  assert.partialDeepStrictEqual(get(), {
    stage: 'pick',
    busy: 'idle',
    error: { message: 'Could not save: Unexpected 500' },
  })
})

test('a refused key stays in its field, and the user learns that it may belong to another company', async () => {
  const { connect, get } = openDialog({ ok: false, failure: 'auth', message: 'API key was rejected' })
  await connect({ apiKey: 'sk-of-somebody-else' })
  assert.partialDeepStrictEqual(get(), { stage: 'connect', busy: 'idle', apiKey: 'sk-of-somebody-else' })
  assert.equal(get().error?.message, 'API key was rejected')
  assert.match(get().error?.advice ?? '', /open Advanced/)
})
