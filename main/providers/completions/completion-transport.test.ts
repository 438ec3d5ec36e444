/*
 * Sends completions through a CompletionTransport to a scripted local server, and checks which
 * routes are called, in what order and with what body, and what the caller receives or reads. A
 * test scripts its answers with outside.on, builds a transport with createTransport and then
 * compares outside.calls. The cases run from the replacement of failing providers over costs and
 * adapted requests to the queue of Ollama's cloud and the ends of streams. Folder and server are
 * shared variables that are renewed before each test, so the tests have to run one after another.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createCreditTracker, createProviderManager, providerEntry } from '../../../test/fakes/model-providers.ts'
import { type Answer, chat, json, startOutside } from '../../../test/fakes/outside.ts'
import { endCallsAfterSleep } from '../calls-until-sleep.ts'
import { providerFetch } from '../provider-fetch.ts'
import type { CompletionRequest, StreamedCompletion } from './completion-request.ts'
import { CompletionTransport } from './completion-transport.ts'

/**
 * These name paths, not providers: user-openai and custom-api:one both live under "a", and
 * tarvio-openai and custom-api:two under "b".
 */
const A = 'POST a/chat/completions'
const B = 'POST b/chat/completions'
const OLLAMA = 'POST ollama/chat/completions'

let folder: string
let outside: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-completions-'))
  outside = await startOutside()
})
afterEach(() => {
  // A call that the server did not expect fails the test here, even if the transport swallowed the
  // error and went on to another provider.
  assert.deepEqual(outside.unexpected, [])
  outside.stop()
  rmSync(folder, { recursive: true })
})

/** Two providers serve gpt-5.4: A, which is tried first, and B. */
function createTransport({ silenceTimeoutMs }: { silenceTimeoutMs?: number } = {}) {
  // Provider manager, credit tracker and transport all log into this one list.
  const lines: string[] = []
  const log = (line: string) => lines.push(line)
  const providerManager = createProviderManager(folder, { log })
  // Also handed to the tests: adding an id again replaces the provider, as when the user saves a
  // new key.
  const add = (id: string, path: string, priority: number, models: string[]) => {
    providerManager.addProvider(providerEntry({ id, baseURL: `${outside.base}/${path}`, priority, models }))
  }
  // Serves a Gemini model as well, so that the tools for both kinds of model can be compared over
  // the same route.
  add('user-openai', 'a', 12, ['gpt-5.4', 'openai/gpt-5.4', 'gemini-2.5-flash'])
  add('tarvio-openai', 'b', 100, ['gpt-5.4'])
  add('custom-api:one', 'a', 20, ['deepseek-chat'])
  add('custom-api:two', 'b', 20, ['deepseek-chat', 'glm-4.6'])
  add('tarvio-ollama', 'ollama', 50, ['tarvio-y4', 'qwen3.5:cloud', 'gemma3:27b-cloud', 'llama3.1:8b'])
  const creditTracker = createCreditTracker(folder, { log })
  let daemonStarts = 0
  // Claims success without starting anything; only the number of attempts matters.
  const ollamaDaemon = {
    async ensureOllamaDaemon() {
      daemonStarts++
      return true
    },
  }
  const transport = new CompletionTransport({ providerManager, creditTracker, ollamaDaemon, log, silenceTimeoutMs })
  // The count goes out as a function, since a plain number would stay at 0.
  return { transport, creditTracker, lines, add, daemonStarts: () => daemonStarts }
}

const ask = (model: string, options: Partial<CompletionRequest> = {}): CompletionRequest => ({
  model,
  messages: [{ role: 'user', content: 'Hello' }],
  ...options,
})
const routesCalled = () => outside.calls.map(({ route }) => route)
const failWith = (status: number, message = '', headers = {}) => json({ error: { message } }, status, headers)

/**
 * Reads to the end, which also gives back the stream's place in the queue of Ollama's cloud. What
 * breaks the stream is thrown from here.
 */
async function read({ stream }: StreamedCompletion): Promise<string> {
  let text = ''
  for await (const chunk of stream) text += chunk.choices[0]?.delta.content ?? ''
  return text
}

const image_url = { url: 'data:image/png;base64,AA==' }
/**
 * With a picture in the request, a refusal that speaks of an image is about that picture and
 * becomes a 415. The same word in a complaint about a tool, with no picture sent, leads on to the
 * next provider.
 */
const PICTURE: CompletionRequest['messages'] = [{ role: 'user', content: [{ type: 'image_url', image_url }] }]

