import { useChatStore } from '../../stores.ts'
import { NoMessages } from '../messages/message-area.tsx'
import { ChannelFilesPanel } from './channel/channel-files-panel.tsx'
import { AgentFileExplorer } from './workspace/agent-file-explorer.tsx'
import './files.css'

/** The files of the open conversation: those that a channel shares, or the folder of an agent. */
export function FilesPanel() {
  const channelId = useChatStore((state) => state.selectedChannelId)
  const agentId = useChatStore((state) => state.chatTarget?.agentId ?? state.selectedAgentId)
  if (channelId) return <ChannelFilesPanel key={channelId} channelId={channelId} />
  if (agentId) return <AgentFileExplorer key={agentId} agentId={agentId} />
  return <NoMessages>Select a conversation to view files</NoMessages>
}
