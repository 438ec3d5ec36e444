/** The browsers of all agents. Each agent has at most one; its tabs are kept and come back after a restart. */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { AppWindow, BrowserHost, Off } from '../../../desktop/desktop-shell.ts'
import type { BrowserControlMode, EmbeddedBrowserState } from '../../../window-bridge/browser.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText, listOf, recordOf } from '../../../window-bridge/shapes.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { OrganisationMemories } from '../../memory/index.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import type { BrowserToolResult } from './action-result.ts'
import { BrowserActions } from './browser-actions.ts'
import { BrowserRecordings } from './browser-recordings.ts'
import { ConfirmationGate } from './confirmation-gate.ts'
import { Confirmations } from './confirmations.ts'
import { EmbeddedBrowserSession, partitionOf, type SavedBrowser } from './embedded-browser-session.ts'
import { PageQuestions } from './page-questions.ts'
import type { Params } from './targeted-actions.ts'
import { ToolService } from './tool-service.ts'
import type { Clipboard } from './user-input.ts'

type Dependencies = {
  browsers: BrowserHost
  clipboard: Clipboard
  /** The folder of all agents of the account. */
  locateAgents: () => string
  /** The device's, not that of an account. */
  deviceFolder: string
  /** Undefined for the main chat, which is no agent. */
  getAgentConfig: (agentId: string) => BrowsingAgent | undefined
  /** Whether the browser of the agent may show the file at this address. */
  mayShowFile: (agentId: string, url: string) => boolean
  /** Whether a coding CLI is answering in this tab of the main chat. */
  isCliAtWork: (chatTabId: string) => boolean
  organisationMemories: Pick<OrganisationMemories, 'memoryService'>
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  broadcastToWindows: PushToPages
  sendToMainWindow: PushToPages
  now: () => number
  log: (message: string) => void
}
export type BrowsingAgent = { orgId: string; model: string; color: string }
/** `ready` when its first tabs are open. */
type OpenBrowser = { session: EmbeddedBrowserSession; folder: string; ready: Promise<void>; isReady: boolean }

const isSavedBrowser = recordOf<Pick<SavedBrowser, 'tabs' | 'activeTabIndex'>>({
  tabs: listOf(recordOf({ url: isText, title: isText })),
  activeTabIndex: isNumber,
})

