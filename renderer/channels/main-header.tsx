/*
 * Draws the head above a conversation from the selection in the chat store, looking up the channel
 * or agent it belongs to. A selected channel decides the tabs before a selected agent does, and
 * brings the settings button with it.
 */
import { Badge, IconButton, icons, OneLine, Tabs } from '../kit/index.ts'
import { useTarvioAgents } from '../org/index.ts'
import { useChannelStore, useChatStore } from '../stores.ts'
import { AGENT_TABS, CHANNEL_TABS, EMPTY_TABS } from './tabs-of-chat.ts'

/**
 * A status that is missing here gives undefined, and then no badge is drawn.
 */
const STATES: Record<string, string | undefined> = { running: 'Working', idle: 'Idle', paused: 'Idle' }

/** Names the open conversation, and switches between what there is to see of it. */
export function MainHeader() {
  const selectedChannelId = useChatStore((state) => state.selectedChannelId)
  const selectedAgentId = useChatStore((state) => state.selectedAgentId)
  const chatTarget = useChatStore((state) => state.chatTarget)
  const activeTab = useChatStore((state) => state.activeTab)
  // Undefined while no channel is selected or the list lacks it; title and topic then do without
  // it.
  const channel = useChannelStore((state) => state.channels.find(({ id }) => id === selectedChannelId))
  const { openSettingsModal } = useChannelStore.getState()
  const agent = useTarvioAgents().agents.find(({ id }) => id === selectedAgentId)
  // The name held by the chat target stands in while the agent is not in the list.
  const title = channel ? `# ${channel.name}` : (agent?.name ?? chatTarget?.agentName ?? 'Select a conversation')
  const state = agent && STATES[agent.status]
  return (
    <header className="team-chat-header">
      <h2>
        <OneLine>{title}</OneLine>
      </h2>
      {state && <Badge>{state}</Badge>}
      <p>{channel?.topic && <OneLine>{channel.topic}</OneLine>}</p>
      {selectedChannelId && (
        <IconButton
          place="header"
          icon={icons.settings}
          label="Channel settings"
          onClick={() => openSettingsModal(selectedChannelId)}
        />
      )}
      <Tabs
        label="Conversation"
        options={selectedChannelId ? CHANNEL_TABS : selectedAgentId ? AGENT_TABS : EMPTY_TABS}
        value={activeTab}
        onChange={useChatStore.getState().setActiveTab}
      />
    </header>
  )
}
