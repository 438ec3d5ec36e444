/**
 * Why a model did not answer: every sentence that users read about it stands in this file. The log names only the kind of
 * failure.
 */
import { isOllamaCloudModel, runsInOllama } from '../../window-bridge/models/model-ids.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../window-bridge/shapes.ts'
import { isOnPrivateHost } from '../app/site-icons.ts'
import { cutText } from '../cut-text.ts'
import { isCustomEndpoint, OLLAMA_PROVIDER_ID, type ProviderEntry } from './provider-entry.ts'
import type { ProviderErrorInfo } from './provider-errors.ts'
import { BudgetExceededError } from './usage/budget.ts'

const OLLAMA_UPGRADE_ADDRESS = 'https://ollama.com/upgrade'
const OLLAMA_SIGN_IN_TEXT =
  "This model runs in Ollama's cloud, where you are not signed in. Choose Ollama Cloud in the model picker to sign in, " +
  'or pick a different model.'
const OLLAMA_OFFLINE_TEXT = "You're offline — or Ollama isn't running."

// ---- an answer that did not come whole

export const SILENT_TEXT = 'The model stopped answering. Try again, or pick a different model.'
export const BROKEN_OFF_TEXT = 'The answer broke off. Try again.'
export const NO_ANSWER_TEXT = 'The provider sent no answer. Check its address, or pick a different model.'
export const UNREADABLE_ANSWER_TEXT =
  'The provider sent an answer that cannot be read. Try again, or pick a different model.'
export const ENDLESS_ANSWER_TEXT = 'The provider sent an answer without an end.'
/** Both stand behind what the user gets of it. */
export const CUT_OFF_NOTE = "\n\n[The answer was cut off at the model's length limit. Ask for the rest.]"
export const FILTERED_NOTE = "\n\n[The provider's content filter stopped this answer.]"
export const FILTERED_ANSWER_TEXT =
  "The provider's content filter stopped the answer. Ask in other words, or pick a different model."
export const EMPTY_ANSWER_TEXT = 'The model sent an empty answer. Try again, or pick a different model.'
/** It repeats itself. */
export const LOST_MODEL_TEXT = 'The model did not come to an end. Try again, or pick a different model.'

// ---- a request that is more than the model takes

export const unreadablePictureText = (model: string) =>
  `"${model}" cannot read this picture. Send another one, or pick a different model.`
/** What the app tells of itself and its tools is too much for local models as many programs start them, even with a "Hello". */
export const tooMuchText = (model: string) =>
  `This is more than "${model}" can take. Send less at once, or pick a different model. One that runs on your own computer may need a longer context, of 32,000 tokens.`

// ---- a call that failed

/** For failures that another provider would not mend. */
export class ProviderError extends Error {
  readonly info: ProviderErrorInfo

  constructor(info: ProviderErrorInfo, name?: string) {
    super(describeProviderError(info, name))
    this.name = 'ProviderError'
    this.info = info
  }
}

/** No provider could answer. The message tells the user why, and is shown to them as it is. */
export class ModelUnavailableError extends Error {
  override readonly name = 'ModelUnavailableError'
}

/** After most failures other providers are asked. When none is left, users read what `diagnoseUnavailable` says instead. */
export function describeProviderError(info: ProviderErrorInfo, name = providerDisplayName(info.providerId)): string {
  const isOllama = info.providerId === OLLAMA_PROVIDER_ID
  switch (info.kind) {
    case 'rate_limited':
      if (info.quotaExhausted) {
        if (isOllama) return ollamaQuotaText(info.upgradeUrl)
        const whatToDo = info.upgradeUrl
          ? `Switch providers, or upgrade: ${info.upgradeUrl}`
          : 'Switch to a different provider.'
        return `${name} usage limit reached for this billing period. ${whatToDo}`
      }
      if (info.creditSpent) return spentCreditText(name)
      if (!info.retryAfterMs) return `${name} rate-limited you. Try again in a moment.`
      return `${name} rate-limited you. Retry in ${Math.max(1, Math.round(info.retryAfterMs / 1_000))}s.`
    case 'offline':
      if (isOllama) return OLLAMA_OFFLINE_TEXT
      return unreachableText(name)
    case 'model_not_found':
      return `${name} does not offer "${info.model}" for your chats. Pick a different model.`
    case 'auth_failed':
      if (isOllama) return OLLAMA_SIGN_IN_TEXT
      return `Your ${name} API key is invalid. Update it in Settings > AI Providers.`
    case 'subscription_required': {
      const upgrade = info.upgradeUrl ? `, or upgrade: ${info.upgradeUrl}` : '.'
      return `Model "${info.model}" requires an Ollama subscription. Pick a free Ollama model${upgrade}`
    }
    case 'server_error':
      // To try again would change nothing, and only the provider knows what would.
      if (info.status === 400) {
        const isExplained = !NO_REASON.test(info.message)
        return isExplained
          ? `${name} refused the request: ${info.message}`
          : `${name} refused the request. Try again, or pick a different model.`
      }
      return `${name} is having issues (HTTP ${info.status}). Try again in a moment.`
    case 'unknown':
      return `${name}: unexpected error.`
  }
}

