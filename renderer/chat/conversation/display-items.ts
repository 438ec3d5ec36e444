/** The flat list of a tab's messages, as the conversation shows it: what the user said, notes, and turns of the assistant. */
import type { TabMessage } from '../../state/session-tab.ts'

type TextSegment = { type: 'text'; message: TabMessage }
/** Calls that follow each other. */
type ToolsSegment = { type: 'tools'; messages: TabMessage[] }
export type TurnSegment = TextSegment | ToolsSegment

export type DisplayItem =
  | { kind: 'user' | 'system'; message: TabMessage }
  | { kind: 'assistant-turn'; segments: TurnSegment[]; messages: TabMessage[] }

/** All that the assistant says and does between two messages of others is one turn. */
export function groupMessages(messages: readonly TabMessage[]): DisplayItem[] {
  const items: DisplayItem[] = []
  for (const message of messages) {
    if (message.role === 'assistant' || message.role === 'tool') {
      let turn = items.at(-1)
      if (turn?.kind !== 'assistant-turn') {
        turn = { kind: 'assistant-turn', segments: [], messages: [] }
        items.push(turn)
      }
      turn.messages.push(message)
      addToSegments(turn.segments, message)
    } else items.push({ kind: message.role, message })
  }
  return items
}

function addToSegments(segments: TurnSegment[], message: TabMessage) {
  const last = segments.at(-1)
  if (message.role === 'assistant') segments.push({ type: 'text', message })
  else if (last?.type === 'tools') last.messages.push(message)
  else segments.push({ type: 'tools', messages: [message] })
}

/** Segments are put together anew whenever something happens in their tab, mostly from the same messages. */
export function areSameSegments(before: readonly TurnSegment[], now: readonly TurnSegment[]): boolean {
  return before.length === now.length && now.every((segment, index) => isSame(segment, before[index]!))
}

function isSame(segment: TurnSegment, other: TurnSegment): boolean {
  if (segment.type === 'text') return other.type === 'text' && segment.message.content === other.message.content
  const { messages } = segment
  return (
    other.type === 'tools' &&
    messages.length === other.messages.length &&
    messages.every((tool, index) => tool === other.messages[index])
  )
}
