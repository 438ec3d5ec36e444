/**
 * The MCP server through which the coding CLIs make pictures, speech and films. It runs beside the app with the keys of the
 * same account, and reads them anew for each list and call.
 */
import type { Readable, Writable } from 'node:stream'
import { MEDIA_TOOLS } from '../engine/tools/definitions/media-tools.ts'
import type { ToolDefinition } from '../engine/tools/definitions/tool-definition.ts'
import { fitsAnswer } from '../engine/tools/fits-answer.ts'
import { pictureTypeOf } from '../files/picture-type.ts'
import { smallerPicture } from '../files/smaller-picture.ts'
import { serveMcp } from '../mcp-stdio/serve-mcp.ts'
import { filmShapeIn, numberIn, textIn, textsIn, trimmedText } from './media-arguments.ts'
import type { MediaKind } from './media-models.ts'
import { isMediaFailure, type MediaFiles, type MediaResult } from './media-result.ts'
import type { MediaServices } from './media-services.ts'

type Options = {
  media: MediaServices
  /** Takes in keys that have come or gone. */
  ensureMediaProviders: () => void
  serverVersion: string
  input: Readable
  output: Writable
}

/**
 * Whatever the CLI has sent, unchecked. Each tool reads its values through the helpers and refuses
 * when a required one is missing.
 */
type Arguments = Record<string, unknown>
type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }
type ToolResult = { content: Content[]; structuredContent?: object; isError?: true }
/**
 * What a tool reports of a success. `images` are put into the answer itself; speech and films
 * leave it out and give just their paths.
 */
type Described = { text: string; structured: object; images?: MediaFiles['attachments'] }
type Tool = {
  kind: MediaKind
  /** The signal fires when the CLI waits no longer. */
  call: (args: Arguments, media: MediaServices, signal: AbortSignal) => ToolResult | Promise<ToolResult>
}

