/** The same between agents as events, which others can follow. */
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { DepartmentRegistry } from '../../../organisation/department-registry.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import type { LoadedAgent } from '../../manager/loaded-agents.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { needingText } from '../needing-text.ts'
import { findAgent } from '../team/find-agent.ts'

type Dependencies = {
  agentManager: Pick<AgentManager, 'agents' | 'team'>
  departmentRegistry: Pick<DepartmentRegistry, 'getDepartment'>
}

export function createBusTools({ agentManager, departmentRegistry }: Dependencies) {
  /** Who is stopped hears no events, nor does one that has come from another computer and never run here. */
  const hearsEvents = (agent: LoadedAgent | undefined) => agent?.runtime && agent.config.status !== 'stopped'
  // Gives null when the agent can be reached, and otherwise the error for the tool to return.
  // Callers ask before they send, so a refusal means that nothing went out. An id that is not
  // loaded is refused too, and then stands in the message in place of a name.
  const refuseDeaf = (agentId: string) => {
    const agent = agentManager.agents.get(agentId)
    if (hearsEvents(agent)) return null
    return toolErrorResult(`${agent?.config.name ?? agentId} hears no events now. Nothing was sent.`)
  }

  return {
    delegate_to_agent: needingText('task', ({ agentId, task }, { parts }) => {
      const { config } = parts.agent
      const found = findAgent(agentId, config.id, agentManager) // its prompt tells an agent the others' names only
      if (!found.ok) return toolErrorResult(found.error)
      const to = found.agent.id
      // Compares the id that was found, not what the model wrote, since an agent may also give its
      // own name.
      if (to === config.id) return toolErrorResult('Cannot delegate to self')
      const refusal = refuseDeaf(to)
      if (refusal) return refusal
      parts.eventBus.sendTo(config.id, to, { content: textOf(task) })
      return `Direct message sent to ${to} via event bus.`
    }),

    report_to_manager: needingText('result', ({ result }, { run, parts }) => {
      const { id, departmentId } = parts.agent.config
      const registered = departmentRegistry.getDepartment(departmentId)?.managerId
      // The manager registered for the department wins. The team is searched only when the
      // department is unknown or has no manager registered.
      const managerId = registered ?? agentManager.team.findManagerOf(id)?.id
      if (!managerId) return toolErrorResult('No manager found for this agent')
      // A manager who runs this tool may find itself as the manager, and would get its own report.
      if (managerId === id) return toolErrorResult('Cannot report to self')
      const refusal = refuseDeaf(managerId)
      if (refusal) return refusal
      const report = textOf(result)
      // The event tells whoever follows the bus that the work is done, and the message after it
      // puts the report before the manager. A run without an id reports as "manual".
      parts.eventBus.emitEvent(id, { type: 'task.completed', taskId: run.id ?? 'manual', result: report })
      parts.eventBus.sendTo(id, managerId, { content: `[report] ${report}` })
      return `Report sent to manager ${managerId} via event bus.`
    }),

    broadcast_to_department: needingText('message', ({ message }, { parts }) => {
      const { id, departmentId } = parts.agent.config
      // Has to come before the filter: with undefined on both sides, agents without a department
      // would count as colleagues of each other.
      if (!departmentId) return toolErrorResult('Agent has no departmentId')
      const colleagues = [...agentManager.agents].filter(
        ({ config }) => config.id !== id && config.departmentId === departmentId,
      )
      // One colleague who hears events is enough to send. With none, the agent learns that nobody
      // was reached and does not take silence for an answer.
      if (!colleagues.some(hearsEvents)) {
        return toolErrorResult('Nobody else in your department hears events now. Nothing was sent.')
      }
      parts.eventBus.broadcastToDepartment(id, departmentId, { content: textOf(message) })
      return `Broadcast sent to department ${departmentId} via event bus.`
    }),
  } satisfies AgentToolExecutors
}
