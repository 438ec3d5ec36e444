import type { BytesPart, TextPart } from '../bridge-values.ts'

/** What the app hands to the page script, which runs in every document of its windows before the page's own code. */
export interface PageSetup {
  /**
   * Every document has two worlds that share its elements and events but no objects. The bridge objects live in the page's
   * world; the way to the app begins in the host's, where no code of the page can reach it.
   */
  world: 'page' | 'host'
  /** Frames and pages from elsewhere get nothing. */
  origin: string
  /** Begins the names of the events between the two worlds, and marks byte buffers and long texts. */
  key: string
  platform: string
  /** The window has a title bar, and nothing behind it can be seen. */
  framed: boolean
  /** A page of the app, or a dialog of the host itself. */
  role: 'app' | 'dialog'
}

export type FromPage =
  | { request: number; channel: string; args: unknown[] }
  | { channel: string; args: unknown[] }
  /** Asks for the path of the file that the page handed over last under this number. */
  | { request: number; file: number }
  | BytesPart

export type ToPage =
  | { request: number; value: unknown }
  | { request: number; error: string }
  | { channel: string; args: unknown[] }
  | BytesPart
  | TextPart

/** What a window tells its host about itself, whenever something of it may have changed. */
export interface WindowState {
  x: number
  y: number
  width: number
  height: number
  focused: boolean
  hidden: boolean
  dark: boolean
  /** The page goes, and perhaps the window with it. */
  closing: boolean
  pointer: { x: number; y: number } | null
}

/** What the page's text menu lets the browser do, under its names for that. */
export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll'
