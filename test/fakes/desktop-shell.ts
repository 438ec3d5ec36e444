/**
 * A desktop without a screen, for tests of everything that stands on `DesktopShell`. It remembers what the app asked of
 * it, and the test plays the system's and the user's part: `window.load()`, `window.crash()`, `app.activated.emit()`.
 */
import type {
  AppHost,
  AppWindow,
  BrowserHost,
  DesktopShell,
  Display,
  Launch,
  PageCalls,
  PageFile,
  Rect,
  ScreenHost,
  SystemHost,
  Updater,
  WindowEvents,
  WindowHost,
  WindowOptions,
} from '../../desktop/desktop-shell.ts'

/**
 * Every fake below raises its events through this. Listeners live in a Set, so a function
 * registered twice runs once per emit and a single removal takes it away. The answers come back in
 * order of registration.
 */
class Signal<Args extends unknown[], Answer = void> {
  readonly #listeners = new Set<(...args: Args) => Answer>()

  /**
   * An arrow function held in a field, because the hosts hand it on detached, as in `onBeforeQuit
   * = this.beforeQuit.on`. A prototype method would lose its `this` there. The function it returns
   * unsubscribes.
   */
  readonly on = (run: (...args: Args) => Answer) => {
    this.#listeners.add(run)
    return () => {
      this.#listeners.delete(run)
    }
  }

  emit(...args: Args): Answer[] {
    // The copy fixes who is called before the first listener runs, so one that unsubscribes itself
    // or adds another changes the next emit, not this one. A listener that throws keeps the later
    // ones from running.
    return [...this.#listeners].map((run) => run(...args))
  }
}

/**
 * App and windows need one another: quitting closes windows, and the last window to close is
 * reported to the app. Both links are arrow functions that look up `this.windows` and `this.app`
 * when called, so neither has to exist before the other.
 */
export class FakeDesktopShell implements DesktopShell {
  readonly app = new FakeApp(() => this.windows.closeAll())
  readonly windows = new FakeWindows(() => this.app.allWindowsClosed.emit())
  readonly screen = new FakeScreen()
  readonly system = new FakeSystem()
  readonly browsers: BrowserHost = {
    open() {
      throw new Error('The fake desktop has no agent browsers')
    },
    async remove() {},
  }
}

class FakeApp implements AppHost {
  version = '1.0.0'
  hostVersion = 'fake 1'
  packaged = false
  appFolder = '/app'
  resourcesFolder = '/app/resources'
  userDataFolder = '/nowhere'
  staysReachable = true
  /** What holdSingleInstance and claimScheme answer. */
  firstInstance = true
  claimsSchemes = true
  /** The code of exit(), or 0 after a quit that nobody held. */
  ended: number | null = null

  /**
   * Listeners receive an object with `hold()`, and calling it during the emit stops the quit.
   */
  readonly beforeQuit = new Signal<[{ hold(): void }]>()
  readonly willQuit = new Signal<[]>()
  readonly allWindowsClosed = new Signal<[]>()
  readonly activated = new Signal<[]>()
  readonly secondInstance = new Signal<[string[]]>()
  /**
   * Its listeners answer a boolean, so `emit()` tells a test whether a listener took the address.
   */
  readonly urlOpened = new Signal<[string], boolean>()
  /**
   * These fields read the signals above while the object is being built, so they must stay below
   * them.
   */
  readonly onBeforeQuit = this.beforeQuit.on
  readonly onWillQuit = this.willQuit.on
  readonly onAllWindowsClosed = this.allWindowsClosed.on
  readonly onActivate = this.activated.on
  readonly onSecondInstance = this.secondInstance.on
  readonly onOpenUrl = this.urlOpened.on

  readonly #closeWindows: () => void
  /**
   * A promise settles once, so a second start() changes nothing, and ready() called after start()
   * still resolves.
   */
  readonly #started = Promise.withResolvers<void>()

