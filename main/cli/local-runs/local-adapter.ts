/** What an agent, or the check of an agent's work, asks of a coding CLI, and what it gets back. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { CliTokenUsage } from '../output/cli-token-usage.ts'

export type LocalAdapterOptions = {
  /** Without one, the folder in which the app runs. */
  cwd?: string
  /** Cloned into the folder when that is no repository yet. */
  repoUrl?: string
  branch?: string
  timeoutSec?: number
  /** Without one, the CLI chooses. */
  model?: string
  /** Only Claude Code knows such a limit. */
  maxTurns?: number
  /** Only answers: with no tools, or with none that changes anything. Give it an empty folder. */
  verifyOnly?: boolean
  /** Claude Code then asks nobody. */
  dangerouslySkipPermissions?: boolean
  /** Codex then asks nobody, and works outside its sandbox. */
  dangerouslyBypassApprovals?: boolean
}

export type LocalAdapterContext = {
  agentId: string
  agentName: string
  /** The conversation to go on with. */
  sessionId: string | null
  onLog?: (stream: 'stdout' | 'stderr', text: string) => void
  signal?: AbortSignal
}

export type LocalAdapterResult = {
  /** False for whatever was cut off or reports an error. */
  success: boolean
  /** The answer, or a sentence for the user that says what went wrong. */
  output: string
  finalAnswer: string
  /** What was said on the way to the answer. */
  narration: string
  /** By which the next run goes on. */
  sessionId: string | null
  model: string
  costUsd: number | null
  usage: CliTokenUsage | null
  errors: string[]
  events: NormalizedEvent[]
  /** null when the program was not started, or ended by a signal. */
  exitCode: number | null
  /** Also true when the run was stopped. */
  timedOut: boolean
}

/** For a run that has not taken place. */
export function failedRun(output: string, error: string, model = ''): LocalAdapterResult {
  const nothing = { narration: '', sessionId: null, costUsd: null, usage: null, events: [], exitCode: null }
  return { ...nothing, success: false, output, finalAnswer: output, errors: [error], model, timedOut: false }
}
