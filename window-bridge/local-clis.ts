/** The coding CLIs on this computer, which answer through the user's own subscriptions. */

export type CliCheckResult = { installed: boolean; path?: string; authenticated?: boolean; error?: string }
export type CliAuthResult = { success: boolean; error?: string }

export type LocalCliRequests = {
  'dori:claude-code-check': () => CliCheckResult
  'dori:codex-check': () => CliCheckResult
  'dori:gemini-check': () => CliCheckResult
  'dori:ollama-check': () => CliCheckResult
  /** The sign-ins answer when the CLI's own sign-in has ended or has taken too long. */
  'dori:claude-code-auth': () => CliAuthResult
  'dori:codex-auth': () => CliAuthResult
  'dori:gemini-auth': () => CliAuthResult
  'dori:ollama-auth': () => CliAuthResult
}