/** In the order in which they are listed. */
const TOOLS: Record<keyof typeof MEDIA_TOOLS, Tool> = {
  image_generate: {
    kind: 'image',
    // The text counts the pictures that came back, which need not be the `n` that was ordered. The
    // default size is set here because the text repeats it.
    async call(args, { images }) {
      const prompt = trimmedText(args, 'prompt')
      if (!prompt) return refuse('Missing prompt.')
      const size = textIn(args, 'size') ?? '1024x1024'
      const order = { prompt, size, n: numberIn(args, 'n') ?? 1, model: named(args) }
      return answer(await images.generateImage(order), ({ attachments, model, providerId }) => ({
        text: `Generated ${counted(attachments.length, 'image')} (${size}) using ${model}. ${savedTo(attachments)}`,
        images: attachments,
        structured: { generated: attachments.length, prompt, model, providerId, files: pathsOf(attachments) },
      }))
    },
  },
  tts_speak: {
    kind: 'speech',
    // `spoken` in the structured part is the number of characters, not the text.
    async call(args, { speech }) {
      const text = trimmedText(args, 'text')
      if (!text) return refuse('Missing text.')
      const voice = { voice: textIn(args, 'voice'), format: textIn(args, 'format'), speed: numberIn(args, 'speed') }
      const spoken = await speech.generateSpeech({ text, ...voice, model: named(args) })
      return answer(spoken, ({ attachment: { path }, characters, model }) => ({
        text: `Generated speech (${characters} chars, ${model}). Saved to ${path}`,
        structured: { spoken: characters, model, file: path },
      }))
    },
  },
  audio_transcribe: {
    kind: 'transcription',
    // A text that fits goes back as it is. A longer one is also written to a file, and the path
    // stands before the text in both parts of the answer, so that it survives when the end is
    // lost.
    async call(args, { transcription, files }) {
      const audioPath = trimmedText(args, 'audio_path')
      if (!audioPath) return refuse('Missing audio_path.')
      const hints = { language: textIn(args, 'language'), prompt: textIn(args, 'prompt'), model: named(args) }
      const { userDataRoot } = files // of this account, whatever comes next
      const heard = await transcription.transcribeAudio({ audioPath, ...hints })
      return answer(heard, async ({ text, durationSec, language, model }) => {
        // A failed save must not cost the user the transcript: `file` is then undefined and the
        // text goes back without a path.
        const keep = () => files.keepTranscript(text, audioPath, userDataRoot).catch(() => undefined)
        const file = fitsAnswer(text) ? undefined : await keep()
        return {
          text: file ? `The whole text is saved to ${file}\n\n${text}` : text,
          structured: { file, duration_sec: durationSec, language, model, text }, // the end may be cut off
        }
      })
    },
  },
  image_edit: {
    kind: 'edit',
    // Shares its kind with `image_variation`, so the two are listed or left out together.
    async call(args, { images }) {
      const [imagePath, prompt] = [textIn(args, 'image_path'), textIn(args, 'prompt')]
      if (!imagePath || !prompt) return refuse('Missing image_path or prompt.')
      const order = { imagePath, prompt, maskPath: textIn(args, 'mask_path'), ...shapeIn(args) }
      return answer(await images.editImage(order), ({ attachments, model }) => ({
        text: `Edited image (${counted(attachments.length, 'variant')}, ${model}). ${savedTo(attachments)}`,
        images: attachments,
        structured: { edited: attachments.length, model, files: pathsOf(attachments) },
      }))
    },
  },
  image_variation: {
    kind: 'edit',
    // Takes no prompt, just the picture and the shape that `shapeIn` reads.
    async call(args, { images }) {
      const imagePath = textIn(args, 'image_path')
      if (!imagePath) return refuse('Missing image_path.')
      const varied = await images.makeImageVariation({ imagePath, ...shapeIn(args) })
      return answer(varied, ({ attachments, model }) => ({
        text: `Generated ${counted(attachments.length, 'variation')} (${model}). ${savedTo(attachments)}`,
        images: attachments,
        structured: { generated: attachments.length, model, files: pathsOf(attachments) },
      }))
    },
  },
  text_embed: {
    kind: 'embedding',
    // The vectors are found in the structured part alone. The text gives their count and
    // dimensions, so a CLI that passes on just the text shows no numbers of them.
    async call(args, { textJudgements }) {
      const input = textsIn(args, 'input')
      if (input === undefined) return refuse('input must be a string or array of strings.')
      const vectors = await textJudgements.generateEmbeddings({ input, model: textIn(args, 'model') })
      return answer(vectors, ({ embeddings, dimensions, count, model, promptTokens }) => ({
        text: `Generated ${counted(count, 'embedding')} (${dimensions} dims, ${model}).`,
        structured: { embeddings, dimensions, count, model, prompt_tokens: promptTokens },
      }))
    },
  },
  moderate_content: {
    kind: 'moderation',
    async call(args, { textJudgements }) {
      const text = trimmedText(args, 'text')
      if (!text) return refuse('Missing text.')
      return answer(
        await textJudgements.moderateContent({ text, model: named(args) }),
        ({ flagged, categories, model }) => {
          // The text names the flagged categories, while the structured part keeps the whole list
          // with the unflagged ones.
          const names = categories.filter((entry) => entry.flagged).map(({ category }) => category)
          return {
            text: flagged ? `FLAGGED — categories: ${names.join(', ')}` : 'Not flagged.',
            structured: { flagged, categories, model },
          }
        },
      )
    },
  },
  video_generate: {
    kind: 'video',
    // The one tool that hands on the signal. When the CLI stops waiting, `Films` releases the
    // order, and the same order can pick the film up later.
    async call(args, { films }, signal) {
      const prompt = trimmedText(args, 'prompt')
      if (!prompt) return refuse('Missing prompt.')
      const film = await films.generateVideo({ prompt, ...filmShapeIn(args), model: named(args), signal })
      return answer(film, ({ attachments, durationSec, model }) => {
        const files = pathsOf(attachments)
        return {
          text: `Generated ${counted(files.length, 'video clip')} (${durationSec}s, ${model}). ${savedTo(attachments)}`,
          structured: { generated: files.length, duration_sec: durationSec, model, files },
        }
      })
    },
  },
}

