/**
 * Sorts model ids into kinds by their spelling, so that a picker for chats can leave out models
 * made for something else. An id is cleaned, then tried against an ordered list of patterns; one
 * that matches none counts as a chat model, and an empty one as `other`.
 */
export type ModelKind = 'chat' | 'embedding' | 'image' | 'video' | 'audio' | 'other'

/** The first pattern that matches decides. `other` are models for special purposes. */
const KIND_PATTERNS: readonly (readonly [ModelKind, RegExp])[] = [
  [
    'other',
    /computer-use|-cua|robotics|-(er|live)(-|$)|customtools|moderation|^(o\d-(mini-)?)?deep-research(-|$)|^content-filter/,
  ],
  ['embedding', /^voyage(-|$)|(^|-)embed/],
  [
    'image',
    /^(gpt-image|dall-?e|imagen|imagegeneration|grok-2-image|aurora-|sd3-|flux-|recraft|ideogram|playground)|^(aurora|sdxl|sd3|flux)$|image-1|nano-banana|stable-diffusion|-image(-|$)|-flash-imagepreview/,
  ],
  ['video', /^(veo-|sora|runway|pika)|^veo$|-video(-|$)/],
  [
    'audio',
    /^(whisper|tts-|eleven[_-]|scribe[_-]|audio-|lyria[_-])|^aqa$|-tts|text-to-speech|speech-to-text|audio-2|audio-native|-native-audio|-audio-(preview|latest)|^gpt-(audio|realtime)|-realtime-preview|-transcribe/,
  ],
  ['other', /^(text-)?(davinci|curie|babbage|ada)(-\d+)?$|^gpt-3\.5-turbo-instruct/], // they complete texts only
]

export function classifyModelKind(rawId: string | undefined): ModelKind {
  // The patterns are written in small letters and ignore no case, so `GPT-IMAGE-1` is recognized
  // only after lowering.
  const id = (rawId ?? '')
    .replace(/^models\//, '')
    .trim()
    .toLowerCase()
  // `models/` is empty by now; without this line it would match no pattern and pass for a chat
  // model.
  if (!id) return 'other'
  return KIND_PATTERNS.find(([, pattern]) => pattern.test(id))?.[0] ?? 'chat'
}

/** Models of unknown kind are offered for chats too. */
export function isChatPickerKind(kind: ModelKind | undefined): boolean {
  // `undefined` means that nobody classified the model, unlike `other`, which keeps it out.
  return kind === undefined || kind === 'chat'
}
