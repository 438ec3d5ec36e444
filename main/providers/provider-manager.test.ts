/*
 * Runs the provider manager against a real preferences file in a temporary folder, with the
 * desktop's key store replaced by a fake and a clock that moves only when a test moves it. Most
 * tests report how calls went and then ask which provider and model would answer next, so that
 * limits, refusals and priorities show in the choice itself. Each manager made within a test reads
 * the same folder, and a second one therefore stands for a restart of the app. Only the last test
 * sends requests, and those go to a fake outside server.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakeSystem } from '../../test/fakes/desktop-shell.ts'
import { chat, startOutside } from '../../test/fakes/outside.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { CustomApiProvider } from './custom-api-store.ts'
import { toFriendlyErrorMessage } from './failure-texts.ts'
import { ProviderManager } from './provider-manager.ts'

const SECOND = 1_000

let folder: string
/**
 * Managers read it through a function at each check, so a test that changes it moves the clock of
 * those already made.
 */
let time: number
let system: FakeSystem
let environment: NodeJS.ProcessEnv
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-providers-'))
  // A fixed start lets a test compare the exact time of a retry, which is written out as ISO text.
  time = Date.UTC(2026, 0, 1)
  system = new FakeSystem()
  environment = {}
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * A function, since the folder is known only once the hook before each test has run.
 */
const preferencesPath = () => join(folder, 'preferences.json')

/**
 * Without keys it registers whatever the preferences file already holds. The user object is asked
 * again at each check, so a test may sign in to Ollama later by changing it.
 */
function createManager(user: { ollama?: boolean; keys?: string[] } = {}) {
  const log: string[] = []
  const manager = new ProviderManager({
    preferences: new JsonRecordFile({ locate: preferencesPath, log: () => {} }),
    secrets: system.secrets,
    isOllamaSignedIn: () => user.ollama === true,
    environment,
    now: () => time,
    log: (message) => log.push(message),
  })
  // Saving only writes the file. The providers come into being in `initialize`, which must
  // therefore follow.
  for (const id of user.keys ?? []) manager.saveUserProvider(id, `key of ${id}`)
  manager.initialize()
  return { manager, log }
}

/**
 * Unless told otherwise, all endpoints share one address and one model but have keys of their own,
 * so a refused key of one leaves the others usable.
 */
function endpoint(id: string, fields: Partial<CustomApiProvider> = {}): CustomApiProvider {
  return {
    id: `custom-api:${id}`,
    name: id,
    baseUrl: 'http://127.0.0.1:1',
    modelId: 'mine',
    providerType: 'openai-compatible',
    kind: 'chat',
    iconUrl: null,
    apiKey: `key of ${id}`,
    addedAt: 1,
    ...fields,
  }
}

const pick = (manager: ProviderManager, model?: string) => {
  const found = manager.getClient(model)
  return found && `${found.providerId} ${found.model}`
}

test('the best provider that serves a model answers, and those that were tried are passed over', () => {
  const { manager } = createManager({ keys: ['user-google', 'user-openai'], ollama: true })
  assert.equal(pick(manager), 'user-openai gpt-5.4')
  // The lookup ignores the prefix, and the answer carries the id as the provider lists it.
  assert.equal(pick(manager, 'models/gemini-2.5-pro'), 'user-google gemini-2.5-pro')
  assert.equal(pick(manager, 'unheard-of'), null)
  assert.equal(manager.getClientForModel('unheard-of')?.providerId, 'user-openai')
  // With both accounts passed over only Ollama is left, and it prefers this model to the others in
  // its list.
  const skip = new Set(['user-openai', 'user-google'])
  assert.equal(manager.getClient(undefined, { skip })?.model, 'qwen3.5:cloud')

  manager.registerCustomApi(endpoint('first'))
  manager.registerCustomApi(endpoint('second'))
  // Custom endpoints have equal priority and the sort keeps equal ones in place, so the one
  // registered first wins.
  assert.equal(pick(manager, 'mine'), 'custom-api:first mine')
  assert.equal(manager.isCustomApiModel('mine'), true)
  assert.equal(manager.isCustomApiModel('gpt-5.4'), false)
  // The date at the end does not count in the lookup, but the call must use the id that the
  // endpoint knows.
  manager.registerCustomApi(endpoint('third', { modelId: 'claude-haiku-4-5-20251001' }))
  assert.equal(pick(manager, 'claude-haiku-4-5'), 'custom-api:third claude-haiku-4-5-20251001')
})

