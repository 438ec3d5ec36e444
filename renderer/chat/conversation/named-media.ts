/**
 * Models show a picture that a tool has just made by its place on the disk: `![Sales](/home/ada/sales.png)`, or with the
 * marker of an attachment.
 */
import { parseAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import type { ToolMedia } from '../../state/session-tab.ts'

const SHOWN_IN_TEXT = /!\[[^[\]]*\]\(<?((?:[^()>\n"]|\([^()>\n"]*\))+)/g

export function findNamedMedia(media: readonly ToolMedia[], address: string): ToolMedia | undefined {
  return media.find((file) => isNamed(file, address))
}

/** What the answer does not show where it speaks of it. */
export function withoutNamedMedia(media: readonly ToolMedia[], answer: string): ToolMedia[] {
  if (!media.length) return []
  const addresses = [
    ...Array.from(answer.matchAll(SHOWN_IN_TEXT), ([, address = '']) => address.trim()),
    ...parseAttachmentMarkers(answer).attachments.map(({ path }) => path),
  ]
  return media.filter((file) => !addresses.some((address) => isNamed(file, address)))
}

/** By its whole path or only the end of it. */
function isNamed({ path }: ToolMedia, address: string): boolean {
  const name = decode(address).replace(/^(?:file:\/\/|sandbox:)?(?:[.~]?\/)?/, '')
  return name !== '' && `/${path}`.endsWith(`/${name}`)
}

function decode(address: string): string {
  try {
    return decodeURI(address)
  } catch {
    return address
  }
}
