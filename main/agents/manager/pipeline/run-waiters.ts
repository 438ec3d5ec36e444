/*
 * Turns the end of a queued job into promises that callers can await. A job that has already ended
 * is answered from the queue at once; otherwise a waiter is stored under agent and job, until a
 * resolve, a reject or `answerAll` takes it out and settles it. Waiters live in memory only.
 */
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { LoadedAgent } from '../loaded-agents.ts'

type Waiter = PromiseWithResolvers<AgentRunResult>

/** Those who wait for the end of a run. Several may wait for the same one. */
export class RunWaiters {
  readonly #waiters = new Map<string, Waiter[]>()

  waitForJobCompletion({ config, queue }: LoadedAgent, jobId: string): Promise<AgentRunResult> {
    const job = queue.get(jobId)
    if (job?.status === 'completed') return Promise.resolve(job.result ?? { output: '', tokensUsed: 0 })
    // A blocked job resolves, with its reason as output, while a failed one rejects.
    if (job?.status === 'blocked') {
      return Promise.resolve(job.result ?? { output: job.error || 'Run blocked.', tokensUsed: 0 })
    }
    if (job?.status === 'failed') return Promise.reject(new Error(job.error || 'Run failed'))
    const waiter = Promise.withResolvers<AgentRunResult>()
    const key = keyOf(config.id, jobId)
    this.#waiters.set(key, [...(this.#waiters.get(key) ?? []), waiter])
    return waiter.promise
  }

  resolveJobWaiters(agentId: string, jobId: string, result: AgentRunResult): void {
    for (const { resolve } of this.#take(keyOf(agentId, jobId))) resolve(result)
  }

  rejectJobWaiters(agentId: string, jobId: string, error: string): void {
    for (const { reject } of this.#take(keyOf(agentId, jobId))) reject(new Error(error))
  }

  /** For runs that nobody works on any more. */
  answerAll(agentId: string, output: string): void {
    const result: AgentRunResult = { output, tokensUsed: 0, wasStopped: true, isReason: true }
    // The colon keeps agent `a1` from also matching the keys of `a10`.
    const keys = [...this.#waiters.keys()].filter((key) => key.startsWith(`${agentId}:`))
    for (const key of keys) for (const { resolve } of this.#take(key)) resolve(result)
  }

  /** They are never answered. */
  forgetAll(): void {
    this.#waiters.clear()
  }

  /**
   * Removes the waiters as it returns them, so a second call for the same job settles nobody.
   */
  #take(key: string): Waiter[] {
    const waiters = this.#waiters.get(key) ?? []
    this.#waiters.delete(key)
    return waiters
  }
}

function keyOf(agentId: string, jobId: string): string {
  return `${agentId}:${jobId}`
}
