/*
 * Checks how failures of a provider are sorted into kinds and worded for the user. `failureOf`
 * lets a local server give a chosen answer and returns what the OpenAI client throws for it, so
 * the classification is tested on the client's own error objects. Tables of answers then go
 * through `classifyProviderError`, `describeProviderError` and `refusedExtra`. Failures without
 * any answer are made by hand or by a closed port.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import OpenAI from 'openai'
import { json, startOutside } from '../../test/fakes/outside.ts'
import { describeProviderError, ProviderError } from './failure-texts.ts'
import { classifyProviderError, refusedExtra } from './provider-errors.ts'

/** What the real client throws for an answer. */
async function failureOf(status: number, message: string, headers = {}): Promise<unknown> {
  // A server of its own for each call, so the answers of two rows cannot mix.
  const outside = await startOutside()
  outside.on('POST v1/chat/completions', json({ error: { message } }, status, headers))
  // Without retries the first answer becomes the error. The client would otherwise repeat a
  // request after a 429 or a 500, which slows the test.
  const client = new OpenAI({ apiKey: 'key', baseURL: `${outside.base}/v1`, maxRetries: 0 })
  try {
    await client.chat.completions.create({ model: 'm', messages: [] })
  } catch (error) {
    return error
  } finally {
    // Runs on the way out of the `return` above as well, so no server is left open.
    outside.stop()
  }
}

/**
 * The address stands in brackets, and the sentence expected for it must hold the address without
 * the closing one.
 */
const weeklyLimit = 'You reached your weekly usage limit, upgrade (https://ollama.test/up)'
/**
 * Neighbouring rows differ in one thing on purpose. A 403 with "no" is a bad key for Gemini but a
 * passing trouble for Ollama. "You exceeded your current quota" means a spent quota, unless the
 * answer also names a retry in seconds, which makes it a rate limit. The two blanks in "Quota
 * exceeded" must not prevent a match, and a body of HTML must not reach the user. An id without a
 * known name is told as it is.
 */
const answers: [provider: string, status: number, message: string, kind: string, sentence: string][] = [
  ['user-openai', 429, 'Slow down', 'rate_limited', 'OpenAI rate-limited you. Try again in a moment.'],
  [
    'user-openai',
    429,
    'Quota  exceeded',
    'rate_limited',
    'OpenAI usage limit reached for this billing period. Switch to a different provider.',
  ],
  [
    'user-openai',
    429,
    'You exceeded your current quota, please check your plan and billing details. Read https://openai.test/docs.',
    'rate_limited',
    'Your quota on OpenAI is used up. Check your plan and billing there, or switch to a different model.',
  ],
  [
    'user-google',
    429,
    'You exceeded your current quota. Quota exceeded for metric: requests, limit: 10. Please retry in 37.5s.',
    'rate_limited',
    'Gemini rate-limited you. Try again in a moment.',
  ],
  [
    'tarvio-ollama',
    429,
    weeklyLimit,
    'rate_limited',
    "You've used your weekly free Ollama limit. Switch to one of your connected accounts (Claude, Gemini, ChatGPT) in " +
      'the model picker, or upgrade Ollama: https://ollama.test/up',
  ],
  [
    'tarvio-ollama',
    403,
    'this model requires a subscription',
    'subscription_required',
    'Model "m" requires an Ollama subscription. Pick a free Ollama model.',
  ],
  ['tarvio-ollama', 403, 'too many requests', 'rate_limited', 'Ollama rate-limited you. Try again in a moment.'],
  ['tarvio-ollama', 403, 'no', 'server_error', 'Ollama is having issues (HTTP 403). Try again in a moment.'],
  ['user-google', 403, 'no', 'auth_failed', 'Your Gemini API key is invalid. Update it in Settings > AI Providers.'],
  ['user-openai', 404, '', 'model_not_found', 'OpenAI does not offer "m" for your chats. Pick a different model.'],
  [
    'user-openai',
    403,
    'Project `p` does not have access to model `m`',
    'model_not_found',
    'OpenAI does not offer "m" for your chats. Pick a different model.',
  ],
  [
    'user-anthropic',
    400,
    'The model x does not exist',
    'model_not_found',
    'Anthropic does not offer "m" for your chats. Pick a different model.',
  ],
  [
    'user-openai',
    400,
    'Tool calling is not supported with this model',
    'server_error',
    'OpenAI refused the request: Tool calling is not supported with this model',
  ],
  [
    'user-openai',
    400,
    '400 <html><title>Bad Request</title></html>',
    'server_error',
    'OpenAI refused the request. Try again, or pick a different model.',
  ],
  ...[
    ['user-anthropic', 400, 'Your credit balance is too low to access the Anthropic API.', 'Anthropic'] as const,
    ['custom-api:mine', 402, 'Top up first', 'custom-api:mine'] as const,
    ['custom-api:mine', 403, "Your newly created team doesn't have any credits yet.", 'custom-api:mine'] as const,
  ].map(([provider, status, message, name]): (typeof answers)[number] => [
    provider,
    status,
    message,
    'rate_limited',
    `Your quota on ${name} is used up. Check your plan and billing there, or switch to a different model.`,
  ]),
  ['custom-api:mine-1', 504, 'late', 'unknown', 'custom-api:mine-1: unexpected error.'],
]

