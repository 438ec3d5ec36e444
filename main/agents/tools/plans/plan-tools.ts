/** An agent has its model plan a task before it begins. The plans are kept. */
import { cutText } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { createExecutionPlan } from '../../runtime/tasks/execution-plan.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

const LISTED_PLANS = 10
const SHOWN_OF_TASK = 140

export function createPlanTools() {
  return {
    list_plans(_params, { parts }) {
      const lines = parts.stores.plans
        .list(LISTED_PLANS)
        .map(
          ({ id, model, createdAt, task }) =>
            `- ${id} | ${model} | ${new Date(createdAt).toISOString()} | ${cutText(task, SHOWN_OF_TASK)}`,
        )
      // No plans join to an empty string, which is falsy and so gives way to the sentence.
      return lines.join('\n') || 'No saved plans yet.'
    },

    async create_plan(params, { run, parts }) {
      const { agent, services, stores } = parts
      // The agent's config comes after the spread, so it wins over a service that had the same
      // key.
      const draft = await createExecutionPlan(textOf(params['task']), { ...services, agent: agent.config })
      // The run may have been aborted while the model was planning. Throwing here, before the
      // save, keeps such a plan out of the store.
      run.signal.throwIfAborted()
      // Without a run id the key is left out, not set to undefined.
      const { id, plan } = stores.plans.save({ ...draft, ...(run.id && { sourceRunId: run.id }) })
      return `Plan ${id}\n\n${plan}`
    },
  } satisfies AgentToolExecutors
}
