/** The way into the user's own browser, through the extension that the user has loaded there. */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { BridgeErrorRecord, ChromeBridgeChange } from '../../../window-bridge/browser.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { LocalMethods } from '../../local-bridge/local-methods.ts'
import { outsideAddress } from '../../outside-address.ts'
import { getBridgeConfigPath, writeBridgeConfig } from './bridge-config.ts'
import { toBridgeError } from './bridge-errors.ts'
import { type ExtensionHello, ExtensionLink } from './extension-link.ts'
import { ExtensionServer } from './extension-server.ts'
import { type ChromeWorkspace, chromeWorkspaceKey, normalizeWorkspace, type WorkspaceOwner } from './workspaces.ts'

const WATCHDOG_MS = 10_000
const RETRY_AFTER_MS = 1_000
/**
 * The pause between two looks while waiting for a connection.
 */
const LOOK_AGAIN_MS = 200
const START_PAGE = 'https://www.google.com/'
const NOT_CONNECTED = 'Chrome extension not connected. Load the Tarvio browser extension and keep Chrome running.'

/**
 * Fills the fields of the status while no extension has introduced itself.
 */
const NO_EXTENSION = { browserName: null, extensionVersion: null, extensionId: null, capabilities: [] }

export type ChromeBridgeStatus = {
  connected: boolean
  browserName: string | null
  extensionVersion: string | null
  extensionId: string | null
  capabilities: string[]
  workspaceCount: number
  /** Times in milliseconds, 0 for never. */
  connectedSince: number
  /**
   * Survives a reconnect and is not reset by stop or restart.
   */
  disconnectCount: number
  lastDisconnectAt: number
  lastCommandLatencyMs: number
}

/** What the extension tells of a workspace after each command there. It comes from outside, so any field may be missing. */
export type WorkspaceReply = Record<string, unknown>
/**
 * `active` has no false: a workspace without known tabs is reported as null instead.
 */
export type CachedWorkspaceInfo = { active: true; tabCount: number; currentTitle?: string; currentUrl?: string }

type TabChoice = { tabId?: number | null }
type Target = TabChoice & { selector?: string; text?: string }

type Dependencies = {
  homeFolder: string
  platform: NodeJS.Platform
  system: Pick<SystemHost, 'openAddress'>
  /**
   * Called anew for each command, so the bridge can be built before the local methods exist.
   */
  localMethods: () => Pick<LocalMethods, 'listNames' | 'invokeLocalMethod'>
  now: () => number
  log: (message: string) => void
}

/**
 * Joins a local server, which the extension connects to, with the link that carries commands over
 * that connection. `start` opens the server; once it listens, its port and token go into a config
 * file. An arriving socket is handed to the link, whose hello fills the status. From then on the
 * methods send commands through the link, and replies about a workspace are kept, so that some
 * questions can be answered without asking the browser.
 */
