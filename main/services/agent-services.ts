/** The agents: who they are, what they run on and how the computer stays awake for them. */
import type { Result } from '../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../window-bridge/server-mode.ts'
import type { DeliberationRunOptions, LocalCliRunner, MembershipChange } from '../channels/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { ConnectorToken, RefreshToken } from './connector-services.ts'

export interface AgentRuntime {
  onChannelMembershipChanged(channelId: string, change: MembershipChange): void
}

export interface AgentManager {
  getAgentConfig(agentId: string): { name: string; orgId?: string } | undefined
  getRuntime(agentId: string): AgentRuntime | undefined
  listAgents(): { id: string; name: string; status: string }[]
  /** Queues a run and waits for its end. */
  executeAgent(agentId: string, task: string, options: DeliberationRunOptions): Promise<unknown>
  scheduleTaskCheckin(taskId: string): void
  cancelTaskCheckin(taskId: string): void
  setConnectorTokenGetter(get: (connectorId: string) => Promise<ConnectorToken>): void
  setConnectorTokenRefresher(refresh: RefreshToken): void
  setListConnectedConnectors(list: () => string[]): void
  loadAll(): void
  shutdown(): void
  unloadForProfileSwitch(): void
  reloadForCurrentProfile(): void
}

export interface MainProcessToolServer {
  start(tools: Record<string, (args: Record<string, unknown>) => Promise<unknown>>): Promise<{
    port: number
    close(): Promise<void>
  }>
}

export interface ServerMode {
  getServerModeStatus(): Promise<ServerModeStatus>
  enableServerMode(): Promise<Result>
  disableServerMode(): Promise<Result>
}

export function createAgentServices() {
  return {
    agentManager: notBuiltYet<AgentManager>('agentManager'),
    localCliRunner: notBuiltYet<LocalCliRunner>('localCliRunner'),
    sopManager: notBuiltYet<object>('sopManager'),
    mainProcessToolServer: notBuiltYet<MainProcessToolServer>('mainProcessToolServer'),
    serverMode: notBuiltYet<ServerMode>('serverMode'),
  }
}