/** Returns when the CLI has ended its input and has all answers. */
export async function runTarvioCapabilitiesMcpServer(options: Options): Promise<void> {
  const { media, ensureMediaProviders, serverVersion, input, output } = options
  const server = {
    name: 'tarvio-capabilities',
    version: serverVersion,
    instructions: 'Draws, makes and edits pictures, makes films, speaks texts and transcribes recordings.',
    // Providers are refreshed before the filter, as `canMake` decides by them which kinds are on
    // offer. A tool whose kind nobody can make is left out of the list.
    listTools() {
      ensureMediaProviders()
      return Object.entries(TOOLS)
        .filter(([, { kind }]) => media.canMake(kind))
        .map(([name]) => describeTool(name as keyof typeof TOOLS))
    },
    // Does not ask `canMake` again: a tool listed earlier is still called after its key has gone,
    // and its service's failure becomes the answer.
    async callTool(name: string, args: Arguments, signal: AbortSignal) {
      ensureMediaProviders()
      // A plain lookup would also find inherited members, so a tool called `toString` would pass
      // for a known one.
      return Object.hasOwn(TOOLS, name)
        ? TOOLS[name as keyof typeof TOOLS].call(args, media, signal)
        : refuse(`Unknown tool: ${name}`)
    },
  }
  await serveMcp(server, input, output)
}

/**
 * Turns a definition into the form that MCP lists. `anyOf` is taken out of each property and the
 * rest stays: `{ anyOf, description }` becomes `{ description }`. A definition without parameters
 * gets an empty object schema.
 */
function describeTool(name: keyof typeof TOOLS) {
  const { description, parameters = {}, required = [] }: ToolDefinition = MEDIA_TOOLS[name]
  // What may be a text or a list has no declared type here.
  const properties = Object.entries<{ anyOf?: unknown }>(parameters).map(([key, { anyOf: _, ...property }]) => [
    key,
    property,
  ])
  return { name, description, inputSchema: { type: 'object', properties: Object.fromEntries(properties), required } }
}

/**
 * The common end of the tools. A failure becomes a refusal that also carries its code, and
 * `describe` is not called. For a success `describe` may take its time, as the transcription does
 * to save its file. The text comes first, then the pictures in the order of `images`.
 */
async function answer<Success extends object>(
  result: MediaResult<Success>,
  describe: (made: Success) => Described | Promise<Described>,
): Promise<ToolResult> {
  if (isMediaFailure(result)) {
    const { error, code } = result
    return { ...refuse(error), structuredContent: { error, code } }
  }
  const { text, structured, images = [] } = await describe(result)
  const pictures = await Promise.all(images.map(toContent))
  return { content: [{ type: 'text', text }, ...pictures], structuredContent: structured }
}

/** Claude Code hangs up on an answer of more than 16 MB, and the model orders the pictures again. The files stay as they are. */
async function toContent({ dataUrl, mimeType }: MediaFiles['attachments'][number]): Promise<Content> {
  // Cuts off the head of the data URL: `data:image/png;base64,iVBO` leaves `iVBO`. Without a comma
  // `indexOf` gives -1, and the whole string is kept.
  const data = dataUrl.slice(dataUrl.indexOf(',') + 1)
  const picture = Buffer.from(data, 'base64')
  // Null, also after an error, means that the original is sent. Its type is then read from the
  // bytes first, and the declared one is the fallback.
  const smaller = await smallerPicture(picture).catch(() => null)
  return smaller
    ? { type: 'image', data: smaller.toString('base64'), mimeType: 'image/jpeg' }
    : { type: 'image', data, mimeType: pictureTypeOf(picture) ?? mimeType }
}

/**
 * A refusal is an ordinary result marked as an error, not an exception, so the model can read the
 * reason and correct its call.
 */
function refuse(text: string): ToolResult {
  return { isError: true, content: [{ type: 'text', text }] }
}

/**
 * Shared by edit and variation. Unlike `image_generate` it sets no default size, so the service
 * sees when none was given.
 */
function shapeIn(args: Arguments) {
  return { size: textIn(args, 'size'), n: numberIn(args, 'n') ?? 1, model: named(args) }
}

/**
 * `||` and not `??`, because a name of nothing but blanks is trimmed to an empty string and must
 * count as no name.
 */
function named(args: Arguments): string | undefined {
  return trimmedText(args, 'model') || undefined
}

function pathsOf(attachments: { path: string }[]): string[] {
  return attachments.map(({ path }) => path)
}

/** Not every CLI hands on the structured part of an answer. */
function savedTo(attachments: { path: string }[]): string {
  return `Saved to ${pathsOf(attachments).join(', ')}`
}

/**
 * Just adds an s: `1 image`, `0 images`, `3 images`. It suits nouns with a regular plural.
 */
function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`
}
