/** What of all conversations is new to the user, for as long as their page is open. */
import { useEffect } from 'react'
import { settle } from '../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../window-bridge/shapes.ts'
import { persistMark } from '../deliveries/read-state.ts'
import { useTarvioAgents } from '../org/index.ts'
import { useAgentFeedStore, useChannelStore, useChatStore, useNavigationStore } from '../stores.ts'
import { extractAgentDmMeta } from './transcript-messages.ts'

/**
 * Ties the chat store to the main process while the page is mounted. Transcripts give the times of
 * direct messages, the stored state gives what was read, and two subscriptions keep both current.
 * Each helper returns its own cleanup, which the effects hand on to React.
 */
export function useReadMarks() {
  const { agents } = useTarvioAgents()
  // The list of agents comes anew with each of their states.
  const agentIds = agents
    .map(({ id }) => id)
    .sort()
    .join('\n')
  // Sorted and joined, the ids make a string that changes only when an agent comes or goes, so
  // transcripts aren't read again for each change of state. `filter` is needed for an empty list:
  // splitting an empty string gives one empty id.
  useEffect(() => followDmTimes(agentIds.split('\n').filter(Boolean)), [agentIds])
  useEffect(followReadState, [])
  useEffect(followInbox, [])

  const pendingId = useNavigationStore((state) => state.pendingAgentChatId)
  // Stays undefined until the list holds the wanted agent; the request waits in the navigation
  // store until then.
  const pending = agents.find(({ id }) => id === pendingId)
  useEffect(() => {
    if (!pending) return
    const { pendingAgentChatFocus: message, ...navigation } = useNavigationStore.getState()
    const { selectAgent, answerMessage } = useChatStore.getState()
    selectAgent(pending.id, pending.name)
    // A message to answer is taken up only if it belongs to the agent being opened. Either way it
    // is cleared below.
    if (message?.agentId === pending.id) answerMessage(message)
    navigation.setPendingAgentChatFocus(null)
    // Without this the chat would be opened again whenever the list brings a new object for the
    // same agent.
    navigation.setPendingAgentChatId(null)
  }, [pending])

  const selectedAgentId = useChatStore((state) => state.selectedAgentId)
  useEffect(() => (selectedAgentId ? readAgent(selectedAgentId) : undefined), [selectedAgentId])
}

/** Returns what ends it, as all here. */
function followDmTimes(agentIds: string[]): () => void {
  let isWanted = true
  // Each transcript gives a list of one pair, or an empty list if it could not be read. `flat`
  // then drops the failures, so one of them doesn't cost the others their times.
  const asked = agentIds.map(async (id) => {
    const transcript = await settle(tarvio.getAgentTranscript(id, { displayMode: 'chat' }))
    return transcript.ok ? [[id, extractAgentDmMeta(transcript.value)] as const] : []
  })
  void Promise.all(asked).then((metas) => {
    // All times are set in one step, once the slowest answer is there. If the agents have changed
    // meanwhile, the result is dropped, as a newer round is under way.
    if (isWanted) useChatStore.getState().setDmMetas(Object.fromEntries(metas.flat()))
  })
  return () => {
    isWanted = false
  }
}

function followReadState(): () => void {
  const { setChatReadState, bumpChannelLastMessageAt, restoreChatTarget, selectedChannelId } = useChatStore.getState()
  let isWanted = true
  // It is on screen again, with what came meanwhile.
  if (selectedChannelId) void settle(tarvio.chatReadStateMarkChannel(selectedChannelId))
  restoreChatTarget(useAgentFeedStore.getState().agents)
  void useChannelStore.getState().loadChannels()
  void settle(tarvio.chatReadStateGet()).then((read) => {
    if (!isWanted || !read.ok) return
    const { channels, dms } = read.value
    // Only times kept by the page that are later than the main process's own count: 200 against
    // 150 is taken over, 150 against 150 is not, and an agent unknown there counts as 0.
    const later = Object.entries(loadLegacyDmReadAt()).filter(([agentId, time]) => time > (dms[agentId] ?? 0))
    for (const [agentId, time] of later) void settle(tarvio.chatReadStateMarkDm(agentId, time))
    // The later times go into the store at once, without waiting for the main process to confirm
    // them.
    setChatReadState({ channels, dms: { ...dms, ...Object.fromEntries(later) } })
  })
  void settle(tarvio.channelsListLastMessageTimestamps()).then((times) => {
    if (!isWanted || !times.ok) return
    for (const { channelId, lastMessageAt } of times.value) bumpChannelLastMessageAt(channelId, lastMessageAt)
  })
  const leave = [
    tarvio.onChatReadStateChanged(setChatReadState),
    tarvio.onChannelMessagePosted((message) => {
      // What the user posts is nothing new to the user, so it doesn't move the channel's time.
      if (!isRecord(message) || message.authorKind === 'user') return
      const { channelId, createdAt } = message
      bumpChannelLastMessageAt(channelId, createdAt)
      // Read from the store at the moment of the message. The selection taken at the start of this
      // function may be outdated by now.
      const isOpen = useChatStore.getState().selectedChannelId === channelId
      if (isOpen) void settle(tarvio.chatReadStateMarkChannel(channelId, createdAt))
    }),
  ]
  return () => {
    isWanted = false
    for (const stop of leave) stop()
  }
}

/** Until the main process kept them, the page kept these times by itself. */
const LEGACY_KEY = 'tarvio-agent-chat-last-read'

function loadLegacyDmReadAt(): Record<string, number> {
  try {
    const times: unknown = JSON.parse(localStorage.getItem(LEGACY_KEY) || '{}')
    const known = isRecord(times) ? Object.entries(times) : []
    // Entries whose value is no number are left out one by one; text that is no JSON gives an
    // empty record through the `catch`.
    return Object.fromEntries(known.filter((entry): entry is [string, number] => isNumber(entry[1])))
  } catch {
    return {}
  }
}

function followInbox(): () => void {
  return tarvio.onAgentActivity((event) => {
    if (event?.type !== 'inbox' || !event.agentId) return
    const { agentId, timestamp = Date.now() } = event
    const { bumpDmMessageAt, selectedAgentId, markDmRead } = useChatStore.getState()
    // The time moves for a chat that is not open too, since that is what makes it unread. Only the
    // open one is marked as read below.
    bumpDmMessageAt(agentId, timestamp, 'agent')
    if (selectedAgentId !== agentId) return
    clearInbox(agentId)
    // A message may be dated ahead of this clock. With now at 1000 and a message of 1200, reading
    // is noted at 1200; at 1000 the open chat would count as unread.
    markDmRead(agentId, Math.max(Date.now(), timestamp))
  })
}

function clearInbox(agentId: string) {
  const { clearInboxForAgent, zeroUnreadInboxForAgent } = useAgentFeedStore.getState()
  clearInboxForAgent(agentId)
  zeroUnreadInboxForAgent(agentId)
}

/** Whoever opens an agent's chat has seen what the agent delivered, too. */
function readAgent(agentId: string): () => void {
  let isWanted = true
  clearInbox(agentId)
  useChatStore.getState().markDmRead(agentId)
  void settle(tarvio.markAllDeliveriesReadForAgent(agentId)).then((marked) => {
    // The read marks are stored only once the main process has confirmed them, and only while this
    // chat is still the selected one.
    if (!isWanted || !marked.ok) return
    persistMark('read', marked.value)
    clearInbox(agentId)
  })
  return () => {
    isWanted = false
  }
}
