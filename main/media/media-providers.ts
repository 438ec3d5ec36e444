/**
 * Finds the key with which a medium can be made. The tiers of a kind are tried one after the other: a later one counts only
 * when nobody serves an earlier one. Rate limits of chats don't matter here.
 */
import { classifyModelKind } from '../../window-bridge/models/model-kinds.ts'
import { outsideAddress } from '../outside-address.ts'
import { isCustomEndpoint, type ProviderEntry } from '../providers/provider-entry.ts'
import {
  ELEVENLABS_MODELS,
  GOOGLE_MODELS,
  type MediaKind,
  OPENAI_MODELS,
  pickMediaModel,
  REPLICATE_MODELS,
} from './media-models.ts'

/** How the service wants to be asked. */
export type MediaStrategy = 'openai' | 'google' | 'replicate' | 'elevenlabs'

export type MediaProviderSelection = {
  strategy: MediaStrategy
  providerId: string
  /** Without a slash at its end. */
  baseUrl: string
  apiKey: string
  model: string
}

/** With the folder of the account that asks: when the work is done, somebody else may be signed in. */
export type MediaOrder = MediaProviderSelection & { userDataRoot: string }

/**
 * The Google tiers use this address whatever path the provider's entry has. For an entry of the
 * user's own, the address only shows that the key belongs to this host.
 */
const GOOGLE_BASE = 'https://generativelanguage.googleapis.com/v1beta'
const ELEVENLABS_BASE = 'https://api.elevenlabs.io/v1'
const REPLICATE_BASE = 'https://api.replicate.com/v1'
const REPLICATE_KEY = /^r8_/

const OPENAI = 'api.openai.com'
const OPENROUTER = 'openrouter.ai'
const DEEPINFRA = 'api.deepinfra.com'
const FIREWORKS = 'api.fireworks.ai'
const TOGETHER = 'api.together.xyz'
const GROQ = 'api.groq.com'
const GOOGLE_HOSTS = ['generativelanguage.googleapis.com']
const ELEVENLABS_HOSTS = ['api.elevenlabs.io', 'elevenlabs.io']
/**
 * Its keys must cover those of OPENAI_MODELS, as `ownEndpoint` looks up both with the same kind.
 * OpenAI's host stands in every list, on which `openAiKey` relies.
 */
const OPENAI_STYLE_HOSTS = {
  image: [
    ...[OPENAI, OPENROUTER, FIREWORKS, TOGETHER, 'api.cerebras.ai', GROQ, DEEPINFRA],
    ...['api.replicate.com', 'api.x.ai', 'integrate.api.nvidia.com'],
  ],
  edit: [OPENAI, OPENROUTER],
  speech: [OPENAI, OPENROUTER, DEEPINFRA],
  transcription: [OPENAI, OPENROUTER, DEEPINFRA, GROQ],
  embedding: [
    OPENAI,
    OPENROUTER,
    DEEPINFRA,
    FIREWORKS,
    TOGETHER,
    'api.voyageai.com',
    'api.cohere.ai',
    'api.cohere.com',
  ],
  moderation: [OPENAI],
}

/**
 * Null passes the turn to the next provider or tier. `named` is trimmed already, and undefined
 * when blank.
 */
type Tier = (provider: ProviderEntry, named: string | undefined) => MediaProviderSelection | null

/**
 * Filled while the module loads, by functions declared further down. That works since function
 * declarations are hoisted; `const` arrows would throw here. The order is the preference:
 * `openAiKey` and `googleKey` stand last because they don't look at the provider's model list.
 */