/**
 * An answer whose body never ends. The transport has to stop reading by itself, for an error (500)
 * as well as for a success (200); otherwise the test would hang.
 */
function endless(status: number): Answer {
  return (_call, response) => {
    response.writeHead(status)
    const piece = Buffer.alloc(1_000_000)
    const send = () => {
      // Writes until the buffer is full and write returns false; the drain event then starts the
      // next round, so that the pieces don't pile up in memory.
      while (response.write(piece));
    }
    response.on('drain', send)
    send()
  }
}

/**
 * What A answers, which routes are then called in which order, and what the caller ends up with:
 * the text of the answer or the message of the error. A string has to match as a whole, a pattern
 * anywhere.
 */
type Failure = {
  a: Answer
  messages?: CompletionRequest['messages']
  asked: string[]
  outcome: string | RegExp
  logged?: string
}
/**
 * Trouble of the provider, such as a 500, a 429, a 401 or a broken connection, moves the call on
 * to B. Trouble with the request or the model ends it at A, since no route but A may be called
 * then. The many wordings for "too much" all become a 413, even the one that arrives as a 429. A
 * 504 ends at A too, unlike the 500. An error inside a body counts by the code it carries, here
 * 502.
 */
const failures: Failure[] = [
  { a: failWith(500), asked: [A, B], outcome: 'from B' },
  {
    a: failWith(429, '', { 'retry-after': '7' }),
    asked: [A, B],
    outcome: 'from B',
    logged: '[providers] user-openai rate-limited (429) for 7s',
  },
  {
    a: failWith(401),
    asked: [A, B],
    outcome: 'from B',
    logged: '[providers] user-openai auth failed — disabled until key updated',
  },
  { a: (_call, response) => void response.destroy(), asked: [A, B], outcome: 'from B' },
  {
    a: failWith(404),
    asked: [A],
    outcome: 'OpenAI does not offer "gpt-5.4" for your chats. Pick a different model.',
  },
  { a: failWith(504, 'late'), asked: [A], outcome: '504 late' },
  ...[
    failWith(400, "This model's maximum context length is 8192 tokens."),
    failWith(400, 'prompt is too long: 208310 tokens > 200000 maximum'),
    failWith(400, 'messages.0.content.1.image.source.base64: image exceeds 5 MB maximum'),
    failWith(400, 'At least one of the image dimensions exceed max allowed size for many-image requests: 2000 pixels'),
    failWith(400, 'Too many images provided. This model supports up to 5 images.'),
    json(
      [{ error: { message: 'The input token count (1200000) exceeds the maximum number of tokens allowed.' } }],
      400,
    ),
    failWith(429, 'Request too large for gpt-5.4 on tokens per min (TPM): Limit 30000, Requested 45000.'),
  ].map((a) => ({ a, asked: [A], outcome: /^413 / })),
  { a: failWith(400, 'Could not process image'), messages: PICTURE, asked: [A], outcome: /^415 / },
  { a: failWith(400, 'tools.3: "image" is no type'), asked: [A, B], outcome: 'from B' },
  { a: endless(500), asked: [A, B], outcome: 'from B' },
  { a: endless(200), asked: [A], outcome: 'The provider sent an answer without an end.' },
  { a: json('<html>'), asked: [A], outcome: /sent no answer/ },
  { a: json({ error: { message: 'Busy', code: 502 } }), asked: [A, B], outcome: 'from B' },
  ...[
    [{ error: { message: 'No such field', status: 'INVALID_ARGUMENT' } }],
    { object: 'error', message: 'No such field' },
    { detail: 'No such field' },
  ].map((body) => ({ a: json(body, 422), asked: [A], outcome: '422 No such field' })),
]

test('each failure of a provider decides whether the next one is asked, and none is asked twice', async () => {
  for (const { a, messages, asked, outcome, logged } of failures) {
    // Emptied in place, because the server goes on writing to the same array.
    outside.calls.length = 0
    outside.on(A, a)
    outside.on(B, chat(['from B']))
    // A new transport with freshly added providers for each case, or a 401 in one case would keep
    // A from being asked in the next.
    const { transport, lines } = createTransport()
    const answer = await transport.resilientCompletion(ask('gpt-5.4', messages && { messages })).then(
      ({ response }) => response.choices[0]?.message.content,
      (error: Error) => error.message,
    )
    // The template turns missing content into a text, so that the comparison fails with a readable
    // message instead of a type error.
    assert.match(`${answer}`, typeof outcome === 'string' ? new RegExp(`^${RegExp.escape(outcome)}$`) : outcome)
    // Comparing the whole list also proves that no route was called a second time.
    assert.deepEqual(routesCalled(), asked)
    if (logged) assert.ok(lines.includes(logged), logged)
  }
})

