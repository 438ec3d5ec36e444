import { Fragment, type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useChatStore, useSessionStore } from '../../stores.ts'
import type { BrowserCard } from '../chat-store.ts'
import { BrowserLiveCard } from '../runs/browser-live-card.tsx'
import { LiveAgentRun } from '../runs/live-agent-run.tsx'
import type { ChatPageMessage } from '../transcript-messages.ts'
import { ConversationList } from './conversation-list.tsx'
import { anchorCards, groupBySender, splitAtRun } from './groups.ts'
import { NoMessages } from './message-area.tsx'
import { MessageGroup } from './message-group.tsx'
import { useAgentTranscript } from './use-agent-transcript.ts'

const DIRECT_TYPING_HIDE_GRACE_MS = 700

type AgentConversationProps = { agentId: string; transcripts: Map<string, ChatPageMessage[]> }

/** The chat with an agent: what is stored, what is on its way, and what the agent does meanwhile. */
export function AgentConversation({ agentId, transcripts }: AgentConversationProps) {
  const stored = useAgentTranscript(agentId, transcripts)
  const { optimisticUserMsg, lastAgentReply, agentResponding, liveRun, browserCards, chatTarget } = useChatStore(
    useShallow((state) => ({
      optimisticUserMsg: state.optimisticUserMsg,
      lastAgentReply: state.lastAgentReply,
      agentResponding: state.agentResponding,
      liveRun: state.liveRun,
      browserCards: state.browserCards,
      chatTarget: state.chatTarget,
    })),
  )
  const agentName = chatTarget?.agentName ?? 'Agent'
  useHandOver(stored, optimisticUserMsg, lastAgentReply)
  useAgentReactions(agentId, stored)

  const messages = useMemo(
    () => [...stored, ...(optimisticUserMsg ? [optimisticUserMsg] : []), ...(lastAgentReply ? [lastAgentReply] : [])],
    [stored, optimisticUserMsg, lastAgentReply],
  )
  const groups = useMemo(() => groupBySender(messages), [messages])
  const cards = useMemo(
    () =>
      Object.values(browserCards)
        .filter((card) => card.agentId === agentId)
        .sort((one, other) => one.startedAt - other.startedAt),
    [browserCards, agentId],
  )
  const run = liveRun?.agentId === agentId ? liveRun : null
  const isTyping = useLingering(agentResponding && !run, DIRECT_TYPING_HIDE_GRACE_MS) && !run
  if (messages.length === 0 && cards.length === 0) return <NoMessages>No messages yet</NoMessages>

  const [before, after] = splitAtRun(groups, run)
  const { ofGroup, unanchored } = anchorCards(groups, cards)
  const drawCard = (card: BrowserCard) => (
    <BrowserLiveCard
      key={card.runId}
      card={card}
      onToggleCollapsed={() => useChatStore.getState().toggleBrowserCardCollapsed(card.runId)}
      onOpenReplay={() => openReplay(card.runId)}
    />
  )
  const drawGroup = (group: ChatPageMessage[]): ReactNode => (
    <Fragment key={group[0]!.id}>
      <MessageGroup messages={group} agentId={agentId} agentName={agentName} />
      {ofGroup.get(group)?.map(drawCard)}
    </Fragment>
  )
  return (
    <ConversationList count={messages.length + cards.length + (run?.events.length ?? 0)}>
      {before.map(drawGroup)}
      {run && <LiveAgentRun run={run} agentId={agentId} agentName={agentName} />}
      {after.map(drawGroup)}
      {unanchored.map(drawCard)}
      {isTyping && <p className="typing-line">{agentName} is typing...</p>}
    </ConversationList>
  )
}

function openReplay(runId: string) {
  useSessionStore.setState({ browserPanelInitialRunId: runId })
  useChatStore.getState().setActiveTab('browser')
}

/** What is on its way goes as soon as the transcript has it. */
function useHandOver(stored: ChatPageMessage[], sent: ChatPageMessage | null, reply: ChatPageMessage | null) {
  useEffect(() => {
    const { moveReactions, clearOptimisticMsg } = useChatStore.getState()
    const replacement = sent && stored.find((message) => message.isUser && saysTheSame(message, sent))
    if (!replacement) return
    moveReactions(sent.id, replacement.id)
    clearOptimisticMsg()
  }, [stored, sent])
  useEffect(() => {
    const isStored = reply && stored.some((message) => !message.isUser && saysTheSame(message, reply))
    if (isStored) useChatStore.getState().clearLastReply()
  }, [stored, reply])
}

function saysTheSame(one: ChatPageMessage, other: ChatPageMessage): boolean {
  const [first, second] = [one, other].map(({ content }) => content.replace(/\s+/g, ' ').trim()) as [string, string]
  return first !== '' && second !== '' && (first.includes(second) || second.includes(first))
}

function useAgentReactions(agentId: string, stored: ChatPageMessage[]) {
  const react = useEffectEvent((emoji: string, agentName: string) => {
    const { optimisticUserMsg, addReactionFromAgent } = useChatStore.getState()
    const target = optimisticUserMsg ?? stored.findLast(({ isUser }) => isUser)
    if (target) addReactionFromAgent(target.id, emoji, agentName)
  })
  useEffect(
    () =>
      tarvio.onAgentReaction((reaction) => {
        if (reaction.agentId === agentId) react(reaction.emoji, reaction.agentName)
      }),
    [agentId],
  )
}

/** True at once, and false a moment later. */
export function useLingering(isOn: boolean, graceMs: number): boolean {
  const [lingers, setLingers] = useState(isOn)
  useEffect(() => {
    if (isOn) {
      setLingers(true)
      return
    }
    const timer = setTimeout(() => setLingers(false), graceMs)
    return () => clearTimeout(timer)
  }, [isOn, graceMs])
  return isOn || lingers
}