const TIERS: Record<MediaKind, Tier[]> = {
  image: [
    builtinOpenAi('image'),
    builtinGoogle('image'),
    ownEndpoint('image'),
    ownGoogle('image'),
    replicateKey,
    openAiKey('image'),
    googleKey('image'),
  ],
  edit: [
    builtinOpenAi('edit'),
    builtinGoogle('edit'),
    ownEndpoint('edit'),
    ownGoogle('edit'),
    openAiKey('edit'),
    googleKey('edit'),
  ],
  speech: [
    builtinOpenAi('speech'),
    builtinGoogle('speech'),
    elevenLabs('speech'),
    ownEndpoint('speech'),
    ownGoogle('speech'),
    openAiKey('speech'),
    googleKey('speech'),
  ],
  transcription: [
    builtinOpenAi('transcription'),
    builtinGoogle('transcription'),
    elevenLabs('transcription'),
    ownEndpoint('transcription'),
    ownGoogle('transcription'),
    openAiKey('transcription'),
    googleKey('transcription'),
  ],
  embedding: [
    builtinOpenAi('embedding'),
    builtinGoogle('embedding'),
    ownEndpoint('embedding'),
    ownGoogle('embedding'),
    openAiKey('embedding'),
    googleKey('embedding'),
  ],
  moderation: [builtinOpenAi('moderation'), ownEndpoint('moderation')],
  video: [builtinGoogle('video'), ownGoogle('video'), googleKey('video')],
}

export function findMediaProvider(
  kind: MediaKind,
  providers: readonly ProviderEntry[],
  named?: string,
): MediaProviderSelection | null {
  const active = providers.filter(({ isActive }) => isActive)
  // Tiers outside, providers inside: with an own OpenAI endpoint listed first and 'user-google'
  // second, a picture goes to Google, since `builtinGoogle` stands before `ownEndpoint`. Within
  // one tier the order of `providers` decides.
  for (const tier of TIERS[kind]) {
    for (const provider of active) {
      const selection = tier(provider, named?.trim() || undefined)
      if (selection) return selection
    }
  }
  return null
}

// ---- the tiers

function builtinOpenAi(kind: keyof typeof OPENAI_MODELS): Tier {
  const { test, byDefault } = OPENAI_MODELS[kind]
  // Doesn't ask for a fitting model in the list: with `models` empty and nothing named, pictures
  // go to 'gpt-image-1'.
  return (provider, named) =>
    ['user-openai', 'tarvio-openai'].includes(provider.id)
      ? select('openai', provider, provider.baseURL, pickMediaModel(named, provider.models, test, byDefault))
      : null
}

function builtinGoogle(kind: keyof typeof GOOGLE_MODELS): Tier {
  const { test, byDefault } = GOOGLE_MODELS[kind]
  return (provider, named) =>
    ['user-google', 'tarvio-google'].includes(provider.id)
      ? select('google', provider, GOOGLE_BASE, pickMediaModel(named, provider.models, test, byDefault))
      : null
}

function ownEndpoint(kind: keyof typeof OPENAI_MODELS): Tier {
  const { test, byDefault } = OPENAI_MODELS[kind]
  // Own endpoints may draw with models that OPENAI_MODELS doesn't know, so for pictures the
  // classifier's word is enough.
  const mayServe = (id: string) => test(id) || (kind === 'image' && classifyModelKind(id) === 'image')
  return (provider, named) => {
    if (!isOwnEndpointOn(provider, OPENAI_STYLE_HOSTS[kind])) return null
    const candidates = provider.models.filter(mayServe)
    // Without a model to offer, the endpoint stands back so that later tiers get their turn.
    // Moderation has no `openAiKey` tier behind it, so it goes on here with the default.
    if (candidates.length === 0 && !named && kind !== 'moderation') return null
    // `candidates` may hold ids that only the classifier accepted and `test` refuses. Then
    // `pickMediaModel` finds no greatest one and takes the first candidate. `byDefault` is left
    // for moderation with neither candidates nor a name.
    const model = pickMediaModel(named, candidates, test, candidates[0] ?? byDefault)
    return select('openai', provider, addressOf(provider), model)
  }
}