test('how a call went with an old key says nothing of the new one that the user has saved meanwhile', async () => {
  const { transport, add } = createTransport()
  const saveNewKey = () => add('user-openai', 'a', 12, ['gpt-5.4'])
  for (const fail of [failWith(401), failWith(429)]) {
    outside.calls.length = 0
    // The new key is saved while A still holds the request, so the refusal of the old key arrives
    // when the new one is already in place.
    outside.on(A, (call, response) => {
      saveNewKey()
      return fail(call, response)
    })
    outside.on(B, chat(['from B']))
    await transport.resilientCompletion(ask('gpt-5.4'))
    outside.on(A, chat(['from A']))
    await transport.resilientCompletion(ask('gpt-5.4'))
    // The first call goes to A and on to B, the second to A again. Had the 401 or 429 been held
    // against the new entry, the last route would be B.
    assert.deepEqual(routesCalled(), [A, B, A])
  }
})

test('when no provider answers, the user reads why', async () => {
  const { transport } = createTransport()
  // The promise itself rejects, so the reason is known before any stream is handed out.
  const failureOf = (model: string) => transport.streamChatCompletion(ask(model)).catch((error: Error) => error.message)
  outside.on(A, failWith(500))
  outside.on(B, failWith(500))
  assert.equal(await failureOf('gpt-5.4'), 'OpenAI is having issues (HTTP 500). Try again in a moment.')
  // A page of HTML, as a proxy on the way might send. Its text is not passed on; the user reads
  // general advice instead, while a reason in the provider's own form is quoted.
  const blocked: Answer = (_call, response) => void response.writeHead(403).end('<html>Blocked by Example Corp</html>')
  for (const [answer, reason] of [
    [failWith(403, 'Country, region, or territory not supported'), ': Country, region, or territory not supported'],
    [blocked, '. Try again, or pick a different model.'],
    [failWith(404, 'Your organization must be verified.'), ': Your organization must be verified.'],
  ] as const) {
    for (const route of [A, B]) outside.on(route, answer)
    // The second round shows that the reason is still told once the transport has seen this
    // refusal before.
    for (const _ of ['with', 'and still with the same key']) {
      assert.equal(await failureOf('gpt-5.4'), `OpenAI refused the request${reason}`)
    }
  }
  for (const route of [A, B]) outside.on(route, (_call, response) => void response.destroy())
  assert.equal(await failureOf('gpt-5.4'), "Can't reach user-openai, tarvio-openai. Check your connection.")
  const unknown = 'No provider configured for "x". Add an API key in Settings, or pick a different model.'
  // No provider lists "x", so the message names the model and not a provider.
  assert.equal(await failureOf('x'), unknown)
})

test('an answer is booked to the cent, and a spent budget stops the next call before it is sent', async () => {
  const { transport, creditTracker } = createTransport()
  // Each call below costs $11.50, so two of them reach the daily limit exactly. The agent's own
  // limit of 0 means none: ada has already spent money when her second call goes through.
  creditTracker.setBudgetPolicy({ sessionLimitUsd: 100, dailyLimitUsd: 23, perAgentDailyLimitUsd: 0 })
  // The cached tokens are part of the prompt: the total is 1e6 + 1e5 = 1.1e6, not 1.3e6.
  const usage = { prompt_tokens: 1e6, completion_tokens: 1e5, prompt_tokens_details: { cached_tokens: 2e5 } }
  outside.on(A, chat(['Hello'], { usage }))
  const labels = { feature: 'agent', agentId: 'ada', taskKey: 'plan' } as const
  await transport.resilientCompletion(ask('gpt-5.4', labels))
  const streamed = await transport.streamChatCompletion(
    ask('gpt-5.4', { ...labels, stream_options: { include_usage: true } }),
  )
  // A stream is booked at its end, so it has to be read before the entries are compared.
  assert.equal(await read(streamed), 'Hello')
  const entry = { ...labels, model: 'gpt-5.4', providerId: 'user-openai', totalTokens: 1.1e6, costUsd: 11.5 }
  assert.partialDeepStrictEqual(creditTracker.getEntries(), [entry, entry])
  // The partial comparison would also accept further entries; the length rules out a double
  // booking.
  assert.equal(creditTracker.getEntries().length, 2)

  // Spending exactly the limit is enough to be stopped: $23.00 of $23.00.
  await assert.rejects(transport.resilientCompletion(ask('gpt-5.4')), {
    name: 'BudgetExceededError',
    message: 'Budget exceeded (daily_limit): spent $23.00 / limit $23.00',
  })
  assert.equal(outside.calls.length, 2)
  // Ollama's cloud model costs nothing here and still answers when the budget is spent.
  outside.on(OLLAMA, chat(['free']))
  assert.equal((await transport.resilientCompletion(ask('qwen3.5:cloud'))).model, 'qwen3.5:cloud')
})

