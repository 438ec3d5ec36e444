/*
 * Shows one agent as a table row: picture, an opener with name and department, the last run and
 * three action buttons. The row keeps no state of its own. Whether it is open or starting comes
 * from the page's list store, whether its browser panel shows from the session store, and clicks
 * go back to those two stores or on to the chat page.
 */
import { memo } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { OneLine } from '../../kit/index.ts'
import { AgentAvatar, ManagerMark } from '../../org/index.ts'
import { useSessionStore } from '../../stores.ts'
import { isRunning } from '../agent-health.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { openAgentChat } from '../open-agent-chat.ts'
import { AgentProviderInline } from '../provider/agent-provider-inline.tsx'
import { RowActions } from './row-actions.tsx'
import { RunTimeline } from './run-timeline.tsx'

type AgentListRowProps = { agent: AgentStatusRow; departmentName: string }

export const AgentListRow = memo(({ agent, departmentName }: AgentListRowProps) => {
  const { id, name, isManager } = agent
  const { useList } = useAgentsPage()
  // The selector answers a boolean, not the id, so opening another agent's drawer rerenders only
  // the rows whose answer changes.
  const isOpen = useList(({ expandedAgent }) => expandedAgent === id)
  // True from the click until the requested run has ended, so the button is busy even before the
  // agent's own record says it runs.
  const isStarting = useList(({ triggeringAgents }) => triggeringAgents.has(id))
  const browserActive = useSessionStore((state) => state.browserPanelOpen && state.browserPanelAgentId === id)
  const { openBrowserPanel, closeBrowserPanel } = useSessionStore.getState()
  const { toggleDrawer, closeDrawer, runAgentNow } = useList.getState()
  // The drawer is closed first, so it is not still open in the list's state when the user comes
  // back from the chat.
  const chat = () => {
    closeDrawer()
    openAgentChat(id)
  }
  const toggleBrowser = () => (browserActive ? closeBrowserPanel() : openBrowserPanel(id, name))
  return (
    <tr data-open={isOpen}>
      <td>
        <AgentAvatar agentId={id} agentName={name} size={28} />
      </td>
      <th scope="row">
        <button type="button" className="agent-row-opener" aria-haspopup="dialog" onClick={() => toggleDrawer(id)}>
          <OneLine>{name}</OneLine>
          {isManager && <ManagerMark size={12} />}
          <AgentProviderInline agent={agent} />
          <OneLine>{departmentName}</OneLine>
        </button>
      </th>
      <td>
        <RunTimeline agent={agent} />
      </td>
      <td>
        <RowActions
          onChat={chat}
          onBrowser={toggleBrowser}
          onRun={() => void runAgentNow(id)}
          browserActive={browserActive}
          running={isStarting || isRunning(agent)}
        />
      </td>
    </tr>
  )
})
