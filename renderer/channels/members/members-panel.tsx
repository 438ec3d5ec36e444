/*
 * Lists who is in the selected channel and which agents could be added, and carries out both
 * changes through the channel store. Members and agents come from separate sources and are joined
 * by agent id at each render. A change returns its error as text, which is shown above the lists.
 */
import { useEffect, useState } from 'react'
import { type ChannelMember, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { Avatar, Badge, Button, ListRow, Note, OneLine, ScrollArea, SectionHeading } from '../../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../../org/index.ts'
import { compareNames } from '../../state/compare-names.ts'
import { useChannelStore, useChatStore } from '../../stores.ts'
import { NoMessages } from '../messages/message-area.tsx'
import './members-panel.css'

/** Who is in the channel, and who could be. */
export function MembersPanel() {
  const channelId = useChatStore((state) => state.selectedChannelId)
  if (!channelId) return <NoMessages>Select a channel to see its members.</NoMessages>
  // The key remounts the panel for another channel, so an error or a pending change of the last
  // one is not shown there.
  return <Members key={channelId} channelId={channelId} />
}

function Members({ channelId }: { channelId: string }) {
  const channel = useChannelStore((state) => state.channels.find(({ id }) => id === channelId))
  // The fallback stands outside the selector: a new array made inside it would differ at every
  // read of the store and set off endless renders.
  const members = useChannelStore((state) => state.membersByChannel[channelId]) ?? []
  const { agents } = useTarvioAgents()
  const [error, setError] = useState('')
  const [pendingId, setPendingId] = useState<string | null>(null)
  // An effect may return only a cleanup function, so void drops what loadMembers returns.
  useEffect(() => void useChannelStore.getState().loadMembers(channelId), [channelId])

  // Runs one change at a time: while an id is pending, further clicks do nothing. The action
  // answers with an error text or nothing, and the old error goes before the new attempt starts.
  const change = async (action: 'addMember' | 'removeMember', agentId: string) => {
    if (pendingId) return
    setError('')
    setPendingId(agentId)
    setError((await useChannelStore.getState()[action](channelId, agentId)) ?? '')
    setPendingId(null)
  }
  const agentOf = ({ agentId }: ChannelMember) => agents.find(({ id }) => id === agentId)
  // A member whose agent is not in the list is shown by its id.
  const nameOf = (member: ChannelMember) => agentOf(member)?.name ?? member.agentId
  const isUser = ({ agentId }: ChannelMember) => agentId === USER_MEMBER_ID
  // Copies before sorting, since the array belongs to the store. The user comes first: with the
  // user as other, 1 - 0 is positive and moves them ahead; between two agents the difference is 0
  // and the names decide.
  const rows = members.toSorted(
    (one, other) => Number(isUser(other)) - Number(isUser(one)) || compareNames(nameOf(one), nameOf(other)),
  )
  // The filter has already made a new array, so sorting in place leaves the shared list of agents
  // untouched.
  const others = agents
    .filter(({ id }) => !members.some(({ agentId }) => agentId === id))
    .sort((one, other) => compareNames(one.name, other.name))
  // Counts the listed agents that are members: with 5 agents of which 2 are outside, it is 3. A
  // member without a listed agent has a row but is not counted.
  const count = agents.length - others.length
  return (
    <ScrollArea className="members-panel">
      <header>
        <h2>
          <OneLine>{channel ? `# ${channel.name}` : 'Members'}</OneLine>
        </h2>
        <p>
          {count} {count === 1 ? 'agent' : 'agents'}
          {members.some(isUser) && ' + you'}
        </p>
      </header>
      {error && <Note tone="warn">{error}</Note>}
      <section>
        <SectionHeading title="In this channel" action={<Badge>{count}</Badge>} />
        {rows.length === 0 && <p>No members yet.</p>}
        {rows.map((member) =>
          isUser(member) ? (
            <ListRow
              key={member.agentId}
              picture={<Avatar of="agent" size={26} initials="You" />}
              title="You"
              detail="Channel owner"
            />
          ) : (
            <div key={member.agentId} data-pending={pendingId === member.agentId}>
              <ListRow
                picture={<AgentAvatar agentId={member.agentId} agentName={nameOf(member)} size={26} />}
                title={nameOf(member)}
                detail={agentOf(member)?.role || undefined}
                actions={
                  <Button
                    size="small"
                    title="Remove from channel"
                    disabled={pendingId === member.agentId}
                    onClick={() => void change('removeMember', member.agentId)}
                  >
                    Remove
                  </Button>
                }
              />
            </div>
          ),
        )}
      </section>
      <section>
        <SectionHeading title="Add to channel" action={<Badge>{others.length}</Badge>} />
        {others.length === 0 && <p>Every agent in this org is already a member.</p>}
        {others.map(({ id, name, role }) => (
          <div key={id} data-pending={pendingId === id}>
            <ListRow
              picture={<AgentAvatar agentId={id} agentName={name} size={26} />}
              title={name}
              detail={role || undefined}
              actions={<Badge>+ Add</Badge>}
              onOpen={() => void change('addMember', id)}
            />
          </div>
        ))}
      </section>
    </ScrollArea>
  )
}