  constructor(closeWindows: () => void) {
    this.#closeWindows = closeWindows
  }

  /** The desktop is ready; until then ready() waits. */
  start() {
    this.#started.resolve()
  }

  ready() {
    return this.#started.promise
  }

  /**
   * Asks first, then acts: a listener that holds leaves `ended` null and the windows open.
   * Otherwise the windows get their close event, and willQuit comes last.
   */
  quit() {
    let held = false
    this.beforeQuit.emit({
      hold() {
        held = true
      },
    })
    // A repeated quit still asks the beforeQuit listeners, but goes no further once the app has
    // ended.
    if (held || this.ended !== null) return
    // Set before the windows close, because closing the last one emits allWindowsClosed, and a
    // listener there may call quit() again. That inner call then stops at the check above instead
    // of emitting willQuit twice.
    this.ended = 0
    this.#closeWindows()
    this.willQuit.emit()
  }

  /**
   * Ends without asking: it emits no signal and leaves the windows as they are. The code replaces
   * one that was set earlier.
   */
  exit(code: number) {
    this.ended = code
  }

  holdSingleInstance() {
    return this.firstInstance
  }

  claimScheme() {
    return this.claimsSchemes
  }

  startCommand(): Launch {
    return this.selfCommand([])
  }

  selfCommand(flags: string[]): Launch {
    return { command: 'tarvio', args: flags, env: {} }
  }

  /**
   * Flags go before the script, where the runtime reads them itself, and args after it, where the
   * script gets them: ('a.js', ['x'], ['--f']) becomes ['--f', 'a.js', 'x'].
   */
  scriptCommand(script: string, args: string[], flags: string[] = []): Launch {
    return { command: process.execPath, args: [...flags, script, ...args], env: {} }
  }
}

class FakeWindows implements WindowHost {
  floatingOverlays = true
  /**
   * Closed windows stay in this list, so a test can still inspect them, and an id taken from its
   * length is not given out twice. Use all() for those still open.
   */
  readonly opened: FakeWindow[] = []
  pageCalls: PageCalls | null = null
  attachments: ((url: string) => Promise<PageFile>) | null = null
  readonly fileGiven = new Signal<[string]>()
  readonly onFileGiven = this.fileGiven.on
  readonly #lastClosed: () => void

  constructor(lastClosed: () => void) {
    this.#lastClosed = lastClosed
  }

  /**
   * The window opened last, even if it has closed since. Before the first open() this is
   * undefined, whatever the type says.
   */
  get latest(): FakeWindow {
    return this.opened.at(-1)!
  }

  expect() {}

  open(options: WindowOptions) {
    const window = new FakeWindow(this.opened.length + 1, options)
    this.opened.push(window)
    // Registered before the caller gets the window, so allWindowsClosed is emitted ahead of the
    // caller's own closed listeners. With two windows open, the first to close leaves one in all()
    // and nothing is reported; the second leaves none.
    window.on('closed', () => {
      if (this.all().length === 0) this.#lastClosed()
    })
    return window
  }

  all() {
    return this.opened.filter((window) => !window.gone)
  }

  /**
   * Goes through close(), not destroy(), so a listener may cancel and keep its window. With no
   * window open nothing closes, and allWindowsClosed stays quiet.
   */
  closeAll() {
    for (const window of this.all()) window.close()
  }

  serve(calls: PageCalls) {
    this.pageCalls = calls
  }

  serveAttachments(run: (url: string) => Promise<PageFile>) {
    this.attachments = run
  }
}

class FakeWindow implements AppWindow {
  readonly id: number
  readonly options: WindowOptions
  gone = false
  loaded = false
  visible = false
  focused = false
  clickThrough = false
  outOfReach = false
  captureProtected = false
  /** Whether this system can hide a window from captures. */
  canProtect = true
  query: Record<string, string>
  readonly pushed: { channel: string; args: unknown[] }[] = []
  /**
   * Filled by on() at the first subscription to an event; an event without an entry is emitted to
   * nobody.
   */
  readonly #signals = new Map<string, Signal<unknown[]>>()
  #bounds: Rect

