/** What the pages let the main process do with the user's files, the desktop around the app, and sound. */
import type { TabHealthReport } from './chat.ts'
import type { OpenWindow, TabAttachment } from './prompt-context.ts'
import type { Done } from './providers.ts'
import type { Result } from './result.ts'

/** Exactly one of the two is null. */
export type Transcription = { error: string; transcript: null } | { error: null; transcript: string }

export type DiagnosticsReport = {
  health: TabHealthReport
  logPath: string
  /** The last lines of the log; empty when it cannot be read. */
  recentLogs: string
  platform: string
  arch: string
  hostVersion: string
  nodeVersion: string
  appVersion: string
  transport: 'openai'
}

/** Choosing and pasting answer null when the user gave it up; files chosen that way can then be read for a while. */
export type DesktopServiceRequests = {
  'tarvio:select-directory': () => string | null
  'tarvio:attach-files': () => TabAttachment[] | null
  'tarvio:paste-image': (dataUrl: string) => TabAttachment | null
  /** The error is "file-not-approved" for a file that the user has not chosen. */
  'tarvio:open-file': (path: string) => Result
  /** Answers whether the default browser got the address. */
  'tarvio:open-external': (url: string) => boolean
  'tarvio:open-in-terminal': (place?: { sessionId?: string; projectPath?: string }) => boolean
  'tarvio:get-diagnostics': () => DiagnosticsReport

  /** Answers an MP3 as a data address. */
  'tarvio:text-to-speech': (text: string) => string
  /** Takes a WAV file in base64. */
  'tarvio:transcribe-audio': (wavBase64: string) => Transcription

  'dori:list-drive-files': (connectorId?: string) => { files: object[] } | { error: string }
  'dori:list-classroom-courses': (connectorId?: string) => { courses: object[] } | { error: string }

  'dori:focus-window': (ownerPID: number) => Done
  /** null when there is no picture, and always null off macOS. */
  'dori:get-window-thumbnail': (windowId: number) => string | null
  'dori:get-active-window': () => OpenWindow | null
}
