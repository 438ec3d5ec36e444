/**
 * Everything the app asks of its desktop host goes through `DesktopShell`. Code above this interface never asks which
 * host it runs on: it reads answers, such as a boolean result, `updater` being null or `staysReachable`.
 */
export type Off = () => void
export interface Point {
  x: number
  y: number
}
export interface Rect extends Point {
  width: number
  height: number
}

/** The one object through which the app reaches its desktop host. */
export interface DesktopShell {
  readonly app: AppHost
  readonly windows: WindowHost
  readonly screen: ScreenHost
  readonly system: SystemHost
  readonly browsers: BrowserHost
}

// ---- the application itself
export interface AppHost {
  readonly version: string
  /** Name and version of the host, for the diagnostics report. */
  readonly hostVersion: string
  readonly packaged: boolean
  readonly appFolder: string
  readonly resourcesFolder: string
  /** May be moved until ready(); everything the host stores lies below it. */
  userDataFolder: string
  /** False: no tray, shortcut or dock can bring a hidden app back. */
  readonly staysReachable: boolean
  ready(): Promise<void>
  /** before-quit listeners, windows close, will-quit listeners, end of the process. */
  quit(): void
  /** Ends at once, without any listener. */
  exit(code: number): void
  /** hold() cancels this quit; the listener calls quit() again when it is done. */
  onBeforeQuit(run: (quit: { hold(): void }) => void): void
  onWillQuit(run: () => void): void
  onAllWindowsClosed(run: () => void): void
  onActivate(run: () => void): void
  /** True when this process gets the lock or already has it. */
  holdSingleInstance(): boolean
  onSecondInstance(run: (argv: string[]) => void): void
  /** Makes the app the handler of scheme: addresses. */
  claimScheme(scheme: string): boolean
  /** The listener answers whether it took the address over. */
  onOpenUrl(run: (url: string) => boolean): void
  /** How others start the app: on the data that it works with, or they would open an empty one. */
  startCommand(): Launch
  /** How to start this program again with flags, and how to run a plain script. The flags of the latter are Node's. */
  selfCommand(flags: string[]): Launch
  scriptCommand(script: string, args: string[], flags?: string[]): Launch
}
export interface Launch {
  command: string
  args: string[]
  env: Record<string, string>
}

// ---- windows that show the app's page
export interface WindowHost {
  /** The app will open a window of this look in a moment: what takes the host long may begin now. */
  expect(look: WindowLook): void
  /** False: an overlay has a frame and nothing behind it can be seen. The page's root element is then marked `data-framed`. */
  readonly floatingOverlays: boolean
  open(options: WindowOptions): AppWindow
  /** The open windows, oldest first. */
  all(): AppWindow[]
  /** Every bridge call of every window enters here; set once, at load. */
  serve(calls: PageCalls): void
  /** Answers tarvio-attachment:// addresses. */
  serveAttachments(run: (url: string) => Promise<PageFile>): void
  /** A page has learnt where a file lies that the user dropped on it or picked in it. Pages cannot make this up. */
  onFileGiven(run: (path: string) => void): void
}
export interface WindowLook {
  title: string
  background: string
}
export interface WindowOptions extends WindowLook {
  /** overlay: frameless, transparent, on top, on every workspace, not in the task bar. */
  kind: 'overlay' | 'framed'
  icon: string
  /** Asked once, when the displays are known. */
  place: () => Rect
  /** Query of the page address, such as { window: 'onboarding' }. */
  query?: Record<string, string>
  /** A development server's page instead of the packaged one; opens the developer tools. */
  devAddress?: string
  /** A new window the page asks for: null refuses it. own: it is the app's own page. */
  popup(url: string, own: boolean): PopupOptions | null
  /** A navigation of the page itself, not of its frames. */
  mayNavigate(url: string, own: boolean): boolean
}
export interface PopupOptions {
  title: string
  background: string
  width: number
  height: number
  minWidth: number
  minHeight: number
}
export interface AppWindow {
  /** Never used again while the app runs. */
  readonly id: number
  readonly gone: boolean
  readonly loaded: boolean
  readonly visible: boolean
  readonly focused: boolean
  bounds(): Rect
  moveTo(x: number, y: number): void
  /** Restores, shows, raises and focuses. */
  show(): void
  hide(): void
  /** Clicks fall through; pointer moves still reach the page. */
  setClickThrough(on: boolean): void
  /** While the app itself moves the pointer, clicks fall through whatever the page wants. */
  setOutOfReach(on: boolean): void
  /** Answers whether the window is now hidden from screen captures. */
  setCaptureProtection(on: boolean): boolean
  loadQuery(query: Record<string, string>): void
  /** An event for the page; lost when the page is not there. */
  push(channel: string, ...args: unknown[]): void
  destroy(): void
  on<K extends keyof WindowEvents>(event: K, run: (...args: WindowEvents[K]) => void): Off
}
export interface WindowEvents {
  ready: []
  loaded: []
  show: []
  hide: []
  focus: []
  blur: []
  close: [request: { cancel(): void }]
  crashed: [reason: string, exitCode: number]
  closed: []
}
export interface PageCalls {
  request(from: AppWindow, channel: string, args: unknown[]): Promise<unknown>
  message(from: AppWindow, channel: string, args: unknown[]): void
}
export interface PageFile {
  status: number
  type: string
  body: Uint8Array
}