function ownGoogle(kind: keyof typeof GOOGLE_MODELS): Tier {
  const { test, byDefault } = GOOGLE_MODELS[kind]
  return (provider, named) => {
    if (!isOwnEndpointOn(provider, GOOGLE_HOSTS)) return null
    const candidates = provider.models.filter(test)
    // Such an entry gets another turn in `googleKey`, which takes the default.
    if (candidates.length === 0 && !named) return null
    return select('google', provider, GOOGLE_BASE, pickMediaModel(named, candidates, test, byDefault))
  }
}

/** A key opens all models of its company, also where the user has chosen some for chats alone. */
function openAiKey(kind: keyof typeof OPENAI_MODELS): Tier {
  // The tier takes no `named`: `ownEndpoint` stands earlier for each kind that has this tier and
  // accepts every named model on this host, so a call that arrives here has no name.
  const { byDefault } = OPENAI_MODELS[kind]
  return (provider) =>
    isOwnEndpointOn(provider, [OPENAI]) ? select('openai', provider, addressOf(provider), byDefault) : null
}

function googleKey(kind: keyof typeof GOOGLE_MODELS): Tier {
  // As with `openAiKey`: `ownGoogle` checks the same hosts earlier and has taken any named model.
  const { byDefault } = GOOGLE_MODELS[kind]
  return (provider) =>
    isOwnEndpointOn(provider, GOOGLE_HOSTS) ? select('google', provider, GOOGLE_BASE, byDefault) : null
}

function elevenLabs(kind: keyof typeof ELEVENLABS_MODELS): Tier {
  // Falls back to the default like the built-in tiers, and stands before `ownEndpoint`, so a key
  // for this host wins over the user's own OpenAI endpoint.
  const { test, byDefault } = ELEVENLABS_MODELS[kind]
  return (provider, named) =>
    isOwnEndpointOn(provider, ELEVENLABS_HOSTS)
      ? select('elevenlabs', provider, ELEVENLABS_BASE, pickMediaModel(named, provider.models, test, byDefault))
      : null
}

/**
 * A tier itself, not a maker of tiers, as it serves pictures alone. It looks at the key only, so a
 * built-in or own entry with any address qualifies.
 */
function replicateKey(provider: ProviderEntry, named: string | undefined): MediaProviderSelection | null {
  if (!REPLICATE_KEY.test(provider.apiKey)) return null
  const { test, byDefault } = REPLICATE_MODELS
  return select('replicate', provider, REPLICATE_BASE, pickMediaModel(named, provider.models, test, byDefault))
}

function select(
  strategy: MediaStrategy,
  { id: providerId, apiKey }: ProviderEntry,
  address: string,
  model: string,
): MediaProviderSelection {
  // 'models/veo-2.0-generate-001' becomes 'veo-2.0-generate-001', the spelling of the price
  // tables.
  const sent = strategy === 'google' ? model.replace(/^models\//, '') : model
  // MediaCalls puts the path straight behind `baseUrl`, so an ending like '/v1//' becomes '/v1'.
  return { strategy, providerId, baseUrl: outsideAddress(address).replace(/\/+$/, ''), apiKey, model: sent }
}

function isOwnEndpointOn(provider: ProviderEntry, hosts: readonly string[]): boolean {
  return isCustomEndpoint(provider.id) && hostInList(addressOf(provider), hosts)
}

/** As the user has written it. */
function addressOf({ ownAddress, baseURL }: ProviderEntry): string {
  return ownAddress ?? baseURL
}

export function hostInList(address: string, hosts: readonly string[]): boolean {
  // An address without a scheme, such as 'api.groq.com/v1', can't be parsed, and `new URL` would
  // throw on it.
  if (!URL.canParse(address)) return false
  const host = new URL(address).hostname.toLowerCase()
  // The dot in front matters: 'eu.api.openai.com' belongs to 'api.openai.com', 'myapi.openai.com'
  // doesn't.
  return hosts.some((listed) => host === listed || host.endsWith(`.${listed}`))
}
