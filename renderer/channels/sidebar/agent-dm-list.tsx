/*
 * Lists the agents that match the search as rows of direct messages, newest conversation first.
 * Times and the selection come from the chat store by agent id, and the list turns them into plain
 * values for each row. Opening a row goes straight to the store, whose change then marks it as
 * selected.
 */
import { memo } from 'react'
import { SectionHeading } from '../../kit/index.ts'
import { AgentAvatar, RoleBadge, useTarvioAgents } from '../../org/index.ts'
import { compareNames } from '../../state/compare-names.ts'
import { useChatStore } from '../../stores.ts'
import { agentDmSortKey, isAgentDmUnread } from '../transcript-messages.ts'
import { matchesSearch } from './chat-sidebar.tsx'
import { ConversationRow } from './conversation-row.tsx'

export function AgentDMList({ search }: { search: string }) {
  const { agents } = useTarvioAgents()
  const selectedAgentId = useChatStore((state) => state.selectedAgentId)
  const lastMessageAt = useChatStore((state) => state.dmLastMessageAt)
  const lastAgentMessageAt = useChatStore((state) => state.dmLastAgentMessageAt)
  const readAt = useChatStore((state) => state.dmReadAt)
  // Filtering makes a new array, so the sort leaves the shared list of agents as it was. The key
  // is the later of last message and creation: an agent last written to at 500 stands below one
  // created at 700 without messages. Names decide between equal times.
  const shown = agents
    .filter((agent) => matchesSearch(agent, search))
    .map((agent) => ({ agent, latest: agentDmSortKey(agent, lastMessageAt[agent.id]) }))
    .sort((one, other) => other.latest - one.latest || compareNames(one.agent.name, other.agent.name))
  return (
    <section>
      <SectionHeading title="Direct messages" />
      {shown.length === 0 && <p>No agents found</p>}
      {shown.map(({ agent: { id, name } }) => (
        <AgentDMItem
          key={id}
          id={id}
          name={name}
          selected={id === selectedAgentId}
          unread={isAgentDmUnread(lastAgentMessageAt[id], readAt[id])}
        />
      ))}
    </section>
  )
}

/**
 * Only strings and booleans, which `memo` can compare by value. A callback made in the list would
 * be new at each render and make each row render again, so the row builds its own.
 */
type AgentDMItemProps = { id: string; name: string; selected: boolean; unread: boolean }

/** The list is made anew with each key of the search and each step of an agent. */
const AgentDMItem = memo(({ id, name, selected, unread }: AgentDMItemProps) => (
  <ConversationRow
    picture={<AgentAvatar agentId={id} agentName={name} size={22} />}
    name={name}
    badge={<RoleBadge agentId={id} />}
    selected={selected}
    unread={unread}
    onOpen={() => useChatStore.getState().selectAgent(id, name)}
  />
))