// ---- displays, pointer, theme
export interface ScreenHost {
  displays(): Display[]
  pointer(): Point
  dark(): boolean
  onDark(run: (dark: boolean) => void): void
  onDisplays(run: (change: 'added' | 'removed' | 'changed', display: Display) => void): void
}
export interface Display {
  id: string
  primary: boolean
  bounds: Rect
  workArea: Rect
}

// ---- the operating system
export interface SystemHost {
  /** False when refused. The host drops all shortcuts at will-quit. */
  shortcut(accelerator: string, run: () => void): boolean
  tray(options: { icon: string; tooltip: string; click(): void; menu: { label: string; run(): void }[] }): boolean
  notify(options: { title: string; body: string; subtitle?: string; silent?: boolean; click?(): void }): boolean
  /** null when cancelled; over is the window that asks. */
  chooseFiles(options: {
    title?: string
    many: boolean
    filters?: FileFilter[]
    over?: AppWindow
  }): Promise<string[] | null>
  chooseFolder(options: { over?: AppWindow }): Promise<string | null>
  chooseSavePath(options: { suggestedName: string; over?: AppWindow }): Promise<string | null>
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  readonly secrets: {
    available(): boolean
    encrypt(text: string): Buffer
    decrypt(bytes: Buffer): string
    /** The system may ask the user for a password. Answers whether what could not be decrypted before now can be. */
    unlock(): Promise<boolean>
  }
  openAtLogin(): boolean
  setOpenAtLogin(on: boolean): void
  openAddress(url: string): Promise<void>
  /** An empty text on success, else the system's error. */
  openFile(path: string): Promise<string>
  showInFolder(path: string): void
  /** `asleepMs` is 0 when only the screen was locked. */
  onWake(run: (event: 'resume' | 'unlock-screen', asleepMs: number) => void): void
  /** HTTP with the system's proxy and certificates. */
  readonly fetch: typeof fetch
  readonly updater: Updater | null
  // macOS only; elsewhere nothing happens and the answers are null or 0
  hideDock(): void
  accessibilityTrusted(ask: boolean): boolean | null
  screenCaptureAccess(): string | null
  /** Asking makes macOS show its screen-recording prompt. */
  countCapturableScreens(): Promise<number>
}
export interface FileFilter {
  name: string
  extensions: string[]
}
export interface Updater {
  autoDownload: boolean
  check(): Promise<{ version: string } | null>
  installAndRestart(): void
  on(run: (event: UpdateEvent) => void): void
}
export type UpdateEvent =
  | { type: 'checking' }
  | { type: 'not-available' }
  | { type: 'error'; error: Error }
  | { type: 'available'; version: string; releaseDate: string }
  | { type: 'downloaded'; version: string }
  | { type: 'progress'; percent: number; transferred: number; total: number; bytesPerSecond: number }

// ---- off-screen browsers of the agents
export interface BrowserHost {
  /** One store of cookies, page storage and cache, kept under its name across restarts. */
  open(partition: string, options: { userAgent: string }): AgentBrowser
  /** Deletes all that it holds, once it is closed. */
  remove(partition: string): Promise<void>
}
export interface AgentBrowser {
  newPage(options: { width: number; height: number; framesPerSecond: number }): Promise<AgentPage>
  /** Closes the pages; the stored data stays. */
  close(): void
}
export interface AgentPage {
  readonly id: number
  readonly gone: boolean
  readonly devtools: DevTools
  /** For a frame of another site, as `Target.attachedToTarget` names its session. */
  openSession(sessionId: string): DevTools
  /** 0 while nobody looks. */
  setFrameRate(framesPerSecond: number): void
  /** The page as it looks now, as PNG. */
  capture(): Promise<Buffer>
  close(): void
  on<K extends keyof AgentPageEvents>(event: K, run: (...args: AgentPageEvents[K]) => void): Off
}
export interface AgentPageEvents {
  /** A JPEG of quality 75, sent only when the page looks different. */
  frame: [jpeg: Buffer]
  /** A window that the page asked for, where the host can give it none. */
  popup: [url: string]
  /**
   * One that it got. The page may have sent a form there, or talk with it, as for a sign-in. What is sent to it at once holds from
   * its first address on.
   */
  window: [page: AgentPage]
  crashed: [reason: string]
  closed: []
}
export interface DevTools {
  // biome-ignore lint/suspicious/noExplicitAny: each of the protocol's hundreds of methods answers with a shape of its own
  send(method: string, params?: object): Promise<any>
  // biome-ignore lint/suspicious/noExplicitAny: as above
  on(method: string, run: (params: any) => void): Off
}