test('an answer that comes as a list is a text to whoever asked', async () => {
  const { transport } = createTransport()
  // The part with the thinking holds a text of its own, which must not slip into the answer.
  const content = [
    { type: 'thinking', thinking: [{ type: 'text', text: 'Hm' }] },
    { type: 'text', text: 'Two roses.' },
  ]
  outside.on(A, json({ choices: [{ message: { role: 'assistant', content } }] }))
  const { response } = await transport.resilientCompletion(ask('gpt-5.4'))
  assert.equal(response.choices[0]!.message.content, 'Two roses.')
})

test('a provider that repeats its running total in each chunk is paid once', async () => {
  const { transport, creditTracker } = createTransport()
  outside.on(A, (_call, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    // The totals grow from 1 to 3. Adding them up would book 6 output and 21 input tokens instead
    // of 3 and 7.
    for (const completion_tokens of [1, 2, 3]) {
      response.write(`data: ${JSON.stringify({ choices: [], usage: { prompt_tokens: 7, completion_tokens } })}\n\n`)
    }
    response.end('data: [DONE]\n\n')
  })
  await read(await transport.streamChatCompletion(ask('openai/gpt-5.4')))
  assert.partialDeepStrictEqual(creditTracker.getEntries(), [{ inputTokens: 7, outputTokens: 3, costUsd: 0.00016 }])
  assert.equal(creditTracker.getEntries().length, 1)
})

test('a request holds what the model can take, and the routed model becomes a real one', async () => {
  const { transport } = createTransport()
  for (const route of [B, OLLAMA]) outside.on(route, chat(['Hello']))
  const tools = [{ type: 'function' as const, function: { name: 'look' } }]
  const picture = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,' } }
  const withPicture = { messages: [{ role: 'user' as const, content: [picture] }] }
  // The text ends in the first half of a surrogate pair, as when an emoji is cut through. Sent as
  // it is, it would be no valid Unicode, so U+FFFD takes its place, both in plain content and in a
  // text part.
  const cut = (text: string): Pick<CompletionRequest, 'messages'> => ({
    messages: [
      { role: 'user', content: text },
      { role: 'user', content: [{ type: 'text', text }, picture] },
    ],
  })
  // The pairs hold a request and the part of the body that matters. The routed model depends on
  // what is asked: tools or a picture lead to gemma4, a request to repair something to the coder
  // model. Gemma3 loses its tools, and Ollama's own fields are added.
  const requests: [CompletionRequest, sent: object][] = [
    [
      ask('gemma3:27b-cloud', { tools }),
      { model: 'gemma3:27b-cloud', tools: undefined, num_ctx: 128_000, think: false },
    ],
    [ask('glm-4.6', { tools }), { model: 'glm-4.6', tools }],
    [ask('tarvio-y4', { tools }), { model: 'gemma4:31b-cloud', tools }],
    [ask('tarvio-y4', { messages: [{ role: 'user', content: 'Fix this' }] }), { model: 'qwen3-coder-next:cloud' }],
    [ask('tarvio-y4', withPicture), { model: 'gemma4:31b-cloud' }],
    [ask('glm-4.6', cut('half \ud83d')), cut('half \ufffd')],
  ]
  for (const [request, sent] of requests) {
    const { model } = await transport.resilientCompletion(request)
    // The undefined underneath makes missing tools comparable, since the partial comparison wants
    // the key to be there.
    const body = { tools: undefined, ...(outside.calls.at(-1)?.body as { model: string }) }
    assert.partialDeepStrictEqual(body, sent)
    // The caller is told the model that was sent, never the routed name.
    assert.equal(model, body.model)
  }
})

