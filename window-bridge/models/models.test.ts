/*
 * Checks the rules that read a model's id or a user's message: capabilities, kind, where Ollama
 * runs the model, and which cloud model a routed message takes. Each test runs a table of examples
 * through pure functions, so the order of the tests does not matter. Many examples sit right at
 * the edge of a pattern and fix how it treats case, prefixes, suffixes and length.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getModelCapabilities } from './model-capabilities.ts'
import { isLocalOllamaModel, isOllamaModel } from './model-ids.ts'
import { classifyModelKind, type ModelKind } from './model-kinds.ts'
import { resolveY4Model } from './y4-routing.ts'

test('a model can do what its own row says, else its family, else next to nothing', () => {
  // Abilities are written as words in one string; an empty string stands for none. `constructor`
  // guards against finding inherited properties in the table, and `TARVIO-Y4` shows that rows
  // respect case.
  const cases: [id: string, abilities: string, contextWindow: number, maxTokens: number][] = [
    ['gemma4:31b-cloud', 'tools vision', 128_000, 8_192],
    ['gemma3:27b-cloud', 'vision', 128_000, 8_192],
    [' models/gemini-2.5-pro', 'tools vision', 1_000_000, 8_192],
    ['claude-sonnet-4-6', 'tools vision documents', 200_000, 8_192],
    ['claude-3.5-sonnet', 'tools vision documents', 200_000, 8_192],
    ['anthropic/claude-sonnet-4.6', 'tools vision documents', 200_000, 8_192],
    ['vendor/unheard-of', '', 8_192, 2_048],
    ['claude-3-7-sonnet', '', 8_192, 2_048],
    ['gpt-4.1', 'tools', 32_768, 4_096],
    ['gpt-4o', 'tools vision', 128_000, 4_096],
    ['gemma4:e4b', 'tools vision', 128_000, 8_192],
    ['llama3.2-vision:11b', 'tools vision', 131_072, 4_096],
    ['qwen3-vl:8b', 'tools', 32_768, 4_096],
    ['TARVIO-Y4', '', 8_192, 2_048],
    ['constructor', '', 8_192, 2_048],
  ]
  for (const [id, abilities, contextWindow, maxTokens] of cases) {
    // The whole record is compared, so a field added to the capabilities has to be added here too.
    // The id goes along as the message, to name the case that failed.
    assert.deepEqual(
      getModelCapabilities(id),
      {
        supportsTools: abilities.includes('tools'),
        supportsVision: abilities.includes('vision'),
        supportsDocuments: abilities.includes('documents'),
        contextWindow,
        maxTokens,
      },
      id,
    )
  }
})

test('an id names the kind of its model', () => {
  // The `Record` type demands a list for every kind, so a new kind fails the type check until it
  // has examples here.
  const ids: Record<ModelKind, string[]> = {
    chat: ['claude-sonnet-4-6', 'gemini-2.5-flash', 'o3-mini', 'models/gpt-4o'],
    embedding: [
      'text-embedding-3-small',
      'models/text-embedding-004',
      'voyage',
      'mistral-embedding-2',
      'nomic-embed-text',
      'qwen3-embedding:0.6b',
      'snowflake-arctic-embed2',
    ],
    image: ['GPT-IMAGE-1', 'gemini-2.5-flash-image-preview', 'dall-e-3', 'flux', 'imagen-4'],
    video: ['veo-3', 'sora-2', 'wan-video'],
    audio: [
      'whisper-1',
      'gpt-4o-mini-tts',
      'gemini-2.5-flash-preview-tts',
      'aqa',
      'eleven_v3',
      'gpt-4o-transcribe',
      'gpt-realtime',
    ],
    other: [
      '',
      'models/',
      'omni-moderation-latest',
      'computer-use-preview',
      'gemini-2.0-flash-live-001',
      'gemini-live-2.5-flash-preview',
      'text-davinci-003',
      'ada',
      'gpt-3.5-turbo-instruct',
      'deep-research-pro',
      'o3-deep-research',
    ],
  }
  for (const [kind, ofThisKind] of Object.entries(ids)) {
    for (const id of ofThisKind) assert.equal(classifyModelKind(id), kind, id)
  }
  // `undefined` does not fit into the lists of strings above, hence a check of its own.
  assert.equal(classifyModelKind(undefined), 'other')
})

test('an id tells whether Ollama serves the model, and whether on this machine', () => {
  // `deepseek-chat` has no tag after a colon, yet its family prefix is enough to count as local.
  const onThisMachine = ['llama3.1:8b', 'mistral:7b', 'deepseek-chat', 'yi:34b']
  // The padded ` tarvio-y4 ` passes because both functions trim before they compare.
  const inTheCloud = ['tarvio-y4', ' tarvio-y4 ', 'qwen3.5:cloud', 'gemma3:27b-cloud', 'minimax-m2.7:cloud']
  // `gpt-oss:20b-cloud` fails the first check for want of a family prefix and of `:cloud`; the
  // second accepts it as Ollama's but sees the cloud suffix. `x:cloudy` shows that `:cloud` must
  // end the word.
  const elsewhere = ['gpt-oss:20b-cloud', 'mistral-large', 'x:cloudy', 'claude-sonnet-4-6', ' ', 7, undefined]
  const judge = (id: unknown) => [isOllamaModel(id), isLocalOllamaModel(id)]
  for (const id of onThisMachine) assert.deepEqual(judge(id), [true, true], id)
  for (const id of inTheCloud) assert.deepEqual(judge(id), [true, false], id)
  for (const id of elsewhere) assert.deepEqual(judge(id), [false, false], String(id))
})

test('the routed model takes a coder, a thinker or a model that sees, by the words of the message', () => {
  // With one question mark, 499 letters make 500 characters, which is not yet long; one more
  // letter makes 501 and changes the model.
  const long = 'x'.repeat(499)
  // Some cases hold signals of both sorts or only seem to hold one. "Plan the refactor" has a
  // reasoning word and an action word, and code wins. "Planning" is not the whole word "plan".
  // "Let" counts as a code keyword in any case, whereas the extension in "README.MD" must be in
  // small letters.
  const cases: [message: string, model: string][] = [
    ['Fix the login form', 'qwen3-coder-next:cloud'],
    ['Let me know what you think', 'qwen3-coder-next:cloud'],
    ['Open README.md', 'qwen3-coder-next:cloud'],
    ['Open README.MD', 'gemma4:31b-cloud'],
    ['Plan the refactor', 'qwen3-coder-next:cloud'],
    ['Compare these two offers', 'minimax-m2.7:cloud'],
    ['Planning my week', 'gemma4:31b-cloud'],
    ['Why? And how?', 'minimax-m2.7:cloud'],
    [`${long}?`, 'gemma4:31b-cloud'],
    [`${long}x?`, 'minimax-m2.7:cloud'],
  ]
  for (const [message, model] of cases) assert.equal(resolveY4Model(message), model, message)
  // "Fix" alone would choose the coder; the image overrides it.
  assert.equal(resolveY4Model('Fix this', true), 'gemma4:31b-cloud')
})
