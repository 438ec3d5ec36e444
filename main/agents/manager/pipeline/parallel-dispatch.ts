/** A manager hands tasks to several agents at once and waits for all of them. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { requireAnswer } from '../../runtime/run/require-answer.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import type { AgentWaits } from './agent-waits.ts'

/**
 * Groups run one after another: 12 tasks go out as 5, 5 and 2, and each group waits for the
 * slowest of the one before.
 */
const GROUP_SIZE = 5

export type ParallelTask = { agentId: string; task: string }
export type ParallelOutcome = { agentId: string; agentName: string; durationMs: number } & (
  | { status: 'fulfilled'; output: string }
  | { status: 'rejected'; error: string }
)

type Dependencies = {
  agents: LoadedAgents
  waits: AgentWaits
  executeAgent: (agentId: string, task: string, options: RunJobOptions) => Promise<AgentRunResult>
  now: () => number
  log: (message: string) => void
}

/** Whom the manager may send to work is known to who calls this. */
export async function executeParallel(
  supervisorId: string,
  tasks: readonly ParallelTask[],
  dependencies: Dependencies,
): Promise<ParallelOutcome[]> {
  // What is wrong with the call itself throws here, before any worker has begun. Whatever goes
  // wrong later becomes a rejected outcome beside the others.
  const { agents, log } = dependencies
  const supervisor = agents.get(supervisorId)
  if (!supervisor) throw new Error(`Supervisor "${supervisorId}" not found`)
  const { name, isManager } = supervisor.config
  if (!isManager) throw new Error(`Agent "${name}" is not a manager`)
  for (const { agentId } of tasks) if (!agents.get(agentId)) throw new Error(`Worker agent "${agentId}" not found`)

  const { clock } = supervisor // of the run that waits for the outcomes
  const outcomes: ParallelOutcome[] = []
  for (let start = 0; start < tasks.length; start += GROUP_SIZE) {
    const group = tasks.slice(start, start + GROUP_SIZE)
    // Looked at anew before each group. If the supervisor is stopped during the first group of 12
    // tasks, those five still finish and the other seven are rejected without a run, so there are
    // 12 outcomes all the same. Another clock means that the run which asked is no longer the one
    // in progress.
    const isHalted = supervisor.isClosed || supervisor.config.status === 'stopped' || supervisor.clock !== clock
    const results = group.map((task) =>
      isHalted
        ? rejected(task.agentId, `Agent "${name}" was stopped.`, dependencies)
        : dispatch(task, supervisor, dependencies),
    )
    // Outcomes keep the order of the tasks, whichever worker ends first. A failing worker does not
    // cut this short, since `dispatch` turns its error into an outcome.
    outcomes.push(...(await Promise.all(results)))
  }
  const succeeded = outcomes.filter(({ status }) => status === 'fulfilled').length
  const failed = outcomes.length - succeeded
  log(`[PARALLEL] Supervisor ${name} dispatched ${outcomes.length} workers, ${succeeded} succeeded, ${failed} failed`)
  return outcomes
}

async function dispatch({ agentId, task }: ParallelTask, supervisor: LoadedAgent, dependencies: Dependencies) {
  const { waits, executeAgent, now } = dependencies
  const { id } = supervisor.config
  // Comes before the run is asked for, so that the worker cannot in turn wait for the supervisor.
  // It also holds the supervisor's clock, once per task, until the last wait of the group is over.
  // A supervisor that names itself is refused here.
  const endWait = waits.begin(id, agentId)
  if (!endWait) return rejected(agentId, waits.describeRefusal(agentId), dependencies)
  const startedAt = now()
  try {
    const { output } = requireAnswer(
      await executeAgent(agentId, task, { source: 'parallel_dispatch', requestedBy: id }),
    )
    const durationMs = now() - startedAt
    return { agentId, agentName: nameOf(agentId, dependencies), status: 'fulfilled' as const, output, durationMs }
  } catch (error) {
    return rejected(agentId, errorMessage(error), dependencies)
  } finally {
    // Also after a failure: a wait left open would keep the supervisor's clock still and have the
    // worker refused when it wants to ask the supervisor something.
    endWait()
  }
}

/**
 * The duration is 0 even where a run took time before it failed.
 */
function rejected(agentId: string, error: string, dependencies: Dependencies): ParallelOutcome {
  return { agentId, agentName: nameOf(agentId, dependencies), status: 'rejected', error, durationMs: 0 }
}

/**
 * Looked up when the outcome is made; an agent deleted meanwhile goes by its id.
 */
function nameOf(agentId: string, { agents }: Dependencies): string {
  return agents.get(agentId)?.config.name ?? agentId
}
