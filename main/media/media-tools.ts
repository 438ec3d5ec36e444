/** Lets the main chat make pictures, speech and films, and look into recordings. What it makes is shown at once. */
import { errorMessage } from '../../window-bridge/result.ts'
import type { UsageFeature } from '../../window-bridge/usage.ts'
import type { ToolOutput } from '../engine/index.ts'
import { fitsAnswer } from '../engine/tools/fits-answer.ts'
import type { ToolExecutors } from '../engine/tools/index.ts'
import type { CreditTracker } from '../providers/usage/credit-tracker.ts'
import { filmShapeIn, numberIn, textIn, textsIn, trimmedText } from './media-arguments.ts'
import { isMediaFailure, type MediaResult } from './media-result.ts'
import type { MediaServices } from './media-services.ts'

type Dependencies = {
  media: MediaServices
  creditTracker: Pick<CreditTracker, 'beginCall'>
  log: (message: string) => void
}

/**
 * `output` goes back to the chat, `told` only into the log.
 */
type Described = { output: ToolOutput; told: string }
/**
 * Looser than the results themselves: Moderation has no `costUsd`, and just Embeddings has
 * `promptTokens`.
 */
type Made = { model: string; providerId: string; costUsd?: number; promptTokens?: number }

/**
 * Each tool checks its arguments, starts the work and leaves the rest to `answer`. A missing
 * argument ends the call before anything is started or booked.
 */
