/*
 * Shows a line with the names of a channel's members whose agents are running. The members come
 * from the channel store, which is asked to load them if it has none, and the status comes from
 * the list of agents.
 */
import { useEffect, useMemo, useRef } from 'react'
import { useTarvioAgents } from '../../org/index.ts'
import { compareNames } from '../../state/compare-names.ts'
import { useChannelStore } from '../../stores.ts'
import { useLingering } from './agent-conversation.tsx'

const TYPING_HIDE_GRACE_MS = 700

/** Names the agents of a channel that are at work. */
export function ChannelTypingStrip({ channelId }: { channelId: string }) {
  const members = useChannelStore((state) => state.membersByChannel[channelId])
  const { agents } = useTarvioAgents()
  const isLoaded = members !== undefined
  useEffect(() => {
    if (!isLoaded) void useChannelStore.getState().loadMembers(channelId)
  }, [channelId, isLoaded])
  const responding = useMemo(() => {
    // Empty until the members are loaded, so nobody is named before that.
    const ids = new Set(members?.map(({ agentId }) => agentId))
    return agents
      .filter(({ id, status }) => status === 'running' && ids.has(id))
      .map(({ name }) => name)
      .sort(compareNames)
  }, [members, agents])
  // Keeps the last names that weren't empty: while the line lingers after the last agent has
  // finished, responding is already empty and would leave nothing to name.
  const last = useRef(responding)
  if (responding.length > 0) last.current = responding
  const isShown = useLingering(responding.length > 0, TYPING_HIDE_GRACE_MS)
  if (!isShown || last.current.length === 0) return null
  return (
    <p className="typing-line" role="status">
      {respondingLabel(last.current)}
      <span aria-hidden="true">...</span>
    </p>
  )
}

/**
 * Needs at least one name, which the strip checks before it calls.
 */
export function respondingLabel([first, second, third, ...others]: string[]): string {
  if (!second) return `${first} is responding`
  if (!third) return `${first} and ${second} are responding`
  if (others.length === 0) return `${first}, ${second}, and ${third} are responding`
  // The third name is counted, not shown: of five names, two are left in others, which makes "A,
  // B, and 3 others".
  return `${first}, ${second}, and ${others.length + 1} others are responding`
}