function unreachableText(name: string, isOwnServer = false): string {
  const whatToDo = isOwnServer ? 'See whether it is running, or pick a different model.' : 'Check your connection.'
  return `Can't reach ${name}. ${whatToDo}`
}

/** A Wi-Fi that wants a sign-in, a company that reads along, or a wrong clock. */
function untrustedText(name: string): string {
  return (
    `Can't reach ${name} safely: its certificate is not trusted here. Sign in to the Wi-Fi in your browser, see whether ` +
    "this computer's clock is right, or have your company's certificate installed."
  )
}

function spentCreditText(name: string): string {
  return `Your quota on ${name} is used up. Check your plan and billing there, or switch to a different model.`
}

function ollamaQuotaText(upgradeUrl = OLLAMA_UPGRADE_ADDRESS): string {
  return (
    "You've used your weekly free Ollama limit. Switch to one of your connected accounts (Claude, Gemini, ChatGPT) " +
    `in the model picker, or upgrade Ollama: ${upgradeUrl}`
  )
}

/** Custom endpoints go by their id. */
function providerDisplayName(providerId: string): string {
  switch (providerId) {
    case OLLAMA_PROVIDER_ID:
      return 'Ollama'
    case 'user-openai':
    case 'tarvio-openai':
      return 'OpenAI'
    case 'user-google':
    case 'tarvio-google':
      return 'Gemini'
    case 'user-anthropic':
      return 'Anthropic'
    default:
      return providerId
  }
}

// ---- a model that no provider can serve

export const NO_PROVIDER_TEXT =
  'No connected AI provider found. Connect Claude, ChatGPT, Gemini, or Ollama in Settings.'

export const NO_MODEL_FOR_ORBS_TEXT =
  'Orbs are written by a chat model, and not on a Claude, ChatGPT or Gemini plan. Add an API key, or get a free local ' +
  'model in the model menu.'

/** Why no provider can serve a model, with a sentence for the user. */
export type ProviderDiagnosis = {
  kind: 'none' | 'rate_limited' | 'auth_failed'
  message: string
  retryAtIso?: string
}

const SECOND_MS = 1_000
const MINUTE_MS = 60 * SECOND_MS

/** `serving` are all providers that list the model, active or not. */
export function diagnoseUnavailable(model: string, serving: ProviderEntry[], now: number): ProviderDiagnosis {
  if (!model) return { kind: 'none', message: 'No model specified.' }
  if (serving.length === 0) return { kind: 'none', message: nobodyServes(model) }

  const limited = serving.filter((entry) => entry.isActive && entry.rateLimited)
  const refused = serving.filter((entry) => entry.isActive && entry.authFailed && !entry.rateLimited)
  if (limited.length > 0 && limited.every((entry) => entry.offline)) {
    // The user's own server may be down while the internet is there.
    const isOwnServer = limited.every(({ id, baseURL }) => isCustomEndpoint(id) && isOnPrivateHost(baseURL))
    const reason = limited.some((entry) => entry.untrusted)
      ? untrustedText(names(limited))
      : unreachableText(names(limited), isOwnServer)
    const message = hasOllama(limited) ? OLLAMA_OFFLINE_TEXT : reason
    const retryAt = Math.min(...limited.map((entry) => entry.rateLimitedUntil ?? now))
    return { kind: 'none', message, retryAtIso: new Date(retryAt).toISOString() }
  }
  if (limited.length > 0 && limited.every((entry) => entry.creditSpent)) {
    return { kind: 'rate_limited', message: spentCreditText(names(limited)) }
  }
  if (limited.length === serving.length) {
    return limited.every((entry) => entry.quotaExhausted) ? diagnoseQuota(limited) : diagnoseRateLimit(limited, now)
  }
  if (limited.length > 0) {
    return { kind: 'rate_limited', message: `Rate limit reached on ${names(limited)}. Try again shortly.` }
  }
  if (refused.length > 0) {
    return { kind: 'auth_failed', message: describeRefusal(refused, serving) }
  }
  return { kind: 'none', message: `No AI provider is currently available for "${model}".` }
}

