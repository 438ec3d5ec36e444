import type { AgentConfig } from '../../agent-config.ts'
import type { TraceSpan } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'

/** Judges outputs by the rubric that an agent may have. */
export interface OutputVerification {
  /** Of an agent that runs inside the app, which is asked to do better where it failed. Answers the last version; never rejects. */
  verifyRunOutput(agent: LoadedAgent, output: string, span: TraceSpan): Promise<string>
  /** A single question to the agent's model; empty when nothing answers. */
  callModelForVerification(config: AgentConfig, prompt: string): Promise<string>
}
