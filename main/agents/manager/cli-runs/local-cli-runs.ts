/** Runs of agents that work with a coding CLI of this computer. */
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { TraceSpan } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { RunTaskOptions } from '../pipeline/run-task-options.ts'

export interface LocalCliRuns {
  /** Ends the span. A run that failed rejects; one that was stopped resolves with `wasStopped`. */
  runLocalCli(agent: LoadedAgent, task: string, options: RunTaskOptions, span: TraceSpan): Promise<AgentRunResult>
  /** Ends the agent's run, if there is one. */
  abort(agentId: string): void
}
