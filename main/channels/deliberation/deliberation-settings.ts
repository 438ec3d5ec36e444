/**
 * Holds the limits of a deliberation, which readDeliberationSettings takes from environment
 * variables, each with a fallback of its own.
 */
export type DeliberationSettings = {
  /** How long a round waits for further posts. */
  debounceMs: number
  maxDurationMs: number
  maxTurns: number
  promptMessages: number
  promptMessageChars: number
  promptTranscriptChars: number
  promptGoalChars: number
}

const MIN_DEBOUNCE_MS = 5_000

export function readDeliberationSettings(environment: NodeJS.ProcessEnv): DeliberationSettings {
  // An unset, empty, non-numeric, infinite, zero or negative value gives the fallback.
  const read = (name: string, fallback: number) => {
    const value = Number(environment[`TARVIO_CHANNEL_DELIBERATION_${name}`])
    return Number.isFinite(value) && value > 0 ? value : fallback
  }
  // The floor applies to the debounce alone: 2000 is raised to 5000, whereas 0 is refused by read
  // and gives 12000.
  return {
    debounceMs: Math.max(MIN_DEBOUNCE_MS, read('DEBOUNCE_MS', 12_000)),
    maxDurationMs: read('MAX_DURATION_MS', 86_400_000),
    maxTurns: read('MAX_TURNS', 120),
    promptMessages: read('PROMPT_MESSAGES', 12),
    promptMessageChars: read('PROMPT_MESSAGE_CHARS', 900),
    promptTranscriptChars: read('PROMPT_TRANSCRIPT_CHARS', 7_500),
    promptGoalChars: read('PROMPT_GOAL_CHARS', 1_500),
  }
}
