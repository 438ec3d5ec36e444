/**
 * All that the session store holds and does: the chat tabs of the overlay, what is chosen in it and which of its panels is
 * open. Views take single fields with a selector; `session-selectors.ts` has those that they share.
 */
import type { AssistantMode, EnrichedError, NormalizedEvent, TabStatus } from '../../window-bridge/chat.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { LikeState } from '../../window-bridge/likes.ts'
import type { MarketplaceItem } from '../../window-bridge/marketplace.ts'
import type { McpServerStatus } from '../../window-bridge/mcp-servers.ts'
import type { OrbManifest } from '../../window-bridge/orbs.ts'
import type { BrowserTab, OpenWindow, TabAttachment } from '../../window-bridge/prompt-context.ts'
import type { ChatMode, SessionTab } from './session-tab.ts'

// ---- what is kept beside the tabs

/** Facts of this installation and of who is signed in. */
export type StaticInfo = {
  version: string
  email: string | null
  name: string | null
  pictureUrl: string | null
  projectPath: string
  homePath: string
}

export type InstalledOrb = {
  manifest: OrbManifest
  installedAt: number
  enabled: boolean
  settingValues: Record<string, unknown>
  panelOpen: boolean
}
export type OrbInstallation = Omit<InstalledOrb, 'settingValues' | 'panelOpen'> &
  Partial<Pick<InstalledOrb, 'settingValues' | 'panelOpen'>>
export type OrbSlot = 'slot1' | 'slot2' | 'slot3' | 'slot4'

export type Pin = { id: string }

// ---- the store

export type TabState = {
  /** In the order of the strip. */
  tabs: SessionTab[]
  activeTabId: string
  /**
   * What answers say so far, by message id, while they are being written. Only this changes with each frame of streamed
   * text; `tabs` stays the same until something else happens in the tab.
   */
  liveAnswers: Readonly<Record<string, string>>
  /** The conversation area of the card is open. */
  isExpanded: boolean
  staticInfo: StaticInfo | null
  assistantMode: AssistantMode
  chatMode: ChatMode
  /** Of the modes `chat` and `build`, and of `code` for a model of Ollama. */
  preferredModel: string | null
  claudeCodeModel: string
  claudeCodePermissions: string
  codexModel: string
  codexPermissions: string
  geminiModel: string
  geminiPermissions: string
}

export type TabActions = {
  /** For the start of the page: learns where it runs, and has the main process serve its tab. */
  registerFirstTab(): Promise<void>
  /** Answers the new tab's id. */
  createTab(): Promise<string>
  /** Opens or closes the card when the tab is the active one already. */
  selectTab(tabId: string): void
  toggleExpanded(): void
  closeTab(tabId: string): void
  /** Empties the active tab. Its stored conversation stays. */
  clearTab(): void
  /** These three are about the active tab's folders. */
  setBaseDirectory(path: string): void
  addDirectory(path: string): void
  removeDirectory(path: string): void
  /** Files that take their time belong to the tab that was active when the user gave them. */
  addAttachments(attachments: TabAttachment[], tabId?: string): void
  /** These three are about the active tab. */
  removeAttachment(attachmentId: string): void
  clearAttachments(): void
  addSystemMessage(content: string, isNews?: boolean): void
  setChatMode(mode: ChatMode): void
  buildYourOwn(): void
  setPreferredModel(model: string | null): void
  /** For a model that is gone: no tab asks it again. */
  forgetModel(model: string): void
  setAssistantMode(mode: AssistantMode): void
  togglePlanMode(tabId: string): void
  setPlanMode(tabId: string, planMode: SessionTab['planMode']): void
  dismissPermissionDenied(tabId: string): void
}

export type SendingActions = {
  /**
   * Sends a prompt from the active tab, with what is attached to it. A prompt sent once more brings the attachments of
   * its message. How it goes shows in the tab.
   */
  sendMessage(prompt: string, projectPath?: string, attachments?: TabAttachment[]): Promise<void>
  /** Sends the active tab's last prompt once more. */
  retryPrompt(): Promise<void>
  /** These two do nothing but say so while the active tab is busy. */
  editAndResend(messageId: string, newContent: string): void
  switchBranch(messageId: string, index: number): void
}

