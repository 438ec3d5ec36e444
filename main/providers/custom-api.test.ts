/*
 * Runs the page calls for custom endpoints from the request down to the file, against a local
 * server that plays the endpoint. Each test gets a fresh folder and server, registers the answers
 * it wants by method and path, and then talks to the app through the same channels as a page. The
 * store, the provider manager and the checks are the real ones; the system's secrets, the clock
 * and the window are replaced. Since paths are registered under the server's root, "v1/models" and
 * "models" tell which form of an address was asked.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { FakeSystem } from '../../test/fakes/desktop-shell.ts'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import type { NewCustomApi } from '../../window-bridge/providers.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import { answerCustomApiRequests } from './custom-api-requests.ts'
import { CustomApiStore } from './custom-api-store.ts'
import { ProviderManager } from './provider-manager.ts'

let folder: string
let outside: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-endpoints-'))
  outside = await startOutside()
})
afterEach(() => {
  outside.stop()
  rmSync(folder, { recursive: true })
})

/**
 * A function, because `folder` changes before each test.
 */
const storePath = () => join(folder, 'custom-api-providers.json')
const models = (...ids: string[]) => json({ data: ids.map((id) => ({ id })) })
/**
 * The two statuses lead to different second attempts: after a 401 the key is sent in other
 * headers, after a 404 the address is tried with or without "/v1".
 */
const refused = json({ error: 'no' }, 401)
const missing = json({ error: 'no such page' }, 404)

/** Answers only requests that show the key in this way. */
function wants(header: string, value: string, answer: Answer): Answer {
  return (call, response) => (call.headers[header] === value ? answer : refused)(call, response)
}

/**
 * A second call within one test works on the same folder with new objects, as after a restart.
 */
function createApp() {
  // Whatever the record file logs fails the test.
  const file = (name: string) => new JsonRecordFile({ locate: () => join(folder, name), log: assert.fail })
  const { secrets } = new FakeSystem()
  const log: string[] = []
  // The clock stands still, so ids made from the time collide unless something keeps them apart,
  // and a remembered list does not age.
  const common = { secrets, now: () => 1_000, log: (message: string) => void log.push(message) }
  const customApiStore = new CustomApiStore({ ...common, file: file('custom-api-providers.json') })
  const providerManager = new ProviderManager({
    ...common,
    preferences: file('preferences.json'),
    isOllamaSignedIn: () => false,
    environment: {},
  })
  const pageCalls = new PageCallRegistry()
  const services = { ...common, customApiStore, providerManager }
  answerCustomApiRequests(pageCalls, { ...services, notifyCliConnectorStateChanged() {} })
  // All requests of one app share this object, so a test can close the window while a request is
  // under way.
  const window = { gone: false }
  // `never` fits wherever a test uses the result, be it compared, indexed or spread.
  const ask = (channel: string, request?: unknown) =>
    pageCalls.request(window as AppWindow, channel, [request]) as Promise<never>
  return {
    window,
    customApiStore,
    providerManager,
    log,
    discover: (request: object = {}) => ask('tarvio:custom-api-discover-models', endpoint(request)),
    add: (request: object = {}) => ask('tarvio:custom-api-add', endpoint(request)),
    list: () => ask('tarvio:custom-api-list'),
    remove: (id: string) => ask('tarvio:custom-api-delete', id),
  }
}

/**
 * The defaults are untidy on purpose: the final slash and the spaces around the key have to be
 * gone from what is sent and stored.
 */
function endpoint(fields: object): NewCustomApi {
  return {
    name: 'My LLM!',
    baseUrl: `${outside.base}/v1/`,
    apiKey: ' secret ',
    modelId: 'm',
    providerType: 'openai-compatible',
    ...fields,
  }
}

test('an endpoint that passes its test is stored with a hidden key, serves its model, and can be removed', async () => {
  outside.on('GET v1/models', wants('authorization', 'Bearer secret', models('m')))
  const app = createApp()
  // The suffix is the time in base 36: 1,000 is 27 × 36 + 28, which is written "rs".
  const provider = {
    id: 'custom-api:my-llm-rs',
    name: 'My LLM!',
    baseUrl: `${outside.base}/v1`,
    modelId: 'm',
    providerType: 'openai-compatible',
    kind: 'chat',
    iconUrl: null, // the icon service must not learn of a private host
  }
  assert.deepEqual(await app.add(), { ok: true, provider })
  assert.deepEqual(await app.list(), [provider])
  assert.equal(app.providerManager.getClient('m')?.providerId, provider.id)
  // The second app has only the file to read from, so this shows that the key can be recovered
  // from it, without its spaces.
  assert.equal(createApp().customApiStore.list()[0]?.apiKey, 'secret')
  // Joins the file and the log lines into one text: the readable key may stand in neither.
  assert.equal((readFileSync(storePath(), 'utf8') + app.log).includes('secret'), false)

  assert.deepEqual(await app.remove('custom-api:other'), { ok: false, error: 'Provider not found' })
  assert.deepEqual(await app.remove(provider.id), { ok: true })
  assert.equal(app.providerManager.getClient('m'), null)
  assert.deepEqual(await app.list(), [])
})

