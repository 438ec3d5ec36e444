/** What is kept of a run once it has ended, so that the next ones know of it and do better. Nothing here changes its outcome. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { writeContinuityLedger, writeRecentRunsMemory, writeResearchLedger } from '../../../memory/agents/index.ts'
import { parseJson } from '../../../parse-json.ts'
import { lacksService } from '../../../providers/failure-texts.ts'
import { buildPlaybookEntry, collectToolNames } from '../playbook/playbook-entry.ts'
import { FORGETTING_TOOLS } from '../transcripts/recent-runs.ts'
import type { AgentParts } from './agent-parts.ts'
import type { AgentRun } from './agent-run.ts'
import type { Conversation } from './conversation/conversation.ts'
import { openMemories } from './open-memories.ts'
import type { RunPreparation } from './run-preparation.ts'

/**
 * Counts usable transcript lines, not lines read.
 */
const LINES_FOR_BRIEF = 10

export type RunOutcome = { status: 'success' | 'failed' | 'stopped'; output: string }

/**
 * Each of these jobs runs inside `#try`, so a failure is logged and does not reach the caller.
 * They read the same conversation and agent parts, but none waits for another.
 */
export class RunAftermath {
  readonly #parts: AgentParts
  readonly #preparation: RunPreparation
  readonly #conversation: Conversation

  constructor(parts: AgentParts, preparation: RunPreparation, conversation: Conversation) {
    this.#parts = parts
    this.#preparation = preparation
    this.#conversation = conversation
  }

  /**
   * A lesson for the playbook. That the network was away is none, nor is a review or mere talk in a channel, of which there is
   * much: such lessons would soon take the place of all others.
   */
  recordLearning({ subject: task, tokensUsed, isRoutine }: AgentRun, { status, output }: RunOutcome): void {
    // A failure counts as a missing service by its text, so `output` must hold the error message
    // of a failed run. A stopped run does get an entry, as one without success.
    if (isRoutine || (status === 'failed' && lacksService(output))) return
    const { agent, services, stores } = this.#parts
    // Not awaited, but the work has no `await` in it, so the playbook is already written when this
    // method returns. `#try` catches what it throws, so no rejection is left unhandled.
    this.#try('[agent-learning] failed', () => {
      const success = status === 'success'
      const entry = buildPlaybookEntry(
        {
          task,
          success,
          ...(success ? { output } : { errorMessage: output }),
          messages: this.#conversation.runMessages,
          tokensUsed,
        },
        services.now(),
      )
      // The prompt gets the lessons as they are after the append; otherwise later runs of this
      // runtime would be built with the old ones.
      this.#preparation.prompt.setLessons(stores.playbook.appendPlaybookEntry(entry))
      services.broadcastToWindows('tarvio:agent-learning-update', { agentId: agent.config.id, entry })
    })
  }

  writeLedgers(run: AgentRun, { status, output }: RunOutcome): void {
    const { agent, services } = this.#parts
    const { config, agentDir } = agent
    const { source, requestedBy } = run.context
    // Both ledgers take the same facts. Only the continuity ledger is also told where the run came
    // from.
    const entry = {
      agentDir,
      agentId: config.id,
      agentName: config.name,
      runId: run.id ?? '',
      task: run.subject,
      status,
      output,
      hasForgotten: collectToolNames(this.#conversation.runMessages).some((name) => FORGETTING_TOOLS.includes(name)),
      startedAt: run.startedAt,
      config,
      memoryService: openMemories(this.#parts),
      memorySync: services.memorySync,
      now: services.now,
    }
    // Two separate tries, so that a failure of the first ledger does not cost the second. Neither
    // is waited for.
    this.#try('[agent-continuity] failed', () => writeContinuityLedger({ ...entry, source, requestedBy }))
    this.#try('[research-memory] failed', () => writeResearchLedger(entry))
  }

  async writeBrief(run: AgentRun): Promise<void> {
    const { agent, services, stores } = this.#parts
    const { signal } = run
    // The work follows the run's own signal, while `#try` looks at the closing of the agent. A
    // brief broken off by the run's signal alone is therefore logged as a failure.
    await this.#try('Playbook brief generation failed', async () => {
      const lines = this.#readRecentTranscript()
      if (lines.length === 0) return
      const brief = await services.runBriefs.writeRunBrief(agent.config, run.subject, lines, signal)
      // The signal may have fired while the model was writing. Without this check a late brief
      // would still reach the playbook.
      signal.throwIfAborted()
      if (!brief) return
      // Added before condensing, so that the new brief is part of what is condensed and is kept if
      // condensing fails.
      stores.playbook.appendPlaybookText(brief)
      await services.runBriefs.condenseRunBriefs(stores.playbook, agent.config, signal)
    })
  }

  /**
   * Takes the signal of the agent's closing and not that of the run, so a stopped run can still be
   * summed up.
   */
  async writeRecentRuns({ id }: AgentRun): Promise<void> {
    const { agent, services, closing } = this.#parts
    await this.#try('recent runs not summed up', () =>
      writeRecentRunsMemory({
        agentDir: agent.agentDir,
        agentName: agent.config.name,
        currentSessionId: id ?? '',
        signal: closing,
        memorySync: services.memorySync,
        now: services.now,
      }),
    )
  }

  /** The oldest first. */
  #readRecentTranscript(): { role: string; content: string }[] {
    const lines: { role: string; content: string }[] = []
    // Reading from the end avoids going through a long transcript. Lines arrive newest first, and
    // `unshift` turns them round: c, b, a become a, b, c. Lines that do not parse, or lack a text
    // role or content, are skipped and do not count towards the ten.
    for (const line of readLinesFromEnd(this.#parts.stores.transcriptLog.transcriptPath)) {
      const record = parseJson(line)
      if (isRecord(record) && isText(record.role) && isText(record.content)) {
        lines.unshift({ role: record.role, content: record.content })
      }
      if (lines.length === LINES_FOR_BRIEF) break
    }
    return lines
  }

  /** Answers once the work has ended. Of an agent that is deleted by then, nothing is kept. */
  async #try(failure: string, work: () => unknown): Promise<void> {
    const { agent, services, closing } = this.#parts
    if (closing.aborted) return
    try {
      // Awaiting the result catches both an error thrown at once and a promise that rejects later.
      await work()
    } catch (error) {
      // Once the agent is closing, errors are expected, as its folder may be gone, and they are
      // not logged.
      if (!closing.aborted) services.log(`${failure} for ${agent.config.id}: ${errorMessage(error)}`)
    }
  }
}