export type RunActions = {
  /** Streamed text comes in as `tab-events.ts` joins it: once for each frame. */
  handleNormalizedEvent(tabId: string, event: NormalizedEvent): void
  handleStatusChange(tabId: string, status: TabStatus, note?: string): void
  handleError(tabId: string, error: EnrichedError): void
  /** For a run whose end was never reported. */
  endLostRun(tabId: string, status: 'completed' | 'failed'): void
  /** Stops the tab's run, and also a prompt that is still being put together, of which the backend knows nothing. */
  stopTab(tabId: string): void
  respondPermission(tabId: string, questionId: string, optionId: string): void
  resolvePendingPlan(
    tabId: string,
    decision: 'approved' | 'declined' | 'switched',
    target?: { targetChatMode?: ChatMode; targetModel?: string },
  ): Promise<void>
}

export type ConversationActions = {
  /** Opens a stored conversation in a tab and answers the tab's id. */
  resumeSession(conversationId: string, title: string | null, projectPath?: string): Promise<string>
  /** For the start of the page: nobody could see or stop a run that goes on from before it was loaded anew. */
  reopenRunning(): Promise<void>
  loadPersistedConversations(): Promise<void>
  /** For the end of the page: stores at once what has changed in any tab. */
  persistAll(): void
}

/** The panels beside the card, of which one is open at a time, and the two popovers. */
export type PanelState = {
  connectorsPopoverOpen: boolean
  tabConnectorOpen: boolean
  /** The dashboard. */
  marketplaceOpen: boolean
  skillsMarketplaceOpen: boolean
  connectorMarketplaceOpen: boolean
  pinsOpen: boolean
  orbManagerOpen: boolean
  orbCreatorOpen: boolean
  activeOrbPanel: string | null
  browserPanelOpen: boolean
  browserPanelAgentId: string | null
  browserPanelAgentName: string | null
  browserPanelInitialRunId: string | null
}

export type PanelActions = {
  toggleMarketplace(): void
  closeMarketplace(): void
  toggleConnectorsPopover(): void
  closeConnectorsPopover(): void
  toggleTabConnector(): void
  closeTabConnector(): void
  toggleSkillsMarketplace(): void
  closeSkillsMarketplace(): void
  openConnectorMarketplace(): void
  closeConnectorMarketplace(): void
  togglePins(): void
  closePins(): void
  toggleOrbManager(): void
  closeOrbManager(): void
  openOrbCreator(): void
  closeOrbCreator(): void
  openBrowserPanel(agentId: string, agentName: string): void
  openBrowserPanelForRun(agentId: string, agentName: string, runId: string): void
  closeBrowserPanel(): void
  consumeBrowserPanelInitialRunId(): string | null
}

/** What the next prompt shows of other programs. */
export type ContextState = {
  selectedWindowContexts: OpenWindow[]
  selectedTabContexts: BrowserTab[]
  /** The user's browser is connected through its extension. */
  chromeBridgeConnected: boolean
}

export type ContextActions = {
  toggleWindowContext(window: OpenWindow): void
  clearWindowContexts(): void
  toggleTabContext(tab: BrowserTab): void
  clearTabContexts(): void
  pruneStaleTabs(liveTabs: Pick<BrowserTab, 'tabId' | 'url'>[]): void
  pruneDeadWindows(): Promise<void>
  setChromeBridgeConnected(connected: boolean): void
}

export type OverlayState = {
  /** Screenshots and shared screens do not show the overlay. */
  ghostMode: boolean
  permissionMode: string
  /** A screenshot for the active tab is being taken. */
  pinCapturing: boolean
}

export type OverlayActions = {
  initStaticInfo(): Promise<void>
  /** In the browser. */
  signInToTarvio(): Promise<{ success: boolean; error?: string }>
  setGhostMode(hidden: boolean): Promise<void>
  setPermissionMode(mode: string): void
  /** Answers why there is no picture; null when there is one, or the user gave it up. */
  capturePin(): Promise<string | null>
}

/** Services that the user connected. */
export type ConnectionState = {
  connectors: ConnectorState[]
  /** Pipedream may have listed them before they were cut off. */
  userDisconnectedIds: ReadonlySet<string>
  /** By the server's id. */
  mcpStatusById: Readonly<Record<string, McpServerStatus>>
  /** null until it was asked for. */
  geminiMcpEnabled: boolean | null
}

