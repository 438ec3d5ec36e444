/** What of the organisation needs the user now. */
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { Channel } from '../../../window-bridge/channels.ts'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { isRunning } from '../../agents/agent-health.ts'
import { stripMd } from '../../deliveries/plain-text.ts'
import type { SettingsPane } from '../../state/navigation-store.ts'
import { humanizeFailure, summarize } from './texts.ts'

/**
 * Caps questions alone; the other three kinds go out uncut. It is applied after the read filter,
 * so messages already read take up none of the 8 places.
 */
const MAX_MESSAGES = 8
/** Another try only helps once the user has been in this part of the settings. */
const REMEDIES: [cause: RegExp, pane: SettingsPane][] = [
  [/\/login\b|isn't authenticated|\b(claude|codex|gemini) was not found|sign in with the gemini cli/i, 'connections'],
  [/\bAPI[ -]key\b|AI Providers?\b/i, 'providers'],
]

/**
 * What the list needs of an item whatever its kind. Each `key` starts with the kind, so a failure
 * and a delivery with the same id still differ.
 */
type Row = { key: string; name: string; summary: string; timestamp: number }
export type QueueItem = Row &
  /** One that `rests` also leaves out its schedule until the user asks it to work. */
  (
    | { kind: 'failure'; agentId: string; reason: string; rests: boolean; remedy: SettingsPane | undefined }
    | { kind: 'question'; agentId: string; messageTime: number; content: string }
    | { kind: 'channel'; channelId: string }
    | { kind: 'delivery'; agentId: string; deliveryId: string }
  )

type Sources = {
  agents: AgentStatusRow[]
  /** The newest first. */
  agentInbox: AgentActivityEvent[]
  channels: Channel[]
  /**
   * Taken as they come: nothing here leaves out old or read ones, so that has to happen before the
   * call.
   */
  deliveries: DeliveryRecord[]
  /**
   * Keyed by agent id. A missing entry counts as 0, so nothing from that agent has been read yet.
   */
  dmReadAt: Record<string, number>
  channelLastMessageAt: Record<string, number>
  channelReadAt: Record<string, number>
}

/**
 * Builds the four lists independently, each sorted newest first. A kind with nothing to show gives
 * an empty list, not a missing key.
 */
export function buildQueue(sources: Sources, now: number): Record<QueueItem['kind'], QueueItem[]> {
  const { agents, agentInbox, channels, deliveries, dmReadAt, channelLastMessageAt, channelReadAt } = sources
  const failures = agents.filter(needsRetry).map((agent): QueueItem => {
    // An agent without a finish time gets `now` and so sorts among the newest failures.
    const { id, name, status, lastOutput, lastRunFinishedAt = now } = agent
    // False for an agent whose last run failed while its status is neither of these two.
    const rests = status === 'paused' || status === 'failed'
    const summary = humanizeFailure(lastOutput)
    const reason = (lastOutput ?? '').replace(/^Error: /, '')
    // The first match decides. 'Invalid API key, run /login' fits both patterns and leads to
    // 'connections'; 'Invalid API key' alone leads to 'providers'. Without a match the remedy
    // stays undefined.
    const remedy = REMEDIES.find(([cause]) => cause.test(reason))?.[1]
    const row = { key: `failure-${id}`, name, summary, timestamp: lastRunFinishedAt }
    return { kind: 'failure', agentId: id, reason, rests, remedy, ...row }
  })
  // A message as old as the read mark counts as read. The cut keeps the first 8, which are the
  // latest only because the inbox comes newest first; the sort at the end is too late to bring
  // back a dropped one.
  const questions = agentInbox
    .filter(({ agentId, timestamp }) => timestamp > (dmReadAt[agentId] ?? 0))
    .slice(0, MAX_MESSAGES)
    .map((message): QueueItem => {
      const { agentId, agentName, timestamp } = message
      // Not every kind of event has `content`, hence the `in` check; a missing or empty one
      // becomes ''.
      const content = ('content' in message && message.content) || ''
      const key = `question-${agentId}-${timestamp}`
      const row = { key, name: agentName, summary: summarize(content), timestamp }
      return { kind: 'question', agentId, messageTime: timestamp, content, ...row }
    })
  const unread = channels
    .filter(({ id }) => (channelLastMessageAt[id] ?? 0) > (channelReadAt[id] ?? 0))
    .map(({ id, name }): QueueItem => {
      // The entry exists: the filter has let through just the channels whose last message is later
      // than 0.
      const timestamp = channelLastMessageAt[id]!
      return { kind: 'channel', key: `channel-${id}`, channelId: id, name, summary: 'New messages', timestamp }
    })
  const delivered = deliveries.map((delivery): QueueItem => {
    const { id, agentId, agentName, timestamp } = delivery
    const summary = summarize(stripMd(wordsOf(delivery)))
    return { kind: 'delivery', key: `delivery-${id}`, deliveryId: id, agentId, name: agentName, summary, timestamp }
  })
  // Sorts in place, which leaves the caller's arrays in their order because each list passed in
  // was newly made by `map`.
  const newestFirst = (items: QueueItem[]) => items.sort((one, other) => other.timestamp - one.timestamp)
  return {
    failure: newestFirst(failures),
    question: newestFirst(questions),
    channel: newestFirst(unread),
    delivery: newestFirst(delivered),
  }
}

/** Most rest after a failure as after any run; only several in a row change their status. */
function needsRetry(agent: AgentStatusRow): boolean {
  // An agent that runs again is already on its next try, and a stopped one is left alone, so an
  // old failed run counts for neither. A status of 'failed' counts whatever the last run says.
  const { status, lastRunStatus } = agent
  return status === 'failed' || (lastRunStatus === 'failed' && status !== 'stopped' && !isRunning(agent))
}

/** Some agents begin their report with a line that only divides. */
function wordsOf({ title, body, content }: DeliveryRecord): string {
  // Falls from title to body to content, passing over blank ones. The title '---' with the body '
  // All done ' gives 'All done'; with nothing at all the result is ''.
  const named = title?.trim()
  return named && named !== '---' ? title : body?.trim() || content?.trim() || ''
}