function describeRefusal(refused: ProviderEntry[], serving: ProviderEntry[]): string {
  if (hasOllama(refused)) return OLLAMA_SIGN_IN_TEXT
  if (refused.every(({ apiKey }) => !apiKey)) {
    return (
      `Your API key for ${names(refused)} cannot be read. Unlock this computer's keyring: Tarvio asks for its password at ` +
      'each start. If it is a new one, add the API key again.'
    )
  }
  const whatToDo = refused.length === serving.length ? ' Update the API key in Settings → AI Providers.' : ''
  return `Authentication failed on ${names(refused)}.${whatToDo}`
}

function nobodyServes(model: string): string {
  const isOfOllama = runsInOllama(model) && /^[^/]+:/.test(model) // others have models of the same families
  if (!isOfOllama)
    return `No provider configured for "${model}". Add an API key in Settings, or pick a different model.`
  const whatToDo = isOllamaCloudModel(model) ? 'Install it and sign in to it' : 'Install and start it'
  return `"${model}" runs in Ollama, a free program from ollama.com. ${whatToDo}, or pick a different model.`
}

function diagnoseQuota(limited: ProviderEntry[]): ProviderDiagnosis {
  const ollama = limited.find((entry) => entry.id === OLLAMA_PROVIDER_ID)
  if (ollama) return { kind: 'rate_limited', message: ollamaQuotaText(ollama.upgradeUrl) }
  const upgradeUrl = limited.find((entry) => entry.upgradeUrl)?.upgradeUrl
  const whatToDo = upgradeUrl ? `Switch providers, or upgrade: ${upgradeUrl}` : 'Switch to a different provider.'
  return {
    kind: 'rate_limited',
    message: `Usage limit reached on ${names(limited)} for this billing period. ${whatToDo}`,
  }
}

function diagnoseRateLimit(limited: ProviderEntry[], now: number): ProviderDiagnosis {
  const ends = limited.map((entry) => entry.rateLimitedUntil ?? 0).filter((time) => time > 0)
  const message = (when: string) =>
    `Rate limit reached on ${names(limited)}. Retry ${when}, or switch to a different model.`
  if (ends.length === 0) return { kind: 'rate_limited', message: message('now (try again)') }
  const retryAt = Math.min(...ends)
  return {
    kind: 'rate_limited',
    message: message(retryPhrase(retryAt, now)),
    retryAtIso: new Date(retryAt).toISOString(),
  }
}

function retryPhrase(retryAt: number, now: number): string {
  const distance = retryAt - now
  if (distance <= 0) return 'now (try again)'
  if (distance < MINUTE_MS) return `in ${count(Math.ceil(distance / SECOND_MS), 'second')}`
  if (distance < 60 * MINUTE_MS) return `in ${count(Math.ceil(distance / MINUTE_MS), 'minute')}`
  return `around ${new Date(retryAt).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })}`
}

function count(amount: number, unit: string): string {
  return `${amount} ${unit}${amount === 1 ? '' : 's'}`
}

function hasOllama(entries: ProviderEntry[]): boolean {
  return entries.some((entry) => entry.id === OLLAMA_PROVIDER_ID)
}

function names(entries: ProviderEntry[]): string {
  return entries.map((entry) => entry.name).join(', ')
}

// ---- a limit on spending

/** The limits are fixed, so the user has to know what ends them. */
export function describeBudgetError({ message, reason }: BudgetExceededError): string {
  const whatToDo =
    reason === 'session_limit'
      ? 'This counts from the start of Tarvio: quit it and start it again to go on'
      : 'This counts for one day: go on tomorrow'
  return `${message}. ${whatToDo}, or pick a model that runs in Ollama.`
}

// ---- an agent that did not answer

/** The first group with a word that the error holds tells why. */
const AGENT_FAILURES: [words: string[], text: (model: string) => string][] = [
  [
    ['keyring'],
    (model) =>
      `The API key for ${model} can't be read. Unlock this computer's keyring: Tarvio asks for its password at each start.`,
  ],
  [
    ['rate limit', 'rate_limit', '429', 'too many requests'],
    (model) =>
      `You hit the rate limit on ${model}. Wait a minute and try again, or switch this agent to a different model in the picker.`,
  ],
  [
    ['402', 'quota', 'insufficient_quota', 'out of credit', 'billing', 'payment'],
    (model) =>
      `${model} is out of credits or quota. Top up the provider account, or pick a different model from the picker.`,
  ],
  [
    ['unauthorized', 'invalid api key', 'invalid_api_key', '401', 'authentication'],
    (model) => `The API key for ${model} isn't working. Update it in Settings → AI Providers, or switch models.`,
  ],
  [['timeout', 'timed out', 'etimedout'], (model) => `${model} timed out. Try again, or pick a faster model.`],
  [
    ['context length', 'context_length', 'too long', 'maximum context'],
    (model) =>
      `This conversation is too long for ${model}. Start a new chat, or switch to a model with a larger context window.`,
  ],
  [
    ['not found', 'does not exist', '404'],
    (model) => `Model ${model} isn't available right now. Pick another model from the picker.`,
  ],
  [
    ['content filter'],
    (model) =>
      `The content filter of ${model} stopped the answer. Ask in other words, or pick a different model in the picker.`,
  ],
  [
    ['overloaded', '503', '502', 'unavailable'],
    (model) => `${model}'s servers are overloaded. Try again in a moment, or pick a different model.`,
  ],
  [
    ['connection error', 'fetch failed', "can't reach", 'econn', 'enotfound', 'socket'],
    (model) => `${model} can't be reached. Check your connection, and try again.`,
  ],
]

