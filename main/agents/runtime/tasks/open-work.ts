/** What waits for an agent, as the list of agents tells. It is asked for whenever the status of any agent changes. */
import type { DelegatedTask } from '../../../../window-bridge/agent-tasks.ts'
import type { AgentTaskSummary } from '../../../../window-bridge/agents.ts'
import { FileMemo } from '../../../files/file-memo.ts'
import { listUnreadInbox, locateInbox } from './inbox.ts'
import { locateTaskLedger, TaskLedger } from './task-ledger.ts'

/**
 * The limit given to the ledger's list. All four numbers of the summary, the total included, are
 * about what that call returns.
 */
const COUNTED_TASKS = 200

export class OpenWork {
  readonly #unread: FileMemo<number>
  readonly #tasks: FileMemo<AgentTaskSummary>

  /**
   * Each memo gets the path of the very file that its callback reads, so the two must be changed
   * together.
   */
  constructor(agentId: string, agentDir: string) {
    this.#unread = new FileMemo(locateInbox(agentDir), () => listUnreadInbox(agentDir).length)
    this.#tasks = new FileMemo(locateTaskLedger(agentDir), () => summarizeTasks(agentId, agentDir))
  }

  get unreadInboxCount(): number {
    return this.#unread.value
  }

  get taskSummary(): AgentTaskSummary {
    return this.#tasks.value
  }
}

/**
 * An agent that owns one completed and one delegated task, and was given a third that is in
 * progress, gets total 3, delegatedOpen 1, needsReview 1 and assignedOpen 1. A task that it has
 * assigned to itself counts on both sides while it is open.
 */
function summarizeTasks(agentId: string, agentDir: string): AgentTaskSummary {
  const tasks = new TaskLedger({ agentDir, now: Date.now }).list(COUNTED_TASKS)
  const own = tasks.filter(({ ownerAgentId }) => ownerAgentId === agentId)
  return {
    total: tasks.length,
    delegatedOpen: own.filter(isOpen).length,
    needsReview: own.filter(({ status }) => status === 'completed' || status === 'failed').length,
    assignedOpen: tasks.filter(({ assigneeAgentId }) => assigneeAgentId === agentId).filter(isOpen).length,
  }
}

/**
 * A rejected task is not among these, so it shows up in the total alone.
 */
function isOpen({ status }: DelegatedTask): boolean {
  return ['delegated', 'in_progress', 'reopened'].includes(status)
}
