import { useRef } from 'react'
import { MainChatBrowser } from '../../browser/computer-panel/main-chat-browser.tsx'
import { useChatStore, useSessionStore } from '../../stores.ts'
import { AgentConversation } from './agent-conversation.tsx'
import { ChannelConversation } from './channel-conversation.tsx'
import type { StoredChat } from './use-agent-transcript.ts'
import { useRunEvents } from './use-run-events.ts'
import './messages.css'

/** The conversation that is open: with one agent, or in a channel. */
export function MessageArea() {
  useRunEvents()
  const agentId = useChatStore((state) => state.selectedAgentId)
  const channelId = useChatStore((state) => state.selectedChannelId)
  const isInBrowserPanel = useSessionStore(
    (state) => state.browserPanelOpen && agentId !== null && state.browserPanelAgentId === agentId,
  )
  /** Of every agent that was open, so that it is there at once when the user comes back. */
  const transcripts = useRef(new Map<string, StoredChat>())
  if (isInBrowserPanel) return <NoMessages>Conversation active in browser panel</NoMessages>
  if (agentId) return <AgentConversation key={agentId} agentId={agentId} transcripts={transcripts.current} />
  if (channelId) return <ChannelConversation key={channelId} channelId={channelId} />
  return (
    <>
      <NoMessages>Select a conversation</NoMessages>
      <MainChatBrowser isInSight />
    </>
  )
}

export function NoMessages({ children }: { children: string }) {
  return <p className="no-messages">{children}</p>
}
