/** What stands beside an agent's browser: its chat with the user, and what it does now. */
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import type { ChatPageMessage } from '../../channels/transcript-messages.ts'
import type { TabMessage } from '../../state/session-tab.ts'

const MAX_REPLY_LENGTH = 1_500
const MAX_USER_MESSAGE_LENGTH = 500
const MAX_PREVIEW_LENGTH = 90
const MAX_LIVE_EVENTS = 100
/** After a longer pause something new begins. */
const MAX_GAP_MS = 30_000

/** What coding CLIs say of themselves. */
const CLI_NOISE = [
  /SessionEnd hook|CLAUDE_PLUGIN|hook.*claude|codex_core::session|failed to record rollout items|thread [0-9a-f-]+ not found/is,
  /^\s*\d{4}-\d\d-\d\dT[\d:.]+Z\s+(?:ERROR|WARN|DEBUG|TRACE)\b/,
]

export type ThoughtSegment = { type: 'text'; message: TabMessage } | { type: 'tools'; messages: TabMessage[] }
export type FeedEntry = { id: string; timestamp: number } & (
  | { kind: 'user' | 'reply' | 'error'; content: string }
  /** Too long for the narrow column. */
  | { kind: 'long_reply'; preview: string }
  | { kind: 'thought'; segments: ThoughtSegment[] }
)
export type LiveEvent = { id: string; timestamp: number; type: 'tool' | 'narration' | 'error'; message: TabMessage }

/** Null for what is of no use to the user. */
export function toLiveEvent(event: AgentActivityEvent, number: number): LiveEvent | null {
  if (event.type !== 'tool_call' && event.type !== 'thought' && event.type !== 'error') return null
  const { type, content, timestamp } = event
  if (type === 'tool_call' && /^(?:[{[]|hook)/i.test(content)) return null
  if (type === 'error' && CLI_NOISE.some((noise) => noise.test(content))) return null
  const id = `live-${number}-${timestamp}`
  const message: TabMessage = { id, role: type === 'tool_call' ? 'tool' : 'assistant', content, timestamp }
  if (type === 'tool_call') message.toolName = event.toolName || 'tool'
  return { id, timestamp, type: type === 'tool_call' ? 'tool' : type === 'thought' ? 'narration' : 'error', message }
}

export function addLiveEvent(events: LiveEvent[], event: LiveEvent): LiveEvent[] {
  return [...events, event].slice(-MAX_LIVE_EVENTS)
}

/** The oldest first. What an agent does and says on the way is folded into one entry for each stretch of work. */
export function buildFeed(messages: ChatPageMessage[], events: LiveEvent[]): FeedEntry[] {
  const said = messages.filter(({ isUser, content }) => !isUser || content.length <= MAX_USER_MESSAGE_LENGTH)
  // An answer is told as a thought first.
  const replies = new Set(messages.flatMap(({ isUser, content }) => (isUser ? [] : [content])))
  const done = events.filter(({ type, message }) => type !== 'narration' || !replies.has(message.content.trim()))
  const all = [...said.map(toEntry), ...done].sort((a, b) => a.timestamp - b.timestamp)
  const feed: FeedEntry[] = []
  let lastEventAt = Number.NEGATIVE_INFINITY
  for (const item of all) {
    if ('kind' in item) feed.push(item)
    else if (item.type === 'error') {
      feed.push({ kind: 'error', id: item.id, timestamp: item.timestamp, content: item.message.content })
    } else {
      let thought = feed.at(-1)
      if (thought?.kind !== 'thought' || item.timestamp - lastEventAt > MAX_GAP_MS) {
        thought = { kind: 'thought', id: `thought-${item.id}`, timestamp: item.timestamp, segments: [] }
        feed.push(thought)
      }
      addToSegments(thought.segments, item)
      lastEventAt = item.timestamp
    }
  }
  return feed
}

function toEntry({ id, timestamp, isUser, content }: ChatPageMessage): FeedEntry {
  if (isUser) return { kind: 'user', id, timestamp, content }
  return isOversizedReply(content)
    ? { kind: 'long_reply', id, timestamp, preview: makeReplyPreview(content) }
    : { kind: 'reply', id, timestamp, content }
}

function addToSegments(segments: ThoughtSegment[], { type, message }: LiveEvent) {
  const last = segments.at(-1)
  if (type === 'narration') segments.push({ type: 'text', message })
  else if (last?.type === 'tools') last.messages.push(message)
  else segments.push({ type: 'tools', messages: [message] })
}

export function isOversizedReply(text: string): boolean {
  return text.length > MAX_REPLY_LENGTH || text.includes('|---')
}

export function makeReplyPreview(text: string): string {
  const plain = text
    .replace(/```[\s\S]*?```/g, ' [code] ')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' [image] ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[#>*_`~|]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return plain.length > MAX_PREVIEW_LENGTH ? `${plain.slice(0, MAX_PREVIEW_LENGTH - 1).trimEnd()}…` : plain
}
