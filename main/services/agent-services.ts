/** The agents: who they are, what they run on and how the computer stays awake for them. */
import type { Result } from '../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../window-bridge/server-mode.ts'
import { AgentFiles } from '../agents/files/agent-files.ts'
import { LocalCliRunner } from '../agents/runtime/clis/local-cli-runner.ts'
import { RunBriefs } from '../agents/runtime/playbook/run-briefs.ts'
import type { AgentRuntime } from '../agents/runtime/run/agent-runtime.ts'
import { AgentSkillStore } from '../agents/runtime/skills/agent-skill-store.ts'
import { GuardedSkillWrites } from '../agents/runtime/skills/guarded-skill-writes.ts'
import { SkillSelfMaintenance } from '../agents/runtime/skills/skill-self-maintenance.ts'
import { AgentSopStore } from '../agents/runtime/sops/agent-sop-store.ts'
import { SopManager } from '../agents/runtime/sops/sop-manager.ts'
import type { Frame } from '../app/frame.ts'
import { MainProcessToolServer } from '../app/main-process-tool-server.ts'
import type { DeliberationRunOptions } from '../channels/index.ts'
import type { CliProcesses } from '../cli/processes/cli-processes.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ConnectorToken, RefreshToken } from './connector-services.ts'
import type { ModelServices } from './model-services.ts'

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
  frame: Frame
  programs: LocalPrograms
  cliProcesses: CliProcesses
  models: ModelServices
}

export function createAgentServices({ frame, models, ...dependencies }: Dependencies) {
  const { accounts, logMain: log } = frame
  const now = Date.now
  const locateAgentsFolder = () => accounts.getAccountTarvioPath('agents')
  const agentSkillStore = new AgentSkillStore({ locateAgentsFolder, now, log })
  return {
    agentManager: notBuiltYet<AgentManager>('agentManager'),
    localCliRunner: new LocalCliRunner({ ...dependencies, ...models }),
    sopManager: new SopManager({ locateDepartmentsFolder: () => accounts.getAccountTarvioPath('departments') }),
    agentSopStore: new AgentSopStore({ locateAgentsFolder, log }),
    agentSkillStore,
    guardedSkillWrites: new GuardedSkillWrites({ agentSkillStore, now }),
    skillSelfMaintenance: new SkillSelfMaintenance({ agentSkillStore, now }),
    agentFiles: new AgentFiles({ locateAgentsFolder, log: (message) => frame.log('agent-fs', message) }),
    runBriefs: new RunBriefs({ ...models, now }),
    mainProcessToolServer: new MainProcessToolServer({ folder: accounts.getTarvioHome(), log }),
    serverMode: notBuiltYet<ServerMode>('serverMode'),
  }
}
