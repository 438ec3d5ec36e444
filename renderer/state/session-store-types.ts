/**
 * All that the session store holds and does: the chat tabs of the overlay, what is chosen in it and which of its panels is
 * open. Views take single fields with a selector; `session-selectors.ts` has those that they share.
 */
import type { AssistantMode, EnrichedError, NormalizedEvent } from '../../window-bridge/chat.ts'
import type { ChatMode, SessionTab, TabAttachment, TabStatus } from './session-tab.ts'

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

export type ConnectorSummary = {
  id: string
  connected: boolean
  /** The tokens themselves stay in the main process. */
  accessToken: string | null
  refreshToken: null
  connectedAt: number | null
  tokenExpiresAt: number | null
  userEmail?: string
  displayName?: string
  iconUrl?: string
}

export type McpServerStatus = {
  serverId: string
  status: 'connecting' | 'connected' | 'error' | 'not-connected'
  retryCount?: number
  toolCount?: number
  error?: { message: string } | null
}

/** A window of another program that prompts carry as context. */
export type WindowContext = {
  id: number
  ownerName: string
  ownerPID: number
  title: string
  iconBase64: string | null
}

/** A tab of the user's own browser that prompts carry as context. */
export type TabContext = { tabId: number; url: string; title: string; favIconUrl?: string }

export type LocalModel = { name: string }
export type PullProgress = { status: string; total?: number; completed?: number; error?: string }

export type InstalledOrb = {
  manifest: { id: string }
  installedAt: number
  enabled: boolean
  settingValues: Record<string, unknown>
  panelOpen: boolean
}
export type OrbSlot = 'slot1' | 'slot2' | 'slot3' | 'slot4'

export type LikeState = { liked: boolean; count: number; updatedAt: number }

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
  /** These four are about the active tab. */
  addAttachments(attachments: TabAttachment[]): void
  removeAttachment(attachmentId: string): void
  clearAttachments(): void
  addSystemMessage(content: string): void
  setChatMode(mode: ChatMode): void
  buildYourOwn(): void
  setPreferredModel(model: string | null): void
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
  /** These two do nothing but say so while the active tab is busy. */
  editAndResend(messageId: string, newContent: string): void
  switchBranch(messageId: string, index: number): void
}

export type RunActions = {
  /** Streamed text comes in as `tab-events.ts` joins it: once for each frame. */
  handleNormalizedEvent(tabId: string, event: NormalizedEvent): void
  handleStatusChange(tabId: string, status: TabStatus): void
  handleError(tabId: string, error: EnrichedError): void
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
  loadPersistedConversations(): Promise<void>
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
  closeOrbPanel(): void
  openBrowserPanel(agentId: string, agentName: string): void
  openBrowserPanelForRun(agentId: string, agentName: string, runId: string): void
  closeBrowserPanel(): void
  consumeBrowserPanelInitialRunId(): string | null
}

/** What the next prompt shows of other programs. */
export type ContextState = {
  selectedWindowContexts: WindowContext[]
  selectedTabContexts: TabContext[]
  /** The user's browser is connected through its extension. */
  chromeBridgeConnected: boolean
}

export type ContextActions = {
  toggleWindowContext(window: WindowContext): void
  clearWindowContexts(): void
  toggleTabContext(tab: TabContext): void
  clearTabContexts(): void
  pruneStaleTabs(liveTabs: Pick<TabContext, 'tabId' | 'url'>[]): void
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
  setGhostMode(hidden: boolean): Promise<void>
  setPermissionMode(mode: string): void
  capturePin(): Promise<void>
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
  OverlayActions
