/** Makes agents from specs, and specs from agents. */
import { randomInt } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { PlaybookEntry } from '../../../window-bridge/agent-learning.ts'
import {
  AGENT_SPEC_FORMAT,
  type AgentSpec,
  type AgentSpecImportResult,
  type AgentSpecValidation,
} from '../../../window-bridge/agent-specs.ts'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isBoolean, isRecord, isText, recordOf } from '../../../window-bridge/shapes.ts'
import type { AgentConfig } from '../../agents/agent-config.ts'
import { withoutDeletion } from '../../agents/agent-permissions.ts'
import type { AgentManager } from '../../agents/manager/agent-manager.ts'
import { isPromptFilled } from '../../agents/manager/record/agent-defaults.ts'
import { type AgentCreationPlan, planAgentCreation } from '../../agents/manager/record/plan-agent-creation.ts'
import { stemFor } from '../../agents/runtime/markdown-files.ts'
import { Playbook } from '../../agents/runtime/playbook/playbook.ts'
import type { AgentSopStore } from '../../agents/runtime/sops/agent-sop-store.ts'
import { toolFilter } from '../../agents/tools/tool-filter.ts'
import { cutText } from '../../cut-text.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { OrgBoard } from '../../organisation/org-board.ts'
import { type AdapterDependencies, type AdapterPick, pickDefaultLocalAdapter } from './default-adapter.ts'
import { redactForExport } from './redact-spec.ts'
import { validateAgentSpec, withoutNulls } from './validate-agent-spec.ts'

const SPEC_FILE = 'spec.json'
const MAX_DESCRIPTION_LENGTH = 280
const MAX_SUMMARY_LENGTH = 200
const FILE_TOOLS = ['file_read', 'file_write']

export type AgentSpecImportOptions = {
  /** Of several agents at once: for each, a login shell could be asked what there is. */
  adapter?: AdapterPick
  allowMissingConnectors?: boolean | undefined
  /** The default one when absent. */
  orgId?: string | undefined
  /** Where the spec was fetched from. */
  sourceUrl?: string | undefined
  /** Its schedule begins when the user has run it, having read the instructions, and it never deletes others unasked. */
  isFromStranger?: boolean | undefined
  /** false for a copy of an agent that may not: the copy would get the right of its role anew. */
  mayDeleteAgents?: boolean | undefined
  /** What a later copy is made from, when the caller brings a part of it to the agent itself. */
  wholeSpec?: AgentSpec | undefined
}

type Dependencies = AdapterDependencies & {
  agentManager: AgentManager
  orgBoard: Pick<OrgBoard, 'findPlaceForNewAgent'>
  agentSopStore: Pick<AgentSopStore, 'writeAgentSopFiles'>
  locateAgentsFolder: () => string
  /** Ids of the services that the user has connected. */
  listConnected: () => string[]
  now: () => number
  log: (message: string) => void
}

export class AgentSpecs {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  validateAgentSpec(spec: unknown): AgentSpecValidation {
    return validateAgentSpec(spec, this.#dependencies.listConnected())
  }

