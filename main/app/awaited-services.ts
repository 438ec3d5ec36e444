/**
 * What the frame calls of services that are still to be built, each with just those members. When a service comes, its
 * interface goes from here, `services.ts` creates the real one, and the compiler checks the frame's calls against it.
 */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { ChromeBridgeStatus } from '../../window-bridge/browser.ts'
import type { ConnectorState, McpServerStatus } from '../../window-bridge/connectors.ts'
import type { OpenWindow } from '../../window-bridge/prompt-context.ts'
import type { Result } from '../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../window-bridge/server-mode.ts'
import type { SkillStatus } from '../../window-bridge/skills.ts'
import type { ConnectedContext, TarvioEngine } from '../engine/index.ts'
import type { CliDispatcher } from './cli-dispatcher.ts'

// ---- channels
export interface ChannelSeeder {
  runBackfillIfNeeded(): Promise<{ ran: boolean; orgsSeeded: number; divisionsSeeded: number; agentsJoined: number }>
}
/** Each of them opens the file of the mounted account again at its next use. */
export interface ChannelDatabases {
  closeChannelStore(): void
  closeChannelFiles(): void
  closeAgentActiveTaskStore(): void
  closeAgentEventBus(): void
}
export interface ChatReadStateStore {
  onChange(run: (state: unknown) => void): void
  reset(): void
}
export interface ChannelAgentNames {
  setChannelAgentNameResolver(resolver: { getNameById(agentId: string): string | null }): void
}
export interface ChannelFileWatcher {
  closeAll(): void
}
export interface ExternalChannels {
  hasExternalChannelAccounts(): boolean
  /** Calls back when the messaging daemon has stored something new, until the returned function is called. */
  watchForChanges(databasePath: string, onChange: () => void): () => void
}

// ---- agents
export interface AgentManager {
  getAgentConfig(agentId: string): { name: string; orgId?: string } | undefined
  setConnectorTokenGetter(get: (connectorId: string) => Promise<ConnectorToken>): void
  setConnectorTokenRefresher(refresh: RefreshToken): void
  setListConnectedConnectors(list: () => string[]): void
  loadAll(): void
  shutdown(): void
  unloadForProfileSwitch(): void
  reloadForCurrentProfile(): void
}
export interface DepartmentRegistry {
  resetDailyBudgets(): void
  resetForCurrentProfile(): void
}

export interface DeliveryStore {
  resetForCurrentProfile(): void
  /** Throws for ids that lead out of the attachments' folder. */
  attachmentFilePath(ownerId: string, attachmentId: string, thumbnail: boolean): string
}

// ---- background services of the frame
export interface SubscriptionTools {
  initSubscriptionService(reason: string): Promise<void>
  subscriptionCreateTool(args: ToolArguments): Promise<object>
  subscriptionListTool(args: ToolArguments): { agentId: string }[]
  subscriptionCancelTool(args: ToolArguments): object
}
export interface DailyMemory {
  startDailyMemoryTimers(): void
  stopDailyMemoryTimers(): void
}
export interface DistillSweep {
  isRunning(): boolean
  bootDistillSweep(): void
  stopDistillSweep(): void
  flush(longestMs: number): Promise<void>
}
export interface DreamScheduler {
  /** False when dreams are switched off. */
  startDreamScheduler(): boolean
  stopDreamScheduler(): void
}

// ---- connectors and MCP
export interface McpClient {
  onToolsChanged(run: () => void): void
  onMcpStatusChanged(run: (status: McpServerStatus) => void): void
  getConnectionState(serverId: string): string
  getAllDiscoveredTools(): { serverId: string }[]
  connect(serverId: string, server: McpConnection): Promise<void>
  closeAll(): Promise<void>
}
export interface McpConnectionPrefs {
  reset(): void
}
export interface McpConnection {
  url: string
  transport: string
  authToken?: string
}
export interface McpOAuthManager {
  onAuthEvent(run: (event: { phase: string }) => void): void
  getValidToken(serverId: string): Promise<string | null>
  connectWithAuth(client: McpClient, serverId: string, server: McpConnection): Promise<void>
  shutdown(): void
}
export interface CustomMcpServerStore {
  list(): CustomMcpServer[]
}
export interface CustomMcpServer extends McpConnection {
  id: string
  oauthClientSecret: string | null
}
export interface ConnectorManager {
  listStates(): { id: string; connected: boolean }[]
  listPublicStates(): object[]
  getConnectedContexts(): ConnectedContext[]
  refreshAccessToken(connectorId: string): Promise<ConnectorToken>
  ensureFreshAccessToken(connectorId: string): Promise<ConnectorToken>
}
export interface ConnectorToken {
  accessToken: string
}
export type RefreshToken = (connectorId: string) => Promise<string | null>
export interface ConnectorsService {
  setHealthDaemon(daemon: ConnectorHealthDaemon): void
  setMcpClient(client: McpClient): void
  /** The connectors as the pages show them. */
  listForPages(): ConnectorState[]
  resetForAccountProfile(): void
  listDriveFiles(options: { connectorId: string }): Promise<{ files: object[] }>
  listClassroomCourses(options: { connectorId: string }): Promise<{ courses: object[] }>
}
export interface ConnectorHealthDaemon {
  onChange(run: () => void): void
  start(): void
}
export interface PipedreamApps {
  getConnectedPipedreamApps(accountId: string): Promise<string[]>
}

