/**
 * Files and pictures on their way into a prompt. A coding CLI reads files itself, so it is given paths; a model behind an
 * API is given the contents beside the prompt.
 */
import type { ChatImageAttachment, PromptAttachment } from '../../../window-bridge/chat.ts'
import { withoutLineBreaks } from '../../../window-bridge/one-line.ts'
import type { TabAttachment } from '../../../window-bridge/prompt-context.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { answerOf } from './bridge-answer.ts'

export type PromptReader = 'cli' | 'model'

export type PackedAttachments = {
  /** What the prompt says about them, in order. */
  blocks: string[]
  images: ChatImageAttachment[]
  imagePaths: string[]
  documents: PromptAttachment[]
}

export async function packAttachments(
  tarvio: TarvioBridge,
  attachments: readonly TabAttachment[],
  reader: PromptReader,
): Promise<PackedAttachments> {
  const isImage = ({ type }: TabAttachment) => type === 'image'
  const [files, images] = await Promise.all([
    Promise.all(attachments.filter((file) => !isImage(file)).map((file) => packFile(tarvio, file, reader))),
    Promise.all(attachments.filter(isImage).map((image) => packImage(tarvio, image, reader))),
  ])
  const all = [...files, ...images]
  return {
    blocks: [
      ignoredNote(all.flatMap(({ ignored }) => ignored ?? [])),
      ...files.map(({ hint }) => hint),
      ...images.map(({ block }) => block),
      ...files.map(({ block }) => block),
    ].filter((block) => block !== undefined),
    images: images.flatMap(({ image }) => image ?? []),
    imagePaths: images.flatMap(({ path }) => path ?? []),
    documents: files.flatMap(({ document }) => document ?? []),
  }
}

const IS_CUT = /\n\[truncated[^\]\n]*\]$/
/** What a model does with files that no tool reads as text; to try it costs it the whole conversation once more. */
const USES: [name: RegExp, use: string][] = [
  [/\.(?:mp3|m4a|wav|ogg|opus|flac)$/i, 'Use your audio_transcribe tool on this path to learn what is said.'],
  [/\.(?:xlsx?|pptx?|ods|odp|zip|mp4|mov|webm)$/i, 'Use your command line to open it: it is no text.'],
]

type PackedFile = { hint?: string; block?: string; document?: PromptAttachment; ignored?: string }

async function packFile(tarvio: TarvioBridge, file: TabAttachment, reader: PromptReader): Promise<PackedFile> {
  const { name, path, mimeType } = inOneLine(file)
  const place = placeOf(inOneLine(file))
  const hint = place && `${place}\n@${path}\n${adviceOn(file)}`
  if (isFolder(file) && hint) return { hint }
  const use = USES.find(([ending]) => ending.test(name))?.[1]
  if (use && place) return { hint: `${place}\n${use}` }
  const answer = await answerOf(tarvio.extractFileText(file.path))
  const text = answer ?? ''
  if (reader === 'cli') {
    const block = text
      ? `[Attached file: ${name} (path: ${path})]\n<file_content>\n${withoutClosingTag('file_content', text)}\n</file_content>`
      : `[Attached file: ${name} — available at: ${path}. Use your Read tool to view it.]`
    return { block, hint }
  }
  if (text.trim()) {
    const document: PromptAttachment = { type: 'document', name, mimeType, extractedText: text }
    return { document, hint: IS_CUT.test(text) ? hint : place } // it may be asked for the rest, or to change the file
  }
  return { hint, ignored: `'${name}' ${answer === '' ? 'is empty' : 'could not be read'}` }
}

/** Whoever has sent a file has named it, and behind a line break the name would speak as the user. */
function inOneLine(file: TabAttachment): TabAttachment {
  return { ...file, name: withoutLineBreaks(file.name), path: withoutLineBreaks(file.path) }
}

function isFolder({ size }: TabAttachment): boolean {
  return size === undefined
}

function placeOf(file: TabAttachment): string | undefined {
  const { name, path } = file
  return path && path !== name ? `[Attached ${isFolder(file) ? 'folder' : 'file'}: ${name}]\nPath: ${path}` : undefined
}

function adviceOn(file: TabAttachment): string {
  return isFolder(file)
    ? 'Use your file-listing tool (ls / glob / list_files) on this path to explore it.'
    : 'Use your Read tool on this path to view its contents.'
}

type PackedImage = { block: string; image?: ChatImageAttachment; path?: string; ignored?: string }

/** A model that sees the picture needs its path, too: it may be asked to change it. */
async function packImage(tarvio: TarvioBridge, attachment: TabAttachment, reader: PromptReader): Promise<PackedImage> {
  const { name, path: original } = inOneLine(attachment)
  const { dataUrl, path } = await resolveImage(tarvio, attachment, reader)
  const place = path && withoutLineBreaks(path)
  const isCopy = place && original && ![place, name].includes(original)
  const lines = [
    `[Attached image: ${name}]`,
    place && `File path: ${place}`,
    place && reader === 'cli' && `@${place}`,
    isCopy && `Copied from: ${original}`,
  ]
  const problem = path ? 'is too large or cannot be read' : 'has no inline data and no readable path'
  return {
    block: lines.filter(Boolean).join('\n'),
    image: dataUrl ? { name, dataUrl } : undefined,
    path,
    ignored: dataUrl || reader === 'cli' ? undefined : `'${name}' ${problem}`,
  }
}

/** Files that the system deletes soon, or whose path has a blank, are copied for the CLIs. */
const UNSTABLE_PATH = /\s|NSIRD_|\/T\/TemporaryItems\//

async function resolveImage(tarvio: TarvioBridge, attachment: TabAttachment, reader: PromptReader) {
  const { name, dataUrl } = attachment
  const path = attachment.path === name ? undefined : attachment.path || undefined
  const saveCopy = async (data: string, hint: string) =>
    (await answerOf(tarvio.saveScreenshotToTemp(data, name || hint))) ?? path
  if (!dataUrl) return { path, dataUrl: path && (await answerOf(tarvio.readImageAsDataUrl(path)))?.dataUrl }
  if (!path) return { dataUrl, path: await saveCopy(dataUrl, 'clipboard') }
  const isUnstable = reader === 'cli' && UNSTABLE_PATH.test(path)
  return { dataUrl, path: isUnstable ? await saveCopy(dataUrl, 'attach') : path }
}

function ignoredNote(notes: string[]): string | undefined {
  if (notes.length < 2) return notes[0] && `[Attachment ${notes[0]}]`
  return [`[${notes.length} attachments ignored:`, ...notes.map((note) => `  • ${note}`), ']'].join('\n')
}