test('each answer of a provider is judged by its status and its words, and told in one sentence', async () => {
  for (const [provider, status, message, kind, sentence] of answers) {
    const info = classifyProviderError(await failureOf(status, message), provider, 'm')
    // Kind and sentence are compared together, and the last argument names the row that failed.
    assert.deepEqual([info.kind, describeProviderError(info)], [kind, sentence], `${provider} ${status} ${message}`)
  }
})

test('a refusal of all tools is told from a complaint about one of them', async () => {
  // The words alone do not decide: "not supported with this model" counts with a 400 and not with
  // a 429. Nor does the phrase "is not supported" suffice, since the row about 'oneOf' complains
  // of one tool's schema. The status need not be a 400 either, as the rows with 404 and 500 show.
  const refusals: [status: number, message: string, isOfAll: boolean][] = [
    [404, 'No endpoints found that support tool use. Try disabling "look".', true],
    [400, 'registry.ollama.ai/library/deepseek-coder:6.7b does not support tools', true],
    [400, "This model doesn't support function calls", true],
    [400, 'Tool calling is not supported with this model', true],
    [400, 'Function calling is not enabled for models/gemma-3', true],
    [400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set', true],
    [500, 'tools param requires --jinja flag', true],
    [429, 'Tool use is not supported with this model', false],
    [400, "Invalid schema for function 'look': 'oneOf' is not supported", false],
    [400, 'tools.3.name: String should match pattern', false],
  ]
  for (const [status, message, isOfAll] of refusals) {
    // Any other result, also none, counts as no refusal of the tools.
    assert.equal(refusedExtra(await failureOf(status, message)) === 'tools', isOfAll, message)
  }
})

test('the pause that a provider asks for is read from its answer, as seconds or as a date', async () => {
  const pauseOf = async (retryAfter: string) => {
    // The message is left blank, so the pause can come from the header only.
    const info = classifyProviderError(await failureOf(429, '', { 'retry-after': retryAfter }), 'user-openai', 'm')
    return info.kind === 'rate_limited' ? { ms: info.retryAfterMs, text: describeProviderError(info) } : null
  }
  assert.deepEqual(await pauseOf('7'), { ms: 7_000, text: 'OpenAI rate-limited you. Retry in 7s.' })
  // The exact 200 ms are kept for the program, while the text rounds up to a whole second and so
  // does not say "0s".
  assert.deepEqual(await pauseOf('0.2'), { ms: 200, text: 'OpenAI rate-limited you. Retry in 1s.' })
  // The date has long passed, and the pause is 0 and not a negative number.
  assert.equal((await pauseOf('Mon, 01 Jan 2001 00:00:00 GMT'))?.ms, 0)
  // A header that is neither a number nor a date gives no pause, which differs from a pause of 0.
  assert.equal((await pauseOf('soon'))?.ms, undefined)
})

test('a provider that cannot be reached counts as offline', async () => {
  // Nothing is expected to listen on port 1, so the connection is refused at once and no network
  // is needed.
  const client = new OpenAI({ apiKey: 'key', baseURL: 'http://127.0.0.1:1/v1', maxRetries: 0 })
  const refused = await client.models.list().catch((error: unknown) => error)
  // The code sits two causes down, so the whole chain has to be followed and not just the first
  // cause.
  const reset = new Error('x', { cause: new Error('y', { cause: { code: 'ECONNRESET' } }) })
  for (const error of [refused, reset]) {
    assert.equal(classifyProviderError(error, 'user-openai', 'm').kind, 'offline')
  }
  // Something does answer here, but with a certificate that it has signed itself, as the login
  // page of a public network may. Only the flag for that is compared.
  const portal = Object.assign(new TypeError('fetch failed'), { cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } })
  assert.partialDeepStrictEqual(classifyProviderError(portal, 'user-openai', 'm'), { isUntrusted: true })
  // The error takes its message from the classification, and for Ollama the sentence names both
  // possible reasons, as a refused connection does not tell them apart.
  const offline = new ProviderError(classifyProviderError(refused, 'tarvio-ollama', 'm'))
  assert.equal(offline.message, "You're offline — or Ollama isn't running.")
  // A thrown value need not be an `Error`: a plain text has no status or cause to read, and still
  // gets a kind.
  assert.equal(classifyProviderError('a thrown text', 'user-openai', 'm').kind, 'unknown')
})
