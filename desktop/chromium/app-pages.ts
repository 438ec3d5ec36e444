/**
 * How the system facilities use the app's windows: much of what an operating system offers, such as notifications and the
 * clipboard, a plain Node process reaches only through a page.
 */
import type { AppWindow, DevTools, Off } from '../desktop-shell.ts'

export interface AppPages {
  /** The page of the focused window, else of the newest one; null while no page has loaded. */
  current(): AppPage | null
  /** Runs after every load of every window's page; a reload drops whatever was set up in the page before. */
  onLoaded(run: (page: AppPage) => void): Off
  /** Hears what a script started by `evaluate` hands to `tellHost(subject, value)`. */
  hear(subject: string, run: (value: unknown, from: AppPage) => void): Off
  /** Opens a small window of the host's own. Answers what its script decided on, or null when the user closed it. */
  ask(dialog: HostDialog): Promise<unknown>
}

export interface AppPage {
  readonly window: AppWindow
  readonly devtools: DevTools
  /**
   * Runs a script in a world of the page that belongs to the host: it has the page's document and permissions, but page code
   * cannot reach it. Answers the value of its last expression (awaited, plain data) and fails with what it throws.
   */
  evaluate(script: string): Promise<unknown>
}

export interface HostDialog {
  title: string
  /** Of the window until the document is drawn. */
  background: string
  /** A whole document. Its scripts call `await askHost(question)` and, once, `decide(value)`, which closes the window. */
  html: string
  width: number
  height: number
  /** The window that asks; the dialog opens over its middle. */
  over?: AppWindow
  /** Answers askHost(). What it throws is thrown again in the dialog. */
  answer(question: unknown): unknown
}
