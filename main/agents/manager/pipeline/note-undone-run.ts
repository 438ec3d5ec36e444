import { writeContinuityLedger } from '../../../memory/agents/index.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { ManagerServices } from '../manager-parts.ts'
import type { RunJob } from '../queue/run-job.ts'

export type NoteServices = Pick<ManagerServices, 'organisationMemories' | 'memorySync' | 'now'>

/**
 * For the agent's next runs: the user may ask it to retry what has failed, or has answered its question, and its model begins
 * afresh by then.
 */
export function noteUndoneRun(
  { agentDir, config }: LoadedAgent,
  { id: runId, task, source, requestedBy, enqueuedAt }: RunJob,
  output: string,
  { organisationMemories, memorySync, now }: NoteServices,
): void {
  writeContinuityLedger({
    ...{ agentDir, agentId: config.id, agentName: config.name, config, memorySync, now },
    ...{ runId, task, source, ...(requestedBy && { requestedBy }), startedAt: enqueuedAt, status: 'failed', output },
    memoryService: organisationMemories.getMemoryServiceForOrg(config.orgId),
  })
}
