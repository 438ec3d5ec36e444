/*
 * Keeps the side panel's feed for one agent up to date from three sources: the stored transcript,
 * read by polling; messages and the reply held by the chat store; and live activity pushed over
 * the bridge. `useFeed` lays the chat store's part over the transcript and merges in the activity.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentTranscriptLine } from '../../../window-bridge/agent-data.ts'
import { settle } from '../../../window-bridge/result.ts'
import { sentMessages } from '../../channels/chat-store.ts'
import { readTranscriptOn } from '../../channels/read-transcript-on.ts'
import { useChatStore } from '../../stores.ts'
import {
  addLiveEvent,
  addOnTheirWay,
  buildFeed,
  type LiveEvent,
  readTranscript,
  type SidePanelFeedEntry,
  toLiveEvent,
} from './feed.ts'

const POLL_MS = 1_500
/** Of what the user has asked the agent, and nobody else. */
const USERS_CHAT = { source: 'agent_message', requestedBy: 'user' }

/** Give another agent another `key`: a late answer must not bring back the chat of the one before. */
export function useFeed(agentId: string): SidePanelFeedEntry[] {
  const lines = useUsersChat(agentId)
  const events = useLiveEvents(agentId)
  // The sent messages and last reply belong to the chat's current target, so they are left out for
  // another agent.
  const isTarget = useChatStore(({ chatTarget }) => chatTarget?.agentId === agentId)
  const sent = useChatStore(useShallow(sentMessages))
  const reply = useChatStore((state) => state.lastAgentReply)
  const said = useMemo(() => readTranscript(lines), [lines])
  return useMemo(
    () => buildFeed(isTarget ? addOnTheirWay(said, sent, reply) : said, events),
    [said, events, isTarget, sent, reply],
  )
}

/** It is asked for again and again, since nobody tells when it grows. */
function useUsersChat(agentId: string): AgentTranscriptLine[] {
  const [lines, setLines] = useState<AgentTranscriptLine[]>([])
  useEffect(() => {
    let isWanted = true
    let timer: ReturnType<typeof setTimeout>
    let known: AgentTranscriptLine[] = []
    const load = async () => {
      const read = await settle(readTranscriptOn(agentId, USERS_CHAT, known))
      // Without this, an answer after the cleanup would set a new timer that nobody clears.
      if (!isWanted) return
      known = read.ok ? read.value : []
      // Keeping the same empty array spares a render and the memos that depend on it.
      setLines((before) => (before.length === 0 && known.length === 0 ? before : known))
      // Set only after an answer, so slow reads don't overlap.
      timer = setTimeout(load, POLL_MS)
    }
    void load()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [agentId])
  return lines
}

function useLiveEvents(agentId: string): LiveEvent[] {
  const [events, setEvents] = useState<LiveEvent[]>([])
  useEffect(() => {
    let count = 0
    return tarvio.onAgentActivity((activity) => {
      // Counts this agent's dropped events too; the number keeps ids apart when timestamps are
      // equal.
      const event = activity.agentId === agentId ? toLiveEvent(activity, count++) : null
      if (event) setEvents((before) => addLiveEvent(before, event))
    })
  }, [agentId])
  return events
}
