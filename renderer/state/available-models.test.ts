/*
 * Feeds the store of offered models a made-up answer from the bridge and checks which entries
 * survive, then tests the label and context size functions it builds on. No main process is
 * needed, since the store only gets an object with `getAvailableModels`. The first test keeps one
 * store through two refreshes, so its second half depends on the list that the first half left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProviderModel } from '../../window-bridge/providers.ts'
import { createAvailableModels } from './available-models.ts'
import { getModelContextWindow, prettifyModelLabel } from './model-labels.ts'

const offer = (model: string, providerId: string): ProviderModel => ({
  model,
  providerId,
  provider: 'Some provider',
  type: 'openai-compatible',
})

test('the pickers offer each model once, without those that other entries stand for', async () => {
  // `llama3.1:8b` comes twice and keeps the badge of its first provider. The `gpt-5.4` of the
  // OpenAI key and the `tarvio-google` entry are dropped by their provider.
  let answer = async () => [
    offer('tarvio-y4', 'tarvio-ollama'),
    offer('llama3.1:8b', 'tarvio-ollama'),
    offer('gpt-5.4', 'user-openai'),
    offer('gemini-2.5-flash', 'user-google'),
    offer('gemini-2.5-flash', 'tarvio-google'),
    offer('llama3.1:8b', 'custom-api:mine-1'),
    offer('text-embedding-3-small', 'custom-api:mine-2'),
  ]
  // The arrow looks up `answer` at each call, so assigning another function below changes what
  // this same store receives.
  const useAvailableModels = createAvailableModels({ getAvailableModels: () => answer() })
  const shown = () =>
    useAvailableModels.getState().models.map(({ id, label, badge, kind }) => `${badge} ${id} ${label} ${kind}`)
  await useAvailableModels.getState().refreshAvailableModels()
  const models = [
    '⚡ llama3.1:8b Llama3.1:8b chat',
    '🔑 gemini-2.5-flash Flash chat',
    '🔑 text-embedding-3-small Text Embedding 3 Small embedding',
  ]
  assert.deepEqual(shown(), models)

  // The store catches the rejection and logs a warning, so the awaited refresh still resolves.
  answer = () => Promise.reject(new Error('gone'))
  await useAvailableModels.getState().refreshAvailableModels()
  assert.deepEqual(shown(), models)
})

test('any id gets a readable label', () => {
  const labels = {
    '': '',
    'gemini-2.5-flash-preview-09-2025': 'Gemini 2.5 Flash',
    'models/gemini-2.0-flash-exp': 'Gemini 2.0 Flash',
    'gpt-4o-2024-08-06': 'GPT 4o',
    'tts-1-hd': 'TTS 1 Hd',
    'claude-sonnet-4-6': 'Claude Sonnet 4 6',
    'qwen3-coder-next:cloud': 'Qwen3 Coder Next:cloud',
  }
  for (const [id, label] of Object.entries(labels)) assert.equal(prettifyModelLabel(id), label)
})

test('a model of unknown size counts as a usual one', () => {
  assert.equal(getModelContextWindow('gemini-2.5-pro'), 1_000_000)
  // `constructor` exists on every plain object, so a lookup without `Object.hasOwn` would find a
  // function there instead of no model.
  for (const id of ['llama3.1:8b', 'constructor', '', null]) assert.equal(getModelContextWindow(id), 128_000)
})