test('one tool that services do not accept as it is spoils no request', async () => {
  const { transport } = createTransport()
  outside.on(A, chat(['Hello']))
  // Gemini takes choices among texts only, so the numbers lose their enum there and stay for GPT.
  const size = { type: 'number', enum: [4, 6] }
  const url = { type: ['string', 'null'], format: 'uri' }
  // One empty choice costs the whole list for Gemini; the plain string type remains.
  const order = { type: 'string', enum: ['', 'newest'] }
  // A parameter that is itself called "type" must not be mistaken for the keyword of the schema,
  // and has to come through unchanged for both models.
  const properties = { size, type: { type: 'string', enum: ['a'] }, tags: { type: 'array' }, url, order }
  const nothing = { type: 'object', properties: {} }
  // Alternatives are refused at the top level, so their properties are merged into one object. The
  // "required" inside one alternative vanishes: enforced for all of them, it would forbid calls
  // that another alternative allows.
  const eitherWay = { anyOf: [{ properties: { size } }, { properties }, { required: ['size'] }] }
  const tools = [eitherWay, nothing].map((parameters) => ({
    type: 'function' as const,
    function: { name: 'look', description: 'x'.repeat(2_000), parameters },
  }))
  // For each model, the length of the description and what differs from the given properties. Only
  // OpenAI's models get the description cut, from 2000 to 1024 characters. A tool without
  // parameters keeps its empty object for GPT and loses it for Gemini.
  const accepted = {
    'gpt-5.4': { length: 1_024, changed: { size, tags: { type: 'array', items: {} } }, nothing },
    'gemini-2.5-flash': {
      length: 2_000,
      changed: {
        size: { type: 'number' },
        tags: { type: 'array', items: { type: 'string' } },
        url: { anyOf: [{ type: 'string' }, { type: 'null' }] },
        order: { type: 'string' },
      },
      nothing: undefined,
    },
  }
  for (const [model, { length, changed, nothing }] of Object.entries(accepted)) {
    await transport.resilientCompletion(ask(model, { tools }))
    const sent = (outside.calls.at(-1)!.body as { tools: typeof tools }).tools.map((tool) => tool.function)
    assert.deepEqual(
      sent.map(({ description, parameters }) => [description.length, parameters]),
      [
        [length, { type: 'object', properties: { ...properties, ...changed } }],
        [length, nothing],
      ],
    )
  }
})

test('a model is asked again without what it refuses, and from then on at once', async () => {
  const { transport } = createTransport()
  const tools = [{ type: 'function' as const, function: { name: 'look' } }]
  const noTemperature = "Unsupported value: 'temperature' does not support 0 with this model."
  // The refusals come one at a time, so the request shrinks step by step. The last answer of a
  // script repeats, which serves the second call. The 404 does not end the call here as a plain
  // one would, because its text names the tools.
  outside.on(
    A,
    failWith(404, 'No endpoints found that support tool use'),
    failWith(400, noTemperature),
    chat(['Hello']),
  )
  for (const _call of [1, 2]) await transport.resilientCompletion(ask('gpt-5.4', { tools, temperature: 0 }))
  const sent = outside.calls.map(({ route, body }) => [
    route,
    'tools' in (body as object),
    'temperature' in (body as object),
  ])
  // Three requests for the first call and a single one for the second, which leaves out both
  // fields from the start.
  assert.deepEqual(sent, [
    [A, true, true],
    [A, false, true],
    [A, false, false],
    [A, false, false],
  ])
})

test('a service that refuses the later fields of the protocol is asked without them', async () => {
  const { transport } = createTransport()
  // The refusal names the field only in "loc"; the message alone would not tell which one to leave
  // out.
  const unknown = (field: string) =>
    json({ detail: [{ loc: ['body', field], msg: 'Extra inputs are not permitted' }] }, 422)
  outside.on(B, unknown('max_completion_tokens'), chat(['Hello']))
  await transport.resilientCompletion(ask('glm-4.6', { max_completion_tokens: 50 }))
  // Replaces the script for B, so the next request is refused again, now for another field.
  outside.on(B, unknown('stream_options'), chat(['Hello']))
  const stream_options = { include_usage: true }
  for (const _call of [1, 2]) await transport.streamChatCompletion(ask('glm-4.6', { stream_options }))
  const common = { model: 'glm-4.6', messages: ask('').messages }
  // Whole bodies are compared. The limit of 50 moves to the older max_tokens instead of being
  // lost, while stream_options simply falls away and is not tried again by the second stream.
  assert.deepEqual(
    outside.calls.map(({ body }) => body),
    [
      { ...common, max_completion_tokens: 50 },
      { ...common, max_tokens: 50 },
      { ...common, stream: true, stream_options },
      { ...common, stream: true },
      { ...common, stream: true },
    ],
  )
})

