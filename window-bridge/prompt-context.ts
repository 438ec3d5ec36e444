/** What the pages gather for a prompt: files, windows of other programs, and tabs of the user's own browser. */
import type { BridgeErrorRecord } from './browser.ts'

/** A file that the user attached to a chat tab. */
export type TabAttachment = {
  id: string
  type: 'image' | 'file'
  name: string
  /** Equal to `name` when the file has no path on disk. */
  path: string
  mimeType: string
  /** Bytes. A folder has none. */
  size?: number
  /** Of pictures. */
  dataUrl?: string
}

export type AttachmentSupport = { supportsVision: boolean; supportsDocuments: boolean }
export type ImageDataUrl = { dataUrl: string; mimeType: string; byteLength: number }

/** A window of another program. */
export type OpenWindow = {
  id: number
  ownerName: string
  ownerPID: number
  title: string
  iconBase64: string | null
}
/** `screenshot` is a data address; the other is the text of the program's accessibility tree. */
type WindowCapture = { screenshot: string | null; a11yTree: string }

export type BrowserTab = { tabId: number; url: string; title: string; favIconUrl?: string }

export type PromptContextRequests = {
  'dori:check-attachment-support': (model: string) => AttachmentSupport
  /** These two answer null for files that cannot be read. */
  'dori:extract-file-text': (path: string) => string | null
  'dori:read-image-as-dataurl': (path: string) => ImageDataUrl | null
  /** Answers the path of the file that now holds the picture. */
  'dori:save-screenshot-temp': (dataUrl: string, name: string) => string | null
  /** null when the user gave it up. */
  'tarvio:take-screenshot': () => TabAttachment | null

  'dori:list-windows': () => OpenWindow[]
  'dori:capture-window-context': (windowId: number, ownerName: string, ownerPID: number) => WindowCapture

  'dori:chrome-list-tabs': () => { tabs: BrowserTab[] } | BridgeErrorRecord
  'dori:chrome-read-tab': (tabId: number) => { text: string; truncated: boolean } | BridgeErrorRecord
  'dori:chrome-screenshot-tab': (tabId: number) => { imageBase64: string; mimeType: string } | BridgeErrorRecord
}
