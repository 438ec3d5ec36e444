import { useEffect } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { getDepartmentDisplayName } from '../../org/index.ts'
import { useAgentFeedStore } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import type { DepartmentOf } from '../list/agent-list-view.ts'
import { AgentDetailDrawer } from './agent-detail-drawer.tsx'

type AgentDetailsProps = { rows: AgentStatusRow[]; departmentOf: DepartmentOf }

/** The drawer of the agent that was chosen, while its row is on the page that is shown. */
export function AgentDetails({ rows, departmentOf }: AgentDetailsProps) {
  const { useList, useSkills } = useAgentsPage()
  const agentId = useList(({ expandedAgent }) => expandedAgent)
  const run = useAgentFeedStore(({ agents }) => {
    const agent = agents.find(({ id }) => id === agentId)
    return `${agent?.status} ${agent?.lastRunFinishedAt}` // of a short run, only its end is seen
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run that begins or ends changes what there is to see.
  useEffect(() => {
    if (!agentId) return
    void useList.getState().loadDeliveries(agentId)
    void useSkills.getState().loadAgentSkills(agentId)
  }, [agentId, run, useList, useSkills])
  const agent = rows.find(({ id }) => id === agentId)
  if (!agent) return null
  const departmentName = getDepartmentDisplayName(departmentOf.get(agent.id))
  return <AgentDetailDrawer key={agent.id} agent={agent} departmentName={departmentName} />
}
