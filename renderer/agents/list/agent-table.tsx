/*
 * Lays out one page of agents as a table with a row for each, looking up the department's name by
 * the agent's id. It neither filters nor sorts: the rows come in ready and in order. Rows are
 * keyed by id, so they keep their identity when the order changes.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { EmptyState, icons, ScrollArea } from '../../kit/index.ts'
import { getDepartmentDisplayName } from '../../org/index.ts'
import { AgentListRow } from './agent-list-row.tsx'
import type { DepartmentOf } from './agent-list-view.ts'
import './agent-table.css'

type AgentTableProps = { rows: AgentStatusRow[]; departmentOf: DepartmentOf; hasAgents: boolean }

/**
 * `hasAgents` tells a search without matches from having no agents at all; only the first shows
 * the empty state.
 */
export function AgentTable({ rows, departmentOf, hasAgents }: AgentTableProps) {
  return (
    <ScrollArea className="agent-table">
      <table>
        <thead>
          <tr>
            <th aria-label="Picture" />
            <th>Agent</th>
            <th>Last run</th>
            <th>Actions</th>
          </tr>
        </thead>
        <tbody>
          {rows.map((agent) => (
            <AgentListRow
              key={agent.id}
              agent={agent}
              departmentName={getDepartmentDisplayName(departmentOf.get(agent.id))}
            />
          ))}
        </tbody>
      </table>
      {hasAgents && rows.length === 0 && <EmptyState icon={icons.search} title="No agents match your search" />}
    </ScrollArea>
  )
}
