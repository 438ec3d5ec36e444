import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../../../window-bridge/shapes.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { WakeOptions } from '../../runtime/run/runtime-hooks.ts'
import { hasUnreadTasks } from '../../runtime/tasks/inbox.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import { isLeftAlone } from './run-rules.ts'
import type { UpstreamRuns } from './upstream-runs.ts'
import { wakeChainOf } from './wake-on-completion.ts'

const SAME_WAKE_MS = 5_000
/**
 * No budget ends the runs of coding CLIs: agents there that thank each other would go on day and night. Whoever leads others
 * through a long piece of work needs two for each step.
 */
const MAX_MENTIONS_IN_A_ROW = 100

type Dependencies = {
  agents: LoadedAgents
  executeAgent: (agentId: string, task: string, options: RunJobOptions) => Promise<AgentRunResult>
  upstreamRuns: Pick<UpstreamRuns, 'getMostRecentExternalContext'>
  now: () => number
  log: (message: string) => void
}

/** The wakes that one agent sends, to others and itself. Several things that happen at once ask for the same run. */
export class AgentWakes {
  readonly #sender: LoadedAgent
  readonly #dependencies: Dependencies
  /** When each was last asked for. */
  readonly #recent = new Map<string, number>()

  constructor(sender: LoadedAgent, dependencies: Dependencies) {
    this.#sender = sender
    this.#dependencies = dependencies
  }

  wakeAgent(agentId: string, text: string, options: WakeOptions = {}): void {
    const { agents, executeAgent, upstreamRuns, log } = this.#dependencies
    const { source = 'agent_message', channelContext, mentionedBy, metadata } = options
    const target = agents.get(agentId)
    if (!target) return
    const mentionsInRow = mentionedBy ? countMentions(agents.get(mentionedBy)) + 1 : 0
    if (mentionsInRow > MAX_MENTIONS_IN_A_ROW) {
      log(`[agent-wake] ${mentionsInRow} mentions among agents in a row; ${agentId} is not woken`)
      return
    }
    const isRepeated = this.#wasJustAskedFor(`${agentId}|${source}|${subjectOf(options)}`)
    if (isRepeated && !(source === 'agent_message' && hasMissedWork(target))) return
    if (isLeftAlone(target.refreshStatus(), source)) return
    const externalContext =
      options.externalContext ??
      this.#sender.runtime?.getCurrentRunExternalContext() ??
      upstreamRuns.getMostRecentExternalContext(agentId) ??
      undefined
    const details = {
      ...(channelContext && { channelContext }),
      ...(mentionsInRow > 0 && { mentionsInRow }),
      ...(externalContext && { externalContext }),
      ...metadata,
    }
    const origin = { ...wakeChainOf(this.#sender), ...(externalContext && { externalContext }) }
    executeAgent(agentId, text, { source, ...origin, metadata: details }).catch((error) =>
      log(`[agent-wake] Failed to wake agent ${agentId}: ${errorMessage(error)}`),
    )
  }

  #wasJustAskedFor(key: string): boolean {
    const now = this.#dependencies.now()
    // The clock may have been set back since.
    for (const [other, time] of this.#recent) if (Math.abs(now - time) >= SAME_WAKE_MS) this.#recent.delete(other)
    const isKnown = this.#recent.has(key)
    if (!isKnown) this.#recent.set(key, now)
    return isKnown
  }
}

/** Of agents by agents, which have led to the run in progress. */
function countMentions(agent: LoadedAgent | undefined): number {
  const count = agent?.queue.getActiveRun()?.metadata?.['mentionsInRow']
  return isNumber(count) ? count : 0
}

/**
 * A task has come since the run that was asked for has answered. Until then, the run looks for such tasks at its end; afterwards its
 * answer may still be judged, which takes a while.
 */
function hasMissedWork({ agentDir, queue }: LoadedAgent): boolean {
  const hasRunToCome = queue.listOpen().some(({ status, result }) => status === 'queued' || !result)
  return !hasRunToCome && hasUnreadTasks(agentDir)
}

/** The message, delivery or task that the wake is about: the same source may have several at once. */
function subjectOf({ channelContext, metadata = {} }: WakeOptions): string {
  const { reviewDeliveryId, replyToDelivery, taskCheckin } = metadata
  const delivery = reviewDeliveryId ?? (isRecord(replyToDelivery) ? replyToDelivery.id : undefined)
  return JSON.stringify([channelContext?.messageId, delivery, isRecord(taskCheckin) ? taskCheckin.taskId : undefined])
}
