/** A page asks for a new agent, which begins to work at once. */
import type { SpawnAgentAnswer, SpawnAgentRequest } from '../../../../window-bridge/agent-data.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { plainFailure } from '../../../plain-failure.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentManager } from '../agent-manager.ts'
import { createPlannedAgent, readCreationRequest } from '../record/loose-requests.ts'
import { planAgentCreation } from '../record/plan-agent-creation.ts'

type Dependencies = {
  agentManager: AgentManager
  /** The id of the section with this name, which is made where it is missing. */
  findSectionByName: (name: string) => string | undefined
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

/**
 * Failures come back as an error text instead of a rejection, also those thrown while the agent is
 * created. The request goes through the look-up of the parent, the planning and the creation, and
 * each of the first two can end it early.
 */
export async function spawnAgent(request: SpawnAgentRequest, dependencies: Dependencies): Promise<SpawnAgentAnswer> {
  const { agentManager, findSectionByName } = dependencies
  // What isn't text counts as empty, so that each || below goes on to the next source or to
  // undefined.
  const text = (name: keyof SpawnAgentRequest) => (isText(request[name]) ? request[name] : '')
  try {
    const parent = text('parentAgentId')
    const parentAgentId = parent ? findAgent(parent, agentManager) : undefined
    // A parent that is named but unknown ends the request, while an empty one simply means that
    // there is none.
    if (parent && !parentAgentId) return { error: `Parent agent "${parent}" not found.` }

    const department = text('department') || text('departmentId')
    const answer = planAgentCreation(readCreationRequest({ ...request, department }, parentAgentId))
    if (!answer.ok) return { error: answer.errors.join(' '), missingConnectors: answer.missingConnectors }

    const { plan } = answer
    // The section is looked up by name, and made if need be, after the plan has been accepted. A
    // refused request thus leaves no new section behind, and a sectionId in the request spares the
    // look-up.
    const agent = await createPlannedAgent(
      plan,
      { sectionId: text('sectionId') || findSectionByName(plan.departmentName) },
      {
        orgId: null,
        spawnedByName: text('spawnedByName') || undefined,
        promptToFollow: text('promptToFollow') || undefined,
        workspace: isRecord(request.workspace) ? request.workspace : undefined,
        onFirstRunFailed: (agent, error) => tellFirstRunFailed(agent, error, dependencies),
      },
      agentManager,
    )
    const { id: agentId, name, schedule = 'one-time', permissions } = agent
    const message = `Created "${name}" — first run started.`
    return { success: true, agentId, name, schedule, permissions, message }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

/**
 * An id comes before a name. Names are compared without regard to case, and of several namesakes
 * the one loaded first is taken.
 */
function findAgent(reference: string, { agents }: AgentManager): string | undefined {
  if (agents.get(reference)) return reference
  const name = reference.toLowerCase()
  return [...agents].find(({ config }) => config.name.toLowerCase() === name)?.config.id
}

function tellFirstRunFailed(
  { id: agentId, name: agentName, color }: AgentConfig,
  error: unknown,
  { broadcastToWindows, now, log }: Dependencies,
) {
  // The log keeps the error as it was, the pages get it in plain words.
  log(`[spawn] First run failed for ${agentName}: ${errorMessage(error)}`)
  const content = `First run failed: ${plainFailure(errorMessage(error))}`
  broadcastToWindows('tarvio:agent-activity', { agentId, agentName, color, timestamp: now(), type: 'error', content })
}
