/**
 * Asks an endpoint whether it takes a key and which models it offers. Users often leave the final "/v1" of an address out,
 * or write it where it is added anyway: an address that answers "not found" is tried the other way too, and the result
 * names the one that worked.
 */
import { normalizeModelIdForLookup } from '../../window-bridge/models/model-ids.ts'
import type { CustomApiDiscovery, CustomApiTest, CustomApiTestResult } from '../../window-bridge/providers.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { outsideAddress } from '../outside-address.ts'
import { parseJson } from '../parse-json.ts'
import { withoutKey } from '../redact-secrets.ts'
import { isSendableKey } from './chat-client.ts'
import { providerFetch } from './provider-fetch.ts'

/** `baseUrl` stands there when it was another one that answered. */
type Answer = { status: number; ok: boolean; body: unknown; baseUrl?: string }

const ANSWER_TIMEOUT_MS = 15_000
const ANTHROPIC_VERSION = { 'anthropic-version': '2023-06-01' }
const NOT_FOUND = 'Endpoint not found — check the base URL'

export type ListModels = (endpoint: CustomApiDiscovery) => Promise<CustomApiTestResult>

/** Tests an endpoint before it is stored. */
export async function validateCustomApiProvider(
  request: CustomApiTest,
  listModels: ListModels = requestModelList,
): Promise<CustomApiTestResult> {
  return withEndpoint(request, async (endpoint) => {
    const { modelId } = request
    if (!modelId) return failed('model_missing', 'Model ID is required')
    if (endpoint.providerType === 'anthropic-compatible') return testWithMessage(endpoint, modelId, listModels)

    const list = await listModels(endpoint)
    if (!list.models) {
      const asksForType = list.failure === 'not_found' && endpoint.providerType === 'openai-compatible'
      return asksForType ? { ...list, message: `${NOT_FOUND} and provider type` } : list
    }
    const wanted = normalizeModelIdForLookup(modelId)
    const modelConfirmed = list.models.some((id) => normalizeModelIdForLookup(id) === wanted)
    return { ok: true, modelConfirmed, baseUrl: list.baseUrl }
  })
}

export async function listCustomApiModels(
  request: CustomApiDiscovery,
  listModels: ListModels,
): Promise<CustomApiTestResult> {
  return withEndpoint(request, listModels)
}

/** What the user typed into a field of a page; empty when the page sent none. */
export function readTyped(field: unknown): string {
  return isText(field) ? field.trim() : ''
}

/** Checks what every request needs, and reports an endpoint that does not answer. */
async function withEndpoint(
  { baseUrl: typedUrl, apiKey: typedKey, providerType }: CustomApiDiscovery,
  check: (endpoint: CustomApiDiscovery) => Promise<CustomApiTestResult>,
): Promise<CustomApiTestResult> {
  const baseUrl = readTyped(typedUrl).replace(/\/+$/, '')
  const apiKey = readTyped(typedKey)
  if (!baseUrl) return failed('network', 'Base URL is required')
  // The reason that `fetch` gives would say nothing to somebody who typed "localhost:1234".
  if (!/^https?:\/\//i.test(baseUrl)) {
    return failed('network', `Could not reach ${baseUrl}: an address begins with http:// or https://`)
  }
  if (!apiKey) return failed('auth', 'API key is required')
  if (!isSendableKey(apiKey)) return failed('auth', 'The API key holds characters that no key has. Copy it again.')
  try {
    return await check({ baseUrl, apiKey, providerType })
  } catch (error) {
    return failed('network', `Could not reach ${baseUrl}: ${reasonOf(error)}`)
  }
}

export async function requestModelList(endpoint: CustomApiDiscovery): Promise<CustomApiTestResult> {
  const { baseUrl, answer } = await askUnderEitherAddress(endpoint.baseUrl, (base) => askForModels(base, endpoint))
  const { status } = answer
  if (status === 401 || status === 403) return failed('auth', 'API key was rejected', status)
  if (status === 404) return failed('not_found', NOT_FOUND, status)
  if (!answer.ok) {
    const reason = withoutKey(reasonIn(answer.body), endpoint.apiKey)
    return failed('other', `Unexpected ${status} from ${baseUrl}/models${reason}`, status)
  }
  return { ok: true, models: listedModels(answer.body), baseUrl }
}