export function createMediaTools({ media, creditTracker, log }: Dependencies) {
  async function answer<Success extends Made>(
    tool: string,
    feature: UsageFeature,
    work: Promise<MediaResult<Success>>,
    describe: (made: Success) => Described | Promise<Described>,
  ): Promise<ToolOutput> {
    // The work has been started already, as callers pass its promise. Up to the first `await` this
    // function runs in the same turn, so `beginCall` comes before any result is looked at. The
    // `record` it returns is called only after a success.
    const record = creditTracker.beginCall()
    const made = await work
    if (isMediaFailure(made)) {
      // The code stays in the log; the chat gets just the sentence.
      log(`${tool} error (${made.code}): ${made.error}`)
      return { error: made.error }
    }
    const { model, providerId, costUsd = 0, promptTokens } = made
    // What was made has its price already, so a failed booking is logged and the result still goes
    // out.
    try {
      // Compared with undefined so that 0 tokens are still booked; without a count `false` is
      // spread, which adds nothing.
      const tokens = promptTokens !== undefined && { inputTokens: promptTokens }
      record({ feature, model, providerId, costUsdOverride: costUsd, ...tokens })
    } catch (error) {
      log(`${tool}: credit-tracker record failed: ${errorMessage(error)}`)
    }
    // Awaited because `audio_transcribe` may store a file while it describes.
    const { output, told } = await describe(made)
    log(`${tool}: ${told}`)
    return output
  }

  // Gives the fields that go in front of a long transcript. When storing fails it gives none, and
  // the transcript goes out without a file instead of being lost. The folder comes from the
  // caller, who read it before the work began.
  async function keepWhole(text: string, audioPath: string, userDataRoot: string): Promise<ToolOutput> {
    try {
      const file = await media.files.keepTranscript(text, audioPath, userDataRoot)
      return {
        note: 'Only the beginning of the text is shown. Read the rest in the file with execute_command, which shows 5000 characters at a time.',
        file,
      }
    } catch (error) {
      log(`audio_transcribe: the text was not stored: ${errorMessage(error)}`)
      return {}
    }
  }

  return {
    async image_generate(args) {
      const prompt = trimmedText(args, 'prompt')
      if (!prompt) return { error: 'Missing prompt.' }
      // Of the three picture tools only this one fills in a size; the other two pass undefined on
      // when none is given.
      const order = {
        prompt,
        size: textIn(args, 'size') ?? '1024x1024',
        n: numberIn(args, 'n') ?? 1,
        model: named(args),
      }
      return answer('image_generate', 'image-gen', media.images.generateImage(order), ({ attachments, model }) => ({
        output: {
          generated: attachments.length,
          prompt,
          model,
          files: pathsOf(attachments),
          __image_attachments: attachments,
        },
        told: `produced ${attachments.length} image(s) via ${model}`,
      }))
    },

    async image_edit(args) {
      const [imagePath, prompt] = [trimmedText(args, 'image_path'), trimmedText(args, 'prompt')]
      if (!imagePath || !prompt) return { error: 'Missing image_path or prompt.' }
      // Both may be undefined: an edit needs just the picture and the prompt.
      const mask = { maskPath: textIn(args, 'mask_path'), size: textIn(args, 'size') }
      const order = { imagePath, prompt, ...mask, n: numberIn(args, 'n') ?? 1, model: named(args) }
      return answer('image_edit', 'image-edit', media.images.editImage(order), ({ attachments, model }) => ({
        output: { edited: attachments.length, model, files: pathsOf(attachments), __image_attachments: attachments },
        told: `produced ${attachments.length} edit(s) via ${model}`,
      }))
    },

    async image_variation(args) {
      const imagePath = trimmedText(args, 'image_path')
      if (!imagePath) return { error: 'Missing image_path.' }
      const order = { imagePath, size: textIn(args, 'size'), n: numberIn(args, 'n') ?? 1, model: named(args) }
      return answer(
        'image_variation',
        'image-edit',
        media.images.makeImageVariation(order),
        ({ attachments, model }) => ({
          output: {
            generated: attachments.length,
            model,
            files: pathsOf(attachments),
            __image_attachments: attachments,
          },
          told: `produced ${attachments.length} variation(s) via ${model}`,
        }),
      )
    },

    async tts_speak(args) {
      const text = trimmedText(args, 'text')
      if (!text) return { error: 'Missing text.' }
      const voice = { voice: textIn(args, 'voice'), format: textIn(args, 'format'), speed: numberIn(args, 'speed') }
      const speech = media.speech.generateSpeech({ text, ...voice, model: named(args) })
      // Sound goes out under the same key as pictures, as a list of one; `spoken` counts
      // characters, not seconds.
      return answer('tts_speak', 'tts', speech, ({ attachment, characters, model }) => ({
        output: { spoken: characters, model, file: attachment.path, __image_attachments: [attachment] },
        told: `${characters} chars via ${model}`,
      }))
    },

    async audio_transcribe(args) {
      const audioPath = trimmedText(args, 'audio_path')
      if (!audioPath) return { error: 'Missing audio_path.' }
      const hints = { language: textIn(args, 'language'), prompt: textIn(args, 'prompt') }
      const { userDataRoot } = media.files // of this account, whatever comes next
      const transcript = media.transcription.transcribeAudio({ audioPath, ...hints, model: named(args) })
      // A short text fits, so `false` is spread and adds nothing. For a long one `note` and `file`
      // come first and `text` last, since only the beginning of it is shown and fields behind it
      // could go missing with its end.
      return answer('audio_transcribe', 'stt', transcript, async ({ text, durationSec, language, model }) => ({
        output: {
          ...(!fitsAnswer(text) && (await keepWhole(text, audioPath, userDataRoot))),
          ...{ duration_sec: durationSec, language, model, text },
        },
        told: `${text.length} chars from ${audioPath}`,
      }))
    },

    async text_embed(args) {
      const input = textsIn(args, 'input')
      // The input may be one string or several, so the test is for undefined and not for emptiness
      // as with `trimmedText`.
      if (input === undefined) return { error: 'input must be a string or array of strings.' }
      const embeddings = media.textJudgements.generateEmbeddings({ input, model: textIn(args, 'model') })
      return answer(
        'text_embed',
        'embedding',
        embeddings,
        ({ dimensions, count, model, promptTokens, embeddings }) => ({
          output: { embeddings, dimensions, count, model, prompt_tokens: promptTokens },
          told: `${count}×${dimensions}-dim via ${model}`,
        }),
      )
    },

    async video_generate(args, { session }) {
      const prompt = trimmedText(args, 'prompt')
      if (!prompt) return { error: 'Missing prompt.' }
      // The only tool here that hands on a signal: it belongs to the session, so the film's work
      // can learn that the session was closed.
      const order = { prompt, ...filmShapeIn(args), model: named(args), signal: session.closed.signal }
      const film = media.films.generateVideo(order)
      return answer('video_generate', 'video-gen', film, ({ attachments, model, durationSec }) => ({
        output: {
          ...{ generated: attachments.length, duration_sec: durationSec, prompt, model, files: pathsOf(attachments) },
          __image_attachments: attachments,
        },
        told: `produced ${attachments.length} clip(s) via ${model}`,
      }))
    },

    async moderate_content(args) {
      const text = trimmedText(args, 'text')
      if (!text) return { error: 'Missing text.' }
      const judgement = media.textJudgements.moderateContent({ text, model: named(args) })
      return answer('moderate_content', 'moderation', judgement, ({ flagged, categories, model }) => ({
        output: { flagged, categories, model },
        told: `flagged=${flagged}`,
      }))
    },
  } satisfies ToolExecutors
}

function named(args: Record<string, unknown>): string | undefined {
  // A blank model counts as none, which leaves the choice to the media services.
  return trimmedText(args, 'model') || undefined
}

function pathsOf(attachments: { path: string }[]): string[] {
  return attachments.map(({ path }) => path)
}
