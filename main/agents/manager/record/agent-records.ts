/** Makes and changes the agents' records, and tells the pages and the user's cloud of it. */
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import { pickDefaultModel } from '../../../providers/agent-models.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { withoutDeletion } from '../../agent-permissions.ts'
import type { AgentLifecycle } from '../agent-lifecycle.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { ManagerServices } from '../manager-parts.ts'
import type { StatusRows } from '../status-rows.ts'
import { GENERAL_ID, withPromptInStep } from './agent-defaults.ts'
import { createAgentId, isAgentId } from './agent-ids.ts'
import {
  agentForMigration,
  agentToSyncRow,
  applySyncRow,
  createDefaultRecord,
  lastChangeTime,
  MODEL_FIELDS,
  nextChangeTime,
  noteElsewhere,
  PLACE_FIELDS,
  saysStopped,
} from './cloud-sync.ts'
import { type CreateAgentInput, createAgentRecord } from './create-agent.ts'
import { applyAgentProviderPolicy, canWork, chooseWay, hasAnyModel, lacksCli } from './provider-policy.ts'
import { CYCLE_ERROR, wouldCreateAgentCycle } from './reporting-cycle.ts'
import { type AgentToolPatch, type AgentUpdatePatch, applyAgentPatch, normalizeAgentUpdates } from './update-agent.ts'

/** What tells an agent what to do, and gives it the tools for it. */
const ORDERS = ['role', 'goal', 'isManager']

type Dependencies = {
  services: ManagerServices
  agents: LoadedAgents
  statusRows: StatusRows
  openAgent: (config: AgentConfig, agentDir: string) => LoadedAgent
  /** Gives it its runtime. */
  start: (agent: LoadedAgent) => void
  lifecycle: Pick<AgentLifecycle, 'changeSchedule' | 'registerTriggers' | 'startTriggers' | 'stopAgent' | 'deleteAgent'>
}

export type AgentDetails = {
  triggers: { type: string; expression?: string; path?: string; fromAgent?: string }[]
  customToolCount: number
}

export class AgentRecords {
  readonly #dependencies: Dependencies
  /** The deletion that is being applied came from the cloud. */
  #isFromCloud = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- making

  async createAgent(input: CreateAgentInput): Promise<AgentConfig> {
    const { services, agents, statusRows, openAgent, start } = this.#dependencies
    const { providerManager, agentSections } = services
    const now = services.now()
    const id = createAgentId(
      input.name,
      now,
      (taken) => agents.get(taken) !== undefined || existsSync(this.#locate(taken)),
    )
    const { parentAgentId } = input
    if (parentAgentId && wouldCreateAgentCycle(id, parentAgentId, agents)) throw new Error(CYCLE_ERROR)

    const agentDir = this.#locate(id)
    mkdirSync(join(agentDir, 'workspace'), { recursive: true })
    const surroundings = {
      id,
      defaultModel: pickDefaultModel(providerManager),
      sectionId: this.#findSectionId(input.sectionId),
      position: agents.size,
      now,
    }
    const config = createAgentRecord(input, surroundings)
    chooseWay(config, Boolean(input.model?.trim()), services)
    const isWayNamed = input.model?.trim() || (input.adapterType ?? 'openai_inprocess') !== 'openai_inprocess'
    if (input.hasUsualModel || !isWayNamed) config.hasUsualModel = true
    if (config.systemPrompt?.trim()) this.#writeText(agentDir, 'system-prompt.md', config.systemPrompt)
    this.#writeText(agentDir, 'soul.md', config.role)
    const agent = openAgent(config, agentDir)
    try {
      agent.saveOrThrow()
      agents.add(agent)
      agentSections.placeAgent(config)
    } catch (error) {
      // On a full disk there would be one that the next start no longer knows.
      agent.close()
      agents.remove(id)
      rmSync(agentDir, { recursive: true, force: true })
      throw error
    }
    agent.save() // with its department and organisation
    config.updatedAt = config.createdAt
    this.#joinChannels(config)
    start(agent)
    services.agentSprites.assignSprite(id)
    this.broadcastAgentSyncPush(config, 'create')
    statusRows.broadcastStatus(agent) // not every agent begins with a run, which would tell of it
    return config
  }

  /** What a new agent is given beyond its record. Never throws. */
  applyPostCreateExtras(
    agentId: string,
    { wakeOnAgents, workingDirectory }: Pick<AgentToolPatch, 'wakeOnAgents' | 'workingDirectory'>,
  ): void {
    const patch = {
      ...(wakeOnAgents && wakeOnAgents.length > 0 && { wakeOnAgents }),
      ...(workingDirectory?.trim() && { workingDirectory }),
    }
    if (Object.keys(patch).length === 0) return
    this.#try(`[applyPostCreateExtras] update failed for ${agentId}`, () =>
      this.updateAgent(agentId, this.normalizeAgentUpdates(agentId, patch)),
    )
  }

