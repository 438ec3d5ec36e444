import type { AnswerRequest } from '../../../app/page-calls.ts'
import type { AgentManager } from '../agent-manager.ts'

/** Requests that come while the agents are still being loaded wait: some would pass for gone. */
export function answerWhenLoaded(answer: AnswerRequest, agentManager: Pick<AgentManager, 'whenLoaded'>): AnswerRequest {
  return (channel, reply) =>
    answer(channel, (async (...args: unknown[]) => {
      await agentManager.whenLoaded()
      return (reply as (...args: unknown[]) => unknown)(...args)
    }) as never)
}
