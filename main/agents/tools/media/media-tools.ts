/** Lets agents make and read media. They are told where the files lie. */
import { resolve } from 'node:path'
import type { UsageFeature } from '../../../../window-bridge/usage.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { filmShapeIn, numberIn, textIn } from '../../../media/media-arguments.ts'
import { isMediaFailure, type MediaResult } from '../../../media/media-result.ts'
import type { MediaServices } from '../../../media/media-services.ts'
import type { CreditTracker } from '../../../providers/usage/credit-tracker.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'
import { ONLY_SENT_FILES } from '../files/file-tools.ts'
import { toolFilter } from '../tool-filter.ts'

/**
 * wasSent is asked about an absolute path. Of the tracker only beginCall is needed, and what it
 * returns books the call once the result is known.
 */
type Dependencies = {
  media: MediaServices
  creditTracker: Pick<CreditTracker, 'beginCall'>
  wasSent: (path: string) => boolean
}
/**
 * The part of a result that the usage record needs. A missing costUsd is booked as 0, while
 * missing promptTokens are left out of the record.
 */
type Made = { model: string; providerId: string; costUsd?: number; promptTokens?: number }

export function createMediaTools({ media, creditTracker, wasSent }: Dependencies) {
  // The callers start the service first and hand over its running promise. Before the first await,
  // beginCall runs, so the record is opened while the work is still under way. A failed result
  // becomes an error answer and is not recorded. Only then does describe turn the success into the
  // text that the agent reads.
  async function answer<Success extends Made>(
    feature: UsageFeature,
    work: Promise<MediaResult<Success>>,
    describe: (made: Success) => string,
  ): Promise<ToolAnswer> {
    const record = creditTracker.beginCall()
    const made = await work
    if (isMediaFailure(made)) return toolErrorResult(made.error)
    const { model, providerId, costUsd = 0, promptTokens } = made
    try {
      // Compared with undefined, so that a count of 0 is still recorded. Spreading false adds no
      // field at all.
      const tokens = promptTokens !== undefined && { inputTokens: promptTokens }
      record({ feature, model, providerId, costUsdOverride: costUsd, ...tokens })
    } catch {
      // What was made counts more than its price.
    }
    return describe(made)
  }
  // Verb and noun are fixed first, and the returned function fits describe. Two pictures give
  // "Generated 2 images via" and the model, then "Files:" and one path per line.
  const pictures = (verb: string, noun: string) => (made: { attachments: { path: string }[]; model: string }) =>
    listFiles(`${verb} ${counted(made.attachments.length, noun)} via ${made.model}.`, made.attachments)

  return {
    image_generate(args) {
      const order = { prompt: textOf(args['prompt']), ...shapeIn(args) }
      return answer('image-gen', media.images.generateImage(order), pictures('Generated', 'image'))
    },
    image_edit(args, setting) {
      // The mask is optional. Without one, pathIn gives an empty path, and that is what the
      // service receives.
      const [imagePath, maskPath] = [pathIn(args, 'image_path', setting), pathIn(args, 'mask_path', setting)]
      const order = { imagePath, maskPath, prompt: textOf(args['prompt']), ...shapeIn(args) }
      const edit = media.images.editImage({ ...order, ...ownFoldersOf(setting) })
      return answer('image-edit', edit, pictures('Edited', 'image'))
    },
    image_variation(args, setting) {
      const order = { imagePath: pathIn(args, 'image_path', setting), ...shapeIn(args), ...ownFoldersOf(setting) }
      // Booked under the same feature as an edit, so the usage figures do not tell the two apart.
      return answer('image-edit', media.images.makeImageVariation(order), pictures('Generated', 'variation'))
    },
    tts_speak(args) {
      const voice = { voice: textIn(args, 'voice'), format: textIn(args, 'format'), speed: numberIn(args, 'speed') }
      const speech = media.speech.generateSpeech({ text: textOf(args['text']), ...voice, model: textIn(args, 'model') })
      return answer(
        'tts',
        speech,
        ({ characters, model, attachment }) =>
          `Generated speech (${characters} chars, ${model}). Saved to ${attachment.path}`,
      )
    },
    audio_transcribe(args, setting) {
      const audioPath = pathIn(args, 'audio_path', setting)
      // Refused only if both fail: the file was not sent, and the agent's own tool settings do not
      // admit this tool. An agent without the tool can thus still have a sent recording
      // transcribed. The check stands before the service call, so a refusal starts no work.
      if (!wasSent(audioPath) && !toolFilter(setting.parts.agent.config.tools)('audio_transcribe')) {
        return toolErrorResult(ONLY_SENT_FILES)
      }
      const hints = { language: textIn(args, 'language'), prompt: textIn(args, 'prompt'), model: textIn(args, 'model') }
      const transcript = media.transcription.transcribeAudio({
        audioPath,
        ...hints,
        ...ownFoldersOf(setting),
      })
      return answer('stt', transcript, ({ text }) => text)
    },
    // The signal of the run goes along with the order, so that the service can learn when the run
    // is stopped. No other tool here passes it on.
    video_generate(args, { run: { signal } }) {
      const order = { prompt: textOf(args['prompt']), ...filmShapeIn(args), model: textIn(args, 'model'), signal }
      return answer('video-gen', media.films.generateVideo(order), ({ attachments, durationSec, model }) =>
        listFiles(`Generated ${counted(attachments.length, 'video clip')} (${durationSec}s, ${model}).`, attachments),
      )
    },
    text_embed(args) {
      const embeddings = media.textJudgements.generateEmbeddings({
        input: textOf(args['input']),
        model: textIn(args, 'model'),
      })
      // The token count appears in the answer and also reaches the usage record through answer.
      // The vectors are written out whole, so many inputs or dimensions make a long text. Inside
      // this callback, embeddings means the vectors and not the promise outside.
      return answer('embedding', embeddings, ({ count, dimensions, model, promptTokens, embeddings }) =>
        [
          `${count}×${dimensions}-dim embedding via ${model} (${promptTokens} tokens).`,
          `Vector(s): ${JSON.stringify(embeddings)}`,
        ].join('\n'),
      )
    },
    moderate_content(args) {
      const judgement = media.textJudgements.moderateContent({
        text: textOf(args['text']),
        model: textIn(args, 'model'),
      })
      return answer('moderation', judgement, ({ flagged, categories }) => {
        // The verdict names only the flagged categories, but the JSON below it lists all of them,
        // so the agent also sees what was judged harmless.
        const names = categories.filter((entry) => entry.flagged).map(({ category }) => category)
        const verdict = flagged ? `FLAGGED — categories: ${names.join(', ')}` : 'Not flagged.'
        return `${verdict}\n${JSON.stringify(categories, null, 2)}`
      })
    },
  } satisfies AgentToolExecutors
}

/** An agent names its files by where it works. Empty without a name. */
function pathIn(args: Record<string, unknown>, name: string, { currentCwd }: ToolSetting): string {
  const path = textOf(args[name]).trim()
  // An empty path must be returned as it is, because resolve would turn it into the working folder
  // itself. With currentCwd /work, "a.png" becomes /work/a.png, while an absolute path keeps its
  // place.
  return path && resolve(currentCwd, path)
}

/**
 * Goes with each order that reads a file from disk: edit, variation and transcription.
 */
function ownFoldersOf({ workspaceDir, currentCwd }: ToolSetting) {
  return { ownFolders: [workspaceDir, currentCwd] }
}

function shapeIn(args: Record<string, unknown>) {
  return { size: textIn(args, 'size'), n: numberIn(args, 'n'), model: textIn(args, 'model') }
}

/**
 * Adds a plain s for every count but 1, as in "0 images", "1 image" and "2 images". A noun with
 * another plural would come out wrong.
 */
function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`
}

function listFiles(line: string, files: { path: string }[]): string {
  return [line, 'Files:', ...files.map(({ path }) => path)].join('\n')
}
