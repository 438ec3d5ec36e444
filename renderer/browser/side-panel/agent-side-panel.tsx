import { useEffect, useMemo, useRef, useState } from 'react'
import { agentChatOpener } from '../../agents/open-agent-chat.ts'
import { type StoredChat, useAgentTranscript } from '../../channels/messages/use-agent-transcript.ts'
import { pinToEnd, ThinkingIndicator, ThoughtBlock } from '../../chat/conversation/index.ts'
import { icons, Markdown, Menu, MenuRow, OneLine, repairModelText, ScrollArea, usePopUp } from '../../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../../org/index.ts'
import { useChatStore, useSessionStore } from '../../stores.ts'
import { addLiveEvent, buildFeed, type FeedEntry, type LiveEvent, toLiveEvent } from './feed.ts'
import './agent-side-panel.css'

type AgentSidePanelProps = { agentId: string; agentName: string }

/** What the agent and the user say to each other while its browser is open, and what it does. */
export function AgentSidePanel({ agentId, agentName }: AgentSidePanelProps) {
  const { agents } = useTarvioAgents()
  const isRunning = agents.some(({ id, status }) => id === agentId && status === 'running')
  const feed = useFeed(agentId)
  const isResponding = useChatStore(
    ({ chatTarget, agentResponding }) => agentResponding && chatTarget?.agentId === agentId,
  )
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  useEffect(() => pinToEnd(list.current!, content.current!), [])
  return (
    <aside className="browser-side" aria-label={`Conversation with ${agentName}`}>
      <AgentChoice agentId={agentId} agentName={agentName} />
      <ScrollArea ref={list} className="browser-side-list">
        <div ref={content} className="browser-side-feed">
          {feed.length === 0 && !isResponding && <p>No activity yet</p>}
          {feed.map((entry, place) => (
            <FeedRow
              key={entry.id}
              entry={entry}
              agentId={agentId}
              isStreaming={isRunning && place === feed.length - 1}
            />
          ))}
          {isResponding && <ThinkingIndicator label="Working" size={14} />}
        </div>
      </ScrollArea>
    </aside>
  )
}

function useFeed(agentId: string): FeedEntry[] {
  const known = useRef(new Map<string, StoredChat>())
  const stored = useAgentTranscript(agentId, known.current)
  const [events, setEvents] = useState<LiveEvent[]>([])
  useEffect(() => {
    let count = 0
    return tarvio.onAgentActivity((activity) => {
      const event = activity.agentId === agentId ? toLiveEvent(activity, count++) : null
      if (event) setEvents((before) => addLiveEvent(before, event))
    })
  }, [agentId])
  const isTarget = useChatStore(({ chatTarget }) => chatTarget?.agentId === agentId)
  const sent = useChatStore((state) => state.optimisticUserMsg)
  const reply = useChatStore((state) => state.lastAgentReply)
  return useMemo(() => {
    // Until the transcript has them.
    const onTheirWay = [sent, reply].filter(
      (message) => message && isTarget && !stored.some(({ content }) => content === message.content),
    )
    return buildFeed([...stored, ...onTheirWay.map((message) => message!)], events)
  }, [stored, events, isTarget, sent, reply])
}

function AgentChoice({ agentId, agentName }: AgentSidePanelProps) {
  const choice = usePopUp()
  const others = useTarvioAgents().agents.filter(({ id }) => id !== agentId)
  const { openBrowserPanel } = useSessionStore.getState()
  return (
    <>
      <button type="button" className="browser-side-agent" {...choice.trigger}>
        <AgentAvatar agentId={agentId} agentName={agentName} size={20} />
        <OneLine>{agentName}</OneLine>
        <icons.opened size={12} />
      </button>
      <Menu label="Agents" place={{ side: 'below', align: 'start', gap: 4 }} {...choice.popUp}>
        {others.length === 0 && (
          <MenuRow label="No other agents" disabledBecause="There is only this one" onChoose={() => {}} />
        )}
        {others.map(({ id, name }) => (
          <MenuRow key={id} label={name} onChoose={() => openBrowserPanel(id, name)} />
        ))}
      </Menu>
    </>
  )
}

function FeedRow({ entry, agentId, isStreaming }: { entry: FeedEntry; agentId: string; isStreaming: boolean }) {
  switch (entry.kind) {
    case 'user':
      return <p className="browser-side-user">{entry.content}</p>
    case 'reply':
      return <Markdown look="compact" text={repairModelText(entry.content)} />
    case 'long_reply':
      return (
        <button type="button" className="browser-side-card" onClick={() => openChat(agentId)}>
          <b>Replied in chat</b>
          <span>{entry.preview}</span>
        </button>
      )
    case 'thought':
      return <ThoughtBlock segments={entry.segments} isStreaming={isStreaming} />
    case 'error':
      return <p className="browser-side-error">{entry.content.slice(0, 200)}</p>
  }
}

function openChat(agentId: string) {
  agentChatOpener()?.(agentId)
  const { closeBrowserPanel, marketplaceOpen, toggleMarketplace } = useSessionStore.getState()
  closeBrowserPanel()
  if (!marketplaceOpen) toggleMarketplace()
}
