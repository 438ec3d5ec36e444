/*
 * Turns stored lessons into a section of the system prompt: newest first, at most 20, each on one
 * line with its outcome and its age.
 */
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'

const MAX_SHOWN_ENTRIES = 20

/**
 * Must stay in ascending order, as the first unit whose bound exceeds the age is taken: 90 seconds
 * are not below 60 but below 3,600, which gives 1m.
 */
const AGE_UNITS = [
  { unit: 's', seconds: 1, below: 60 },
  { unit: 'm', seconds: 60, below: 3_600 },
  { unit: 'h', seconds: 3_600, below: 86_400 },
  { unit: 'd', seconds: 86_400, below: 30 * 86_400 },
  { unit: 'mo', seconds: 30 * 86_400, below: Number.POSITIVE_INFINITY },
]

/** The newest lessons, for the system prompt. Empty without any. */
export function buildPlaybookSection(entries: PlaybookEntry[], now: number): string {
  if (entries.length === 0) return ''
  const lines = entries
    .toSorted((a, b) => b.timestamp - a.timestamp)
    .slice(0, MAX_SHOWN_ENTRIES)
    .map(({ success, pattern, timestamp }) => {
      const lesson = pattern.replace(/\s+/g, ' ') // tasks are often written over several lines
      return `- ${success ? '[SUCCESS]' : '[FAILED]'} ${lesson} (${formatAge(now - timestamp)})`
    })
  return `## Playbook — What I've Learned\n${lines.join('\n')}\n\n`
}

function formatAge(ageMs: number): string {
  // A time in the future counts as 0s.
  const age = Math.max(0, Math.floor(ageMs / 1_000))
  const { unit, seconds } = AGE_UNITS.find(({ below }) => age < below)!
  return `${Math.floor(age / seconds)}${unit} ago`
}
