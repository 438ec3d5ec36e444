/** What stands beside an agent's browser: its chat with the user, and what it does now. */
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import type { AgentTranscriptLine } from '../../../window-bridge/agent-data.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { type ChatPageMessage, cleanAgentText, toTime, userTextOf } from '../../channels/transcript-messages.ts'
import { cutText } from '../../cut-text.ts'
import type { TabMessage } from '../../state/session-tab.ts'

const SIDE_PANEL_FULL_REPLY_MAX = 1_500
const TABLE_SEPARATOR = '|---'
const MAX_USER_MESSAGE_LENGTH = 500
const MAX_PREVIEW_LENGTH = 90
const MAX_LIVE_EVENTS = 100
/** After a longer pause something new begins. */
const THOUGHT_GROUP_GAP_MS = 30_000

/** JSON, but not a text that begins with a mark in brackets, such as what a browser tells of its latest actions. */
const RAW_RESULT = /^(?:[{[]\s*(?:["{}[\]\d-]|true|false|null|$)|hook\b)/i
/** What coding CLIs say of themselves, near the beginning. */
const MAX_NOISE_CHARS = 10_000
const CLI_NOISE = [
  /SessionEnd hook|CLAUDE_PLUGIN|hook.*claude|codex_core::session|failed to record rollout items|thread [0-9a-f-]+ not found/is,
  /^\s*\d{4}-\d\d-\d\dT[\d:.]+Z\s+(?:ERROR|WARN|DEBUG|TRACE)\b/,
]

export type ThoughtSegment = { type: 'text'; message: TabMessage } | { type: 'tools'; messages: TabMessage[] }
type Said = { id: string; timestamp: number } & (
  | { kind: 'user_message' | 'agent_message'; content: string }
  /** Too long for the narrow column. */
  | { kind: 'big_response_placeholder'; preview: string; fullContent: string }
)
type Thought = { kind: 'thought'; id: string; timestamp: number; segments: ThoughtSegment[] }
type Failure = { kind: 'error'; id: string; timestamp: number; content: string }
export type SidePanelFeedEntry = Said | Thought | Failure
export type LiveEvent = { kind: 'tool_call' | 'status' | 'error'; id: string; timestamp: number; message: TabMessage }

// ---- what was said

/** Of several answers in a row, such as what an agent has said between its tools, only the last one counts. */
export function readTranscript(lines: AgentTranscriptLine[]): Said[] {
  const kept = lines.flatMap(({ role, content, timestamp }, place) => {
    if (role === 'system' || role === 'tool' || !isText(content)) return []
    const text = role === 'user' ? userTextOf(content) : cleanAgentText(content)
    return text ? [{ role, text, id: `said-${place}`, timestamp: toTime(timestamp) }] : []
  })
  return kept.flatMap(({ role, text, id, timestamp }, place) => {
    if (role === 'user') {
      return text.length > MAX_USER_MESSAGE_LENGTH ? [] : [{ kind: 'user_message', id, timestamp, content: text }]
    }
    const isLast = role === 'assistant' && kept[place + 1]?.role !== 'assistant'
    return isLast ? [toReply(id, timestamp, text)] : []
  })
}

/** What the user has sent and the answer to it are known before the transcript has them. */
export function addOnTheirWay(stored: Said[], sent: ChatPageMessage[], reply: ChatPageMessage | null): Said[] {
  const isAnswer = (entry: Said) => entry.kind !== 'user_message' && textOf(entry) === reply?.content.trim()
  const [from, to] = [sent[0]?.timestamp ?? Number.POSITIVE_INFINITY, reply?.timestamp ?? Number.POSITIVE_INFINITY]
  const last = stored.at(-1)
  const isOnlyBegun =
    last && last.kind !== 'user_message' && last.timestamp >= from && last.timestamp <= to && !isAnswer(last)
  const said = isOnlyBegun ? stored.slice(0, -1) : [...stored] // what the agent says on the way is no answer
  for (const message of sent) {
    const text = userTextOf(message.content)
    const isStored = (entry: Said) =>
      entry.kind === 'user_message' && entry.timestamp >= message.timestamp && entry.content === text
    if (!stored.some(isStored)) said.push({ ...message, kind: 'user_message' })
  }
  if (reply && !said.some(isAnswer)) said.push(toReply(reply.id, reply.timestamp, reply.content))
  return said
}

const textOf = (entry: Said) => (entry.kind === 'big_response_placeholder' ? entry.fullContent : entry.content)

function toReply(id: string, timestamp: number, text: string): Said {
  return isOversizedReply(text)
    ? { kind: 'big_response_placeholder', id, timestamp, preview: makeReplyPreview(text), fullContent: text }
    : { kind: 'agent_message', id, timestamp, content: text }
}

export function isOversizedReply(text: string): boolean {
  return text.length > SIDE_PANEL_FULL_REPLY_MAX || text.includes(TABLE_SEPARATOR)
}

/** None of the patterns looks twice at the same stretch: agents pass on whatever stands in web pages. */
export function makeReplyPreview(text: string): string {
  const plain = text
    .replace(/```[\s\S]*?```/g, ' [code] ')
    .replace(/!\[[^[\]]*\]\([^)[]*\)/g, ' [image] ')
    .replace(/\[([^[\]]*)\]\([^)[]*\)/g, '$1')
    .replace(/[#>*_`~|]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return plain.length > MAX_PREVIEW_LENGTH ? `${cutText(plain, MAX_PREVIEW_LENGTH - 1).trimEnd()}…` : plain
}

// ---- what is done

/** Null for what is of no use to the user. */
export function toLiveEvent(event: AgentActivityEvent, number: number): LiveEvent | null {
  if (event.type !== 'tool_call' && event.type !== 'thought' && event.type !== 'error') return null
  const { type, content = '', timestamp = Date.now() } = event
  if (type === 'tool_call' && RAW_RESULT.test(content)) return null
  if (type === 'error' && CLI_NOISE.some((noise) => noise.test(content.slice(0, MAX_NOISE_CHARS)))) return null
  const id = `live-${number}-${timestamp}`
  if (type !== 'tool_call') {
    const message: TabMessage = { id, role: 'assistant', content, timestamp }
    return { kind: type === 'thought' ? 'status' : 'error', id, timestamp, message }
  }
  const message: TabMessage = { id, role: 'tool', content, toolName: event.toolName || 'tool', timestamp }
  return { kind: 'tool_call', id, timestamp, message }
}

export function addLiveEvent(events: LiveEvent[], event: LiveEvent): LiveEvent[] {
  return [...events, event].slice(-MAX_LIVE_EVENTS)
}

// ---- both

/** The oldest first. */
export function buildFeed(said: Said[], events: LiveEvent[]): SidePanelFeedEntry[] {
  // An answer is told as a thought first.
  const answers = new Set(said.flatMap((entry) => (entry.kind === 'user_message' ? [] : [textOf(entry)])))
  const done = events.filter(({ kind, message }) => kind !== 'status' || !answers.has(message.content.trim()))
  return collapseThoughtRuns([...said, ...done].sort((one, other) => one.timestamp - other.timestamp))
}

/** Each stretch of work becomes one entry, with the tools and what was said on the way. */
function collapseThoughtRuns(items: (Said | LiveEvent)[]): SidePanelFeedEntry[] {
  const feed: SidePanelFeedEntry[] = []
  let lastEventAt = 0
  for (const item of items) {
    if (!('message' in item)) feed.push(item)
    else if (item.kind === 'error') {
      const { id, timestamp, message } = item
      feed.push({ kind: 'error', id, timestamp, content: message.content })
    } else {
      let thought = feed.at(-1)
      if (thought?.kind !== 'thought' || item.timestamp - lastEventAt > THOUGHT_GROUP_GAP_MS) {
        thought = { kind: 'thought', id: `thought-${item.id}`, timestamp: item.timestamp, segments: [] }
        feed.push(thought)
      }
      addToSegments(thought.segments, item)
      lastEventAt = item.timestamp
    }
  }
  return feed
}

function addToSegments(segments: ThoughtSegment[], { kind, message }: LiveEvent) {
  const last = segments.at(-1)
  if (kind === 'status') segments.push({ type: 'text', message })
  else if (last?.type === 'tools') last.messages.push(message)
  else segments.push({ type: 'tools', messages: [message] })
}
