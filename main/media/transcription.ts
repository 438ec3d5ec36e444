/** Writes down what a recording says. */
import { readFile } from 'node:fs/promises'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { partsIn } from './media-answers.ts'
import { type InputRules, nameOf } from './media-files.ts'
import { priceOf, TRANSCRIPTION_COSTS } from './media-models.ts'
import type { MediaProviderSelection } from './media-providers.ts'
import { type CallFailure, modelPath, type Wording } from './media-request.ts'
import { isMediaFailure, type MediaResult, type Transcript } from './media-result.ts'
import type { MediaWork } from './media-work.ts'

/**
 * Only Google's path needs it: there a general model is asked in words, while the others have an
 * endpoint for transcription.
 */
const INSTRUCTION =
  'Transcribe the following audio exactly. Return ONLY the transcribed text — no preface, no commentary, no quote marks. Preserve punctuation and proper nouns.'
/** Where nobody says how long a recording is. */
const BYTES_PER_MINUTE = 1024 * 4 * 60
/**
 * Dollars per minute by strategy, handed to priceOf as the default.
 */
const DEFAULT_COSTS = { openai: 0.006, google: 0.04, elevenlabs: 0.0067, replicate: 0 }

/**
 * The keys are also the list of accepted endings in AUDIO_INPUT, so a new entry here opens that
 * format for input as well.
 */
const MIME_TYPES: Record<string, string> = {
  '.mp3': 'audio/mpeg',
  '.mp4': 'audio/mp4',
  '.mpeg': 'audio/mpeg',
  '.mpga': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.wav': 'audio/wav',
  '.webm': 'audio/webm',
  '.ogg': 'audio/ogg',
  '.flac': 'audio/flac',
  '.opus': 'audio/opus',
}

/**
 * The fixed part of the rules; transcribeAudio adds the caller's own folders for each call.
 */
const AUDIO_INPUT: InputRules = {
  subject: 'Audio',
  missing: 'Missing audio path.',
  notFound: 'File not found',
  unsupported: (extension) =>
    `Unsupported audio format: ${extension}. Use one of mp3, m4a, wav, webm, ogg, flac, opus.`,
  extensions: Object.keys(MIME_TYPES),
  folders: ['Desktop', 'Downloads', 'Documents', 'Music', 'Movies'],
  tooLargeHint: ' Trim or split the file first.',
}

export type TranscriptionRequest = Pick<InputRules, 'ownFolders'> & {
  audioPath: string
  language?: string | undefined
  /** What may occur in it. */
  prompt?: string | undefined
  model?: string | undefined
}
/**
 * A file that has passed checkInputFile, with its type and the caller's hints.
 */
type Recording = {
  path: string
  mimeType: string
  size: number
  language?: string | undefined
  prompt?: string | undefined
}

/**
 * Lacks the unreachable sentence, because the base address is known only once a selection is made;
 * #askOpenAi adds it.
 */
const OPENAI: Omit<Wording, 'unreachable'> = {
  rejected: 'API key was rejected by the transcription endpoint.',
  limited: 'Rate-limited by the transcription endpoint.',
  failed: (status) => `Transcription failed (${status}).`,
  notJson: 'Transcription endpoint returned non-JSON',
}
const GOOGLE: Wording = {
  unreachable: 'Could not reach Google STT',
  rejected: 'Google API key was rejected.',
  limited: 'Rate-limited by Google.',
  failed: (status) => `Google STT failed (${status}).`,
  notJson: 'Google STT returned non-JSON',
}
const ELEVENLABS: Wording = {
  unreachable: 'Could not reach ElevenLabs',
  rejected: 'ElevenLabs API key was rejected.',
  limited: 'Rate-limited by ElevenLabs.',
  failed: (status) => `ElevenLabs STT failed (${status}).`,
  notJson: 'ElevenLabs returned non-JSON',
  // The detail is either a text or a record with a message. The first of the two that is text is
  // taken: { detail: { message: "Too short" } } gives "Too short".
  findReason: ({ detail }) => [detail, isRecord(detail) && detail.message].find((text): text is string => isText(text)),
}

export class Transcription {
  readonly #work: MediaWork

  constructor(work: MediaWork) {
    this.#work = work
  }

