import { IconButton, icons, SectionHeading } from '../../kit/index.ts'
import { useChannelStore, useChatStore, useDepartmentStore } from '../../stores.ts'
import { channelsOfOrg } from '../channel-store.ts'
import { matchesSearch } from './chat-sidebar.tsx'
import { ConversationRow } from './conversation-row.tsx'

export function ChannelList({ search }: { search: string }) {
  const channels = useChannelStore((state) => state.channels)
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  const { selectedChannelId, channelLastMessageAt, channelReadAt, selectChannel } = useChatStore()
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
          unread={(channelLastMessageAt[id] ?? 0) > (channelReadAt[id] ?? 0)}
          onOpen={() => selectChannel(id)}
        />
      ))}
    </section>
  )
}