/** In the words of the services and their coding CLIs. What follows in the line tells until when. */
export const SPENT_PLAN =
  /\b(?:you(?:['’]ve| have)? (?:hit your .{0,40}\blimit|exhausted your|exceeded your current quota)|quota exceeded\. check your plan)\b[^"\]\n]*/i

const MISSING_SERVICE = [
  /^(?:4(?:01|02|29)|5(?:0[234]|2\d)): |^invalid api key|isn't authenticated|^no connected ai provider/i,
  /\bconnection error\b|couldn't reach the network/i,
  /^budget exceeded|credit balance is too low|usage limit reached|hit a rate limit|service is down or overloaded/i,
  SPENT_PLAN,
]

/**
 * The network, a valid sign-in or something to spend is missing, also for a coding CLI, or the service is down. The user or time
 * sees to that, and no agent is to blame for it.
 */
export function lacksService(error: string): boolean {
  return MISSING_SERVICE.some((reason) => reason.test(error))
}

/** For what stands behind a status. */
export function describeServiceAnswer(status: number, answer: string): string {
  if (!NO_REASON.test(`${status} ${answer}`)) return answer
  if (status === 429) return 'Too many requests'
  return status < 500 ? 'The service refused the request' : 'The service is having issues'
}

/** Stands as the agent's reply in its chat, in markdown. */
export function describeModelErrorForUser(error: string, modelName: string): string {
  const message = error.toLowerCase()
  const model = `**${modelName}**`
  const [, describe] = AGENT_FAILURES.find(([words]) => words.some((word) => message.includes(word))) ?? []
  return describe?.(model) ?? `${model} couldn't generate a reply. Try again, or switch models in the picker.`
}

// ---- any other failure

const MAX_MESSAGE_LENGTH = 300

const NETWORK_FAILURE =
  /network|fetch failed|failed to fetch|connection|socket|timed out|timeout|enotfound|econnreset|econnrefused|eai_again/i
const RATE_LIMIT = /rate limit|too many requests/i
/** All that Anthropic says in the middle of an answer. */
const OVERLOADED = /^overloaded$/i
/** What stands before a service answers with a web page, or with nothing: it is slow or down, or no model is at that address. */
const NO_REASON = /<!doctype html|<html|^\d{3} status code \(no body\)$/i
const BAD_GENERATION = /json|orb specification|missing panel html|missing a manifest|manifest is incomplete/i

/** A short text for the user. With `isGeneration`, the failure is that of a model that was to write something. */
export function toFriendlyErrorMessage(error: unknown, { isGeneration = false } = {}): string {
  if (error instanceof ProviderError || error instanceof ModelUnavailableError) return error.message
  if (error instanceof BudgetExceededError) return describeBudgetError(error)
  const status = isRecord(error) && isNumber(error['status']) ? error['status'] : undefined
  const message = error === null || error === undefined ? '' : errorMessage(error)
  if (status === 401 || status === 403) return 'Connection issue. Check your settings and try again.'
  if (status === 429 || RATE_LIMIT.test(message)) return 'Too many requests. Wait a moment and try again.'
  const isRefused = status !== undefined && status < 500 && NO_REASON.test(message)
  if (isRefused) return `The service refused the request (HTTP ${status}). Check its address.`
  const isDown = status === 500 || status === 502 || status === 503 || OVERLOADED.test(message)
  if (isDown || (status && NO_REASON.test(message))) return 'AI service is temporarily unavailable. Try again.'
  if (NETWORK_FAILURE.test(message)) return 'No internet connection. Check your network.'
  if (isGeneration && (error instanceof SyntaxError || BAD_GENERATION.test(message))) {
    return 'Generation failed. Try again with a different description.'
  }
  if (message.length > MAX_MESSAGE_LENGTH) return `${cutText(message, MAX_MESSAGE_LENGTH - 3)}...`
  return message || 'Something went wrong. Try again.'
}
