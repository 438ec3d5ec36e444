/** What the pages look up of an agent, and the small things that they change there. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type {
  AgentNote,
  AgentPlan,
  AgentTranscriptLine,
  TranscriptFilter,
} from '../../../../window-bridge/agent-data.ts'
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'
import type { DelegatedTask } from '../../../../window-bridge/agent-tasks.ts'
import { splitAttachmentMarkers } from '../../../../window-bridge/attachment-markers.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { FollowedJsonLines } from '../../../files/followed-json-lines.ts'
import { readLines } from '../../../files/read-lines.ts'
import { PlanStore } from '../../../memory/agents/index.ts'
import { FileMemory, MemorySync } from '../../../memory/index.ts'
import { parseJson } from '../../../parse-json.ts'
import type { AgentConfig, AgentTrigger } from '../../agent-config.ts'
import { Playbook } from '../../runtime/playbook/playbook.ts'
import type { ReviewDecision } from '../../runtime/tasks/task-ledger.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { ManagerServices } from '../manager-parts.ts'
import { isAgentId } from '../record/agent-ids.ts'

/** As the pages and as the ledger of the tasks call them. */
const DECISIONS = { accept: 'accept', continue: 'reopen', cancel: 'cancel' } as const satisfies Record<
  string,
  ReviewDecision
>

type Dependencies = {
  services: ManagerServices
  agents: LoadedAgents
  registerTriggers: (config: AgentConfig) => void
}

export class AgentData {
  readonly #services: ManagerServices
  readonly #agents: LoadedAgents
  readonly #registerTriggers: Dependencies['registerTriggers']
  readonly #followed = new FollowedJsonLines()

  constructor({ services, agents, registerTriggers }: Dependencies) {
    this.#registerTriggers = registerTriggers
    this.#services = services
    this.#agents = agents
  }

  // ---- what it said and learned

  /** Every line that is whole, or those that fit. Long ones are read in pieces, so that the app goes on meanwhile. */
  async getTranscript(agentId: string, filter?: TranscriptFilter): Promise<AgentTranscriptLine[]> {
    const lines: AgentTranscriptLine[] = []
    if (!isAgentId(agentId)) return lines
    const path = join(this.#locate(agentId), 'transcript.jsonl')
    try {
      if (filter) {
        const { from = 0, ...fields } = filter
        return (await this.#followed.read(path, fields)).slice(from).map(withoutMarkers)
      }
      for await (const line of readLines(path)) {
        const record = parseJson(line)
        if (isRecord(record)) lines.push(withoutMarkers(record))
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.#log(`transcript not read: ${errorMessage(error)}`)
    }
    return lines
  }

  getPlaybook(agentId: string): string {
    if (!isAgentId(agentId)) return ''
    try {
      return this.#openPlaybook(this.#locate(agentId)).readPlaybookText()
    } catch (error) {
      this.#log(`playbook not read: ${errorMessage(error)}`)
      return ''
    }
  }

  getAgentLearning(agentId: string): PlaybookEntry[] {
    const agent = this.#agents.get(agentId)
    return agent ? this.#openPlaybook(agent.agentDir).readPlaybookEntries() : []
  }

  clearAgentLearning(agentId: string): { success: boolean } {
    const agent = this.#agents.get(agentId)
    if (!agent) return { success: false }
    this.#openPlaybook(agent.agentDir).clearPlaybookEntries()
    return { success: !existsSync(join(agent.agentDir, 'playbook.json')) }
  }

  getMemoryTopics(agentId: string): AgentNote[] {
    const agent = this.#agents.get(agentId)
    return agent ? this.#openNotes(agent).list() : []
  }

  /** null for what is no note of the agent. */
  getMemoryFile(agentId: string, filename: string): string | null {
    const agent = this.#agents.get(agentId)
    return agent ? this.#openNotes(agent).read(filename) : null
  }

  getPlans(agentId: string, limit?: number): AgentPlan[] {
    const agent = this.#agents.get(agentId)
    return agent ? new PlanStore({ ...this.#services, agentDir: agent.agentDir }).list(limit) : []
  }

  // ---- the tasks that it has handed out

  getTaskLedger(agentId: string, limit?: number): DelegatedTask[] {
    return this.#agents.get(agentId)?.runtime?.tasks.getTaskLedgerEntries(limit) ?? []
  }

  async reviewAgentTask(agentId: string, taskId: string, decision: keyof typeof DECISIONS, feedback?: string) {
    const { agentDeliveries } = this.#services
    const tasks = this.#agents.get(agentId)?.runtime?.tasks
    if (!tasks) return { success: false as const, error: `Agent "${agentId}" not found` }
    const answer = tasks.reviewDelegatedTask(taskId, DECISIONS[decision], feedback)
    if (answer.success && decision === 'accept') {
      await agentDeliveries.publishAcceptedTaskDelivery(agentId, taskId)
    }
    return answer
  }

  // ---- what starts its runs

  /** Stored as it was given. */
  addTrigger(agentId: string, trigger: AgentTrigger): void {
    const agent = this.#agents.require(agentId)
    agent.config.triggers.push(trigger)
    this.#saveTriggers(agent)
  }

  removeTrigger(agentId: string, triggerId: string): void {
    const agent = this.#agents.require(agentId)
    agent.config.triggers = agent.config.triggers.filter((trigger) => trigger?.id !== triggerId)
    this.#saveTriggers(agent)
  }

  #saveTriggers(agent: LoadedAgent) {
    agent.save()
    this.#registerTriggers(agent.config)
  }

  // ----

  #openPlaybook(agentDir: string): Playbook {
    return new Playbook({ ...this.#services, agentDir })
  }

  /** Only to be read, so there is nothing to tell others. */
  #openNotes({ agentDir }: LoadedAgent): FileMemory {
    const { now, log } = this.#services
    return new FileMemory({ dir: join(agentDir, 'memory'), memorySync: new MemorySync({ now, log }), now })
  }

  #locate(agentId: string): string {
    return join(this.#services.accounts.getAccountTarvioPath('agents'), agentId)
  }

  #log(message: string) {
    this.#services.log(`[agent-data] ${message}`)
  }
}

/** The pages show the files that a reply names, not the markers that name them. */
function withoutMarkers(line: Record<string, unknown>): AgentTranscriptLine {
  if (line.role !== 'assistant') return line
  const { content, blocks } = line
  const { narrationContent, ...shown } = line
  const narration = isText(narrationContent) ? tidy(narrationContent) : narrationContent
  return {
    ...shown,
    ...(isText(content) && { content: tidy(content) }),
    ...(narration !== undefined && narration !== '' && { narrationContent: narration as string }),
    ...(Array.isArray(blocks) && { blocks: blocks.map(withoutMarkersInBlock) }),
  }
}

function withoutMarkersInBlock(block: unknown): unknown {
  if (!isRecord(block) || block.type !== 'text' || !isText(block.text)) return block
  return { ...block, text: splitAttachmentMarkers(block.text).text }
}

function tidy(text: string): string {
  return splitAttachmentMarkers(text)
    .text.replace(/\n{3,}/g, '\n\n')
    .trim()
}
