/** After some runs, an agent turns what it has delivered into lasting facts. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { type OrganisationMemories, shortHash } from '../../../memory/index.ts'
import type { MemoryDreamer } from '../../../memory/sweeps/memory-dreamer.ts'
import { recordDreamEvent, type TraceSpan } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { AgentDeliveries } from '../organisation.ts'
import type { OutputVerification } from '../verification/output-verification.ts'

const DELIVERIES_PER_DREAM = 5

type Dependencies = {
  memoryDreamer: MemoryDreamer
  organisationMemories: Pick<OrganisationMemories, 'getMemoryServiceForOrg' | 'getStagedMemoryServiceForOrg'>
  agentDeliveries: Pick<AgentDeliveries, 'listRecentContents'>
  outputVerification: Pick<OutputVerification, 'callModelForVerification'>
  log: (message: string) => void
}

export class AgentDreams {
  readonly #dependencies: Dependencies
  /** Another dream of theirs would be paid for what this one learns. */
  readonly #dreaming = new Set<string>()
  /** What an agent had delivered at its last dream, as a hash: it would lead to the same facts again. */
  readonly #known = new Map<string, string>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The run does not wait for the dream, and is not changed by it. */
  maybeDream(agent: LoadedAgent, span: TraceSpan): void {
    const { memoryDreamer, log } = this.#dependencies
    const { id, name } = agent.config
    try {
      memoryDreamer.incrementCounter(id)
      if (this.#dreaming.has(id) || !memoryDreamer.shouldDream(id)) return
      this.#dreaming.add(id)
      this.#dream(agent, span)
        .catch((error) => log(`[DREAM] ${name} failed: ${errorMessage(error)}`))
        .finally(() => this.#dreaming.delete(id))
    } catch (error) {
      log(`[DREAM] ${name} counter error: ${errorMessage(error)}`)
    }
  }

  async #dream({ config }: LoadedAgent, span: TraceSpan) {
    const { memoryDreamer, organisationMemories, agentDeliveries, outputVerification } = this.#dependencies
    const outputs = agentDeliveries.listRecentContents(config.id, DELIVERIES_PER_DREAM).filter(Boolean)
    const delivered = shortHash(outputs.join('\n'), 40)
    const { promoted, skipped } = await memoryDreamer.dream(
      config.id,
      // Without news no model is asked, and only what waits among the agent's staged memories is looked at.
      delivered === this.#known.get(config.id) ? [] : outputs,
      (prompt) => outputVerification.callModelForVerification(config, prompt),
      organisationMemories.getMemoryServiceForOrg(config.orgId),
      organisationMemories.getStagedMemoryServiceForOrg(config.orgId),
    )
    if (!memoryDreamer.shouldDream(config.id)) this.#known.set(config.id, delivered)
    recordDreamEvent(span, promoted, skipped)
  }
}
