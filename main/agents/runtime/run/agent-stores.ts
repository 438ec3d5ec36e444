/** What an agent keeps in its folder from run to run. Opened at its first run, since most agents rest. */
import { join } from 'node:path'
import { PlanStore } from '../../../memory/agents/index.ts'
import { FileMemory, type MemorySync } from '../../../memory/index.ts'
import { Playbook } from '../playbook/playbook.ts'
import { RunTranscriptLog } from '../transcripts/run-transcript-log.ts'

export type AgentStores = ReturnType<typeof openAgentStores>

type Dependencies = { agentDir: string; memorySync: MemorySync; now: () => number; log: (message: string) => void }

export function openAgentStores({ agentDir, memorySync, now, log }: Dependencies) {
  const common = { agentDir, now, log }
  return {
    notes: new FileMemory({ dir: join(agentDir, 'memory'), memorySync, now }),
    plans: new PlanStore(common),
    playbook: new Playbook(common),
    transcriptLog: new RunTranscriptLog(common),
  }
}
