/*
 * Joins the stored transcript, the messages just sent and the latest reply into one list, and sets
 * the running work and the browser cards among them. Messages are grouped by sender, and finished
 * cards are drawn after the group they are anchored to. As the transcript catches up, the
 * hand-over effects remove the provisional copies from the chat store. Reactions from the agent
 * are matched to the user's messages by the start of their text.
 */
import { Fragment, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentReaction } from '../../../window-bridge/agent-activity.ts'
import { useAgentFeedStore, useChatStore, useSessionStore } from '../../stores.ts'
import { type BrowserCard, type ChatState, sentMessages } from '../chat-store.ts'
import { BrowserLiveCard } from '../runs/browser-live-card.tsx'
import { LiveAgentRun } from '../runs/live-agent-run.tsx'
import { type ChatPageMessage, findSentMessage, hasReply, userTextOf } from '../transcript-messages.ts'
import { ConversationList, inParts, ListedGroup } from './conversation-list.tsx'
import { anchorCards, findRunPlace, groupBySender } from './groups.ts'
import { NoMessages } from './message-area.tsx'
import { type StoredChat, useAgentTranscript } from './use-agent-transcript.ts'

const DIRECT_TYPING_HIDE_GRACE_MS = 700

type AgentConversationProps = { agentId: string; transcripts: Map<string, StoredChat> }

/** The chat with an agent: what is stored, what is on its way, and what the agent does meanwhile. */
export function AgentConversation({ agentId, transcripts }: AgentConversationProps) {
  const stored = useAgentTranscript(agentId, transcripts)
  // The shallow comparison keeps a new array of the same messages from causing a render.
  const sent = useChatStore(useShallow(sentMessages))
  const reply = useChatStore((state) => state.lastAgentReply)
  const targetName = useChatStore((state) => state.chatTarget?.agentName)
  // The user can read on here while they write to the main chat.
  const listedName = useAgentFeedStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name)
  const agentName = targetName ?? listedName ?? 'Agent'
  const isResponding = useChatStore((state) => state.respondingAgents.includes(agentId))
  // Only the start time is read here, so that a run's progress redraws OpenRun and not the whole
  // conversation.
  const runStartedAt = useChatStore(({ liveRun }) => (liveRun?.agentId === agentId ? liveRun.startedAt : null))
  const completed = useChatStore(useShallow((state) => cardsOf(state, agentId, 'completed')))
  const activeCount = useChatStore((state) => cardsOf(state, agentId, 'active').length)
  useHandOver(stored, sent, reply)
  useAgentReactions(agentId, stored)

  // The order is fixed: stored messages, then sent ones, then the reply.
  const messages = useMemo(() => [...stored, ...sent, ...(reply ? [reply] : [])], [stored, sent, reply])
  // Kept from render to render, as grouping and drawing a long chat is the costly part. The run
  // splits the groups at its place: with 5 groups and a place of 3, three stand before it and two
  // after. Cards that fit no group go to the end.
  const drawn = useMemo(() => {
    const groups = groupBySender(messages)
    const { ofGroup, unanchored } = anchorCards(groups, completed)
    const items = groups.map((group, index) => (
      <Fragment key={group[0]!.id}>
        <ListedGroup messages={group} following={groups.length - 1 - index} agentId={agentId} agentName={agentName} />
        {ofGroup.get(group)?.map(drawCard)}
      </Fragment>
    ))
    const runAt = findRunPlace(groups, runStartedAt)
    return {
      before: inParts(items.slice(0, runAt)),
      after: inParts(items.slice(runAt)),
      unanchored: unanchored.map(drawCard),
    }
  }, [messages, completed, runStartedAt, agentId, agentName])
  const isRunShown = runStartedAt !== null
  // The typing line outlasts short gaps in responding, but gives way at once when the run itself
  // is shown.
  const isTyping = useLingering(isResponding && !isRunShown, DIRECT_TYPING_HIDE_GRACE_MS) && !isRunShown
  // Cards count too, so a chat with a card but no message is not called empty.
  const count = messages.length + completed.length + activeCount
  if (count === 0) return <NoMessages>No messages yet</NoMessages>
  return (
    <ConversationList count={count} agentId={agentId}>
      {drawn.before}
      <OpenRun agentId={agentId} agentName={agentName} />
      {drawn.after}
      {drawn.unanchored}
      <ActiveCards agentId={agentId} />
      {isTyping && <p className="typing-line">{agentName} is typing...</p>}
    </ConversationList>
  )
}