test('a call that names no model never goes to an endpoint for embeddings', () => {
  const { manager } = createManager({ ollama: true })
  manager.registerCustomApi(endpoint('vectors', { kind: 'embedding' }))
  assert.equal(pick(manager), 'tarvio-ollama qwen3.5:cloud')
  assert.equal(pick(manager, 'mine'), 'custom-api:vectors mine')
})

test('a rate limit lasts as long as the provider asks, else longer each time, but never over a minute', () => {
  const { manager, log } = createManager({ keys: ['user-openai'] })
  // The wait doubles from 10 seconds with each failure: 10, 20, 40, then 80 and 160, which are
  // both cut to 60.
  for (const seconds of [10, 20, 40, 60, 60]) {
    manager.reportRateLimit('user-openai', {})
    manager.reportRateLimit('user-openai', {}) // another call that was under way
    // One millisecond before the end the limit still holds; at the end itself nothing remains and
    // the provider is back.
    time += seconds * SECOND - 1
    assert.equal(pick(manager), null)
    time += 1
    assert.equal(pick(manager), 'user-openai gpt-5.4')
  }
  manager.reportRateLimit('user-openai', { retryAfterMs: 7 * SECOND })
  assert.equal(log.at(-1), '[providers] user-openai rate-limited (429) for 7s')
  // Success sets the count of failures to zero, so the next wait is the first step again and not
  // the sixth.
  manager.reportSuccess('user-openai')
  manager.reportRateLimit('user-openai', {})
  assert.equal(log.at(-1), '[providers] user-openai rate-limited (429) for 10s')
  // A spent quota lasts 24 hours whatever the provider asks, so after 23 of them the provider is
  // still out.
  manager.reportRateLimit('user-openai', { quotaExhausted: true, retryAfterMs: SECOND })
  time += 23 * 60 * 60 * SECOND
  assert.equal(pick(manager), null)
  // Replaces the quota limit by one of 5 seconds. With the clock an hour back, an hour and 5
  // seconds would remain, more than an offline pause can last, so the limit is dropped.
  manager.reportOffline('user-openai', { model: 'gpt-5.4' })
  assert.equal(pick(manager), null)
  time -= 60 * 60 * SECOND
  assert.equal(pick(manager), 'user-openai gpt-5.4', 'the clock was set back')
})

test('a refused key is not used again until a new one is saved', () => {
  const { manager } = createManager({ keys: ['user-openai'] })
  manager.reportAuthFailed('user-openai')
  assert.equal(pick(manager), null)
  assert.equal(manager.getApiKeyForType('openai'), '')
  manager.saveUserProvider('user-openai', 'new key')
  // Puts a new entry in place of the refused one. The saved key alone would not change the
  // provider in use.
  manager.initialize()
  assert.equal(manager.getApiKeyForType('openai'), 'new key')
})

test('a key that is refused for one model is asked for no other, unless only that model is barred', () => {
  const { manager } = createManager({})
  for (const [modelId, apiKey] of [
    ['one', 'old'],
    ['two', 'old'],
    ['three', 'new'],
  ] as const) {
    manager.registerCustomApi(endpoint(modelId, { modelId, apiKey }))
  }
  // Endpoints one and two share address and key. Barring one model leaves two in use; the second
  // report, which counts for the key, takes two out as well and leaves three.
  manager.reportAuthFailed('custom-api:one', { isForAll: false })
  assert.equal(pick(manager), 'custom-api:two two')
  manager.reportAuthFailed('custom-api:one')
  assert.equal(pick(manager), 'custom-api:three three')
})

test('models on this machine are served whatever happened to the others of Ollama', () => {
  const { manager } = createManager({ ollama: true })
  manager.offerLocalModels(['llama3.1:8b'])
  // Reports about a model on this machine are dropped, so the cloud models stay available.
  manager.reportRateLimit('tarvio-ollama', { model: 'llama3.1:8b' })
  assert.equal(pick(manager, 'qwen3.5:cloud'), 'tarvio-ollama qwen3.5:cloud')
  manager.reportOffline('tarvio-ollama', { model: 'qwen3.5:cloud' })
  manager.reportAuthFailed('tarvio-ollama')
  assert.equal(pick(manager, 'qwen3.5:cloud'), null)
  assert.equal(pick(manager, 'llama3.1:8b'), 'tarvio-ollama llama3.1:8b')
  const pauses = ['llama3.1:8b', 'qwen3.5:cloud'].map((model) => manager.getPauseMs('tarvio-ollama', model))
  // The clock has not moved, so the cloud model has the whole offline pause left, while a local
  // model never waits.
  assert.deepEqual(pauses, [0, 5_000])
})

