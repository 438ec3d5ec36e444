/** Reads a text aloud into a file. */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { inlineDataIn } from './media-answers.ts'
import { priceOf, SPEECH_COSTS } from './media-models.ts'
import type { MediaOrder } from './media-providers.ts'
import { type CallFailure, messageIn, modelPath, type Wording } from './media-request.ts'
import type { MediaResult, Speech } from './media-result.ts'
import type { MediaWork } from './media-work.ts'

/**
 * Counted as text.length counts, in UTF-16 units, so one emoji can take two of the 4,096.
 */
const MAX_OPENAI_LENGTH = 4_096
/**
 * Dollars per million characters, since #save divides the length by 1,000,000 before it
 * multiplies.
 */
const DEFAULT_COST = 15
const DEFAULT_GEMINI_COST = 10
const MIN_SPEED = 0.25
const MAX_SPEED = 4
const ELEVENLABS_VOICE = '21m00Tcm4TlvDq8ikWAM'
/**
 * Samples per second. The header must name the rate at which the samples were made, or they play
 * at the wrong speed and pitch.
 */
const GEMINI_SAMPLE_RATE = 24_000

/** The voices that can be asked for, with the one of Gemini that is most like each. */
const VOICES: Record<string, string> = {
  alloy: 'Aoede',
  echo: 'Puck',
  fable: 'Charon',
  onyx: 'Kore',
  nova: 'Fenrir',
  shimmer: 'Leda',
  ash: 'Orus',
  sage: 'Zephyr',
  coral: 'Aoede',
}
const DEFAULT_VOICE = 'alloy'
const MIME_TYPES: Record<string, string> = {
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  opus: 'audio/ogg', // under its own name, the chat would not play it
  aac: 'audio/aac',
  flac: 'audio/flac',
}

/**
 * What a caller may leave out or get wrong; generateSpeech turns it into an Order before a service
 * sees it.
 */
export type SpeechRequest = {
  text: string
  voice?: string | undefined
  format?: string | undefined
  speed?: number | undefined
  model?: string | undefined
}
/**
 * A request with its gaps filled: the text is trimmed and not empty, the voice is a key of VOICES,
 * and the speed lies between 0.25 and 4.
 */
type Order = { text: string; voice: string; format: string; speed: number }

/**
 * Serves ElevenLabs as it stands and OpenAI with another unreachable sentence. It has no notJson,
 * because both answer with audio bytes that #readAudio takes unparsed.
 */
const WORDING: Wording = {
  unreachable: 'Could not reach ElevenLabs',
  rejected: 'API key was rejected by the TTS endpoint.',
  limited: 'Rate-limited by the TTS endpoint.',
  failed: (status) => `TTS failed (${status}).`,
  // The usual place of a message goes first; only without one is detail.message taken, and only if
  // it is text.
  findReason: (body) => {
    const detail = isRecord(body.detail) ? body.detail.message : undefined
    return messageIn(body) ?? (isText(detail) ? detail : undefined)
  },
}
const GEMINI: Wording = {
  unreachable: 'Could not reach Google TTS',
  rejected: 'Google API key was rejected by TTS endpoint.',
  limited: 'Rate-limited by Google TTS.',
  failed: (status) => `Google TTS failed (${status}).`,
  notJson: 'Google TTS returned non-JSON',
}

export class SpeechSynthesis {
  readonly #work: MediaWork

  constructor(work: MediaWork) {
    this.#work = work
  }

