/** What the user attaches and what tools show, as the model gets it, and the note on what it cannot get. */
import type { ChatCompletionContentPartImage } from 'openai/resources/chat/completions'
import type { ChatDocumentAttachment, ChatImageAttachment } from '../../../window-bridge/chat.ts'
import { getModelCapabilities } from '../../../window-bridge/models/model-capabilities.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { pictureTypeOf } from '../../files/picture-type.ts'
import { LARGE_PICTURE_BYTES, pictureForModels, smallerPicture } from '../../files/smaller-picture.ts'
import { uprightPhoto } from '../../files/upright-photo.ts'

const MAX_IMAGE_BYTES = 18 * 1024 * 1024

export type ImageCheck =
  { ok: true; dataUrl: string; mimeType: string; byteLength: number } | { ok: false; reason: string }

export type DroppedAttachment = { name: string; reason: string }

const DATA_URL_HEAD = /^data:(image\/[\w.+-]+);base64,/
const PAYLOAD = /^[A-Za-z0-9+/=]+$/

export function validateImageDataUrl({ dataUrl }: Partial<ChatImageAttachment>): ImageCheck {
  const refuse = (reason: string) => ({ ok: false as const, reason })
  if (typeof dataUrl !== 'string' || !dataUrl) return refuse('missing image data')
  if (!dataUrl.startsWith('data:')) return refuse('not a data URL')
  if (!dataUrl.startsWith('data:image/')) return refuse('not an image')
  const head = DATA_URL_HEAD.exec(dataUrl)
  const payload = dataUrl.slice(head?.[0].length)
  if (!head || !PAYLOAD.test(payload)) return refuse('malformed image data URL')

  const data = payload.replace(/(?<!=)=+$/, '')
  if (!data) return refuse('empty image payload')
  if (data.includes('=') || payload.length % 4 !== 0) return refuse('corrupt image payload')
  const byteLength = Math.floor((data.length * 3) / 4)
  if (byteLength > MAX_IMAGE_BYTES) {
    return refuse(`image too large (${(byteLength / (1024 * 1024)).toFixed(1)}MB, max 18MB)`)
  }
  const mimeType = typeOf(payload)
  if (!mimeType) return refuse('not a PNG, JPEG, GIF or WebP picture')
  const isAsItSays = mimeType === head[1]
  return { ok: true, dataUrl: isAsItSays ? dataUrl : `data:${mimeType};base64,${payload}`, mimeType, byteLength }
}

function typeOf(payload: string): string | undefined {
  return pictureTypeOf(Buffer.from(payload.slice(0, 32), 'base64'))
}

/**
 * A drawing or a scan, which services would refuse, as a picture of a kind that they know, and of a large photo a smaller copy:
 * each request of the conversation takes it along. Others stay as they are.
 */
export async function sendablePicture(image: ChatImageAttachment): Promise<ChatImageAttachment> {
  const [head] = DATA_URL_HEAD.exec(image.dataUrl) ?? []
  const payload = head && image.dataUrl.slice(head.length)
  if (!payload || (typeOf(payload) && payload.length * 0.75 <= LARGE_PICTURE_BYTES)) return image
  try {
    const picture = await pictureForModels(Buffer.from(payload, 'base64'))
    return { ...image, dataUrl: `data:image/jpeg;base64,${picture.toString('base64')}` }
  } catch {
    return image // the user is told of it
  }
}

/** Keeps what it found out about each picture, since every request of a conversation holds all of its pictures. */
export class ImageBlocks {
  readonly #checks = new WeakMap<ChatImageAttachment, ImageCheck>()
  readonly #upright = new WeakSet<ChatImageAttachment>()

  /** `kept` are the pictures of the blocks, as they came. */
  buildImageBlocks(images: readonly ChatImageAttachment[], model: string) {
    const blocks: ChatCompletionContentPartImage[] = []
    const kept: ChatImageAttachment[] = []
    const dropped: DroppedAttachment[] = []
    const canSee = getModelCapabilities(model).supportsVision
    for (const image of images) {
      const check = canSee ? this.#check(image) : { ok: false as const, reason: `${model} does not support images` }
      if (check.ok) {
        blocks.push({ type: 'image_url', image_url: { url: check.dataUrl } })
        kept.push(image)
      } else {
        dropped.push({ name: image.name || 'image', reason: check.reason })
      }
    }
    return { blocks, kept, dropped }
  }

  /** Before they are sent for the first time. */
  async turnUpright(images: readonly ChatImageAttachment[]): Promise<void> {
    const others = images.filter((image) => !this.#upright.has(image))
    for (const image of others) this.#upright.add(image)
    await this.#change(others, uprightPhoto)
  }

  /** For a service that has refused them, as photos of phones often are. Answers whether any is smaller from now on. */
  makeSmaller(images: readonly ChatImageAttachment[]): Promise<boolean> {
    return this.#change(images, smallerPicture)
  }

  /** `change` answers a JPEG picture, or null for one that stays as it is. */
  async #change(
    images: readonly ChatImageAttachment[],
    change: (picture: Buffer) => Promise<Buffer | null>,
  ): Promise<boolean> {
    let isAnyChanged = false
    for (const image of images) {
      const check = this.#check(image)
      if (!check.ok) continue
      const picture = Buffer.from(check.dataUrl.slice(check.dataUrl.indexOf(',') + 1), 'base64')
      const changed = await change(picture).catch(() => null)
      if (!changed) continue
      const dataUrl = `data:image/jpeg;base64,${changed.toString('base64')}`
      this.#checks.set(image, { ok: true, dataUrl, mimeType: 'image/jpeg', byteLength: changed.length })
      isAnyChanged = true
    }
    return isAnyChanged
  }

  #check(image: ChatImageAttachment): ImageCheck {
    const known = this.#checks.get(image)
    if (known) return known
    const check = validateImageDataUrl(image)
    this.#checks.set(image, check)
    return check
  }
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '"': '&quot;', '<': '&lt;', '>': '&gt;' }

/** Documents reach every model as text. */
export function buildDocumentBlocks(documents: readonly ChatDocumentAttachment[]) {
  const textBlocks: string[] = []
  const kept: ChatDocumentAttachment[] = []
  const dropped: DroppedAttachment[] = []
  for (const document of documents) {
    const { name, extractedText } = document
    if (extractedText?.trim()) {
      const filename = name ? ` filename="${name.replace(/[&"<>]/g, (character) => ENTITIES[character]!)}"` : ''
      textBlocks.push(`<file_content${filename}>\n${withoutClosingTag('file_content', extractedText)}\n</file_content>`)
      kept.push(document)
    } else {
      dropped.push({ name: name || 'document', reason: 'document could not be read' })
    }
  }
  return { textBlocks, kept, dropped }
}

/** Empty when nothing was dropped. */
export function describeDroppedAttachments(dropped: readonly DroppedAttachment[]): string {
  const [first, ...others] = dropped
  if (!first) return ''
  if (others.length === 0) return `[Attachment '${first.name}' ignored — ${first.reason}]`
  const lines = dropped.map(({ name, reason }) => `  • ${name} — ${reason}`)
  return [`[${dropped.length} attachments ignored:`, ...lines, ']'].join('\n')
}
