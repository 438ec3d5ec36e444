/** The agents: who they are, what they run on and how the computer stays awake for them. */
import { join } from 'node:path'
import type { Result } from '../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../window-bridge/server-mode.ts'
import { LocalCliRunner } from '../agents/runtime/clis/local-cli-runner.ts'
import { MainProcessToolServer } from '../app/main-process-tool-server.ts'
import type { DeliberationRunOptions, MembershipChange } from '../channels/index.ts'
import type { CliProcesses } from '../cli/processes/cli-processes.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'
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

export interface ServerMode {
  getServerModeStatus(): Promise<ServerModeStatus>
  enableServerMode(): Promise<Result>
  disableServerMode(): Promise<Result>
}

type Dependencies = {
  homeFolder: string
  logMain: (message: string) => void
  programs: LocalPrograms
  cliProcesses: CliProcesses
  providerManager: ProviderManager
}

export function createAgentServices(dependencies: Dependencies) {
  return {
    agentManager: notBuiltYet<AgentManager>('agentManager'),
    localCliRunner: new LocalCliRunner(dependencies),
    sopManager: notBuiltYet<object>('sopManager'),
    mainProcessToolServer: new MainProcessToolServer({
      folder: join(dependencies.homeFolder, '.tarvio'),
      log: dependencies.logMain,
    }),
    serverMode: notBuiltYet<ServerMode>('serverMode'),
  }
}
