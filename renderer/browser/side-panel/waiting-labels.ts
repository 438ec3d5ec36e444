/** What is said while the user waits for an agent's answer. */
import { cutText } from '../../cut-text.ts'
import type { SidePanelFeedEntry, ThoughtSegment } from './feed.ts'

/** What began earlier says little of what is done now. */
const HINT_FRESH_MS = 4_000
const MAX_HINT_LENGTH = 80
const STILL_AFTER_MS = 8_000
const LONG_AFTER_MS = 25_000

/** The first that occurs in a tool's name decides. */
const TOOL_VERBS: [words: RegExp, verb: string][] = [
  [/navigate|browse|open|url/, 'Navigating'],
  [/screenshot|capture/, 'Capturing'],
  [/read|fetch|page/, 'Reading'],
  [/get/, 'Fetching'],
  [/click|press|tap/, 'Clicking'],
  [/type|write|input|edit/, 'Typing'],
  [/scroll/, 'Scrolling'],
  [/search|find/, 'Searching'],
  [/send|message|email|mail/, 'Sending'],
  [/file|save|download/, 'Saving'],
]

export function toolVerb(toolName: string): string {
  return TOOL_VERBS.find(([words]) => words.test(toolName.toLowerCase()))?.[1] ?? 'Working'
}

export function waitingLabel(last: SidePanelFeedEntry | undefined, startedAt: number, now: number): string {
  const hint = last?.kind === 'thought' && now - last.timestamp <= HINT_FRESH_MS ? hintOf(last.segments.at(-1)) : ''
  if (hint) return hint
  const waited = now - startedAt
  return waited < STILL_AFTER_MS ? 'Thinking' : waited < LONG_AFTER_MS ? 'Still thinking' : 'Working on it'
}

function hintOf(segment: ThoughtSegment | undefined): string {
  if (segment?.type === 'tools') return toolVerb(segment.messages.at(-1)?.toolName ?? '')
  return cutText(segment?.message.content.trim() ?? '', MAX_HINT_LENGTH)
}
