/*
 * Asks a model to plan the implementation of one task, and falls back to a fixed list of steps if
 * that fails. The model is picked first, then the task is put to it and the plan is taken out of
 * its reply. Success and failure both end in the same helper, so the caller gets the same shape
 * either way and can tell the fallback by its model name.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { buildImplementationPlanPrompt, extractPlanSection } from '../../../memory/agents/index.ts'
import { pickServedModel } from '../../../providers/agent-models.ts'
import { answerText } from '../../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../../providers/completions/completion-transport.ts'
import { roomForShortAnswer } from '../../../providers/completions/short-answer.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'

const PLAN_TOKENS = 1_600
/** For when no model answers. */
const USUAL_STEPS = `1. Inspect the relevant files and current behavior.
2. Identify the concrete change needed and the exact files to touch.
3. Implement the change and update any affected integration points.
4. Verify with targeted tests/build checks and record the result.`

export type ExecutionPlan = {
  task: string
  plan: string
  model: string
  durationMs: number
  costUsd: number
  approved: true
}

type Dependencies = {
  agent: { id: string; model: string }
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  now: () => number
  log: (message: string) => void
}

export async function createExecutionPlan(
  task: string,
  { agent, providerManager, completionTransport, now, log }: Dependencies,
): Promise<ExecutionPlan> {
  const startedAt = now()
  // The clock is read when this is called, so the duration also covers an attempt that failed:
  // started at 1000 and given up at 4000, it is 3000.
  const plan = (text: string, model: string): ExecutionPlan => ({
    task,
    plan: text,
    model,
    durationMs: now() - startedAt,
    costUsd: 0,
    approved: true,
  })
  const planner = pickServedModel(agent.model, providerManager) ?? agent.model
  try {
    const { response, model } = await completionTransport.resilientCompletion({
      model: planner,
      messages: [{ role: 'user', content: buildImplementationPlanPrompt(task) }],
      max_completion_tokens: roomForShortAnswer(planner, PLAN_TOKENS),
      feature: 'agent',
      agentId: agent.id,
      taskKey: 'ultraplan',
    })
    const reply = answerText(response)
    // With `||`, an empty section also gives way to the whole reply, and an empty reply to the
    // fixed sentence. The model is the one that the transport names, not `planner`.
    return plan(extractPlanSection(reply) || reply || 'No plan generated.', model)
  } catch (error) {
    // Errors from building the prompt or reading the reply end here too, not just those of the
    // request.
    log(`no model made a plan: ${errorMessage(error)}`)
    return plan(USUAL_STEPS, 'fallback')
  }
}