function OpenRun({ agentId, agentName }: { agentId: string; agentName: string }) {
  const run = useChatStore(({ liveRun }) => (liveRun?.agentId === agentId ? liveRun : null))
  return run && <LiveAgentRun run={run} agentId={agentId} agentName={agentName} />
}

function ActiveCards({ agentId }: { agentId: string }) {
  return useChatStore(useShallow((state) => cardsOf(state, agentId, 'active'))).map(drawCard)
}

/**
 * Oldest first. The sort works on the array that filter made, not on the store's data.
 */
function cardsOf({ browserCards }: ChatState, agentId: string, status: BrowserCard['status']): BrowserCard[] {
  return Object.values(browserCards)
    .filter((card) => card.agentId === agentId && card.status === status)
    .sort((one, other) => one.startedAt - other.startedAt)
}

const drawCard = (card: BrowserCard) => (
  <BrowserLiveCard
    key={card.runId}
    card={card}
    onToggleCollapsed={() => useChatStore.getState().toggleBrowserCardCollapsed(card.runId)}
    onOpenReplay={() => openReplay(card.runId)}
  />
)

/**
 * The run id is set before the tab changes, so that it is in place when the browser tab opens.
 */
function openReplay(runId: string) {
  useSessionStore.setState({ browserPanelInitialRunId: runId })
  useChatStore.getState().setActiveTab('browser')
}

/** What is on its way goes as soon as the transcript has it, before it is seen twice. */
function useHandOver(stored: ChatPageMessage[], sent: ChatPageMessage[], reply: ChatPageMessage | null) {
  // Maps the id of a stored message to that of the sent one it replaced. The search is given this
  // map, so that two sent messages with the same text need not claim the same stored one. It is a
  // ref because a change to it needs no render.
  const handedOver = useRef(new Map<string, string>())
  // A layout effect runs before the browser paints, so the two copies are not seen side by side.
  useLayoutEffect(() => {
    const { moveReactions, clearOptimisticMsg } = useChatStore.getState()
    for (const message of sent) {
      const replacement = findSentMessage(stored, message, handedOver.current)
      if (!replacement) continue
      handedOver.current.set(replacement.id, message.id)
      // Reactions hang on the message id, so they move to the stored message before the sent one
      // is cleared.
      moveReactions(message.id, replacement.id)
      clearOptimisticMsg(message.id)
    }
  }, [stored, sent])
  useLayoutEffect(() => {
    if (reply && hasReply([...stored, ...sent], reply)) useChatStore.getState().clearLastReply()
  }, [stored, sent, reply])
}

function useAgentReactions(agentId: string, stored: ChatPageMessage[]) {
  // An effect event sees the latest stored messages without being a dependency, so new messages do
  // not renew the subscription below.
  const react = useEffectEvent(({ emoji, agentName, targetPromptSnippet }: AgentReaction) => {
    const said = [...stored, ...sentMessages(useChatStore.getState())].filter(({ isUser }) => isUser)
    const start = userTextOf(targetPromptSnippet)
    // The latest matching message wins, as the user may have written the same words twice. If none
    // matches, the reaction goes to the user's last message, and with no such message it is
    // dropped.
    const target = said.findLast(({ content }) => content.trim().startsWith(start)) ?? said.at(-1)
    if (target) useChatStore.getState().addReactionFromAgent(target.id, emoji, agentName)
  })
  useEffect(
    () =>
      tarvio.onAgentReaction((reaction) => {
        if (reaction.agentId === agentId) react(reaction)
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
    // Turning on again within the grace period clears this timer: with 700 ms, a gap of 300 ms is
    // never seen.
    const timer = setTimeout(() => setLingers(false), graceMs)
    return () => clearTimeout(timer)
  }, [isOn, graceMs])
  // isOn is asked as well because lingers becomes true only after the effect has run, one render
  // late.
  return isOn || lingers
}
