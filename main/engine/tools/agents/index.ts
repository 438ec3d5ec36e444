/** With these tools the user runs the agents and their organisation in plain words. */
import type { AgentSprites } from '../../../agents/manager/data/agent-sprites.ts'
import type { AgentSkillStore } from '../../../agents/runtime/skills/agent-skill-store.ts'
import type { SideBackends } from '../../../app/side-backends.ts'
import type { ChannelStore } from '../../../channels/index.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { createAgentSkillTools } from './agent-skill-tools.ts'
import { createAgentStatusTools } from './agent-status-tools.ts'
import { AgentToolKit, type AgentToolServices } from './agent-tool-kit.ts'
import { createAgentWorkTools } from './agent-work-tools.ts'
import { createConversationTools } from './conversation-tools.ts'
import { createOrgChartTools } from './org-chart-tools.ts'
import type { SpawnPlans } from './spawn-plans.ts'
import { createSpawnTool } from './spawn-tool.ts'
import { createSpriteTools } from './sprite-tools.ts'

/**
 * Gathers the agent tools into one object of executors, keyed by tool name. A single kit is built
 * from the dependencies and shared by all the groups, while stores that only one group needs are
 * passed to that group alone. The groups are spread in turn, so if two used the same tool name,
 * the later one would silently replace the earlier. The satisfies check keeps the exact names in
 * the resulting type instead of widening it to ToolExecutors.
 */
type Dependencies = AgentToolServices & {
  spawnPlans: SpawnPlans
  channelStore: ChannelStore
  agentSkillStore: AgentSkillStore
  agentSprites: AgentSprites
  sideBackends: Pick<SideBackends, 'openOffice'>
  environment: NodeJS.ProcessEnv
  fetch: typeof fetch
  log: (message: string) => void
}

export function createAgentTools(dependencies: Dependencies) {
  const kit = new AgentToolKit(dependencies)
  return {
    ...createSpawnTool(kit, dependencies.spawnPlans),
    ...createAgentStatusTools(kit),
    ...createAgentWorkTools(kit, dependencies.log),
    ...createConversationTools(kit, dependencies.channelStore),
    ...createOrgChartTools(kit),
    ...createAgentSkillTools(kit, dependencies.agentSkillStore),
    ...createSpriteTools(kit, dependencies),
  } satisfies ToolExecutors
}