export class ChromeExtensionBridge {
  readonly #dependencies: Dependencies
  /**
   * Made once and kept over a restart, while the server is replaced each time.
   */
  readonly #link: ExtensionLink
  /** The last reply of each workspace. */
  readonly #workspaceCache = new Map<string, WorkspaceReply>()
  #server: ExtensionServer | null = null
  /**
   * Also tells one start from another: a server that begins to listen late compares its own token
   * with this one.
   */
  #token = ''
  #port = 0
  #watchdog: NodeJS.Timeout | undefined
  #onStatusChange: ((change: ChromeBridgeChange) => void) | undefined
  /**
   * Decides what getStatus and the status callback report as connected, whereas isConnected asks
   * the link.
   */
  #hello: ExtensionHello | null = null
  #tabCount = 0
  #connectedSince = 0
  #disconnectCount = 0
  #lastDisconnectAt = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#link = new ExtensionLink({
      ...dependencies,
      // #greet sends a command of its own, and the link does not wait for it.
      onHello: (hello) => void this.#greet(hello),
      onReset: () => this.#forgetExtension(),
    })
  }

  // ---- its life

  start(): void {
    // A second start while a server exists changes nothing.
    if (this.#server) return
    const { log } = this.#dependencies
    const token = randomUUID()
    this.#token = token
    this.#server = new ExtensionServer({
      token,
      isConnected: () => this.isConnected(),
      getStatus: () => this.getStatus(),
      runCommand: (method, params) => this.#runCommand(method, params),
      onListening: (port) => {
        if (this.#token !== token) return // it was stopped meanwhile
        this.#port = port
        log(`HTTP/WebSocket bridge listening on 127.0.0.1:${port}`)
        // Written here and not in `start`, since the port is known only once the server listens.
        this.#writeConfig()
        clearInterval(this.#watchdog)
        // Any earlier timer is cleared first, so one watchdog runs at most. unref keeps the timer
        // from holding the process open.
        this.#watchdog = setInterval(() => this.#restoreConfig(), WATCHDOG_MS).unref()
      },
      onSocket: (socket) => this.#link.attach(socket),
      log,
    })
  }

  stop(): void {
    this.#close('Chrome extension bridge stopped')
    // `force` makes a file that is already gone no error. A restart leaves the file, as the new
    // server writes over it.
    rmSync(getBridgeConfigPath(this.#dependencies.homeFolder), { force: true })
  }

  /** On another port. Answers whether an extension has connected in time. */
  async restart(timeoutMs = 15_000): Promise<boolean> {
    const { log } = this.#dependencies
    log('restart: tearing down bridge server')
    // The old server is closed first, because `start` does nothing while one is set.
    this.#close('Chrome extension disconnected')
    this.start()
    log('restart: waiting for extension connection...')
    const isConnected = await this.waitForConnection(timeoutMs)
    log(isConnected ? 'restart: extension connected' : 'restart: timed out waiting for extension')
    return isConnected
  }

  #close(reason: string) {
    // Left running, the watchdog would find the file missing after `stop` has deleted it and write
    // it again.
    clearInterval(this.#watchdog)
    this.#link.drop(reason)
    this.#server?.close()
    this.#server = null
    this.#port = 0
    // Clearing the token makes a server that starts to listen after this point ignore its own
    // callback.
    this.#token = ''
  }

  #writeConfig() {
    const { homeFolder, now, log } = this.#dependencies
    // A failure is logged and not thrown, so the server keeps running. If the file is still
    // missing, the watchdog tries again within ten seconds.
    try {
      writeBridgeConfig(homeFolder, { port: this.#port, token: this.#token, pid: process.pid, updatedAt: now() })
      log(`bridge config written to ${getBridgeConfigPath(homeFolder)}`)
    } catch (error) {
      log(`FAILED to write bridge config: ${errorMessage(error)}`)
    }
  }

  #restoreConfig() {
    const { homeFolder, log } = this.#dependencies
    // Looks at whether the file exists, not at what it holds.
    if (existsSync(getBridgeConfigPath(homeFolder))) return
    log('config watchdog: bridge-config.json missing — recreating')
    this.#writeConfig()
  }

  // ---- whether the extension is there

  setStatusChangeCallback(run: (change: ChromeBridgeChange) => void): void {
    this.#onStatusChange = run
  }

  getStatus(): ChromeBridgeStatus {
    return {
      connected: this.#hello !== null,
      ...(this.#hello ?? NO_EXTENSION),
      workspaceCount: this.#workspaceCache.size,
      connectedSince: this.#connectedSince,
      disconnectCount: this.#disconnectCount,
      lastDisconnectAt: this.#lastDisconnectAt,
      lastCommandLatencyMs: this.#link.lastCommandLatency,
    }
  }

  isConnected(): boolean {
    return this.#link.isOpen
  }

  async waitForConnection(timeoutMs = 10_000): Promise<boolean> {
    const deadline = this.#dependencies.now() + timeoutMs
    // The loop may end on the deadline just as a connection has come in, so the state is asked
    // once more afterwards. A timeout of 0 answers at once.
    while (!this.isConnected() && this.#dependencies.now() < deadline) await wait(LOOK_AGAIN_MS)
    return this.isConnected()
  }

  /** Starts the browser where it may not be running. */
  async ensureConnected(timeoutMs = 12_000): Promise<void> {
    if (this.isConnected()) return
    await this.#launchBrowser()
    // The launch does not report its failure, so a browser that could not be started shows up
    // here, once the time has run out.
    if (!(await this.waitForConnection(timeoutMs))) throw new Error(NOT_CONNECTED)
  }

  async #launchBrowser() {
    const { platform, system } = this.#dependencies
    // The app's own variables are not handed down to the browser and its child processes.
    const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('TARVIO_')))
    // Resolves on an error as well, so a missing program does not end the attempt to connect.
    const run = (program: string, args: string[]) =>
      new Promise<void>((done) => execFile(program, args, { env }, () => done()))
    // On Windows `start` is built into the command shell and is no program of its own, hence `cmd
    // /c`. Elsewhere a web page is opened, which brings up the browser set for addresses.
    if (platform === 'darwin') await run('open', ['-a', 'Google Chrome'])
    else if (platform === 'win32') await run('cmd', ['/c', 'start', 'chrome'])
    else await system.openAddress(outsideAddress(START_PAGE)).catch(() => {})
  }

  /**
   * Reports twice: at once, so that nobody waits for the tabs, and again when their number is
   * known. If the list cannot be had, the extension still counts as connected.
   */
  async #greet(hello: ExtensionHello) {
    this.#hello = hello
    this.#connectedSince = this.#dependencies.now()
    this.#dependencies.log(`extension connected: ${hello.browserName} ${hello.extensionVersion ?? ''}`.trimEnd())
    this.#broadcastStatus()
    const reply = await this.sendCommand('list_all_tabs').catch(() => null)
    if (!isRecord(reply) || !Array.isArray(reply.tabs)) return
    this.#tabCount = reply.tabs.length
    this.#broadcastStatus()
  }

  /**
   * The cached replies describe tabs as the lost connection knew them, so they must not answer for
   * the next one.
   */
  #forgetExtension() {
    this.#hello = null
    this.#workspaceCache.clear()
    this.#tabCount = 0
    this.#connectedSince = 0
    this.#disconnectCount++
    this.#lastDisconnectAt = this.#dependencies.now()
    this.#broadcastStatus()
  }

  #broadcastStatus() {
    // Nothing is kept for a callback that is set later; it hears from the next change on.
    this.#onStatusChange?.({ connected: this.#hello !== null, tabCount: this.#tabCount })
  }

  // ---- commands

  sendCommand(method: string, params?: object, timeoutMs?: number): Promise<unknown> {
    return this.#link.send(method, params, timeoutMs)
  }

  #runCommand(method: string, params: Record<string, unknown>): unknown {
    const localMethods = this.#dependencies.localMethods()
    // A local method wins over a command of the same name in the extension.
    const isLocal = localMethods.listNames().includes(method)
    return isLocal ? localMethods.invokeLocalMethod(method, params) : this.sendCommand(method, params)
  }

  /** These three answer failures as records and never fail. */
  listAllTabs = () => this.#askForPages('list_all_tabs')
  readTab = (tabId: number) => this.#askForPages('read_tab', { tabId })
  screenshotTab = (tabId: number) => this.#askForPages('screenshot_tab', { tabId })

  async #askForPages(method: string, params?: object): Promise<unknown | BridgeErrorRecord> {
    try {
      return await this.sendCommand(method, params)
    } catch (error) {
      const failure = toBridgeError(error)
      // Other kinds, such as a missing tab, would fail again and are answered at once. A message
      // that fits no sign counts as BRIDGE_DISCONNECTED and therefore gets the second attempt too.
      if (failure.code !== 'BRIDGE_DISCONNECTED' && failure.code !== 'TIMEOUT') return failure
    }
    await wait(RETRY_AFTER_MS)
    // The second failure is final and becomes a record, whatever its kind.
    return this.sendCommand(method, params).catch((error) => toBridgeError(error))
  }

  listSiteRules = () => this.sendCommand('list_site_rules')
  addSiteRule = (pattern: string, effect = 'block') => this.sendCommand('add_site_rule', { pattern, effect })
  removeSiteRule = (pattern: string) => this.sendCommand('remove_site_rule', { pattern })
  checkSitePermission = (url: string) => this.sendCommand('check_site_permission', { url })

  // ---- in the workspace of a chat or an agent

  ensureWorkspace = (owner: WorkspaceOwner, url?: string) => this.#act('ensure_workspace', owner, url ? { url } : {})
  openTab = (owner: WorkspaceOwner, url: string, active = false) => this.#act('open_tab', owner, { url, active })
  navigate = (owner: WorkspaceOwner, url: string, tabId?: number | null) =>
    this.#act('navigate', owner, { url, tabId: tabId ?? null })
  focusTab = (owner: WorkspaceOwner, tabId: number) => this.#act('focus_tab', owner, { tabId })
  closeTab = (owner: WorkspaceOwner, tabId?: number | null) => this.#act('close_tab', owner, { tabId: tabId ?? null })

  /**
   * These go through #look because they change nothing in the page. Commands that change something
   * use #act and are sent once: a click whose answer got lost may have taken place.
   */
  getTabsContext = (owner: WorkspaceOwner) => this.#look('tabs_context', owner)
  getDomSnapshot = (owner: WorkspaceOwner, tabId?: number | null) =>
    this.#look('dom_snapshot', owner, { tabId: tabId ?? null })
  readPage = (owner: WorkspaceOwner, tabId?: number | null, skip = 0) =>
    this.#look('read_page', owner, { tabId: tabId ?? null, skip })
  listElements = (owner: WorkspaceOwner, tabId?: number | null) =>
    this.#look('list_elements', owner, { tabId: tabId ?? null })

  click = (owner: WorkspaceOwner, target: Target) => this.#act('click', owner, describeTarget(target))
  /**
   * The text to type does not pass through describeTarget, which would turn an empty text into
   * null.
   */
  type(owner: WorkspaceOwner, { text = '', clear, submit, ...target }: Target & { clear?: boolean; submit?: boolean }) {
    const { selector, tabId } = describeTarget(target)
    return this.#act('type', owner, { selector, text, clear: clear === true, submit: submit === true, tabId })
  }
  select(owner: WorkspaceOwner, { value, optionText, ...target }: Target & { value?: string; optionText?: string }) {
    const { selector, text, tabId } = describeTarget(target)
    // An option may well have an empty value, so `??` keeps it, whereas an empty option text names
    // nothing and becomes null.
    return this.#act('select', owner, { selector, text, value: value ?? null, optionText: optionText || null, tabId })
  }
  scroll(
    owner: WorkspaceOwner,
    { direction, amount = 500, ...target }: Target & { direction: 'up' | 'down'; amount?: number },
  ) {
    return this.#act('scroll', owner, { direction, amount, ...describeTarget(target) })
  }
  waitFor(owner: WorkspaceOwner, { timeout = 3_000, ...target }: Target & { timeout?: number }) {
    const { selector, text, tabId } = describeTarget(target)
    // The command gets five seconds more than the wait, so the extension can still answer that
    // nothing appeared: 3000 gives 8000. The cap holds it at 15000, reached from a wait of 10000
    // on.
    return this.#act('wait_for', owner, { selector, text, timeout, tabId }, Math.min(timeout + 5_000, 15_000))
  }

  async closeWorkspace(owner: WorkspaceOwner): Promise<unknown> {
    const workspace = normalizeWorkspace(owner)
    // Sent directly and not through #act, which could store the reply of a workspace that is just
    // being closed.
    const result = await this.sendCommand('close_workspace', { workspace })
    // Reached only when the command has succeeded; after a failure the workspace stays known.
    this.#workspaceCache.delete(workspace.key)
    return result
  }

  /** Without asking the extension. */
  getCachedWorkspaceInfo(owner: WorkspaceOwner): CachedWorkspaceInfo | null {
    const tabs = this.#workspaceCache.get(chromeWorkspaceKey(owner))?.tabs
    const known = Array.isArray(tabs) ? tabs.filter(isRecord) : []
    // As in the trace, the first tab stands in where none is marked as active.
    const current = known.find(({ active }) => active) ?? known[0]
    if (!current) return null
    return {
      active: true,
      tabCount: known.length,
      ...(isText(current.title) && { currentTitle: current.title }),
      ...(isText(current.url) && { currentUrl: current.url }),
    }
  }

  async #act(method: string, owner: WorkspaceOwner, params: object = {}, timeoutMs?: number): Promise<unknown> {
    const workspace: ChromeWorkspace = normalizeWorkspace(owner)
    const reply = await this.sendCommand(method, { workspace, ...params }, timeoutMs)
    // Replies without tabs or a workspace key do not describe the workspace, and storing one would
    // wipe out what is known of its tabs.
    if (isRecord(reply) && (Array.isArray(reply.tabs) || reply.workspaceKey)) {
      this.#workspaceCache.set(workspace.key, reply)
    }
    return reply
  }

  /** Whoever only looks may look twice. */
  async #look(method: string, owner: WorkspaceOwner, params?: object): Promise<unknown> {
    try {
      return await this.#act(method, owner, params)
    } catch (error) {
      const message = errorMessage(error)
      // Only a broken or slow connection is worth another try; a message such as "Element not
      // found" goes straight to the caller.
      if (!/disconnected|timed out|not connected|send failed/.test(message)) throw error
      this.#dependencies.log(`retrying read-only workspace command ${method} after error: ${message}`)
    }
    // Gives the extension a second to come back. The attempt after it is the last, and its failure
    // is thrown.
    await wait(RETRY_AFTER_MS)
    return this.#act(method, owner, params)
  }
}

function describeTarget({ selector, text, tabId }: Target) {
  // Empty texts count as not given, but a tab id of 0 is kept, since `??` replaces just null and
  // undefined.
  return { selector: selector || null, text: text || null, tabId: tabId ?? null }
}