export type ConnectionActions = {
  /** Takes what the main process tells of all connectors, or of some. */
  hydrateConnectors(connectors: ConnectorState[]): void
  setConnectorState(connector: ConnectorState): void
  /** Answers whether the browser was asked to open. */
  initiateConnect(connectorId: string): Promise<boolean>
  /**
   * Cuts a service or app off, whoever connects it. It shows at once, and shows as connected again when it could not be
   * cut off.
   */
  disconnectConnector(connectorId: string): Promise<void>
  /** Asks what Pipedream connects. While that can't be told, all stays as it is. */
  syncPipedreamConnectors(): Promise<void>
  hydrateMcpStatus(servers: McpServerStatus[]): void
  applyMcpStatus(server: McpServerStatus): void
  retryMcp(serverId: string): Promise<void>
  enableGeminiMcp(): Promise<boolean>
}

export type OrbState = {
  installedOrbs: InstalledOrb[]
  orbQuickSlots: Readonly<Record<OrbSlot, string | null>>
  /** Each new orb that wants more than its own panel: the user decides whether it is installed. The first is asked about. */
  orbQuestions: { manifest: OrbManifest; answer: (isAllowed: boolean) => void }[]
}

export type OrbBuildingActions = {
  /** The user describes an orb in the chat, or `prompt` does. */
  buildOrb(prompt?: string): Promise<void>
  /** What the user writes in the active tab is an ordinary prompt again. */
  endOrbWish(): void
  answerOrbQuestion(isAllowed: boolean): void
  /** For a page that was loaded anew while orbs were being written. */
  reopenOrbOrders(): Promise<void>
}

export type OrbActions = {
  /** A new orb takes the first free slot. One that is there already keeps its settings. */
  installOrb(orb: OrbInstallation): void
  uninstallOrb(orbId: string): void
  toggleOrb(orbId: string): void
  updateOrbSetting(orbId: string, key: string, value: unknown): void
  openOrbPanel(orbId: string): void
  closeOrbPanel(): void
  assignOrbToSlot(orbId: string): void
  removeOrbFromSlot(slot: OrbSlot): void
  swapOrbSlots(slot: OrbSlot, other: OrbSlot): void
}

/** What the panels of pins and of the marketplace show. */
export type CollectionState = {
  /** Newest first. */
  pins: Pin[]
  pinsFilter: string
  pinsSearch: string
  marketplaceSearch: string
  marketplaceFilter: string
  /** By the item's id. */
  likes: Readonly<Record<string, LikeState>>
}

export type CollectionActions = {
  addPin(pin: Pin): void
  removePin(pinId: string): void
  setPinsFilter(filter: string): void
  setPinsSearch(search: string): void
  setMarketplaceSearch(search: string): void
  setMarketplaceFilter(filter: string): void
  loadLikes(): Promise<void>
}

export type PluginInstallState = 'not_installed' | 'installing' | 'installed' | 'failed'

/** Skills, plugins, commands and MCP servers that the user can bring in. */
export type MarketplaceState = {
  marketplaceCatalog: readonly MarketplaceItem[]
  marketplaceLoading: boolean
  marketplaceError: string | null
  /** Of folders and plugins. */
  marketplaceInstalledNames: readonly string[]
  /** By the item's id. */
  marketplacePluginStates: Readonly<Record<string, PluginInstallState>>
  /** By item, why it could not be installed or removed. */
  marketplaceFailures: Readonly<Record<string, string>>
}

export type MarketplaceActions = {
  loadMarketplace(forceRefresh?: boolean): Promise<void>
  installMarketplacePlugin(item: MarketplaceItem): Promise<void>
  uninstallMarketplacePlugin(item: MarketplaceItem): Promise<void>
  /** Agents of the catalogue can be liked too. */
  toggleLike(itemId: string): Promise<void>
}

export type SessionState = TabState &
  TabActions &
  SendingActions &
  RunActions &
  ConversationActions &
  PanelState &
  PanelActions &
  ContextState &
  ContextActions &
  OverlayState &
  OverlayActions &
  ConnectionState &
  ConnectionActions &
  OrbState &
  OrbActions &
  OrbBuildingActions &
  CollectionState &
  CollectionActions &
  MarketplaceState &
  MarketplaceActions
