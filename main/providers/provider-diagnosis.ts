/*
 * Turns the state flags of the providers that list a model into one reason and one sentence for
 * the user. `diagnoseUnavailable` sorts the active ones into limited and refused, then tries the
 * cases from the most specific to the most general; the first that fits wins, so their order
 * matters. Quota and rate limit have helpers of their own, which word the way out or work out the
 * time of the next try. Nothing is stored, and the current time is passed in.
 */
import { isOllamaCloudModel, isOllamaModel } from '../../window-bridge/models/model-ids.ts'
import { isOnPrivateHost } from '../app/site-icons.ts'
import { isCustomEndpoint, OLLAMA_PROVIDER_ID, type ProviderEntry } from './provider-entry.ts'
import { OLLAMA_OFFLINE_TEXT, OLLAMA_SIGN_IN_TEXT, ollamaQuotaText, spentCreditText } from './provider-errors.ts'

/** Why no provider can serve a model, with a sentence for the user. */
export type ProviderDiagnosis = {
  kind: 'none' | 'rate_limited' | 'auth_failed'
  message: string
  /**
   * Set only when a limited provider has a known end of its pause.
   */
  retryAtIso?: string
}

const SECOND_MS = 1_000
const MINUTE_MS = 60 * SECOND_MS

/** `serving` are all providers that list the model, active or not. */
export function diagnoseUnavailable(model: string, serving: ProviderEntry[], now: number): ProviderDiagnosis {
  if (!model) return { kind: 'none', message: 'No model specified.' }
  if (serving.length === 0) return { kind: 'none', message: nobodyServes(model) }

  const limited = serving.filter((entry) => entry.isActive && entry.rateLimited)
  // A provider with both flags counts as limited only, so the two lists never overlap.
  const refused = serving.filter((entry) => entry.isActive && entry.authFailed && !entry.rateLimited)
  // Offline providers carry `rateLimited` too. They must be sorted out before the cases below,
  // which would speak of a rate limit.
  if (limited.length > 0 && limited.every((entry) => entry.offline)) {
    // The user's own server may be down while the internet is there.
    const isOwnServer = limited.every(({ id, baseURL }) => isCustomEndpoint(id) && isOnPrivateHost(baseURL))
    const whatToDo = isOwnServer ? 'See whether it is running, or pick a different model.' : 'Check your connection.'
    const message = `Can't reach ${names(limited)}. ${whatToDo}`
    // One Ollama among the unreachable is enough for its own text to replace the sentence.
    return { kind: 'none', message: hasOllama(limited) ? OLLAMA_OFFLINE_TEXT : message }
  }
  if (limited.length > 0 && limited.every((entry) => entry.creditSpent)) {
    return { kind: 'rate_limited', message: spentCreditText(names(limited)) }
  }
  // Every provider that lists the model is limited. If one of them has a mere rate limit, waiting
  // helps, so the quota text needs all of them to be used up.
  if (limited.length === serving.length) {
    return limited.every((entry) => entry.quotaExhausted) ? diagnoseQuota(limited) : diagnoseRateLimit(limited, now)
  }
  if (limited.length > 0) {
    return { kind: 'rate_limited', message: `Rate limit reached on ${names(limited)}. Try again shortly.` }
  }
  if (refused.length > 0) {
    // The advice is given only if all providers of the model were refused: with one refused and
    // one switched off, the sentence ends after the names.
    const whatToDo = refused.length === serving.length ? ' Update the API key in Settings → AI Providers.' : ''
    const message = hasOllama(refused) ? OLLAMA_SIGN_IN_TEXT : `Authentication failed on ${names(refused)}.${whatToDo}`
    return { kind: 'auth_failed', message }
  }
  return { kind: 'none', message: `No AI provider is currently available for "${model}".` }
}

function nobodyServes(model: string): string {
  // The name needs a colon with no slash before it: "llama3.1:8b" passes, while "vendor/qwen:free"
  // and "deepseek-chat" do not.
  const isOfOllama = isOllamaModel(model) && /^[^/]+:/.test(model) // others have models of the same families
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
  // A missing end counts as 0 and is dropped, so it cannot pass for the earliest one.
  const ends = limited.map((entry) => entry.rateLimitedUntil ?? 0).filter((time) => time > 0)
  const message = (when: string) =>
    `Rate limit reached on ${names(limited)}. Retry ${when}, or switch to a different model.`
  if (ends.length === 0) return { kind: 'rate_limited', message: message('now (try again)') }
  // The earliest end counts, as one free provider is enough. The list must not be empty here: the
  // minimum would be Infinity, and `toISOString` would throw.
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
  // Rounds up, so the user is not sent back too early: 1,200 ms gives "in 2 seconds", and 61
  // seconds give "in 2 minutes" below. From one hour on a clock time is told.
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
