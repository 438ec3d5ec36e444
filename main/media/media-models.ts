/** Which models make which medium, what they cost, and which of them are asked when nobody has named one. */
import { classifyModelKind } from '../../window-bridge/models/model-kinds.ts'

/**
 * A kind is open to a service only where that service's map below has an entry: `video` stands in
 * Google's alone, `moderation` in OpenAI's alone.
 */
export type MediaKind = 'image' | 'edit' | 'speech' | 'transcription' | 'embedding' | 'moderation' | 'video'

type ModelChoice = { test: (id: string) => boolean; byDefault: string }

/**
 * For comparing only: 'models/Veo-3.0-generate-001' is tested as 'veo-3.0-generate-001', so
 * patterns with `^` hold with or without the prefix. The id that gets picked keeps its own
 * spelling.
 */
const plain = (id: string) => id.replace(/^models\//i, '').toLowerCase()

/**
 * `satisfies` checks the entries yet keeps the exact keys. So `keyof typeof OPENAI_MODELS` in
 * media-providers.ts admits just these six kinds, and a tier asked for OpenAI's `video` doesn't
 * compile.
 */
export const OPENAI_MODELS = {
  image: { test: (id) => /^(gpt-image|dall-e|grok-2-image|aurora$|aurora-)/i.test(id), byDefault: 'gpt-image-1' },
  edit: { test: (id) => /^(gpt-image-1|dall-e-2)/.test(id), byDefault: 'gpt-image-1' },
  speech: { test: (id) => /^tts-|-tts|text-to-speech/i.test(id), byDefault: 'tts-1' },
  transcription: { test: (id) => /^whisper|-transcribe|transcription/i.test(id), byDefault: 'whisper-1' },
  embedding: {
    // Both halves must agree. The `^` binds the first group alone: 'voyage-3' passes by its
    // beginning, while `embed` may stand anywhere in the id.
    test: (id) => classifyModelKind(id) === 'embedding' && /^(text-embedding|voyage-|embedding)|embed/i.test(id),
    byDefault: 'text-embedding-3-small',
  },
  moderation: { test: (id) => /moderation/i.test(id), byDefault: 'omni-moderation-latest' },
} satisfies Partial<Record<MediaKind, ModelChoice>>

export const GOOGLE_MODELS = {
  image: { test: (id) => /^imagen-|nano-banana/.test(plain(id)), byDefault: 'imagen-4.0-generate-001' },
  edit: {
    // 'imagen-4.0-generate-001' draws but fails here, so it isn't picked for edits; an id with
    // 'nano-banana' serves both kinds.
    test: (id) => /flash-image|image-preview|nano-banana/.test(plain(id)),
    byDefault: 'gemini-2.5-flash-image-preview',
  },
  speech: { test: (id) => plain(id).includes('-tts'), byDefault: 'gemini-2.5-flash-preview-tts' },
  transcription: {
    // Others of these families speak or draw, and can't hear.
    test: (id) => /^gemini-2\.5|^gemini-2\.0-flash/.test(plain(id)) && classifyModelKind(id) === 'chat',
    byDefault: 'gemini-2.5-flash',
  },
  embedding: {
    test: (id) => /^(text-embedding|gemini-embedding|embedding-)/.test(plain(id)),
    byDefault: 'text-embedding-004',
  },
  video: {
    test: (id) => plain(id).startsWith('veo-') || classifyModelKind(id) === 'video',
    byDefault: 'veo-3.0-fast-generate-001',
  },
} satisfies Partial<Record<MediaKind, ModelChoice>>

/**
 * After 'eleven_' the lookahead refuses ids in which 'sts_' or 'ttv_' follows:
 * 'eleven_multilingual_sts_v2' fails, 'eleven_multilingual_v2' passes.
 */
export const ELEVENLABS_MODELS = {
  // Others of the family change a voice or design one, and can't read a text.
  speech: { test: (id) => /^eleven_(?!.*(?:sts|ttv)_)/.test(id), byDefault: 'eleven_multilingual_v2' },
  transcription: { test: (id) => id.startsWith('scribe_'), byDefault: 'scribe_v1' },
} satisfies Partial<Record<MediaKind, ModelChoice>>

export const REPLICATE_MODELS: ModelChoice = {
  // Ids are owner and name here: 'black-forest-labs/flux-schnell' passes, a bare 'flux-schnell'
  // doesn't.
  test: (id) => id.includes('/') && /flux|sdxl|stable-diffusion|imagen|recraft|playground|ideogram/i.test(id),
  byDefault: 'black-forest-labs/flux-1.1-pro',
}

/** A model that was named goes as it is. */
export function pickMediaModel(
  named: string | undefined,
  ids: readonly string[],
  test: (id: string) => boolean,
  otherwise: string,
): string {
  // `filter` makes a new array, so sorting leaves the provider's list alone. Greatest goes by
  // text: of 'tts-1' and 'tts-1-hd' the latter wins. When no id passes, this is undefined.
  const greatest = ids
    .filter(test)
    .sort((one, other) => one.localeCompare(other))
    .at(-1)
  // `||` and not `??`: a name of blanks trims to nothing and must fall through to the list, then
  // to `otherwise`.
  return named?.trim() || greatest || otherwise
}

// ---- prices, in US dollars

/** Of one picture. */
export const IMAGE_GENERATION_COSTS: Record<string, number> = {
  'gpt-image-1': 0.04,
  'dall-e-3': 0.04,
  'dall-e-2': 0.02,
  'imagen-3.0-generate-002': 0.04,
  'imagen-3.0-fast-generate-001': 0.02,
  'imagen-4.0-generate-001': 0.04,
  'imagen-4.0-fast-generate-001': 0.02,
  'black-forest-labs/flux-1.1-pro': 0.04,
  'black-forest-labs/flux-1.1-pro-ultra': 0.06,
  'black-forest-labs/flux-schnell': 0.003,
  'stability-ai/stable-diffusion-3.5-large': 0.035,
  'recraft-ai/recraft-v3': 0.04,
  'ideogram-ai/ideogram-v2': 0.08,
}
/**
 * Edits have their own prices: 'dall-e-2' costs 0.018 here and 0.02 for a new picture.
 */
export const IMAGE_EDIT_COSTS: Record<string, number> = {
  'gpt-image-1': 0.04,
  'dall-e-2': 0.018,
  'gemini-2.5-flash-image': 0.04,
  'gemini-2.5-flash-image-preview': 0.04,
  'gemini-2.0-flash-image': 0.04,
}
export const DEFAULT_IMAGE_COST = 0.04
/** Of a million characters. */
export const SPEECH_COSTS: Record<string, number> = {
  'tts-1': 15,
  'tts-1-hd': 30,
  'gpt-4o-mini-tts': 12,
  'gpt-4o-tts': 30,
  'gemini-2.5-flash-preview-tts': 10,
  'gemini-2.5-pro-preview-tts': 20,
  eleven_multilingual_v2: 10,
  eleven_turbo_v2_5: 5,
  eleven_flash_v2_5: 5,
  eleven_v3: 30,
}
/** Of a minute. */
export const TRANSCRIPTION_COSTS: Record<string, number> = {
  'whisper-1': 0.006,
  'gpt-4o-transcribe': 0.006,
  'gpt-4o-mini-transcribe': 0.003,
  'gemini-2.5-flash': 0.04,
  'gemini-2.5-pro': 0.1,
  scribe_v1: 0.0067,
  scribe_v1_experimental: 0.0067,
}
/** Of a million tokens. */
export const EMBEDDING_COSTS: Record<string, number> = {
  'text-embedding-3-small': 0.02,
  'text-embedding-3-large': 0.13,
  'text-embedding-ada-002': 0.1,
  'voyage-3': 0.06,
  'voyage-3-large': 0.18,
  'text-embedding-004': 0,
  'embedding-001': 0,
  'gemini-embedding-001': 0.15,
}
/** Of a second. */
export const VIDEO_COSTS: Record<string, number> = {
  'veo-3.0-generate-001': 0.5,
  'veo-3.0-fast-generate-001': 0.25,
  'veo-2.0-generate-001': 0.5,
}
export const DEFAULT_VIDEO_COST = 0.5

/**
 * Looks for the exact id; one that isn't listed letter for letter costs `otherwise`, however alike
 * it is.
 */
export function priceOf(prices: Record<string, number>, model: string, otherwise: number): number {
  // Asking for the key keeps a listed price of 0, as for 'text-embedding-004', and an id such as
  // 'constructor' doesn't reach what objects inherit.
  return Object.hasOwn(prices, model) ? prices[model]! : otherwise
}