test('a model that takes no instructions and no order for JSON gets both as words of the user', async () => {
  const { transport } = createTransport()
  // The 500 would normally send the call to another provider. Here its text tells that the model's
  // template knows no system role, so the same provider is asked again.
  outside.on(
    B,
    failWith(400, "'response_format.type' must be 'json_schema' or 'text'"),
    failWith(500, 'Jinja Exception: System role not supported'),
    chat(['{}']),
  )
  const messages: CompletionRequest['messages'] = [
    { role: 'system', content: 'Answer in JSON.' },
    { role: 'user', content: 'Hello' },
  ]
  const request = ask('glm-4.6', { messages, response_format: { type: 'json_object' }, max_completion_tokens: 50 })
  for (const _call of [1, 2]) await transport.resilientCompletion(request)
  // The instruction is put before the user's words, separated by an empty line. The order for JSON
  // is gone, and the limit on tokens is untouched.
  const plain = {
    ...{ model: 'glm-4.6', max_completion_tokens: 50 },
    messages: [{ role: 'user', content: 'Answer in JSON.\n\nHello' }],
  }
  assert.deepEqual(
    outside.calls.slice(2).map(({ body }) => body),
    [plain, plain],
  )
})

test("an endpoint of the user's is replaced like any provider, also when its model is named like one of Ollama's", async () => {
  const { transport } = createTransport()
  outside.on(A, failWith(401))
  outside.on(B, chat(['from B']))
  for (const _again of [1, 2]) {
    assert.equal((await transport.resilientCompletion(ask('deepseek-chat'))).providerId, 'custom-api:two')
  }
  // The 401 takes the first endpoint out, so the second round goes straight to B.
  assert.deepEqual(routesCalled(), [A, B, B])
})

test('a model on this machine says what it lacks, and when it is sent too much', async () => {
  const { transport } = createTransport()
  // The same 413 as from the services, so callers can treat a conversation that is too long alike
  // everywhere.
  outside.on(OLLAMA, failWith(400, 'prompt too long; exceeded max context length by 12 tokens'))
  await assert.rejects(transport.streamChatCompletion(ask('llama3.1:8b')), { status: 413 })
  // Despite the status of 500, the reason is quoted, because the user can act on it.
  outside.on(OLLAMA, failWith(500, 'model requires more system memory (5.6 GiB) than is available (3.1 GiB)'))
  await assert.rejects(transport.streamChatCompletion(ask('llama3.1:8b')), {
    message: 'Ollama refused the request: model requires more system memory (5.6 GiB) than is available (3.1 GiB)',
  })
})

test('a key that a service repeats in its refusal goes no further', async () => {
  // The service echoes the header that it received. Only the key is replaced; the rest of the
  // sentence stays readable.
  outside.on(A, failWith(400, 'Denied for Bearer my-secret'))
  const request = { method: 'POST', headers: { authorization: 'Bearer my-secret' }, body: '{}' }
  const answer = await providerFetch(`${outside.base}/${A.split(' ')[1]}`, request)
  assert.match(await answer.text(), /"Denied for Bearer <redacted>"/)
})

test('a call ends with a long sleep of the computer, unless its model slept there as well', async () => {
  const ended: string[] = []
  // Never settles and notes why its signal was aborted. There is no waiting between the calls and
  // the checks below, so providerFetch has to reach this function at once.
  const hang: typeof fetch = (address, { signal } = {}) =>
    new Promise(() => signal?.addEventListener('abort', () => ended.push(`${address}: ${signal.reason.message}`)))
  const stop = new AbortController()
  // Both local addresses look alike; the model in the body decides. The cloud model is computed
  // elsewhere, so its connection is lost as well, while llama3.1 slept along with the computer.
  for (const [host, model] of [
    ['api.example.com', 'gpt-5.4'],
    ['localhost:1', 'qwen3.5:cloud'],
    ['localhost:2', 'llama3.1:8b'],
  ]) {
    void providerFetch(`http://${host}`, { signal: stop.signal, body: JSON.stringify({ model }) }, hang)
  }
  // Ten seconds are below the two minutes from which a sleep counts as long.
  endCallsAfterSleep(10_000)
  assert.deepEqual(ended, [])
  endCallsAfterSleep(3_600_000)
  assert.deepEqual(ended, ['http://api.example.com: terminated', 'http://localhost:1: terminated'])
  // The spared call still obeys its caller. The other two have ended already and are not reported
  // again.
  stop.abort(new Error('stopped'))
  assert.deepEqual(ended.slice(2), ['http://localhost:2: stopped'])
})

