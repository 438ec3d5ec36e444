import type { AgentRuntime } from '../../runtime/run/agent-runtime.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { RunClock } from './run-clock.ts'

const WORK_TIMEOUT_MS = 5 * 60_000

/** Ends what the agent's model is at when it takes too long: it could call tools for ever, and all that waits would stand still. */
export async function workWithinTime<Answer>(
  agent: LoadedAgent,
  runtime: Pick<AgentRuntime, 'endRun'>,
  log: (message: string) => void,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const error = `Agent "${agent.config.name}" timed out after 5 minutes`
  const clock = new RunClock(WORK_TIMEOUT_MS, () => {
    log(`[STABILITY] ${error}`)
    runtime.endRun(error)
  })
  agent.clock = clock
  try {
    return await work()
  } finally {
    clock.stop()
    agent.clock = null
  }
}