/** Endpoints of this kind need not list their models, so the model is asked for the shortest possible answer. */
async function testWithMessage(
  endpoint: CustomApiDiscovery,
  model: string,
  listModels: ListModels,
): Promise<CustomApiTestResult> {
  const messages = [{ role: 'user', content: 'ping' }]
  const { baseUrl, answer } = await askUnderEitherAddress(endpoint.baseUrl, (base) =>
    ask(`${base}/v1/messages`, {
      method: 'POST',
      headers: { 'x-api-key': endpoint.apiKey, ...ANTHROPIC_VERSION, 'content-type': 'application/json' },
      body: JSON.stringify({ model, max_tokens: 1, messages }),
    }),
  )
  const { status, ok, body } = answer
  if (status === 401 || status === 403) return failed('auth', 'API key was rejected', status)
  if (status === 404) return failed('not_found', `${NOT_FOUND} and provider type`, status)
  if (!ok && status !== 400) return failed('other', `Unexpected ${status} from ${baseUrl}/v1/messages`, status)

  // Chats go to where the models are listed, which is not always the address under which messages are answered.
  const list = await listModels(endpoint)
  const address = { baseUrl: list.baseUrl ?? endpoint.baseUrl }
  if (ok) return { ok: true, modelConfirmed: true, ...address }
  const reason = isRecord(body) && body['error'] ? JSON.stringify(body['error']) : 'Bad request'
  return { ...failed('model_missing', `Model may not exist on this endpoint: ${reason}`, status), ...address }
}

/** Endpoints differ in how they want the key. */
async function askForModels(baseUrl: string, { apiKey, providerType }: CustomApiDiscovery): Promise<Answer> {
  const address = `${baseUrl}/models`
  const bearer = { authorization: `Bearer ${apiKey}` }
  const anthropic = { 'x-api-key': apiKey, ...ANTHROPIC_VERSION }
  if (providerType === 'anthropic-compatible') return ask(address, { headers: { ...anthropic, ...bearer } })

  const first = await ask(address, { headers: bearer })
  if (first.ok) return first
  if (providerType === 'google-compatible') {
    // Google's own API lists its models with the key in the address, and takes chats only in the folder for OpenAI's form.
    const forChats = `${baseUrl}/openai`
    const list = await ask(`${forChats}/models`, { headers: bearer })
    return list.ok ? { ...list, baseUrl: forChats } : ask(`${address}?key=${encodeURIComponent(apiKey)}`)
  }
  if (first.status !== 401 && first.status !== 403) return first
  const second = await ask(address, { headers: { ...anthropic, 'xi-api-key': apiKey } }) // the last is for ElevenLabs
  return second.status === 401 ? first : second
}

async function askUnderEitherAddress(baseUrl: string, request: (baseUrl: string) => Promise<Answer>) {
  const answer = await request(baseUrl)
  if (answer.status !== 404) return { baseUrl: answer.baseUrl ?? baseUrl, answer }
  const otherUrl = baseUrl.endsWith('/v1') ? baseUrl.slice(0, -'/v1'.length) : `${baseUrl}/v1`
  const otherAnswer = await request(otherUrl)
  if (otherAnswer.status === 404) return { baseUrl, answer }
  return { baseUrl: otherAnswer.baseUrl ?? otherUrl, answer: otherAnswer }
}

async function ask(address: string, options: RequestInit = {}): Promise<Answer> {
  // A redirect could carry the key to another host.
  const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS)
  const response = await providerFetch(outsideAddress(address), { ...options, redirect: 'manual', signal })
  const text = await response.text()
  const body = parseJson(text)
  // Many servers answer what they do not know with their web site, and some with an error that they call a success.
  const isUnknown = /^\s*</.test(text) || (isRecord(body) && isText(body['error']))
  if (response.ok && isUnknown) return { status: 404, ok: false, body: null }
  return { status: response.status, ok: response.ok, body }
}

/** The ids, in whichever of the usual forms the list comes. */
function listedModels(body: unknown): string[] {
  const { data, models } = isRecord(body) ? body : { data: body, models: undefined }
  const ids = [
    ...records(data).map(({ id, model_id: name }) => id ?? name),
    ...records(models).map(({ id, name }) => id ?? withoutPrefix(name)),
  ]
  return [...new Set(ids.filter((id) => typeof id === 'string'))].filter(Boolean).sort()
}

function records(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}

function withoutPrefix(name: unknown): unknown {
  return typeof name === 'string' ? name.replace(/^models\//, '') : name
}

function reasonIn(body: unknown): string {
  const error = isRecord(body) ? body['error'] : undefined
  return isRecord(error) && isText(error['message']) && error['message'] ? `: ${error['message']}` : ''
}

function failed(
  failure: NonNullable<CustomApiTestResult['failure']>,
  message: string,
  status?: number,
): CustomApiTestResult {
  return { ok: false, failure, message, ...(status && { status }) }
}

/** What `fetch` throws says only that it failed; the reason stands in its cause. */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (error.name === 'TimeoutError') return `no answer within ${ANSWER_TIMEOUT_MS / 1_000} seconds`
  const { cause } = error
  if (!(cause instanceof Error)) return error.message
  return cause.message || String((cause as NodeJS.ErrnoException).code ?? error.message)
}