test('a model on this machine is never replaced; a daemon that is down is started', async () => {
  const { transport, daemonStarts } = createTransport()
  outside.on(OLLAMA, (_call, response) => void response.destroy())
  // Another provider must not take over, and the message speaks of Ollama rather than of a
  // provider's key.
  await assert.rejects(transport.streamChatCompletion(ask('llama3.1:8b')), {
    name: 'ProviderError',
    message: "You're offline — or Ollama isn't running.",
  })
  assert.equal(daemonStarts(), 1)
})

/**
 * The ways in which a stream can end. Each has to give back the place in the queue, or the next
 * call would wait forever.
 */
const endings: { rule: string; answer: Answer; end(first: StreamedCompletion, stop: AbortController): unknown }[] = [
  { rule: 'read to its end', answer: chat(['one']), end: (first) => read(first) },
  { rule: 'closed before it is read', answer: chat(['one'], { end: 'hang' }), end: ({ stream }) => stream.return?.() },
  {
    rule: 'aborted while nobody reads it',
    answer: chat(['one'], { end: 'hang' }),
    // Nobody calls next() here, so the abort signal alone has to end the stream.
    end: (_first, stop) => stop.abort(),
  },
  {
    rule: 'cut off',
    answer: chat(['one', 'more'], { end: 'cut', pause: 30 }),
    end: (first) => assert.rejects(read(first)),
  },
  {
    rule: 'given up because it fell silent',
    answer: chat(['one'], { end: 'hang' }),
    // The server keeps the connection open without a word; the short timeout given to the
    // transport ends it.
    end: (first) => assert.rejects(read(first), /stopped answering/),
  },
]
for (const { rule, answer, end } of endings) {
  test(`the next call to Ollama's cloud is sent once the stream before it was ${rule}`, async () => {
    // In place of the usual five minutes.
    const { transport } = createTransport({ silenceTimeoutMs: 300 })
    outside.on(OLLAMA, answer, chat(['two']))
    const stop = new AbortController()
    const first = await transport.streamChatCompletion(ask('qwen3.5:cloud', { signal: stop.signal }))
    // Not awaited, since it can't begin before the first stream ends. The routed model becomes a
    // cloud model and so waits in the same queue.
    const second = transport.streamChatCompletion(ask('tarvio-y4'))
    // Time enough for the second call to reach the server if nothing held it back.
    await new Promise((done) => setTimeout(done, 20))
    assert.equal(outside.calls.length, 1)
    await end(first, stop)
    assert.equal(await read(await second), 'two')
  })
}

test('a call that is aborted in the queue disturbs no other', async () => {
  const { transport } = createTransport()
  // No answer is scripted for the second call: if it were sent after all, it would take "three"
  // away from the third.
  outside.on(OLLAMA, chat(['one']), chat(['three']))
  const first = await transport.streamChatCompletion(ask('qwen3.5:cloud'))
  const stop = new AbortController()
  const second = transport.resilientCompletion(ask('qwen3.5:cloud', { signal: stop.signal }))
  const third = transport.streamChatCompletion(ask('qwen3.5:cloud'))
  setTimeout(() => stop.abort(), 10)
  // Rejects while the first stream still holds its place; a waiting call need not get its turn to
  // be cancelled.
  await assert.rejects(second, { name: 'AbortError', message: 'Cancelled' })
  assert.equal(outside.calls.length, 1)
  assert.equal(await read(first), 'one')
  assert.equal(await read(await third), 'three')
})