test('an endpoint that answers when the user has left is stored for nobody', async () => {
  const app = createApp()
  // The window closes only while the endpoint answers. A check at the beginning of the request
  // would miss it; the one after the test has to catch it.
  outside.on('GET v1/models', (call, response) => {
    app.window.gone = true
    return models('m')(call, response)
  })
  assert.partialDeepStrictEqual(await app.add(), { ok: false })
  assert.deepEqual(app.customApiStore.list(), [])
})

test('models saved at the same moment get ids of their own; a model saved again gets the new key', async () => {
  // An empty list is still a successful answer: the models count as unconfirmed, and are stored.
  outside.on('GET v1/models', models())
  const app = createApp()
  // All three ask for the same id at the same time, and the suffix moves on from "rs" to "rt" and
  // "ru".
  for (const modelId of ['a', 'b', 'c']) await app.add({ modelId })
  assert.equal(outside.calls.length, 1, 'one list serves them all')
  // Name, address, type and model match the second record, so it is replaced where it stands and
  // keeps "rt"; the other two keep their key.
  await app.add({ modelId: 'b', apiKey: 'newer' })
  assert.deepEqual(
    app.customApiStore.list().map(({ id, modelId, apiKey }) => [id, modelId, apiKey]),
    [
      ['custom-api:my-llm-rs', 'a', 'secret'],
      ['custom-api:my-llm-rt', 'b', 'newer'],
      ['custom-api:my-llm-ru', 'c', 'secret'],
    ],
  )
})

test('what cannot work is not stored, and the user reads why', async () => {
  const app = createApp()
  // An invalid key reported with a 400 has to read like a 401, while a refused region sent with a
  // 403 must not be blamed on the key. The 302 is reported as it is: had it been followed, the
  // error would be about an unreachable address.
  const cases: [request: object, answer: Answer, error: string][] = [
    [{ name: ' ' }, models('m'), 'All fields are required'],
    [{ baseUrl: undefined }, models('m'), 'All fields are required'],
    [{}, refused, 'API key was rejected'],
    [{}, json({ error: { details: [{ reason: 'API_KEY_INVALID' }] } }, 400), 'API key was rejected'],
    [{}, missing, 'Endpoint not found — check the base URL and provider type'],
    [{}, json({}, 500), `Unexpected 500 from ${outside.base}/v1/models`],
    [
      {},
      json({ error: { message: 'Country, region, or territory not supported' } }, 403),
      `Unexpected 400 from ${outside.base}/v1/models: Country, region, or territory not supported`,
    ],
    [{}, json({}, 302, { location: 'http://127.0.0.1:1/' }), `Unexpected 302 from ${outside.base}/v1/models`],
    [{ apiKey: 'a\nb' }, models('m'), 'The API key holds characters that no key has. Copy it again.'],
    [{ baseUrl: 'nonsense' }, models('m'), 'Could not reach nonsense: an address begins with http:// or https://'],
  ]
  // A 404 under "/v1" makes the check try the address without it, so both must be missing before
  // the user reads "not found".
  outside.on('GET models', missing)
  // The cases share one app and mostly the same endpoint and key, so a failure that was remembered
  // would show up as the wrong text in the next case.
  for (const [request, answer, error] of cases) {
    outside.on('GET v1/models', answer)
    assert.partialDeepStrictEqual(await app.add(request), { ok: false, error })
  }
  assert.deepEqual(await app.list(), [])
})

