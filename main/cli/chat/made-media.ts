/**
 * The pictures, recordings and films that a coding CLI has had made for a chat tab. Its model is told that the user sees them,
 * and what it gets itself never reaches the page.
 */
import { join } from 'node:path'
import type { NormalizedEvent, ToolAttachment } from '../../../window-bridge/chat.ts'
import type { MediaType } from '../../../window-bridge/media.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { readMediaFiles } from '../../model-text/media-in-tool-output.ts'

const MAKES_MEDIA = /(?:image_generate|image_edit|image_variation|tts_speak|video_generate)$/
/** Only these parts of a path count: what stands before is known, and may hold spaces. */
const MADE_FILE = /tarvio[\\/]+(images|audio|videos)[\\/]+([\w-]+\.\w+)/g
const TYPES: Record<string, MediaType> = { images: 'image', audio: 'audio', videos: 'video' }

/** Passes on what is pushed to the pages, in its order, and adds to the end of a call what it has made. */
export function showingMadeMedia(push: PushToPages, locateAccount: () => string): PushToPages {
  const makers = new Set<string>()
  const waiting = new Map<string, Promise<void>>()

  function pushEvent(tabId: string, event: NormalizedEvent) {
    if (event.type === 'tool_call') {
      const call = `${tabId}/${event.index}`
      if (MAKES_MEDIA.test(event.toolName)) makers.add(call)
      else makers.delete(call)
    }
    const isMade = event.type === 'tool_call_complete' && event.result && makers.delete(`${tabId}/${event.index}`)
    const before = waiting.get(tabId)
    if (!before && !isMade) return push('tarvio:event', tabId, event)
    const account = locateAccount()
    const pushed = Promise.resolve(before).then(async () => {
      const attachments = isMade ? await readMadeFiles(event.result!, account) : []
      push('tarvio:event', tabId, attachments.length > 0 ? ({ ...event, attachments } as NormalizedEvent) : event)
      if (waiting.get(tabId) === pushed) waiting.delete(tabId)
    })
    waiting.set(tabId, pushed)
  }

  return (channel, ...args) => {
    if (channel === 'tarvio:event') pushEvent(...(args as unknown as Parameters<typeof pushEvent>))
    else push(channel, ...args)
  }
}

/** One that is too large to be shown comes without its data, and can be opened. */
async function readMadeFiles(result: string, account: string): Promise<ToolAttachment[]> {
  const places = new Map(Array.from(result.matchAll(MADE_FILE), ([, folder = '', name = '']) => [name, folder]))
  const files = Array.from(places, ([name, folder]) => {
    return { type: TYPES[folder]!, name, path: join(account, 'tarvio', folder, name), mimeType: '', dataUrl: '' }
  })
  const read = await readMediaFiles(files.map(({ path }) => path))
  return files.map((file) => read.find(({ path }) => path === file.path) ?? file)
}
