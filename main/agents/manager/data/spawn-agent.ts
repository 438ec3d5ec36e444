/** A page asks for a new agent, which begins to work at once. */
import type { SpawnAgentAnswer, SpawnAgentRequest } from '../../../../window-bridge/agent-data.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isBoolean, isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import type { AgentManager } from '../agent-manager.ts'
import { planAgentCreation } from '../record/plan-agent-creation.ts'

type Dependencies = {
  agentManager: AgentManager
  /** The id of the section with this name, which is made where it is missing. */
  findSectionByName: (name: string) => string | undefined
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export async function spawnAgent(request: SpawnAgentRequest, dependencies: Dependencies): Promise<SpawnAgentAnswer> {
  const { agentManager, findSectionByName } = dependencies
  const text = (name: keyof SpawnAgentRequest) => (isText(request[name]) ? request[name] : '')
  try {
    const parent = text('parentAgentId')
    const parentAgentId = parent ? findAgent(parent, agentManager) : undefined
    if (parent && !parentAgentId) return { error: `Parent agent "${parent}" not found.` }

    const departmentId = text('department') || text('departmentId')
    const answer = planAgentCreation({
      name: text('name'),
      role: text('role'),
      goal: text('goal'),
      schedule: text('schedule'),
      ...(text('agentRole') && { agentRole: text('agentRole') }),
      ...(text('adapterType') && { adapterType: text('adapterType') as AgentAdapterType }),
      ...(Array.isArray(request.tools) && { tools: request.tools.filter(isText) }),
      ...(isNumber(request.budgetPerDay) && { budgetPerDay: request.budgetPerDay }),
      ...(isBoolean(request.isManager) && { isManager: request.isManager }),
      ...(departmentId && { departmentId }),
      ...(parentAgentId && { parentAgentId }),
    })
    if (!answer.ok) return { error: answer.errors.join(' '), missingConnectors: answer.missingConnectors }

    const { plan } = answer
    const agent = await agentManager.records.createAgent({
      name: plan.name,
      role: plan.role,
      agentRole: plan.agentRole,
      adapterType: plan.adapterType,
      goal: plan.goal,
      schedule: plan.schedule,
      tools: plan.tools,
      permissions: plan.permissions,
      isManager: plan.isManager,
      budgetPerDay: plan.budgetPerDayTokens,
      workspace: isRecord(request.workspace) ? request.workspace : undefined,
      promptToFollow: text('promptToFollow') || undefined,
      sectionId: text('sectionId') || findSectionByName(plan.departmentName),
      spawnedBy: parentAgentId ? 'agent' : 'user',
      spawnedByName: text('spawnedByName') || undefined,
      parentAgentId,
    })
    startFirstRun(agent, plan.role, dependencies)
    const { id: agentId, name, schedule = 'one-time', permissions } = agent
    const message = `Created "${name}" — first run started.`
    return { success: true, agentId, name, schedule, permissions, message }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

function findAgent(reference: string, { agents }: AgentManager): string | undefined {
  if (agents.get(reference)) return reference
  const name = reference.toLowerCase()
  return [...agents].find(({ config }) => config.name.toLowerCase() === name)?.config.id
}

function startFirstRun(
  { id: agentId, name: agentName, color }: { id: string; name: string; color: string },
  task: string,
  { agentManager, broadcastToWindows, now, log }: Dependencies,
) {
  agentManager.executeAgent(agentId, task).catch((error) => {
    log(`[spawn] First run failed for ${agentName}: ${errorMessage(error)}`)
    const content = `First run failed: ${errorMessage(error)}`
    broadcastToWindows('tarvio:agent-activity', { agentId, agentName, color, timestamp: now(), type: 'error', content })
  })
}