  pickAdapter(): Promise<AdapterPick> {
    return pickDefaultLocalAdapter(this.#dependencies)
  }

  // ---- from a spec

  /** Makes a new agent each time. Once that is there, nothing that fails undoes it. */
  async importAgentSpec(given: unknown, options: AgentSpecImportOptions = {}): Promise<AgentSpecImportResult> {
    const { errors, missingConnectors } = this.validateAgentSpec(given)
    if (errors.length > 0) return { ok: false, error: errors.join(' '), missingConnectors }
    if (missingConnectors.length > 0 && !options.allowMissingConnectors) {
      const are = missingConnectors.length > 1 ? 'Missing connectors' : 'Missing connector'
      return { ok: false, error: `${are}: ${missingConnectors.join(', ')}`, missingConnectors }
    }
    const spec = withoutNulls(given as AgentSpec)
    const planned = planAgentCreation({
      name: spec.name,
      role: spec.role,
      ...(spec.goal !== undefined && { goal: spec.goal }),
      ...(spec.schedule !== undefined && { schedule: spec.schedule }),
      ...(spec.tools && { tools: spec.tools }),
      ...(spec.tokenBudget && { budgetPerDayTokens: spec.tokenBudget.daily }),
      ...(spec.department?.trim() && { departmentId: spec.department }),
    })
    if (!planned.ok) return { ok: false, error: planned.errors.join(' '), missingConnectors: [] }

    const config = await this.#createAgent(spec, planned.plan, options)
    this.#writeFiles(config.id, spec, options.wholeSpec ?? given)
    this.#tellOfFiles(config.id)
    const { id: agentId, name: agentName } = config
    return { ok: true, agentId, agentName, department: planned.plan.departmentName, missingConnectors }
  }

  async #createAgent(spec: AgentSpec, plan: AgentCreationPlan, options: AgentSpecImportOptions) {
    const { agentManager, orgBoard, locateAgentsFolder } = this.#dependencies
    const { orgId = DEFAULT_ORG_ID, sourceUrl, isFromStranger, mayDeleteAgents = !isFromStranger } = options
    const { sectionId, divisionId, departmentName } = orgBoard.findPlaceForNewAgent(plan.departmentName, orgId)
    const parentAgentId = plan.isManager ? undefined : this.#findManager(sectionId, departmentName, orgId)
    const folder = locateAgentsFolder()
    const { adapterType = plan.adapterType, model } = options.adapter ?? (await this.pickAdapter())
    // A login shell may have been asked for a while: the agent is nothing for whoever has signed in meanwhile.
    if (locateAgentsFolder() !== folder) throw new Error('The account has changed meanwhile.')
    return agentManager.records.createAgent({
      ...plan,
      budgetPerDay: plan.budgetPerDayTokens,
      adapterType,
      model,
      hasUsualModel: true,
      sectionId,
      divisionId,
      orgId: options.orgId,
      tools: toolsOf(spec, plan),
      // Who has written it may call it a CEO, and tell it to delete the others.
      permissions: mayDeleteAgents ? plan.permissions : withoutDeletion(plan.permissions),
      parentAgentId,
      spawnedBy: 'user',
      spawnedByName: `Imported from ${spec.author || 'marketplace'}`,
      // Of an agent with a long prompt, the goal is only how that begins.
      promptToFollow: plan.role.startsWith(plan.goal) ? plan.role : undefined,
      systemPrompt: withoutRepetition(spec.systemPrompt, plan),
      description: withoutRepetition(spec.description, plan),
      author: spec.author,
      version: spec.version,
      importedFromUrl: sourceUrl,
      isHeld: isFromStranger && plan.schedule !== undefined,
    })
  }

  /** Whom it reports to: the manager of its department, else the one at the top. */
  #findManager(sectionId: string, departmentName: string, orgId: string): string | undefined {
    const managers = this.#dependencies.agentManager
      .listAgents()
      .filter((agent) => agent.isManager && (agent.orgId || DEFAULT_ORG_ID) === orgId)
    const isHere = (agent: (typeof managers)[number]) =>
      agent.sectionId === sectionId || agent.departmentName?.toLowerCase() === departmentName.toLowerCase()
    const manager =
      managers.find(isHere) ??
      managers.find(({ agentRole }) => agentRole === 'ceo') ??
      managers.find(({ parentAgentId }) => !parentAgentId)
    return manager?.id
  }

  #writeFiles(agentId: string, spec: AgentSpec, keptSpec: unknown) {
    const { agentSopStore, locateAgentsFolder, log } = this.#dependencies
    const agentDir = join(locateAgentsFolder(), agentId)
    const attempt = (failure: string, write: () => void) => {
      try {
        write()
      } catch (error) {
        log(`[agent-marketplace] ${failure}: ${errorMessage(error)}`)
      }
    }
    attempt('spec not kept', () => writeFileAtomically(join(agentDir, SPEC_FILE), JSON.stringify(keptSpec, null, 2)))
    attempt('skill file write failed', () => {
      for (const { name, content } of namedTexts(spec.skillFiles)) {
        writeFileAtomically(join(agentDir, 'skills', `${stemFor(name, 'skill')}.md`), content)
      }
    })
    attempt('SOP file write failed', () => agentSopStore.writeAgentSopFiles(agentId, namedTexts(spec.sopFiles)))
    attempt('playbook not written', () => {
      const playbook = new Playbook({ agentDir, now: this.#dependencies.now, log })
      for (const entry of this.#readLessons(spec.playbook)) playbook.appendPlaybookEntry(entry)
    })
  }

  /** The pages were told of the agent before it had a spec, without which it can't be imported again. */
  #tellOfFiles(agentId: string) {
    const { agentManager } = this.#dependencies
    const agent = agentManager.agents.get(agentId)
    if (agent) agentManager.broadcastStatus(agent)
  }

  #readLessons(lessons: unknown): PlaybookEntry[] {
    const now = this.#dependencies.now()
    return (Array.isArray(lessons) ? lessons : []).filter(isLesson).map((lesson) => {
      const { id, timestamp, taskSummary, toolsUsed, tokenCost, pattern, success } = lesson
      return {
        id: isText(id)
          ? id
          : `imported_${now.toString(36)}_${randomInt(36 ** 6)
              .toString(36)
              .padStart(6, '0')}`,
        timestamp: Number.isFinite(timestamp) ? (timestamp as number) : now,
        taskSummary: isText(taskSummary) ? taskSummary : cutText(pattern, MAX_SUMMARY_LENGTH),
        toolsUsed: Array.isArray(toolsUsed) ? toolsUsed.map(String) : [],
        success,
        pattern,
        tokenCost: Number.isFinite(tokenCost) ? (tokenCost as number) : 0,
      }
    })
  }

