/** `inputTokens` as the program counts them: Codex and Gemini with the cached ones, Claude Code without. */
export type CliTokenUsage = { inputTokens: number; outputTokens: number; cachedInputTokens: number }

export const NO_TOKENS: CliTokenUsage = { inputTokens: 0, outputTokens: 0, cachedInputTokens: 0 }

export function combineUsage(
  first: CliTokenUsage,
  second: CliTokenUsage,
  combine: (first: number, second: number) => number,
): CliTokenUsage {
  return {
    inputTokens: combine(first.inputTokens, second.inputTokens),
    outputTokens: combine(first.outputTokens, second.outputTokens),
    cachedInputTokens: combine(first.cachedInputTokens, second.cachedInputTokens),
  }
}

export function hasTokens(usage: CliTokenUsage): boolean {
  return Object.values(usage).some((count) => count > 0)
}