test('Ollama serves the models of this machine to everybody, and those of its cloud once the user has signed in', () => {
  const user = { ollama: false }
  const { manager } = createManager(user)
  // For a user who is not signed in neither counts: one cannot use tools, the other runs in the
  // cloud. With no model left, Ollama is not registered at all.
  manager.offerLocalModels(['nomic-embed-text:latest', 'gemma4:31b-cloud'])
  assert.deepEqual(manager.listProviders(), [])
  manager.offerLocalModels(['nomic-embed-text:latest', 'gemma4:31b-cloud', 'llama3.1:8b'])
  assert.deepEqual(manager.listProviders()[0]?.models, ['llama3.1:8b'])
  user.ollama = true
  for (const change of ['registerOllama', 'initialize', 'resetForAccountProfile'] as const) {
    // Each of the three ways must replace the entry, or the pause set here would still block the
    // cloud model. The local models must outlive the replacement.
    manager.reportOffline('tarvio-ollama', { model: 'qwen3.5:cloud' })
    manager[change]()
    assert.equal(pick(manager, 'llama3.1:8b'), 'tarvio-ollama llama3.1:8b', change)
    assert.equal(pick(manager), 'tarvio-ollama qwen3.5:cloud', change)
  }
})

test('the user reads why no provider can serve a model', () => {
  const { manager } = createManager({ keys: ['user-openai', 'user-google'] })
  const messageFor = (model: string) => manager.diagnoseUnavailable(model).message
  assert.equal(
    messageFor('x'),
    'No provider configured for "x". Add an API key in Settings, or pick a different model.',
  )
  assert.equal(
    messageFor('qwen3.5:cloud'),
    '"qwen3.5:cloud" runs in Ollama, a free program from ollama.com. Install it and sign in to it, or pick a different model.',
  )
  manager.reportRateLimit('user-openai', { retryAfterMs: 45 * SECOND })
  assert.deepEqual(manager.diagnoseUnavailable('gpt-5.4'), {
    kind: 'rate_limited',
    message: 'Rate limit reached on OpenAI. Retry in 45 seconds, or switch to a different model.',
    retryAtIso: '2026-01-01T00:00:45.000Z',
  })
  manager.reportRateLimit('user-openai', { quotaExhausted: true })
  assert.equal(
    messageFor('gpt-5.4'),
    'Usage limit reached on OpenAI for this billing period. Switch to a different provider.',
  )
  // The quota limit ends exactly now. The report made during the earlier limit did not count, so
  // this is the second failure and the wait is 20 seconds.
  time += 24 * 60 * 60 * SECOND
  manager.reportRateLimit('user-openai', {})
  assert.match(messageFor('gpt-5.4'), /Retry in 20 seconds/)
  time += 19 * SECOND
  assert.match(messageFor('gpt-5.4'), /Retry in 1 second,/)
  manager.reportRateLimit('user-openai', { creditSpent: true })
  assert.match(messageFor('gpt-5.4'), /^Your quota on OpenAI is used up/)
  // Spent credit pauses a provider no longer than a common rate limit, at most a minute, so it is
  // tried again by itself.
  time += 60 * SECOND
  assert.equal(pick(manager, 'gpt-5.4'), 'user-openai gpt-5.4', 'the user may have paid')
  manager.reportAuthFailed('user-google')
  assert.equal(
    messageFor('gemini-2.5-pro'),
    'Authentication failed on Google Gemini. Update the API key in Settings → AI Providers.',
  )
  manager.registerCustomApi(endpoint('Cellar'))
  manager.reportOffline('custom-api:Cellar', { model: 'mine' })
  const ownServer = "Can't reach Cellar. See whether it is running, or pick a different model."
  assert.equal(toFriendlyErrorMessage(messageFor('mine')), ownServer)
  // An address elsewhere gets advice about the connection, where the endpoint on this computer got
  // a question about the server.
  manager.registerCustomApi(endpoint('Router', { baseUrl: 'https://router.example/v1', modelId: 'theirs' }))
  manager.reportOffline('custom-api:Router', { model: 'theirs' })
  assert.equal(messageFor('theirs'), "Can't reach Router. Check your connection.")
  manager.reportOffline('custom-api:Router', { model: 'theirs', isUntrusted: true })
  assert.match(toFriendlyErrorMessage(messageFor('theirs')), /^Can't reach Router safely: its certificate/)
})

test('saved keys are encrypted where the system can do that, and survive a restart either way', () => {
  for (const hasKeyring of [true, false]) {
    system.hasKeyring = hasKeyring
    createManager({ keys: ['user-openai'] }).manager.saveSelectedModel('gpt-5.4')
    assert.equal(readFileSync(preferencesPath(), 'utf8').includes('key of user-openai'), !hasKeyring)
    // A new manager knows only what is in the file, as after a restart.
    const { manager, log } = createManager()
    assert.equal(manager.getApiKeyForType('openai'), 'key of user-openai')
    assert.equal(manager.getSavedModel(), 'gpt-5.4')
    assert.equal(
      log.some((line) => line.includes('key of user-openai')),
      false,
    )
    // Takes the key out of the file and not out of this manager, so only another new one shows the
    // removal.
    manager.removeUserProvider('user-openai')
    assert.deepEqual(createManager().manager.listProviders(), [])
  }
})

test('a key that cannot be decrypted goes nowhere until it can be', (t) => {
  createManager({ keys: ['user-anthropic'] })
  // The provider stays registered with an empty key and counts as refused. That is why the
  // diagnosis can still name it and speak of the keyring.
  const keyring = t.mock.method(system.secrets, 'decrypt', () => assert.fail('locked'))
  const { manager } = createManager()
  assert.equal(manager.getApiKeyForType('anthropic'), '')
  assert.equal(manager.getClient('claude-sonnet-4-6'), null)
  assert.match(manager.diagnoseUnavailable('claude-sonnet-4-6').message, /key for Anthropic cannot be read.*keyring/)
  keyring.mock.restore()
  manager.initialize()
  assert.equal(manager.getApiKeyForType('anthropic'), 'key of user-anthropic')
})

test('records that nobody can use are passed over, and stay in the file', () => {
  // The first id is a name that every plain object inherits, so a careless lookup would find
  // something. The others are a record without a key and no record at all.
  const foreign = [{ id: 'constructor', apiKey: 'x', encrypted: false }, { id: 'user-openai' }, 7]
  writeFileSync(preferencesPath(), JSON.stringify({ providers: foreign }))
  const { manager } = createManager()
  assert.deepEqual(manager.listProviders(), [])
  manager.saveUserProvider('user-google', 'key')
  manager.saveUserProvider('tarvio-ollama', 'key')
  // One more and not two, because Ollama takes no key from the user and saving one for it does
  // nothing.
  assert.equal(JSON.parse(readFileSync(preferencesPath(), 'utf8')).providers.length, foreign.length + 1)
})

test('the Anthropic key of the environment counts when the user saved none', () => {
  // Must come before the manager is made, which keeps the object it is given.
  environment = { ANTHROPIC_API_KEY: 'from outside' }
  assert.equal(createManager().manager.getApiKeyForType('anthropic'), 'from outside')
  const { manager } = createManager({ keys: ['user-anthropic'] })
  assert.equal(manager.getApiKeyForType('anthropic'), 'key of user-anthropic')
})

test('each key is sent to its own company, whatever the environment says', async (t) => {
  const outside = await startOutside()
  t.after(outside.stop)
  // Set on the process itself, because the client library reads its variables there and not from
  // what the manager is given.
  process.env['TARVIO_OUTSIDE_BASE'] = outside.base
  process.env['OPENAI_BASE_URL'] = `${outside.base}/wrong`
  process.env['OPENAI_ADMIN_KEY'] = 'another key'
  t.after(() => {
    delete process.env['TARVIO_OUTSIDE_BASE']
    delete process.env['OPENAI_BASE_URL']
    delete process.env['OPENAI_ADMIN_KEY']
  })
  const companies = {
    'user-anthropic': 'api.anthropic.com/v1',
    'user-openai': 'api.openai.com/v1',
    'user-google': 'generativelanguage.googleapis.com/v1beta/openai',
  }
  const { manager } = createManager({ keys: Object.keys(companies) })
  for (const [id, address] of Object.entries(companies)) {
    // Only the company's own address has an answer. A call that followed the base address from the
    // environment would land among the unexpected ones.
    outside.on(`POST ${address}/chat/completions`, chat(['Hello']))
    const { client, model } = manager.getClient(manager.listProviders().find((entry) => entry.id === id)!.models[0])!
    await (await client()).chat.completions.create({ model, messages: [] })
    assert.equal(outside.calls.at(-1)?.headers.authorization, `Bearer key of ${id}`)
  }
  assert.deepEqual(outside.unexpected, [])
  assert.equal(outside.calls.length, 3)
})