  // ---- from an agent

  /** null for an agent that is not there. */
  exportAgentSpec(agentId: string): AgentSpec | null {
    const { agentManager, locateAgentsFolder, now, log } = this.#dependencies
    const config = agentManager.getAgentConfig(agentId)
    if (!config) return null
    const { name, role, goal = '', systemPrompt, category, agentRole, isManager, permissions, tools } = config
    const agentDir = join(locateAgentsFolder(), agentId)
    const lessons = existsSync(agentDir) ? new Playbook({ agentDir, now, log }).readPlaybookEntries() : []
    const row = agentManager.listAgents().find(({ id }) => id === agentId)
    const schedule = scheduleForExport(config)
    const spec: AgentSpec = {
      format: AGENT_SPEC_FORMAT,
      name,
      description: cutText(goal || role || '', MAX_DESCRIPTION_LENGTH),
      author: 'Exported Agent',
      version: '1.0.0',
      role,
      department: row?.departmentName || 'general',
      goal,
      systemPrompt: systemPrompt?.trim() || (isPromptFilled(config) ? role : config.promptToFollow) || role,
      tools: [...(tools?.allow ?? [])],
      requiredConnectors: [],
      ...(schedule && { schedule }),
      permissions: {
        canSpawnAgents: Boolean(permissions?.canSpawnAgents),
        canAccessBrowser: Boolean(permissions?.canAccessBrowser),
        canAccessFilesystem: Boolean(permissions?.canAccessFilesystem),
        approvalRequired: Boolean(permissions?.approvalRequired),
      },
      tokenBudget: { daily: config.budget.perDayTokens ?? 0 },
      tags: [
        ...new Set([category, agentRole, isManager && 'manager'].filter((tag) => isText(tag) && tag !== '')),
      ] as string[],
      playbook: lessons,
    }
    return redactForExport(spec)
  }

  /** The spec that the agent was made from. null when there is none that can be read. */
  readImportedAgentSpec(agentId: string): object | null {
    if (!isFileName(agentId)) return null
    const file = readJsonFile(join(this.#dependencies.locateAgentsFolder(), agentId, SPEC_FILE))
    return file.ok && typeof file.value === 'object' ? file.value : null
  }
}

/** A list that isn't empty is a filter, and would keep the agent from the services and files that it is made for. */
function toolsOf({ tools, requiredConnectors, permissions }: AgentSpec, plan: AgentCreationPlan): string[] {
  const chosen = tools && tools.length > 0 ? tools : plan.tools
  const needsConnectors = Array.isArray(requiredConnectors) && requiredConnectors.length > 0
  const isAllowed = toolFilter({ allow: chosen, deny: [] })
  const lacksFiles = permissions?.canAccessFilesystem === true && !FILE_TOOLS.some(isAllowed)
  return [...new Set([...chosen, ...(needsConnectors ? ['connector_api'] : []), ...(lacksFiles ? FILE_TOOLS : [])])]
}

/** An exported agent has its prompt in each field. In those that nobody sees, it would go on when the user has changed it. */
function withoutRepetition(text: string | undefined, { role, goal }: AgentCreationPlan): string | undefined {
  return [role, goal].some((shown) => shown.startsWith(text?.trim() ?? '')) ? undefined : text
}

function scheduleForExport({ schedule, triggers = [] }: AgentConfig): string | undefined {
  const trigger = triggers.find(({ type, enabled }) => type === 'cron' && enabled)
  return schedule || (trigger?.config['expression'] as string | undefined)
}

const isLesson = recordOf<{ pattern: string; success: boolean } & Record<string, unknown>>({
  pattern: isText,
  success: isBoolean,
})

function namedTexts(files: unknown): { name: string; content: string }[] {
  const isNamedText = (file: unknown): file is { name: string; content: string } =>
    isRecord(file) && isText(file.name) && isText(file.content)
  return Array.isArray(files) ? files.filter(isNamedText) : []
}
