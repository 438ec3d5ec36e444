import type { AgentRunResult } from './run-options.ts'

/** For callers who would take a sentence about a failure for the agent's work: they get it as an error. */
export function requireAnswer(run: AgentRunResult): AgentRunResult {
  if (run.wasStopped) throw new Error('The run was stopped before it had finished.')
  if (run.unanswered !== undefined) throw new Error(run.unanswered)
  return run
}
