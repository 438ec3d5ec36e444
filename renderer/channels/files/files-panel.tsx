/*
 * Chooses the view for the open conversation, a channel before an agent, and gives it that
 * conversation's map of unsaved texts. The outer map belongs to the caller and is filled while
 * rendering, so typed text survives a switch to another conversation.
 */
import { useChatStore } from '../../stores.ts'
import { NoMessages } from '../messages/message-area.tsx'
import { ChannelFilesPanel } from './channel/channel-files-panel.tsx'
import type { UnsavedTexts } from './edited-text.ts'
import { AgentFileExplorer } from './workspace/agent-file-explorer.tsx'
import './files.css'

/** The files of the open conversation: those that a channel shares, or the folder of an agent. */
export function FilesPanel({ unsaved }: { unsaved: Map<string, UnsavedTexts> }) {
  const channelId = useChatStore((state) => state.selectedChannelId)
  const agentId = useChatStore((state) => state.chatTarget?.agentId ?? state.selectedAgentId)
  const conversationId = channelId ?? agentId
  const texts: UnsavedTexts = (conversationId && unsaved.get(conversationId)) || new Map()
  // Stores a newly made map at once, so that the next render finds the same one.
  if (conversationId) unsaved.set(conversationId, texts)
  if (channelId) return <ChannelFilesPanel key={channelId} channelId={channelId} unsaved={texts} />
  if (agentId) return <AgentFileExplorer key={agentId} agentId={agentId} unsaved={texts} />
  return <NoMessages>Select a conversation to view files</NoMessages>
}
