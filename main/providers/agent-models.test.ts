/*
 * Checks how an agent's model and adapter are settled, which model is taken when none is fixed,
 * and how a model is described to the agent loop. The functions are called with plain values and
 * tiny objects in place of a provider manager, so nothing is sent anywhere. Expected names are
 * written out instead of taken from the constants, so a changed default shows up here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProviderType } from '../../window-bridge/providers.ts'
import { normalizeAgentModelRouting } from './agent-model-routing.ts'
import {
  type AgentAdapterType,
  buildAgentLoopModel,
  getAdapterDefaultModel,
  missingProviderKeyMessage,
  pickCheapestModel,
  pickDefaultModel,
} from './agent-models.ts'
import type { ProviderEntry } from './provider-entry.ts'

type Routing = [adapterType: AgentAdapterType | undefined, model: string | undefined]

test('an agent keeps its model where it can run, and else gets the nearest one that can', () => {
  const migrated = 'Migrated legacy model "gpt-5.2-nano" → claude-sonnet-4-6.'
  const forGemini = 'Gemini local agents must use a Gemini model. Using gemini-2.5-flash.'
  // Notes are compared in order and default to an empty list, so a case without any demands that
  // the routing stayed silent. "gpt-5.2-nano" in process needs two steps and leaves two notes:
  // first the migration, then the change to Gemini.
  const cases: [agent: Routing, result: Routing, ...notes: string[]][] = [
    [
      [undefined, undefined],
      ['claude_local', 'claude-sonnet-4-6'],
    ],
    [
      ['openai_inprocess', 'gpt-4o'],
      ['openai_inprocess', 'gpt-4o'],
    ],
    [
      ['openai_inprocess', 'gemini-2.5-pro'],
      ['gemini_local', 'gemini-2.5-pro'],
    ],
    [
      ['codex_local', 'gemini-2.5-pro'],
      ['codex_local', 'gemini-2.5-pro'],
    ],
    [
      ['gemini_local', 'gemini-1.5-pro'],
      ['gemini_local', 'gemini-2.5-flash'],
      'Gemini CLI does not support "gemini-1.5-pro". Using gemini-2.5-flash.',
    ],
    [['openai_inprocess', 'gpt-5.2-nano'], ['gemini_local', 'gemini-2.5-flash'], migrated, forGemini],
    [['claude_local', 'gpt-5.2-nano'], ['claude_local', 'claude-sonnet-4-6'], migrated],
    [['gemini_local', 'claude-opus-4-7'], ['claude_local', 'claude-sonnet-4-6'], forGemini],
    [
      ['codex_local', 'qwen3.5:cloud'],
      ['openai_inprocess', 'qwen3.5:cloud'],
      '"qwen3.5:cloud" runs via the local Ollama bridge; switching adapter to openai_inprocess.',
    ],
    [
      ['codex_local', 'gpt-oss:20b'],
      ['openai_inprocess', 'gpt-oss:20b'],
      '"gpt-oss:20b" runs via the local Ollama bridge; switching adapter to openai_inprocess.',
    ],
    [['codex_local', 'gpt-4o'], ['codex_local', 'gpt-5.5'], 'Codex CLI does not support "gpt-4o". Using gpt-5.5.'],
    [
      ['openai_inprocess', 'mine'],
      ['openai_inprocess', 'mine'],
    ],
    [
      ['openai_inprocess', 'grok-4'],
      ['gemini_local', 'gemini-2.5-flash'],
      '"grok-4" is not supported for in-process execution. Routing to Gemini CLI.',
    ],
  ]
  for (const [[adapterType, model], [newAdapterType, newModel], ...notes] of cases) {
    // Only "mine" counts as served by a provider. That is why it stays in process, while "grok-4",
    // just as unknown otherwise, is routed to Gemini.
    assert.deepEqual(
      normalizeAgentModelRouting({ adapterType, model }, { hasModel: (id) => id === 'mine' }),
      { adapterType: newAdapterType, model: newModel, notes },
      `${adapterType} ${model}`,
    )
  }
})

test('small tasks take the cheapest model, new agents one that the user has a key for', () => {
  // The patterns take turns over the whole list, so the lite model wins from second place: the
  // patterns for nano and haiku find nothing, the third finds it.
  assert.equal(pickCheapestModel(['gemini-2.5-pro', 'gemini-2.5-flash-lite']), 'gemini-2.5-flash-lite')
  assert.equal(pickCheapestModel([]), undefined)
  // The given model matters to openai_inprocess alone, which trims it. An unknown adapter gets
  // null, hence undefined here.
  const smallest = ['claude_local', 'codex_local', 'gemini_local', 'openai_inprocess', 'other'].map(
    (adapterType) => getAdapterDefaultModel(adapterType, ' mine ')?.model,
  )
  assert.deepEqual(smallest, ['claude-haiku-4-5', 'gpt-5.4-mini', 'gemini-2.5-flash', 'mine', undefined])

  // Read anew at each listing, so the assignment further down changes what pick sees.
  let inOllama = ['tarvio-y4', 'qwen3.5:cloud']
  const pick = (...types: ProviderType[]) =>
    pickDefaultModel({
      listProviders: () =>
        types.map((type) => {
          // An id of the user's own endpoint. Its type begins with "openai" too, so without the
          // check of the id it would be credited with gpt-5.5.
          const id = type === 'openai-compatible' ? 'custom-api:mine' : type
          const models = type === 'ollama' ? inOllama : ['deepseek-chat']
          return { id, type, isActive: true, models } as Partial<ProviderEntry> as ProviderEntry
        }),
    })
  assert.equal(pick('ollama', 'openai-compatible', 'anthropic-key'), 'claude-sonnet-4-6')
  // The endpoint's deepseek-chat is only remembered; the real OpenAI key beside it still wins.
  assert.equal(pick('openai-compatible', 'openai-key'), 'gpt-5.5')
  assert.equal(pick('ollama', 'openai-compatible'), 'deepseek-chat')
  // The default cloud model is preferred although it comes second in the list.
  assert.equal(pick('ollama'), 'qwen3.5:cloud')
  inOllama = ['llama3.1:8b'] // without a sign-in to its cloud
  assert.equal(pick('ollama'), 'llama3.1:8b')
})

test('the agent loop learns where a model is and what it can take', () => {
  // The id is exchanged first, so the limits are those of the model that really answers.
  assert.partialDeepStrictEqual(buildAgentLoopModel('tarvio-y4'), {
    id: 'qwen3.5:cloud',
    provider: 'openai',
    baseUrl: 'http://127.0.0.1:11434/v1',
    input: ['text', 'image'],
    contextWindow: 128_000,
    maxTokens: 8_192,
  })
  assert.partialDeepStrictEqual(buildAgentLoopModel('gpt-5.4'), {
    provider: 'openai',
    baseUrl: 'https://api.openai.com/v1',
    reasoning: true,
    input: ['text', 'image'],
    maxTokens: 16_384,
  })
  // The pattern for reasoning knows gemini-2.5 and gemini-3, but not 2.0.
  assert.partialDeepStrictEqual(buildAgentLoopModel('gemini-2.0-flash'), { provider: 'google', reasoning: false })
  const openModel = buildAgentLoopModel('gpt-oss:20b-cloud')
  assert.equal(openModel.baseUrl, 'http://127.0.0.1:11434/v1')
  for (const model of ['qwen3.5:cloud', 'gpt-oss:20b']) assert.equal(missingProviderKeyMessage(model), '')
  assert.match(missingProviderKeyMessage('gemini-2.5-pro'), /No Google Gemini key available/)
})