  /**
   * Empty text is refused before work.run, so that this error comes first even when no key is
   * connected. The callback then gets the selection that decides which service speaks.
   */
  async generateSpeech(request: SpeechRequest): Promise<MediaResult<Speech>> {
    const { voice = '', format, speed, model } = request
    const text = request.text.trim()
    if (!text) return { error: 'Text is required.', code: 'other' }
    // Object.hasOwn sees own keys only, so a voice named "constructor" falls back to alloy like an
    // unknown one. A speed of 10 becomes 4, one of 0.1 becomes 0.25, and a missing one or NaN
    // becomes 1.
    const order: Order = {
      text,
      voice: Object.hasOwn(VOICES, voice) ? voice : DEFAULT_VOICE,
      format: format || 'mp3',
      speed: isNumber(speed) && !Number.isNaN(speed) ? Math.min(MAX_SPEED, Math.max(MIN_SPEED, speed)) : 1,
    }
    return this.#work.run({
      kind: 'speech',
      model,
      nobody:
        'No TTS-capable API key is connected. Add an OpenAI key (tts-1), a Google key (Gemini TTS), or an ElevenLabs key in Settings → Add API.',
      // Google and ElevenLabs have request forms of their own; every other strategy is spoken to
      // in OpenAI's form.
      run: (selection) => {
        if (selection.strategy === 'google') return this.#speakWithGemini(order, selection)
        return selection.strategy === 'elevenlabs'
          ? this.#speakWithElevenLabs(order, selection)
          : this.#speakWithOpenAi(order, selection)
      },
    })
  }

  async #speakWithOpenAi({ text, voice, format, speed }: Order, selection: MediaOrder) {
    const { model, baseUrl } = selection
    // Checked before the call, so a text of 4,097 costs no request while one of 4,096 goes out.
    if (text.length > MAX_OPENAI_LENGTH) {
      const error = `Text too long (${text.length} chars). OpenAI TTS limits a single call to ${MAX_OPENAI_LENGTH} characters.`
      return { error, code: 'other' as const }
    }
    const body = { model, input: text, voice, response_format: format, speed }
    const wording = { ...WORDING, unreachable: `Could not reach ${baseUrl}` }
    // A format without an entry is labelled audio/mpeg, though its own word still goes to the
    // service.
    const mimeType = Object.hasOwn(MIME_TYPES, format) ? MIME_TYPES[format]! : 'audio/mpeg'
    return this.#readAudio({ path: '/audio/speech', body }, selection, wording, text, format, mimeType)
  }

  /** Its voice is always the same, and its files are mp3. */
  async #speakWithElevenLabs({ text }: Order, selection: MediaOrder) {
    // The query fixes the output to mp3, which the extension and type handed to #readAudio repeat.
    // Change them together.
    const path = `/text-to-speech/${ELEVENLABS_VOICE}?output_format=mp3_44100_128`
    const body = { text, model_id: selection.model }
    return this.#readAudio({ path, body }, selection, WORDING, text, 'mp3', 'audio/mpeg')
  }

  /**
   * The common second half for services that answer bare audio bytes. Failures come back as
   * values, so callers tell them from a Speech by their error field.
   */
  async #readAudio(
    request: { path: string; body: object },
    selection: MediaOrder,
    wording: Wording,
    text: string,
    extension: string,
    mimeType: string,
  ): Promise<Speech | CallFailure> {
    const answer = await this.#work.calls.send(selection, request, wording)
    if ('error' in answer) return answer
    // A body that breaks off while it is read becomes null and ends in the same message as an
    // empty one.
    const bytes = await answer.response.arrayBuffer().then(Buffer.from, () => null)
    if (!bytes?.length) return { error: 'TTS endpoint returned empty audio.', code: 'other' }
    // The format is a model's word, and ends the file's name.
    const ending = /^\w{1,8}$/.test(extension) ? extension : 'mp3'
    return this.#save(bytes, text, ending, mimeType, selection, DEFAULT_COST)
  }

  async #speakWithGemini({ text, voice }: Order, selection: MediaOrder): Promise<Speech | CallFailure> {
    // The lookup finds a name because generateSpeech lets only keys of VOICES through: nova
    // becomes Fenrir.
    const speechConfig = { voiceConfig: { prebuiltVoiceConfig: { voiceName: VOICES[voice] } } }
    const request = {
      path: `/models/${modelPath(selection.model)}:generateContent`,
      body: { contents: [{ parts: [{ text }] }], generationConfig: { responseModalities: ['AUDIO'], speechConfig } },
    }
    const answer = await this.#work.calls.ask(selection, request, GEMINI)
    if ('error' in answer) return answer
    // Only the first piece of audio is kept, even if the answer holds more.
    const [audio] = inlineDataIn(answer.body)
    if (!audio) return { error: 'Google TTS returned no audio.', code: 'other' }
    const bytes = wrapInWav(Buffer.from(audio.data, 'base64'))
    return this.#save(bytes, text, 'wav', 'audio/wav', selection, DEFAULT_GEMINI_COST)
  }

  /**
   * Where all three services end: the file is written first, then the price is worked out from the
   * length of the text, not of the audio.
   */
  async #save(
    bytes: Buffer,
    text: string,
    extension: string,
    mimeType: string,
    { model, providerId, userDataRoot }: MediaOrder,
    defaultCost: number,
  ): Promise<Speech> {
    const attachment = await this.#work.files.writeMediaFile({
      userDataRoot,
      type: 'audio',
      bytes,
      mimeType,
      extension,
      request: text,
    })
    // At a price of 15, a text of 2,000 characters costs 2,000 / 1,000,000 × 15 = 0.03 dollars.
    const costUsd = (text.length / 1_000_000) * priceOf(SPEECH_COSTS, model, defaultCost)
    return { attachment, model, providerId, costUsd, characters: text.length }
  }
}

/** Gemini answers bare samples: 16 bits, one channel. */
function wrapInWav(samples: Buffer): Buffer {
  // 12 bytes for the RIFF head, 24 for the format chunk and 8 for the head of the data chunk.
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  // This size leaves out the first 8 bytes, the mark and the size itself: 44 − 8 = 36, plus the
  // samples.
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  // Length of the format fields that follow, from byte 20 up to byte 36.
  header.writeUInt32LE(16, 16)
  // 1 stands for uncompressed PCM.
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(GEMINI_SAMPLE_RATE, 24)
  // Bytes per second: 24,000 samples of 2 bytes make 48,000. It has to change with the sample
  // width or the channels, as does the 2 below.
  header.writeUInt32LE(GEMINI_SAMPLE_RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}