export class EmbeddedBrowserManager {
  readonly #dependencies: Dependencies
  readonly #open = new Map<string, OpenBrowser>()
  /** By agent; each window with what ends the wait for its closing. */
  readonly #watchers = new Map<string, Map<AppWindow, Off>>()
  readonly #actions: BrowserActions
  readonly #toolService: ToolService
  readonly confirmations: Confirmations
  readonly recordings: BrowserRecordings
  #shownAgentId: string | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const locateAgentDir = (agentId: string) => this.#locateAgentDir(agentId)
    this.confirmations = new Confirmations(dependencies.now)
    this.recordings = new BrowserRecordings({ ...dependencies, locateAgentDir })
    this.#actions = new BrowserActions({
      ...dependencies,
      browsers: this,
      gate: new ConfirmationGate({ ...dependencies, confirmations: this.confirmations }),
      recordings: this.recordings,
      pageQuestions: new PageQuestions(dependencies),
      locateAgentDir,
    })
    this.#toolService = new ToolService({ ...dependencies, folder: dependencies.deviceFolder, browsers: this })
  }

  // ---- agents at work

  beginRun(agentId: string): void {
    this.#actions.beginRun(agentId)
  }

  recordSuccessfulTaskCompletion(agentId: string, orgId: string, taskId: string, task: string): void {
    this.#actions.recordSuccessfulTaskCompletion(agentId, orgId, taskId, task)
  }

  /** A failed action is a result, not an error. */
  executeToolAction(agentId: string, agentName: string, action: string, params: Params): Promise<BrowserToolResult> {
    return this.#actions.executeToolAction(agentId, agentName, action, params)
  }

  startHttpService(): Promise<{ port: number }> {
    return this.#toolService.start()
  }

  // ---- browsers

  getSession(agentId: string): EmbeddedBrowserSession | null {
    return this.#open.get(agentId)?.session ?? null
  }

  /** With the tabs that it had, or one at the start page. Two who ask at the same time get the same one. */
  async createBrowser(agentId: string, agentName: string): Promise<EmbeddedBrowserSession> {
    const browser = this.#open.get(agentId) ?? this.#openBrowser(agentId, agentName)
    await browser.ready
    await browser.session.bringBack()
    return browser.session
  }

  /** Once its first tabs are open; null where the agent has none. */
  async getOpenSession(agentId: string): Promise<EmbeddedBrowserSession | null> {
    const browser = this.#open.get(agentId)
    await browser?.ready
    return browser?.session ?? null
  }

  #openBrowser(agentId: string, agentName: string): OpenBrowser {
    const { getAgentConfig, mayShowFile, log } = this.#dependencies
    const folder = this.#locateAgentDir(agentId)
    const session = new EmbeddedBrowserSession({
      ...this.#dependencies,
      agentId,
      agentName,
      orgId: getAgentConfig(agentId)?.orgId ?? null,
      onFrame: (jpeg) => this.#sendFrame(agentId, jpeg),
      onTabsChanged: () => this.keepState(agentId),
      mayShowFile: (url) => mayShowFile(agentId, url),
    })
    const openTabs = async () => {
      const saved = readJsonFile(join(folder, 'browser-state.json'))
      if (saved.ok && isRecord(saved.value) && isSavedBrowser(saved.value) && saved.value.tabs.length > 0) {
        log(`Restoring ${saved.value.tabs.length} tabs for agent ${agentId}`)
        await session.restore(saved.value)
      } else await session.createTab()
      session.setWatched(this.#isWatched(agentId))
      log(`Browser created for agent "${agentName}"`)
    }
    const browser: OpenBrowser = { session, folder, ready: openTabs(), isReady: false }
    this.#open.set(agentId, browser)
    // What failed to open is tried anew by the next call; its tabs stay as they were saved.
    browser.ready.then(
      () => {
        browser.isReady = true
      },
      () => this.#forget(agentId, browser),
    )
    return browser
  }

  /** Its tabs don't come back. */
  destroyBrowser(agentId: string): void {
    const browser = this.#open.get(agentId)
    this.confirmations.clearConfirmationTokensForAgent(agentId)
    this.#actions.forgetAgent(agentId)
    if (!browser) return
    this.recordings.endRecordingRun(agentId)
    this.#forget(agentId, browser)
    rmSync(join(browser.folder, 'browser-state.json'), { force: true })
    this.#dependencies.log(`Browser destroyed for agent ${agentId}`)
  }

  /** With all that it has stored in these organisations, such as sign-ins: the agent is deleted. */
  async deleteBrowser(agentId: string, orgIds: readonly string[]): Promise<void> {
    this.destroyBrowser(agentId)
    await Promise.all(orgIds.map((orgId) => this.#dependencies.browsers.remove(partitionOf(agentId, orgId))))
  }

  #forget(agentId: string, browser: OpenBrowser) {
    if (this.#open.get(agentId) !== browser) return
    this.#open.delete(agentId)
    if (this.#shownAgentId === agentId) this.#shownAgentId = null
    browser.session.destroy()
  }

  /** Saves their tabs first. Waits for nothing, so that the next account finds none of them. */
  closeAllBrowsers(): void {
    for (const [agentId, browser] of this.#open) {
      this.saveTabs(agentId)
      this.recordings.endRecordingRun(agentId)
      this.#forget(agentId, browser)
      this.#actions.forgetAgent(agentId)
    }
  }

  destroyAll(): void {
    this.#toolService.close()
    this.closeAllBrowsers()
  }

  // ---- what is kept, and what the pages are told

  keepState(agentId: string): void {
    this.saveTabs(agentId)
    void this.broadcastState(agentId)
  }

  saveTabs(agentId: string): void {
    const browser = this.#open.get(agentId)
    // One that is still opening its tabs would save only some of them.
    if (!browser?.isReady) return
    try {
      const state = JSON.stringify(browser.session.serialize(), null, 2)
      writeFileAtomically(join(browser.folder, 'browser-state.json'), state)
    } catch (error) {
      this.#dependencies.log(`Failed to persist state for ${agentId}: ${errorMessage(error)}`)
    }
  }

  #locateAgentDir(agentId: string): string {
    if (!isFileName(agentId)) throw new Error(`Invalid agent id: ${agentId}`)
    return join(this.#dependencies.locateAgents(), agentId)
  }

  async getState(agentId: string): Promise<EmbeddedBrowserState | null> {
    const session = this.getSession(agentId)
    return session && { ...(await session.getSessionState()), visible: this.#shownAgentId === agentId }
  }

  async broadcastState(agentId: string): Promise<EmbeddedBrowserState | null> {
    const state = await this.getState(agentId)
    if (state) this.#dependencies.sendToMainWindow('tarvio:eb-state-changed', state)
    return state
  }

  async showBrowser(agentId: string): Promise<void> {
    if (!this.getSession(agentId)) return
    this.#shownAgentId = agentId
    await this.broadcastState(agentId)
  }

  hideBrowser(): void {
    this.#shownAgentId = null
  }

  async setControlMode(agentId: string, mode: BrowserControlMode): Promise<void> {
    this.getSession(agentId)?.setControlMode(mode)
    await this.broadcastState(agentId)
  }

  // ---- pictures for those who watch

  watch(agentId: string, window: AppWindow): void {
    const watchers = this.#watchers.get(agentId) ?? new Map<AppWindow, Off>()
    this.#watchers.set(agentId, watchers)
    if (watchers.has(window)) return
    watchers.set(
      window,
      window.on('closed', () => this.unwatch(agentId, window)),
    )
    this.getSession(agentId)?.setWatched(true)
  }

  unwatch(agentId: string, window: AppWindow): void {
    const watchers = this.#watchers.get(agentId)
    watchers?.get(window)?.()
    watchers?.delete(window)
    if (this.#isWatched(agentId)) return
    this.#watchers.delete(agentId)
    this.getSession(agentId)?.setWatched(false)
  }

  #isWatched(agentId: string): boolean {
    return (this.#watchers.get(agentId)?.size ?? 0) > 0
  }

  #sendFrame(agentId: string, jpeg: Buffer) {
    const watchers = this.#watchers.get(agentId)
    if (!watchers?.size) return
    const dataUrl = toDataUrl(jpeg)
    for (const window of watchers.keys()) window.push('tarvio:eb-frame-update', { agentId, dataUrl })
  }

  /** What the active tab looks like now; null when there is none. */
  async getPicture(agentId: string, quality: number, width?: number): Promise<string | null> {
    const jpeg = await this.getSession(agentId)?.capture(quality, width)
    return jpeg ? toDataUrl(jpeg) : null
  }
}

function toDataUrl(jpeg: Buffer): string {
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`
}
