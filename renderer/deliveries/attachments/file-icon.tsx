/*
 * Picks a line drawing by the kind of an attachment.
 */
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import { LineDrawing } from '../../kit/index.ts'

type FileIconProps = { kind: DeliveryAttachment['kind']; size?: number }

export function FileIcon({ kind, size }: FileIconProps) {
  // Any kind other than an image or an archive falls to the page, so a new kind still gets an
  // icon.
  return <LineDrawing size={size}>{kind === 'image' ? PICTURE : kind === 'archive' ? BOX : PAGE}</LineDrawing>
}

/**
 * These drawings are made once, when the module loads, and shared by all icons. They may stand
 * below the component because it runs only later.
 */
const PICTURE = (
  <>
    <rect x="3.5" y="4.5" width="17" height="15" rx="2" />
    <path d="m4 16.5 4.5-4.5 3.5 3.5 3-3 5 4.5" />
    <circle cx="15.5" cy="8.8" r="1.4" />
  </>
)
const BOX = (
  <>
    <rect x="3.5" y="4.5" width="17" height="15" rx="2" />
    <path d="M3.5 9.5h17M10.5 9.5v3h3v-3" />
  </>
)
const PAGE = (
  <>
    <path d="M13.5 3.5H7a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9l-5.5-5.5Z" />
    <path d="M13.5 3.5V9H19M8.5 12.5h7M8.5 15h7M8.5 17.5h4" />
  </>
)