  constructor(id: number, options: WindowOptions) {
    this.id = id
    this.options = options
    this.query = options.query ?? {}
    // The placement is asked for once, at opening. Later changes come from moveTo().
    this.#bounds = options.place()
  }

  // ---- what the system and the user do
  load() {
    // 'ready' belongs to the first load alone, while 'loaded' follows each one, so calling load()
    // again plays a reload.
    const first = !this.loaded
    this.loaded = true
    if (first) this.#emit('ready')
    this.#emit('loaded')
  }

  /** The window's close control. */
  close() {
    // The answer is read as soon as the listeners return, so cancel() has to be called
    // synchronously. After an await it comes too late and the window is already destroyed.
    let cancelled = false
    this.#emit('close', {
      cancel() {
        cancelled = true
      },
    })
    if (!cancelled) this.destroy()
  }

  /**
   * Reports the crash and nothing else: the window is not gone and keeps its visibility, so what
   * happens next is up to the app.
   */
  crash(reason = 'crashed', exitCode = 1) {
    this.#emit('crashed', reason, exitCode)
  }

  // ---- what the app asks
  bounds() {
    // A copy, so a caller that alters the result does not move the window.
    return { ...this.#bounds }
  }

  moveTo(x: number, y: number) {
    this.#bounds = { ...this.#bounds, x, y }
  }

  show() {
    // State changes before the events go out, so listeners already see the window as visible and
    // focused. The events are emitted even if it was shown before.
    this.visible = true
    this.focused = true
    this.#emit('show')
    this.#emit('focus')
  }

  hide() {
    this.visible = false
    this.focused = false
    this.#emit('hide')
  }

  setClickThrough(on: boolean) {
    this.clickThrough = on
  }

  setOutOfReach(on: boolean) {
    this.outOfReach = on
  }

  setCaptureProtection(on: boolean) {
    // Where `canProtect` is false the window stays unprotected even when asked, and the caller
    // learns it from the answer.
    this.captureProtected = on && this.canProtect
    return this.captureProtected
  }

  /**
   * Records the query without emitting anything; the test calls load() to let the page arrive.
   */
  loadQuery(query: Record<string, string>) {
    this.query = query
  }

  push(channel: string, ...args: unknown[]) {
    // What is sent to a destroyed window is dropped, so `pushed` holds what was sent while it
    // lived.
    if (!this.gone) this.pushed.push({ channel, args })
  }

  /**
   * Skips the 'close' event, so it cannot be cancelled. The guard makes 'closed' fire once, and
   * `gone` is set before it because the listener in open() counts the windows that remain.
   */
  destroy() {
    if (this.gone) return
    this.gone = true
    this.visible = false
    this.focused = false
    this.#emit('closed')
  }

  on<K extends keyof WindowEvents>(event: K, run: (...args: WindowEvents[K]) => void) {
    // The map mixes events with different arguments, so they are stored as unknown; the signatures
    // of on() and #emit() tie each event name to its own arguments.
    const signal = this.#signals.get(event) ?? new Signal<unknown[]>()
    this.#signals.set(event, signal)
    return signal.on(run as (...args: unknown[]) => void)
  }

  #emit<K extends keyof WindowEvents>(event: K, ...args: WindowEvents[K]) {
    this.#signals.get(event)?.emit(...args)
  }
}