test('an endpoint may want the key in another way', async () => {
  const app = createApp()
  for (const [header, list] of [
    ['x-api-key', models('m')],
    ['xi-api-key', json([{ model_id: 'm', name: 'Multilingual' }])],
  ] as const) {
    // The first attempt with a bearer token gets a 401. The second sends the key in both other
    // headers, of which the server accepts one at a time. The ElevenLabs form is also a bare array
    // with `model_id`, which is preferred to `name`.
    outside.on('GET v1/models', wants(header, 'secret', list))
    assert.partialDeepStrictEqual(await app.discover(), { ok: true, models: ['m'] })
    assert.partialDeepStrictEqual(await app.add(), { ok: true })
  }

  // The "&" would end the key early if it were put into the address as it is; it has to arrive as
  // "%26".
  const google = { providerType: 'google-compatible', apiKey: 'a&b' }
  outside.on('GET v1/models', (call, response) =>
    (call.url.endsWith('?key=a%26b') ? json({ models: [{ name: 'models/m' }] }) : refused)(call, response),
  )
  // With this folder missing, the third attempt counts: the bearer token is refused,
  // "openai/models" is not found, and the key in the address gets the list. "models/m" loses its
  // prefix there.
  outside.on('GET v1/openai/models', missing)
  assert.partialDeepStrictEqual(await app.discover(google), { ok: true, models: ['m'] })
  assert.partialDeepStrictEqual(await app.add(google), { ok: true })

  // Now the second attempt succeeds, and its folder becomes the address to store. The prefix stays
  // this time, as it stands in an `id` and is removed only from a `name`.
  outside.on('GET v1/openai/models', wants('authorization', 'Bearer a&b', models('models/m')))
  const baseUrl = `${outside.base}/v1/openai`
  assert.partialDeepStrictEqual(await app.discover(google), { ok: true, baseUrl }, 'where Google answers chats')
  assert.partialDeepStrictEqual(await app.add({ ...google, modelId: 'models/m' }), { ok: true, provider: { baseUrl } })
})

test('an address is found with and without its final "/v1", and stored as the chats need it', async () => {
  const app = createApp()
  outside.on('GET v1/models', models('m'))
  const webSite: Answer = (_call, response) => void response.end('<!doctype html><title>Our web site</title>')
  // Both answers come as a success, yet neither is a list: text that begins with "<" and an
  // `error` that is plain text are treated as a 404, which leads on to "/v1".
  outside.on('GET models', webSite, json({ error: 'Unexpected endpoint or method. (GET /models)' }))
  outside.on('POST v1/messages', json({}))
  // For an address that ends in "/v1", the message goes to "v1/v1/messages" first; the 404 makes
  // the check remove the ending and find "v1/messages".
  outside.on('POST v1/v1/messages', missing)
  for (const providerType of ['openai-compatible', 'anthropic-compatible']) {
    for (const baseUrl of [outside.base, `${outside.base}/v1`]) {
      assert.partialDeepStrictEqual(await app.discover({ baseUrl, providerType }), { ok: true, models: ['m'] })
      // The same in all four cases: for the Anthropic type the address comes from the model list,
      // not from where the message was answered.
      const provider = { baseUrl: `${outside.base}/v1` }
      assert.partialDeepStrictEqual(await app.add({ baseUrl, providerType }), { ok: true, provider })
    }
  }
})

test('a model that the endpoint does not know is stored only when the user insists', async () => {
  const app = createApp()
  const request = { providerType: 'anthropic-compatible', baseUrl: outside.base }
  // A 400 to the test message is read as an unknown model, and the `error` object is quoted as
  // JSON in the text.
  outside.on('POST v1/messages', json({ error: { type: 'unknown_model' } }, 400))
  outside.on('GET models', missing)
  outside.on('GET v1/models', models())
  const error = 'Model may not exist on this endpoint: {"type":"unknown_model"}'
  assert.partialDeepStrictEqual(await app.add(request), { ok: false, error, testResult: { failure: 'model_missing' } })
  // The failed result carries the address of the model list as well, so that a forced model is
  // stored with it.
  assert.partialDeepStrictEqual(await app.add({ ...request, force: true }), { ok: true })
})

test('model lists are read in each of their usual forms', async () => {
  const app = createApp()
  // The first form has a duplicate and an entry without an id, and is out of order; the result
  // must be free of both and sorted. The others are a bare array, and a `models` list that mixes a
  // prefixed name with an id.
  const forms = [
    { data: [{ id: 'b' }, { id: 'a' }, { id: 'b' }, {}] },
    [{ id: 'b' }, { id: 'a' }],
    { models: [{ name: 'models/a' }, { id: 'b' }] },
  ]
  for (const form of forms) {
    outside.on('GET v1/models', json(form))
    assert.partialDeepStrictEqual(await app.discover(), { ok: true, models: ['a', 'b'] })
  }
})