// ---- coding CLIs
export interface CliSessions {
  setConnectorContext(service: ConnectorsService, userDataRoot: string): void
  notifyConnectorStateChanged(): void
  endAllSessions(): void
  setWindow(window: AppWindow | null): void
  resetForAccountProfile(): void
  /** Of a tab. Claude Code lives on between two answers; the others run only while they answer. */
  hasRunningSession(tabId: string): boolean
  endSession(tabId: string): void
}
export interface InterruptibleCliSessions extends CliSessions {
  /** Ends the answer, and the tab's thread goes on with the next message. */
  interrupt(tabId: string): void
}
/** One answer of a coding CLI that stays warm between messages. */
export interface CliDaemon {
  send(prompt: string, threadKey: string, externalContext: unknown): AsyncIterable<{ type: string; text?: string }>
  stop(): void
}
export interface WindowTexts {
  /** The elements of the program's front window, or a sentence that says why there are none. */
  extractAccessibilityTree(appName: string, pid?: number, longestText?: number): Promise<string>
}
export interface CliProcesses {
  startOrphanReaper(): void
  stopOrphanReaper(): void
  cleanupAll(): void
  clearExternalBridgeContext(): void
}

// ---- computer use
export interface ComputerUse {
  /**
   * Drives Claude Code in a terminal of its own, null when it is not installed. Each session works in the folder that
   * belongs to the mounted account by then, and creates it. The permission events come from the menus that it shows while
   * it runs.
   */
  createDispatcher(options: {
    locateSessionFolder(): string
    onPermissionEvent(event: ComputerUsePermissionEvent): void
  }): ComputerUseDispatcher | null
  /** The one that was created; null when there is none. */
  getComputerUseDispatcher(): ComputerUseDispatcher | null
  /** Answers how many it has stopped. */
  stopAllAutomation(reason: string): number
  captureScreenshot(): Promise<string>
  /** The windows of other programs, the front one first. */
  listWindows(exceptOwnerPID: number): Promise<OpenWindow[]>
  bringProcessToFront(pid: number): Promise<void>
  setComputerUseOverlayWindow(window: AppWindow | null): void
}
export type ComputerUsePermissionEvent =
  | { type: 'permission-needed'; missing: string[] }
  | { type: 'permission-granted-and-retried' }
  | { type: 'per-task-approval-confirmed' }
  | { type: 'permission-blocked'; reason: string }
export interface ComputerUseDispatcher {
  dispatch(task: string, options: { returnScreenshot: unknown; timeoutMs: unknown }): Promise<object>
  status(): object
  abortCurrent(): boolean
  shutdown(): Promise<void>
  on(run: (event: unknown) => void): void
}

// ---- browsers
export interface ChromeExtensionBridge {
  start(): void
  stop(): void
  setStatusChangeCallback(run: (status: ChromeBridgeStatus) => void): void
  invokeLocalMethod(name: string, args: ToolArguments): Promise<unknown>
  getStatus(): ChromeBridgeStatus
  /** False when the extension did not connect again in time. */
  restart(longestWaitMs: number): Promise<boolean>
}
export interface BrowserExtensionFiles {
  /** Answers the folder that holds the extension. */
  copyExtensionBundle(): string
  /** Copies the extension only when it is not there yet. */
  getExtensionBundleInfo(): { bundlePath: string; extensionId: string }
  installNativeHostManifests(): void
}
export interface EmbeddedBrowserManager {
  setMainWindow(window: AppWindow | null): void
  setOrgResolver(resolve: (agentId: string) => string | null): void
  startHttpService(): Promise<{ port: number }>
  destroyAll(): void
}

// ---- skills and orbs
export interface SkillManager {
  initialize(): void
  refresh(): void
  syncAll(): { copied: number; skipped: number; failed: number }
  shutdown(): void
}
export interface SkillProvisioning {
  provisionSkills(report: (status: SkillStatus) => void): Promise<void>
}
export interface Likes {
  initLikes(): Promise<void>
  resetLikesForAccountProfile(): void
}
export interface OrbHost {
  ensureOrbDirs(): void
  setContext(context: { theme?: 'dark' | 'light'; connectors?: object[] }): void
  setOrbCronHandler(run: (orbId: string, action: unknown) => void): void
  restoreOrbCronJobs(): void
  closeAllOrbDatabases(): void
  resetOrbHostState(): void
}

// ---- local bridges
export interface LocalBridgeMethods {
  names(): string[]
  registerLocalBridgeMethods(): void
}
export type ToolArguments = Record<string, unknown>
export interface MainProcessToolServer {
  start(tools: Record<string, (args: ToolArguments) => Promise<unknown>>): Promise<{
    port: number
    close(): Promise<void>
  }>
}
export interface ExternalBridgeServer {
  start(options: { token: string; engine: TarvioEngine; cliDispatcher: CliDispatcher }): Promise<void>
}
export interface MessagingDaemon {
  readOrCreateDaemonControlToken(): Promise<string>
  ensureDaemon(reason: string): Promise<{ ok: boolean; error?: string }>
  startDaemonSupervisor(): void
  reconnectAllConnectors(): Promise<void>
  stopDaemonForProfileSwitch(reason: string): Promise<void>
  restartDaemonAfterProfileSwitch(reason: string): void
}

// ---- power settings
export interface ServerMode {
  getServerModeStatus(): Promise<ServerModeStatus>
  enableServerMode(): Promise<Result>
  disableServerMode(): Promise<Result>
}