export class FakeScreen implements ScreenHost {
  /** One display with a menu bar of 40 pixels. */
  connected: Display[] = [
    {
      id: '1',
      primary: true,
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 40, width: 1920, height: 1040 },
    },
  ]
  /**
   * The middle of the display above: 1920 / 2 and 1080 / 2.
   */
  pointerAt = { x: 960, y: 540 }
  isDark = false
  /**
   * Changing `isDark` does not emit this; a test sets the field and emits the signal itself. The
   * same holds for `connected` and displaysChanged.
   */
  readonly darkChanged = new Signal<[boolean]>()
  readonly displaysChanged = new Signal<['added' | 'removed' | 'changed', Display]>()
  readonly onDark = this.darkChanged.on
  readonly onDisplays = this.displaysChanged.on

  displays() {
    return this.connected
  }

  pointer() {
    return this.pointerAt
  }

  dark() {
    return this.isDark
  }
}

export class FakeSystem implements SystemHost {
  /** What shortcut, tray and notify answer. */
  grants = true
  readonly shortcuts = new Map<string, () => void>()
  readonly trays: Parameters<SystemHost['tray']>[0][] = []
  readonly notifications: Parameters<SystemHost['notify']>[0][] = []
  /** What the user picks in the next chooser; null cancels. */
  picked: string[] | null = null
  clipboard = ''
  hasKeyring = true
  opensAtLogin = false
  /** Web addresses, files and folders handed to the system, in order. */
  readonly handedOver: string[] = []
  /** Set to make openAddress fail. */
  openAddressError: Error | null = null
  dockHidden = false
  updater: Updater | null = null
  /**
   * Being async, it rejects rather than throws at the call. A test that needs answers assigns its
   * own function.
   */
  fetch: typeof fetch = async () => {
    throw new Error('The fake desktop has no network')
  }
  readonly woken = new Signal<['resume' | 'unlock-screen', number]>()
  readonly onWake = this.woken.on

  readonly secrets = {
    available: () => this.hasKeyring,
    encrypt: (text: string) => {
      if (!this.hasKeyring) throw new Error('No keyring')
      // Reversing the bytes makes the result differ visibly from the text: 'ab' is stored as
      // 'ba:delaes'.
      return Buffer.from(`sealed:${text}`).reverse()
    },
    // reverse() works in place, so the copy keeps the caller's bytes intact for a second
    // decryption. replace() removes the first 'sealed:' alone, so a text containing that word
    // survives.
    decrypt: (bytes: Buffer) => Buffer.from(bytes).reverse().toString().replace('sealed:', ''),
    unlock: async () => false,
  }

  shortcut(accelerator: string, run: () => void) {
    // A refused shortcut is not recorded. Registering the same accelerator again replaces its
    // callback.
    if (this.grants) this.shortcuts.set(accelerator, run)
    return this.grants
  }

  tray(options: Parameters<SystemHost['tray']>[0]) {
    if (this.grants) this.trays.push(options)
    return this.grants
  }

  notify(options: Parameters<SystemHost['notify']>[0]) {
    if (this.grants) this.notifications.push(options)
    return this.grants
  }

  async chooseFiles() {
    // Reading does not use up `picked`: later choosers get the same answer until the test changes
    // it.
    return this.picked
  }

  async chooseFolder() {
    // A single path is wanted, so the first one counts; a cancelled chooser and an empty list both
    // give null.
    return this.picked?.[0] ?? null
  }

  async chooseSavePath() {
    return this.picked?.[0] ?? null
  }

  async readClipboard() {
    return this.clipboard
  }

  async writeClipboard(text: string) {
    this.clipboard = text
  }

  openAtLogin() {
    return this.opensAtLogin
  }

  setOpenAtLogin(on: boolean) {
    this.opensAtLogin = on
  }

  async openAddress(url: string) {
    // Thrown before recording, so an address that failed to open does not appear in `handedOver`.
    if (this.openAddressError) throw this.openAddressError
    this.handedOver.push(url)
  }

  async openFile(path: string) {
    this.handedOver.push(path)
    return ''
  }

  showInFolder(path: string) {
    this.handedOver.push(path)
  }

  hideDock() {
    this.dockHidden = true
  }

  accessibilityTrusted() {
    return null
  }

  screenCaptureAccess() {
    return null
  }

  async countCapturableScreens() {
    return 0
  }
}