  // ---- changing

  normalizeAgentUpdates(agentId: string, patch: AgentToolPatch): AgentUpdatePatch {
    const { services, agents } = this.#dependencies
    return normalizeAgentUpdates(agents.require(agentId).config, patch, { agents, now: services.now() })
  }

  /** Answers the names of what was changed. `changedBy` is the agent that wants it, if one does. */
  updateAgent(agentId: string, patch: AgentUpdatePatch, changedBy?: Pick<AgentConfig, 'permissions'>): string[] {
    const { services, agents, statusRows, lifecycle } = this.#dependencies
    const agent = agents.require(agentId)
    const { config } = agent
    const before = { ...config }
    const changed = withPromptInStep(config, () => applyAgentPatch(config, patch, { agents, now: services.now() }))
    const { adapterType, model } = config
    if (changed.some((field) => MODEL_FIELDS.includes(field))) {
      chooseWay(config, true, services)
      noteElsewhere(config, MODEL_FIELDS, null)
      delete config.hasUsualModel
    } else this.applyAgentProviderPolicy(config)
    if (changed.includes('department')) noteElsewhere(config, PLACE_FIELDS, null)
    if (changed.includes('parentAgentId') && !changedBy) delete config.generation // the user has given it a place of its own
    if (config.adapterType !== adapterType && !changed.includes('adapterType')) changed.push('adapterType')
    if (config.model !== model && !changed.includes('model')) changed.push('model')
    if (changed.length === 0) return changed

    // Otherwise an agent that may not delete others would have this one do it.
    if (changedBy?.permissions.canDeleteAgents === false && changed.some((field) => ORDERS.includes(field))) {
      config.permissions = withoutDeletion(config.permissions)
    }
    config.updatedAt = nextChangeTime(config, services.now())
    saveOrTakeBack(agent, before)
    if (changed.includes('role')) this.#writeText(agent.agentDir, 'soul.md', config.role)
    if (changed.includes('schedule')) this.#changeSchedule(config)
    if (changed.includes('triggers')) lifecycle.registerTriggers(config)
    if (changed.includes('department')) services.agentSections.placeAgent(config, { leavesSeat: true })
    if (changed.includes('schedule') || changed.includes('department')) agent.save() // with what follows from that
    statusRows.broadcastStatus(agent)
    this.broadcastAgentSyncPush(config, 'update')
    return changed
  }

