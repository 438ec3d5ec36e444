import type { AgentRunResult } from './run-options.ts'

export const RUN_STOPPED = 'The run was stopped before it had finished.'

/** For callers who would take a sentence about a failure for the agent's work: they get it as an error. */
export function requireAnswer(run: AgentRunResult): AgentRunResult {
  if (run.wasStopped) throw new Error(RUN_STOPPED)
  if (run.unanswered !== undefined) throw new Error(run.unanswered)
  return run
}