test("in the queue of Ollama's cloud, what the user waits for goes before the rest", async () => {
  const { transport } = createTransport()
  // The words are given out in the order in which requests arrive, so each answer tells its place
  // in the queue.
  outside.on(OLLAMA, ...['one', 'two', 'three', 'four', 'five'].map((word) => chat([word])))
  const first = await transport.streamChatCompletion(ask('qwen3.5:cloud'))
  // These two join the queue first and are still answered last, as nobody waits for them.
  const hidden = [1, 2].map(() => transport.resilientCompletion(ask('qwen3.5:cloud')))
  const next = transport.streamChatCompletion(ask('qwen3.5:cloud'))
  const judgement = transport.resilientCompletion(ask('qwen3.5:cloud', { isForUser: true }))
  assert.equal(await read(first), 'one')
  // Has to be read to its end before the rest is awaited, or the judgement would never get its
  // turn.
  assert.equal(await read(await next), 'two')
  const answers = (await Promise.all([judgement, ...hidden])).map(
    ({ response }) => response.choices[0]?.message.content,
  )
  assert.deepEqual(answers, ['three', 'four', 'five'])
})

test('an aborted stream never looks like a complete answer, nor does one without a word or sense', async () => {
  const { transport } = createTransport()
  const stop = new AbortController()
  const garbled: Answer = (_call, response) => void response.end('data: {"id": oops\n\n')
  // One answer for each of the four streams below: one that is aborted, one that is no stream at
  // all, one that is no JSON, and one whose connection breaks.
  outside.on(
    A,
    chat(['half'], { end: 'hang' }),
    json({ detail: 'no streams here' }),
    garbled,
    chat(['half', ' and'], { end: 'cut', pause: 20 }),
  )
  // Reading starts before the abort, so it strikes while next() is waiting. The client would then
  // report an orderly end, and "half" would pass for the whole answer.
  const reading = read(await transport.streamChatCompletion(ask('gpt-5.4', { signal: stop.signal })))
  setTimeout(() => stop.abort(), 10)
  await assert.rejects(reading, { name: 'AbortError' })
  await assert.rejects(read(await transport.streamChatCompletion(ask('gpt-5.4'))), /sent no answer/)
  await assert.rejects(read(await transport.streamChatCompletion(ask('gpt-5.4'))), /cannot be read/)
  await assert.rejects(read(await transport.streamChatCompletion(ask('gpt-5.4'))), /broke off/)
})

test('an answer that ends without a reason counts as broken off, but only from a model that gives reasons', async () => {
  const { transport } = createTransport()
  const answer = async () => read(await transport.streamChatCompletion(ask('gpt-5.4')))
  // Words, but neither a finish reason nor usage: all that a server leaves behind when it dies
  // behind a proxy.
  const ended: Answer = (_call, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.end(`data: ${JSON.stringify({ choices: [{ index: 0, delta: { content: 'Safe unless' } }] })}\n\n`)
  }
  outside.on(A, ended, ended, chat(['Safe.']), ended)
  // The first two are accepted, since this model has not yet shown that it gives a reason. "Safe."
  // comes with one, and from then on the same ending counts as broken off.
  assert.deepEqual([await answer(), await answer(), await answer()], ['Safe unless', 'Safe unless', 'Safe.'])
  await assert.rejects(answer(), { message: 'The answer broke off. Try again.' })
})

test('an answer that takes longer than Node waits is not paid for twice', async (t) => {
  const { transport } = createTransport()
  // Node's fetch finds its dispatcher under a global symbol. Which of the two is in use depends on
  // the version, so both are handled.
  const names = ['undici.globalDispatcher.1', 'undici.globalDispatcher.2'].map((name) => Symbol.for(name))
  const usual = names.map((name) => Reflect.get(globalThis, name))
  // The dispatchers belong to the whole process; left in place, they would fail later tests after
  // a millisecond.
  t.after(() => {
    for (const [at, name] of names.entries()) Reflect.set(globalThis, name, usual[at])
  })
  for (const [at, name] of names.entries()) {
    // The same class as before, but it gives up when the headers take longer than 1 ms.
    if (usual[at]) Reflect.set(globalThis, name, new usual[at].constructor({ headersTimeout: 1 }))
  }
  const waiting = Promise.withResolvers<void>()
  // A holds its answer back until the plain fetch below has failed.
  outside.on(A, async (call, response) => {
    await waiting.promise
    return json({ choices: [{ message: { content: 'Late' } }] })(call, response)
  })
  outside.on(B, () => {})
  const answer = transport.resilientCompletion(ask('gpt-5.4'))
  // The counter-check: an ordinary fetch does run into the short timeout, so the limit was truly
  // in force while A was silent.
  await assert.rejects(fetch(`${outside.base}/b/chat/completions`, { method: 'POST', body: '{}' }))
  waiting.resolve()
  // Had the transport's call timed out as well, it could have gone on to B and been paid for at
  // both.
  assert.equal((await answer).providerId, 'user-openai')
})
