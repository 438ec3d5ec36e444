/*
 * Offers spawn_agent, one tool that is called twice for each agent. Without confirmed:true the
 * arguments are checked, a plan is put into SpawnPlans, and its id and summary go back to the
 * model. With confirmed:true and that id, SpawnPlans makes the agent. The signal of the turn
 * travels with both calls, because a plan confirmed in the turn that made it is refused.
 */
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readCreationRequest } from '../../../agents/manager/record/loose-requests.ts'
import { planAgentCreation } from '../../../agents/manager/record/plan-agent-creation.ts'
import type { ToolArguments, ToolTurn } from '../../builtin-tool.ts'
import { nameOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'
import {
  buildSpawnSummary,
  PENDING_SPAWN_OUTSIDE_TTL_MS,
  PENDING_SPAWN_TTL_MS,
  type SpawnPlans,
} from './spawn-plans.ts'

const NO_PLAN_ID =
  'Missing planId. Call spawn_agent first with confirmed:false to generate a plan, then retry with the returned planId after the user approves.'

export function createSpawnTool(kit: AgentToolKit, spawnPlans: SpawnPlans) {
  const plan = (args: ToolArguments, { externalContext, signal }: ToolTurn) => {
    const parentReference = nameOf(args['parentAgentId']).trim()
    const parent = parentReference ? kit.lookup.findByIdOrName(parentReference) : undefined
    // A parent that is itself only planned is let through by name. SpawnPlans looks it up again at
    // confirmation and refuses until that agent exists.
    if (parentReference && !parent && !spawnPlans.isPlanned(parentReference)) {
      throw new Error(`Parent agent "${parentReference}" not found. Call list_agents to see valid parent names.`)
    }
    const answer = planAgentCreation(readCreationRequest(args, parent?.id ?? parentReference))
    if (!answer.ok) {
      const { errors } = answer
      // One other error among them is enough to involve the user: a bad schedule alone is for the
      // model to mend, a bad schedule and a bad goal are not.
      const isOnlySchedule = errors.every((error) => error.startsWith('Schedule'))
      const instruction = isOnlySchedule
        ? 'Call spawn_agent again with the schedule as a cron expression. Do not ask the user for one.'
        : `Tell the user the validation errors and ask them to clarify: ${errors.join(' ')}`
      return { ok: false, errors, instruction }
    }
    const { plan } = answer
    // Built before anything is stored: an unknown upstream agent throws here and leaves no plan
    // behind.
    const spawn = {
      plan,
      plannedIn: signal,
      workingDirectory: readWorkingDirectory(args),
      wakeOnAgents: findUpstreamAgents(args['wakeOnAgents']),
    }
    // 86,400 seconds for a turn with an external context, otherwise 300. The same value is
    // reported as expiresInSeconds.
    const ttlMs = externalContext ? PENDING_SPAWN_OUTSIDE_TTL_MS : PENDING_SPAWN_TTL_MS
    const planId = spawnPlans.add(spawn, ttlMs)
    const { name, role, agentRole, goal, tools, budgetPerDayTokens, permissions, isManager } = plan
    const parentAgentName = parent?.name ?? plan.parentAgentId
    const instruction = `Show the \`summary\` to the user verbatim, then wait for explicit approval ("yes"). Only after the user approves, call spawn_agent again with {confirmed:true, planId:"${planId}"}. If the user wants changes, call spawn_agent again with confirmed:false and the updated parameters to get a new planId.`
    return {
      ok: true,
      planId,
      plan: {
        ...{ name, role, agentRole, goal, department: plan.departmentName, schedule: plan.schedule ?? 'on demand' },
        ...{ tools, budgetPerDayTokens, permissions, isManager, parentAgentName },
      },
      summary: buildSpawnSummary(plan, parentAgentName),
      expiresInSeconds: ttlMs / 1_000,
      instruction,
    }
  }

  /** An agent that waited for one that nobody knows would never run. Two that are planned together know each other by name. */
  const findUpstreamAgents = (given: unknown): string[] => {
    // Anything but an array counts as no upstream agents, and blank entries are dropped.
    const references = (Array.isArray(given) ? given : []).map(String).filter((reference) => reference.trim())
    return references.map((reference) => {
      // Existing agents come first, so a name that is both taken and planned becomes the id of the
      // existing one.
      const known = kit.lookup.findByIdOrName(reference)
      if (!known && spawnPlans.isPlanned(reference)) return reference
      const id = known?.id ?? kit.lookup.resolveAgentId({ agent_name: reference })
      if (!id) throw new Error(`Agent "${reference}" not found. Call list_agents to see valid names.`)
      return id
    })
  }

  return {
    spawn_agent: kit.tool(
      (args, turn) => {
        const { confirmed, planId } = args
        // Only the boolean true confirms. The text "true" makes a new plan instead of an agent.
        if (confirmed !== true) return plan(args, turn)
        if (!isText(planId) || !planId) throw new Error(NO_PLAN_ID)
        return spawnPlans.executeConfirmedSpawn(planId, turn.signal)
      },
      { ok: false },
    ),
  } satisfies ToolExecutors
}

function readWorkingDirectory({ workspace, workingDirectory }: ToolArguments): string | undefined {
  // A projectPath that is text takes precedence over workingDirectory. Blank paths end as
  // undefined.
  const path = isRecord(workspace) && isText(workspace['projectPath']) ? workspace['projectPath'] : workingDirectory
  return (isText(path) && path.trim()) || undefined
}