  /** The four small ones are not told to the cloud. */
  updateAgentConfig(
    agentId: string,
    { name, category, color, goal }: Partial<Pick<AgentConfig, 'name' | 'category' | 'color' | 'goal'>>,
  ): boolean {
    const given = Object.entries({ name, category, color, goal }).filter(([, value]) => isText(value))
    return this.#changeConfig(agentId, (config) =>
      withPromptInStep(config, () => Object.assign(config, Object.fromEntries(given))),
    )
  }

  /** For triggers and a schedule that stand in the record already. Throws before they count when it can't be written. */
  applyTriggers(agentId: string): void {
    const { services, agents, statusRows, lifecycle } = this.#dependencies
    const agent = agents.get(agentId)
    if (!agent) return
    const { config } = agent
    config.updatedAt = nextChangeTime(config, services.now())
    agent.saveOrThrow()
    this.#changeSchedule(config)
    lifecycle.registerTriggers(config)
    agent.save() // with what follows from the schedule
    statusRows.broadcastStatus(agent)
    this.broadcastAgentSyncPush(config, 'update')
  }

  /** The user's other devices would take it back to its old place with the next change there. */
  saveMoved(agentId: string): void {
    const agent = this.#dependencies.agents.require(agentId)
    noteElsewhere(agent.config, PLACE_FIELDS, null)
    this.saveForAllDevices(agent)
  }

  saveForAllDevices(agent: LoadedAgent): void {
    agent.config.updatedAt = nextChangeTime(agent.config, this.#dependencies.services.now())
    agent.save()
    this.broadcastAgentSyncPush(agent.config, 'update')
  }

  /** The user's other devices would bring the old name back with the next change there. */
  renameAgent(agentId: string, name: string): void {
    this.updateAgent(agentId, { name })
  }

  /** Told to the user's other devices, as its name is. */
  setAgentAsManager(agentId: string, isManager: boolean): boolean {
    if (!this.#dependencies.agents.get(agentId)) return false
    this.updateAgent(agentId, { isManager })
    return true
  }

  /** False for an agent that is not loaded. */
  #changeConfig(agentId: string, change: (config: AgentConfig) => void): boolean {
    const { agents, statusRows } = this.#dependencies
    const agent = agents.get(agentId)
    if (!agent) return false
    const before = { ...agent.config }
    change(agent.config)
    saveOrTakeBack(agent, before)
    statusRows.broadcastStatus(agent)
    return true
  }

  /** Before a run: its own model whenever that works, else another that does. False while the user has no model at all. */
  findUsualModel(agent: LoadedAgent): boolean {
    const { services } = this.#dependencies
    const { config } = agent
    if (!config.hasUsualModel) return true
    const own: AgentConfig = { ...config, ...config.elsewhere }
    let way = [own, config].find((each) => canWork(each, services))
    if (!way) {
      way = { ...config, adapterType: 'openai_inprocess', model: pickDefaultModel(services.providerManager) }
      chooseWay(way, false, services)
      // A coding CLI that has worked before says best itself what is missing.
      if (!canWork(way, services)) return hasAnyModel(services) || Boolean(config.completedRunCount)
    }
    const { adapterType, model } = way
    if (adapterType === config.adapterType && model === config.model) return true
    noteElsewhere(config, MODEL_FIELDS, way === own ? null : own)
    Object.assign(config, { adapterType, model })
    agent.save()
    return true
  }

  /** Nobody has chosen what it is given here in place of a model that only another device of the user has. */
  applyAgentProviderPolicy(config: AgentConfig): void {
    const { model, adapterType } = config
    applyAgentProviderPolicy(config, this.#dependencies.services)
    if (config.model === model && config.adapterType === adapterType) return
    noteElsewhere(config, MODEL_FIELDS, { model, adapterType, ...config.elsewhere })
  }

  #changeSchedule(config: AgentConfig) {
    this.#dependencies.lifecycle.changeSchedule(config)
    this.#settleRest(config)
  }

  /** Who holds a manager's seat rests while it has no schedule. The user's other devices may have given its seat to another. */
  #settleRest(config: AgentConfig) {
    const { id, schedule } = config
    const { agentSections } = this.#dependencies.services
    this.#try(`[hierarchy] failed manager-tier cronPaused sync for ${id}`, () => {
      const rests = !schedule && agentSections.isAgentInAnyManagerSeat(id)
      if ((config.cronPaused ?? false) !== rests) config.cronPaused = rests
    })
  }

  // ---- telling

  lacksCli(config: AgentConfig): boolean {
    return lacksCli(config, this.#dependencies.services)
  }

  /** null for an agent that is not loaded. */
  getAgentDetails(agentId: string): AgentDetails | null {
    const agent = this.#dependencies.agents.get(agentId)
    if (!agent) return null
    const triggers = agent.config.triggers.filter((trigger) => trigger?.enabled)
    return {
      triggers: triggers.map(({ type, config }) => {
        const text = (name: string) => String(config?.[name] ?? '')
        if (type === 'cron') return { type, expression: text('expression') }
        if (type === 'file_watch')
          return { type, path: text('path') + (config?.pattern ? ` (${text('pattern')})` : '') }
        if (type !== 'agent_message') return { type }
        const sender = this.#dependencies.agents.get(text('fromAgentId'))
        return { type, fromAgent: sender?.config.name ?? text('fromAgentId') }
      }),
      customToolCount: countTools(agent.agentDir),
    }
  }

  // ---- the cloud

  broadcastAgentSyncPush(config: AgentConfig, op: 'create' | 'update' | 'delete'): void {
    if (this.#isFromCloud) return
    const { broadcastToWindows, now } = this.#dependencies.services
    broadcastToWindows('sync:push-agent', { op, agent: agentToSyncRow(config, op, now()) })
  }

  /** An agent that was not loaded. */
  broadcastAgentDeletion(agentId: string): void {
    if (this.#isFromCloud) return
    const { broadcastToWindows, now } = this.#dependencies.services
    broadcastToWindows('sync:push-agent-deletion', { agentId, deletedAt: now() })
  }

  getSyncRow(agentId: string) {
    const { services, agents } = this.#dependencies
    const agent = agents.get(agentId)
    return agent && agentToSyncRow(agent.config, 'update', services.now())
  }

  getAllAgentsForMigration() {
    const { services, agents } = this.#dependencies
    return Array.from(agents, (agent) => agentForMigration(agent, services.now()))
  }

  /**
   * A row that this device has sent itself comes back with the cloud's time, by which later ones are judged. What it says is
   * older than what was done here since, such as moving the agent.
   */
  applyAgentFromCloud(row: unknown, wasSentFromHere = false): { ok: boolean; applied: boolean } {
    const { services, agents, statusRows, lifecycle } = this.#dependencies
    const id = isRecord(row) ? row.agent_id : undefined
    if (!isRecord(row) || !isAgentId(id)) return { ok: false, applied: false }
    // The user's own file may still be mended.
    if (agents.unreadable.has(id)) return { ok: true, applied: false }
    const agent = agents.get(id)
    if (isNumber(row.deleted_at) && row.deleted_at > 0) {
      if (!agent) return { ok: true, applied: false }
      this.#isFromCloud = true
      try {
        lifecycle.deleteAgent(id)
      } finally {
        this.#isFromCloud = false
      }
      return { ok: true, applied: true }
    }
    const changedAt = agent ? lastChangeTime(agent.config, services.now()) : -1
    const rowChangedAt = isNumber(row.updated_at) ? row.updated_at : 0
    if (rowChangedAt <= changedAt) return { ok: true, applied: false }
    if (!agent) this.#addFromCloud(id, row)
    else if (wasSentFromHere) agent.config.updatedAt = rowChangedAt
    else {
      this.#changeFromCloud(agent.config, row)
      this.#stopOrGoOn(agent, saysStopped(row))
    }
    if (agent) {
      agent.save()
      statusRows.noteChange(agent)
    }
    return { ok: true, applied: true }
  }

  #changeFromCloud(config: AgentConfig, row: Record<string, unknown>) {
    const { lifecycle } = this.#dependencies
    const { schedule, orgId, divisionId } = config
    const hasMoved = applySyncRow(config, row, this.#findPlaceHere)
    this.applyAgentProviderPolicy(config)
    if (hasMoved) {
      // Its section says where it belongs. Channels and memories come along from where it was.
      Object.assign(config, { orgId, divisionId })
      this.#place(config)
    }
    // It would work, and cost, by the old ones until the next start.
    if (config.schedule !== schedule) lifecycle.changeSchedule(config)
    lifecycle.registerTriggers(config)
    if (config.cronPaused) this.#settleRest(config)
  }

  #stopOrGoOn(agent: LoadedAgent, isStopped: boolean | undefined) {
    const { config } = agent
    const { lifecycle } = this.#dependencies
    const wasStopped = config.status === 'stopped'
    if (isStopped && !wasStopped) lifecycle.stopAgent(config.id)
    if (isStopped !== false || !wasStopped) return
    config.status = 'idle'
    lifecycle.startTriggers(agent)
  }

  /** Organisations have no copy in the cloud, so another device may know parts of one that do not exist here. */
  #findPlaceHere = (place: Record<string, unknown>): Record<string, unknown> | null => {
    const { orgId, sectionId } = place
    const { agentSections } = this.#dependencies.services
    if (!isText(orgId) || !isText(sectionId) || sectionId === GENERAL_ID) return null
    const section = agentSections.listOrganisationIds().includes(orgId) && agentSections.findCounterpart(sectionId)
    if (!section) return null
    return section.id === sectionId ? place : { orgId, sectionId: section.id }
  }

  #place(config: AgentConfig) {
    const { agentSections } = this.#dependencies.services
    this.#try(`${config.id} was not placed`, () => agentSections.placeAgent(config))
  }

  #addFromCloud(id: string, row: Record<string, unknown>) {
    const { services, agents, openAgent, start } = this.#dependencies
    const config = createDefaultRecord(row, id, pickDefaultModel(services.providerManager), services.now())
    applySyncRow(config, row, this.#findPlaceHere)
    this.applyAgentProviderPolicy(config)
    if (config.cronPaused) this.#settleRest(config)
    const agentDir = this.#locate(id)
    mkdirSync(agentDir, { recursive: true })
    const agent = openAgent(config, agentDir)
    agent.save()
    agents.add(agent)
    this.#place(config)
    agent.save()
    this.#joinChannels(config)
    start(agent)
    services.agentSprites.assignSprite(id)
  }

  /** Those of its organisation and its division. */
  #joinChannels({ id, orgId, divisionId }: AgentConfig) {
    this.#try('[channel-seeder] onAgentCreated failed', () =>
      this.#dependencies.services.others().channelSeeder.onAgentCreated(id, orgId, divisionId),
    )
  }

  // ---- places

  #locate(agentId: string): string {
    return join(this.#dependencies.services.accounts.getAccountTarvioPath('agents'), agentId)
  }

  #findSectionId(wanted: string | undefined): string {
    const { agentSections } = this.#dependencies.services
    return (wanted && agentSections.getSection(wanted)?.id) || agentSections.ensureGeneralSection().id
  }

  #writeText(agentDir: string, name: string, text: string) {
    this.#try(`${name} was not written`, () => writeFileAtomically(join(agentDir, name), text))
  }

  #try(failure: string, step: () => unknown) {
    try {
      step()
    } catch (error) {
      this.#dependencies.services.log(`${failure}: ${errorMessage(error)}`)
    }
  }
}

/** On a full disk, what is told as changed would be as before after the next start. */
function saveOrTakeBack(agent: LoadedAgent, before: AgentConfig) {
  try {
    agent.saveOrThrow()
  } catch (error) {
    takeBack(agent.config, before)
    throw error
  }
}

export function takeBack(config: AgentConfig, before: AgentConfig): void {
  for (const field of Object.keys(config)) delete (config as Record<string, unknown>)[field]
  Object.assign(config, before)
}

/** Those that the agent has written for itself. */
function countTools(agentDir: string): number {
  try {
    return readdirSync(join(agentDir, 'workspace', 'tools')).filter((name) => isText(name) && name.endsWith('.js'))
      .length
  } catch {
    return 0
  }
}
