import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProviderClient } from '../providers/provider-entry.ts'
import { ChatModels } from './chat-models.ts'

const choices: { served: string[]; chosen?: string; picked: string | null }[] = [
  { served: ['gemini-2.5-pro', 'gpt-5.4'], picked: 'gpt-5.4' },
  { served: ['qwen3.5:cloud', 'phi-3', 'llama3.1:8b', 'my-Gemma', 'kimi-k2.6:cloud'], picked: 'kimi-k2.6:cloud' },
  { served: ['mistral:7b', 'anthropic/claude-4'], chosen: 'anthropic/claude-4', picked: 'anthropic/claude-4' },
  { served: ['qwen3.5:cloud', 'mistral:7b'], chosen: 'qwen3.5:cloud', picked: 'mistral:7b' },
  { served: ['tarvio-y4', 'DeepSeek-v4', 'minimax-m2:cloud', 'text-embedding-3-small'], picked: null },
]

test('automations are planned by the best model that is served, never by a small one', () => {
  for (const { served, chosen = null, picked } of choices) {
    const models = new ChatModels({
      providerManager: {
        getClient: (model) => (served.includes(model ?? '') ? ({ model } as ProviderClient) : null),
        getAvailableModels: () => served.map((model) => ({ model, provider: '', providerId: '', type: 'ollama' })),
      },
      completionTransport: { resilientCompletion: () => Promise.reject() },
    })
    assert.deepEqual([models.pickAutomationModel(chosen), models.hasStrongAutomationModel()], [picked, picked !== null])
  }
})

test('a model that thinks before it answers a single question has room for both', async () => {
  const limits: (number | undefined)[] = []
  const models = new ChatModels({
    providerManager: { getClient: () => null, getAvailableModels: () => [] },
    completionTransport: {
      async resilientCompletion({ model, max_completion_tokens }) {
        limits.push(max_completion_tokens)
        return { response: { choices: [] } as never, model, providerId: 'x' }
      },
    },
  })
  for (const model of ['claude-sonnet-4-6', 'gpt-5.4']) await models.runOneShot('Does this matter?', { model })
  assert.deepEqual(limits, [400, 4_000])
})
