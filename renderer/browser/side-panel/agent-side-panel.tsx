/*
 * Shows the conversation with one agent beside its browser, under a menu that switches to another
 * agent. The feed comes from a hook, and each entry is drawn by its kind. The agent list tells
 * whether the newest entry is still growing, and the chat store tells whether a reply is awaited
 * and which one has just come. Replies too long for the column lead to the full chat instead.
 */
import { useDeferredValue, useRef } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { openAgentChat } from '../../agents/open-agent-chat.ts'
import { ThoughtBlock } from '../../chat/conversation/index.ts'
import { icons, Menu, MenuRow, OneLine, ScrollArea, usePopUp } from '../../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../../org/index.ts'
import { useChatStore, useSessionStore } from '../../stores.ts'
import type { SidePanelFeedEntry } from './feed.ts'
import { AgentReply, ErrorLine, ProcessingIndicator, RepliedInChatCard, UserBubble } from './feed-lines.tsx'
import { useFeed } from './use-feed.ts'
import { useQuestionOnTop } from './use-question-on-top.ts'
import './agent-side-panel.css'

/** More than the menu has room for. The others follow as soon as it is open. */
const ROWS_AT_FIRST = 20

type AgentSidePanelProps = { agentId: string; agentName: string }

/** What the agent and the user say to each other while its browser is open, and what it does. */
export function AgentSidePanel({ agentId, agentName }: AgentSidePanelProps) {
  // The key gives each agent a Feed of its own, so no state of one conversation carries over into
  // the next.
  return (
    <aside className="browser-side" aria-label={`Conversation with ${agentName}`}>
      <AgentChoice agentId={agentId} agentName={agentName} />
      <Feed key={agentId} agentId={agentId} />
    </aside>
  )
}

function AgentChoice({ agentId, agentName }: AgentSidePanelProps) {
  const choice = usePopUp()
  // The agent already shown is left out. If that leaves none, the menu gets a disabled row that
  // says why.
  const others = useTarvioAgents().agents.filter(({ id }) => id !== agentId)
  return (
    <>
      <button type="button" className="browser-side-agent" {...choice.trigger}>
        <AgentAvatar agentId={agentId} agentName={agentName} size={20} />
        <OneLine>{agentName}</OneLine>
        <icons.opened size={12} />
      </button>
      <Menu label="Agents" place={{ side: 'below', align: 'both', gap: 4, shift: 6 }} maxHeight={200} {...choice.popUp}>
        {others.length === 0 && (
          <MenuRow label="No other agents" disabledBecause="There is only this one" onChoose={() => {}} />
        )}
        <AgentRows agents={others} />
      </Menu>
    </>
  )
}

function AgentRows({ agents }: { agents: AgentStatusRow[] }) {
  // The first render uses 20, and React then renders again in the background with infinity, which
  // makes slice return the whole list. With 50 agents, 20 rows appear at once and the other 30
  // follow without holding up the opening of the menu.
  const rowCount = useDeferredValue(Number.POSITIVE_INFINITY, ROWS_AT_FIRST)
  // Read without subscribing, because only an action is needed and changes in the store need not
  // redraw the rows.
  const { openBrowserPanel } = useSessionStore.getState()
  return agents.slice(0, rowCount).map(({ id, name }) => (
    <MenuRow
      key={id}
      label={
        <span className="browser-side-choice">
          <AgentAvatar agentId={id} agentName={name} size={16} />
          {name}
        </span>
      }
      onChoose={() => openBrowserPanel(id, name)}
    />
  ))
}

function Feed({ agentId }: { agentId: string }) {
  const { agents } = useTarvioAgents()
  // Only the last entry is treated as streaming, and only while the agent runs: of three entries,
  // the one at place 2.
  const isRunning = agents.some(({ id, status }) => id === agentId && status === 'running')
  const feed = useFeed(agentId)
  // The selector returns a boolean, so the feed is redrawn when the answer flips and not with each
  // change in the store. The agent has to be both the target of the chat and among those
  // responding.
  const isResponding = useChatStore(
    ({ chatTarget, respondingAgents }) => chatTarget?.agentId === agentId && respondingAgents.includes(agentId),
  )
  // The same ref goes to the scroll area and to useQuestionOnTop, so the hook works on the element
  // that scrolls.
  const list = useRef<HTMLDivElement>(null)
  useQuestionOnTop(list, feed)
  return (
    <ScrollArea ref={list} className="browser-side-list" tabIndex={feed.length > 0 ? 0 : undefined}>
      {feed.length === 0 && <p>No activity yet</p>}
      <div className="browser-side-feed" hidden={feed.length === 0}>
        {feed.map((entry, place) => (
          <FeedRow
            key={entry.id}
            entry={entry}
            agentId={agentId}
            isStreaming={isRunning && place === feed.length - 1}
          />
        ))}
        {isResponding && <ProcessingIndicator last={feed.at(-1)} />}
      </div>
    </ScrollArea>
  )
}

type FeedRowProps = { entry: SidePanelFeedEntry; agentId: string; isStreaming: boolean }

function FeedRow({ entry, agentId, isStreaming }: FeedRowProps) {
  // Only the reply that has just come is revealed letter by letter; older ones appear whole.
  // Comparing inside the selector means a new reply redraws just the rows whose answer changes.
  const isNew = useChatStore(({ lastAgentReply }) => lastAgentReply?.id === entry.id)
  switch (entry.kind) {
    case 'user_message':
      return <UserBubble text={entry.content} />
    case 'agent_message':
      return <AgentReply text={entry.content} stream={isNew} />
    case 'big_response_placeholder':
      // This entry carries a preview instead of the reply, so its card opens the chat.
      return <RepliedInChatCard preview={entry.preview} onOpen={() => openChat(agentId)} />
    case 'thought':
      return <ThoughtBlock segments={entry.segments} isStreaming={isStreaming} />
    case 'error':
      return <ErrorLine text={entry.content} />
  }
}

function openChat(agentId: string) {
  openAgentChat(agentId)
  // The state is read after openAgentChat, so the flag includes what that call has already set.
  // The check below matters because a toggle would turn off what is already open.
  const { closeBrowserPanel, marketplaceOpen, toggleMarketplace } = useSessionStore.getState()
  closeBrowserPanel()
  if (!marketplaceOpen) toggleMarketplace()
}