  async transcribeAudio({
    audioPath,
    language,
    prompt,
    model,
    ownFolders,
  }: TranscriptionRequest): Promise<MediaResult<Transcript>> {
    // Checked before work.run, so a wrong path is reported without a key being chosen or the file
    // being read.
    const file = this.#work.files.checkInputFile(audioPath.trim(), { ...AUDIO_INPUT, ownFolders })
    if (isMediaFailure(file)) return file
    // The lookup rests on the check above, which is given the keys of MIME_TYPES as the endings to
    // accept.
    const recording = { ...file, mimeType: MIME_TYPES[file.extension]!, language, prompt }
    return this.#work.run({
      kind: 'transcription',
      model,
      nobody:
        'No transcription-capable API key is connected. Add an OpenAI / Google / ElevenLabs / Groq key in Settings → Add API.',
      // Google and ElevenLabs have methods of their own; every other strategy takes OpenAI's form.
      run: (selection) => {
        if (selection.strategy === 'google') return this.#askGoogle(recording, selection)
        return selection.strategy === 'elevenlabs'
          ? this.#askElevenLabs(recording, selection)
          : this.#askOpenAi(recording, selection)
      },
    })
  }

  async #askOpenAi(recording: Recording, selection: MediaProviderSelection): Promise<Transcript | CallFailure> {
    const { model, baseUrl } = selection
    const { language, prompt, size } = recording
    const form = await createForm(recording)
    form.append('model', model)
    // The newer models take json but not verbose_json: gpt-4o-transcribe gets json, whisper-1 gets
    // verbose_json, which also tells the duration and the language.
    form.append('response_format', model.includes('-transcribe') ? 'json' : 'verbose_json')
    if (language) form.append('language', language)
    if (prompt) form.append('prompt', prompt)
    const wording = { ...OPENAI, unreachable: `Could not reach ${baseUrl}` }
    const answer = await this.#work.calls.ask(selection, { path: '/audio/transcriptions', body: form }, wording)
    if ('error' in answer) return answer
    const { text, duration, language: heard } = answer.body
    // A duration of 0 would make the call look free, so the size is used then, as when there is no
    // duration. 90 seconds count as 1.5 minutes; without a duration, 491,520 bytes count as
    // 491,520 / 245,760 = 2.
    const isTimed = isNumber(duration) && duration > 0
    // Missing text becomes an empty transcript here and not a failure. Duration and language are
    // left out altogether when the answer does not give them.
    return {
      text: isText(text) ? text : '',
      ...(isNumber(duration) && { durationSec: duration }),
      ...(isText(heard) && { language: heard }),
      ...made(selection, isTimed ? duration / 60 : size / BYTES_PER_MINUTE),
    }
  }

  async #askGoogle(recording: Recording, selection: MediaProviderSelection): Promise<Transcript | CallFailure> {
    const { path, mimeType, language, prompt, size } = recording
    // Hints that were not given are falsy here and are filtered out before the sentences are
    // joined.
    const instruction = [INSTRUCTION, language && `The language is ${language}.`, prompt && `Context: ${prompt}`]
    // The recording travels inside the JSON body, where base64 makes it a third larger: 3 MB
    // become 4 MB, all held in memory.
    const data = (await readFile(path)).toString('base64')
    const parts = [{ text: instruction.filter(Boolean).join(' ') }, { inlineData: { mimeType, data } }]
    // A temperature of 0 keeps the model to its likeliest words, as a transcript should vary as
    // little as possible.
    const request = {
      path: `/models/${modelPath(selection.model)}:generateContent`,
      body: { contents: [{ parts }], generationConfig: { temperature: 0, topP: 1 } },
    }
    const answer = await this.#work.calls.ask(selection, request, GOOGLE)
    if ('error' in answer) return answer
    // The text may come in several parts, which are joined without a space since they carry their
    // own. Parts without text count as empty, and only the whole is trimmed.
    const text = partsIn(answer.body)
      .map((part) => (isText(part.text) ? part.text : ''))
      .join('')
      .trim()
    if (!text) return { error: 'Google STT returned no text.', code: 'other' }
    // This answer is not read for a duration, so the cost is an estimate from the file's size.
    return { text, ...made(selection, size / BYTES_PER_MINUTE) }
  }

  async #askElevenLabs(recording: Recording, selection: MediaProviderSelection): Promise<Transcript | CallFailure> {
    const { language, size } = recording
    const form = await createForm(recording)
    form.append('model_id', selection.model)
    if (language) form.append('language_code', language)
    const answer = await this.#work.calls.ask(selection, { path: '/speech-to-text', body: form }, ELEVENLABS)
    if ('error' in answer) return answer
    const { text, language_code: heard } = answer.body
    // Empty text is a failure here, unlike in #askOpenAi.
    if (!isText(text) || !text) return { error: 'ElevenLabs returned no text.', code: 'other' }
    return { text, ...(isText(heard) && { language: heard }), ...made(selection, size / BYTES_PER_MINUTE) }
  }
}

/**
 * Shared by OpenAI's and ElevenLabs' paths, which then add fields under their own names. The file
 * is read whole into memory, and a failed read rejects instead of returning a failure.
 */
async function createForm({ path, mimeType }: Recording): Promise<FormData> {
  const form = new FormData()
  // OpenAI goes by the ending, and refuses this one of the two that such recordings have: WhatsApp saves voice notes with it.
  const name = nameOf(path).replace(/\.opus$/i, '.ogg')
  // Only the name changes for .opus; the type stays the one that MIME_TYPES gave for the real
  // ending.
  form.append('file', new Blob([await readFile(path)], { type: mimeType }), name)
  return form
}

/**
 * The fields that all three transcripts end with. 10 minutes at 0.006 dollars cost 0.06; the
 * strategy picks the default price, so each strategy needs an entry in DEFAULT_COSTS.
 */
function made({ model, providerId, strategy }: MediaProviderSelection, minutes: number) {
  return { model, providerId, costUsd: minutes * priceOf(TRANSCRIPTION_COSTS, model, DEFAULT_COSTS[strategy]) }
}
