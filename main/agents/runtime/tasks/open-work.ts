/** What waits for each agent, as the list of agents tells. It is asked for whenever the status of any agent changes. */
import type { DelegatedTask } from '../../../../window-bridge/agent-tasks.ts'
import type { AgentTaskSummary } from '../../../../window-bridge/agents.ts'
import { FileMemo } from '../../../files/file-memo.ts'
import { listUnreadInbox, locateInbox } from './inbox.ts'
import { locateTaskLedger, TaskLedger } from './task-ledger.ts'

const COUNTED_TASKS = 200

export class OpenWork {
  readonly #unread = new FileMemo<number>()
  readonly #tasks = new FileMemo<AgentTaskSummary>()

  countUnreadInbox(agentDir: string): number {
    return this.#unread.get(locateInbox(agentDir), () => listUnreadInbox(agentDir).length)
  }

  getTaskSummary(agentId: string, agentDir: string): AgentTaskSummary {
    return this.#tasks.get(locateTaskLedger(agentDir), () => {
      const tasks = new TaskLedger({ agentDir, now: Date.now }).list(COUNTED_TASKS)
      const own = tasks.filter(({ ownerAgentId }) => ownerAgentId === agentId)
      return {
        total: tasks.length,
        delegatedOpen: own.filter(isOpen).length,
        needsReview: own.filter(({ status }) => status === 'completed' || status === 'failed').length,
        assignedOpen: tasks.filter(({ assigneeAgentId }) => assigneeAgentId === agentId).filter(isOpen).length,
      }
    })
  }
}

function isOpen({ status }: DelegatedTask): boolean {
  return ['delegated', 'in_progress', 'reopened'].includes(status)
}
