/*
 * Lists the channels of the active organisation that match the search, with a button that opens
 * the form for a new one. Channels, organisation, and selection with read times come from three
 * stores. The rows keep the order in which `channelsOfOrg` gives them.
 */
import { IconButton, icons, SectionHeading } from '../../kit/index.ts'
import { useChannelStore, useChatStore, useDepartmentStore } from '../../stores.ts'
import { channelsOfOrg } from '../channel-store.ts'
import { matchesSearch } from './chat-sidebar.tsx'
import { ConversationRow } from './conversation-row.tsx'

export function ChannelList({ search }: { search: string }) {
  const channels = useChannelStore((state) => state.channels)
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  const selectedChannelId = useChatStore((state) => state.selectedChannelId)
  // Both maps are read by channel id, and a missing time counts as 0. A channel is unread only if
  // its last message is strictly later than the reading: 500 against 500 is read, and so is one
  // without either time.
  const lastMessageAt = useChatStore((state) => state.channelLastMessageAt)
  const readAt = useChatStore((state) => state.channelReadAt)
  const shown = channelsOfOrg(channels, activeOrgId).filter((channel) => matchesSearch(channel, search))
  return (
    <section>
      <SectionHeading
        title="Channels"
        action={
          <IconButton
            place="row"
            icon={icons.add}
            label="Add channel"
            onClick={useChannelStore.getState().openCreateModal}
          />
        }
      />
      {shown.map(({ id, name, icon }) => (
        <ConversationRow
          key={id}
          picture={<span className="team-chat-icon">{icon || '#'}</span>}
          name={name}
          selected={id === selectedChannelId}
          unread={(lastMessageAt[id] ?? 0) > (readAt[id] ?? 0)}
          onOpen={() => useChatStore.getState().selectChannel(id)}
        />
      ))}
    </section>
  )
}
