/*
 * Shows one agent in a drawer: its state in the header, then news about its runs, the form for its
 * properties, its skills, recent changes and actions. The agent comes in as a prop and is handed
 * on to each section, while closing goes through the list store of the page. The news can change
 * height while the form is in use, so a resize observer makes up for it by scrolling.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { Drawer, IconButton, icons, Note, OneLine, StatusDot } from '../../kit/index.ts'
import { AgentAvatar, ManagerMark } from '../../org/index.ts'
import { ActionRow } from '../actions/action-row.tsx'
import { agentHealth, healthColor, healthLabel, restReason } from '../agent-health.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { AgentPropertyEditor } from '../editor/agent-property-editor.tsx'
import { openAgentChat } from '../open-agent-chat.ts'
import { RecentChangesPanel } from '../skills/recent-changes-panel.tsx'
import { SkillsSection } from '../skills/skills-section.tsx'
import { Provenance } from './provenance.tsx'
import './agent-detail-drawer.css'

type AgentDetailDrawerProps = { agent: AgentStatusRow; departmentName: string }

/** All about one agent, and everything that can be done with it. */
export function AgentDetailDrawer({ agent, departmentName }: AgentDetailDrawerProps) {
  const { id, name, isManager } = agent
  const { useList } = useAgentsPage()
  const { closeDrawer } = useList.getState()
  const health = agentHealth(agent)
  const rests = restReason(agent)
  // False, undefined or empty when there is nothing to tell, and then no note appears. "Error: no
  // key" becomes "no key".
  const failure = agent.lastRunStatus === 'failed' && agent.lastOutput?.replace(/^Error: /, '')
  const message = () => {
    closeDrawer()
    openAgentChat(id)
  }
  return (
    <Drawer
      onClose={closeDrawer}
      picture={<AgentAvatar agentId={id} agentName={name} size={36} />}
      title={
        <span className="agent-drawer-name">
          <OneLine>{name}</OneLine>
          {isManager && <ManagerMark size={14} />}
        </span>
      }
      subtitle={
        <>
          <StatusDot state={healthColor(health)} size={5} />
          {healthLabel(health)} · <OneLine>{departmentName}</OneLine>
        </>
      }
      actions={<IconButton place="row" icon={icons.chat} label="Message agent" onClick={message} />}
    >
      <div className="agent-drawer">
        <div className="agent-drawer-news" ref={keepFormStill}>
          <Provenance agent={agent} />
          {rests && <Note tone="caution">{rests}</Note>}
          {failure && <Note tone="warn">Its last run failed: {failure}</Note>}
        </div>
        <AgentPropertyEditor agent={agent} />
        <SkillsSection agent={agent} />
        <RecentChangesPanel agent={agent} />
        <ActionRow agent={agent} />
      </div>
    </Drawer>
  )
}

/** Runs end and deliver while the user writes in the form below. Only at its very top does the browser let a view move with them. */
function keepFormStill(news: HTMLElement | null) {
  // Without a scroll area around it there is nothing to hold still.
  const view = news?.closest('.kit-scroll-area')
  if (!news || !view) return
  let height = news.offsetHeight
  const sizes = new ResizeObserver(() => {
    // Measured from the last known height, which is updated even when no scrolling follows. If the
    // news grows from 80 to 110 pixels while the view is at the top and has the focus, it scrolls
    // down by 30.
    const grown = news.offsetHeight - height
    height += grown
    if (view.scrollTop === 0 && view.contains(document.activeElement)) view.scrollTop = grown
  })
  sizes.observe(news)
  // React calls this when the element goes, which ends the watching.
  return () => sizes.disconnect()
}
