/**
 * Keeps the channels in step with the main process and with the organisation that the user looks at, and closes a conversation
 * that has lost its channel or its agent: the composer would go on writing there. The browser of an agent closes with it.
 */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { ChannelStore } from '../channels/channel-store.ts'
import type { ChatStore } from '../channels/chat-store.ts'
import type { DepartmentStore } from '../org/department-store.ts'
import type { SessionStore } from '../state/session-store.ts'

type Surroundings = {
  tarvio: TarvioBridge
  channels: ChannelStore
  chat: ChatStore
  departments: DepartmentStore
  sessions: SessionStore
}

export function followChannels({ tarvio, channels, chat, departments, sessions }: Surroundings) {
  const { loadChannels, putChannels, dropChannel } = channels.getState()
  void loadChannels()
  departments.subscribe((now, before) => {
    if (now.activeOrgId === before.activeOrgId) return
    // Whoever the user talked with belongs to the organisation that they left.
    if (before.activeOrgId) chat.getState().closeConversation()
    void loadChannels()
  })
  tarvio.onChannelCreated((channel) => putChannels([channel]))
  tarvio.onChannelUpdated((channel) => putChannels([channel]))
  tarvio.onChannelDeleted(({ channelId }) => dropChannel(channelId))
  channels.subscribe((now, before) => {
    const { selectedChannelId, clearChannelSelection } = chat.getState()
    const isOpen = ({ id }: { id: string }) => id === selectedChannelId
    if (before.channels.some(isOpen) && !now.channels.some(isOpen)) clearChannelSelection()
  })
  tarvio.onAgentStatusUpdate((agents) => {
    const { browserPanelAgentId, closeBrowserPanel } = sessions.getState()
    if (browserPanelAgentId && !agents.some(({ id }) => id === browserPanelAgentId)) closeBrowserPanel()
    const { selectedAgentId, chatTarget, closeConversation } = chat.getState()
    if (selectedAgentId === null) return
    const agent = agents.find(({ id }) => id === selectedAgentId)
    if (!agent) closeConversation()
    else if (chatTarget && chatTarget.agentName !== agent.name) {
      chat.setState({ chatTarget: { ...chatTarget, agentName: agent.name } })
    }
  })
}
