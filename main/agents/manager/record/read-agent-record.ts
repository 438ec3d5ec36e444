/** Makes a complete record of what a `config.json` holds. It may be from an older version, or edited by hand. */
import { isDeepStrictEqual } from 'node:util'
import { oneLine } from '../../../../window-bridge/one-line.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { defaultAgentPermissions, defaultAgentTools } from '../../agent-permissions.ts'
import {
  createBudget,
  createCronTriggers,
  DEFAULT_ORG_ID,
  fillPromptToFollow,
  GENERAL_ID,
  pickAvatarColor,
} from './agent-defaults.ts'
import { isAgentId } from './agent-ids.ts'

type Surroundings = {
  generalSectionId: string
  position: number
  /** False while another instance of the app may be running the agent. */
  recovers: boolean
  now: number
  log: (message: string) => void
}

/** Throws when it is no agent. `wasRunning` tells of one that was at work when the app ended. */
export function readAgentRecord(value: unknown, surroundings: Surroundings) {
  if (!isRecord(value)) throw new Error('the file holds no record')
  if (!isAgentId(value.id)) throw new Error('its id cannot be the name of a folder')
  const config = value as AgentConfig
  fillMissingFields(config, surroundings)
  const wasRunning = surroundings.recovers && recoverStatus(config, surroundings.log)
  if (config.triggers.length === 0) config.triggers = createCronTriggers(config.schedule, surroundings.now)
  fillPromptToFollow(config)
  return { config, wasRunning }
}

function fillMissingFields(config: AgentConfig, { generalSectionId, position, now }: Surroundings) {
  const { id, budget, tools } = config
  config.name = isText(config.name) ? oneLine(config.name) : id
  if (!isText(config.role)) config.role = ''
  if (!isText(config.model)) config.model = ''
  config.category ||= 'General'
  config.color ||= pickAvatarColor(position)
  config.spawnedBy ||= 'user'
  config.sectionId ||= generalSectionId
  config.departmentId ||= GENERAL_ID
  config.divisionId ||= config.sectionId
  config.orgId ||= DEFAULT_ORG_ID
  config.browserContextId ||= `tarvio-agent-${id}`
  config.status ||= 'idle'
  config.adapterType ||= 'openai_inprocess'
  if (!Array.isArray(config.triggers)) config.triggers = []
  config.budget = fillBudget(budget, now)
  config.tools = fillTools(tools)
  config.permissions ??= defaultAgentPermissions(config.agentRole ?? '', config.isManager, config.role)
  config.tools.allow = withServices(config)
}

/**
 * Agents for whom nobody had chosen any tools were once kept from the services that the user has connected. Where some were
 * chosen, these stand first, and an imported agent says itself which services it needs.
 */
function withServices({ tools, isManager, agentRole, permissions, spawnedByName = '' }: AgentConfig): string[] {
  const { allow } = tools
  if (/^Imported from /.test(spawnedByName)) return allow
  const usual = defaultAgentTools(isManager === true, agentRole === 'ceo', [], permissions)
  return isDeepStrictEqual(['connector_api', ...allow], usual) ? usual : allow
}

/** A count that is no number would rest the agent for good, or let it use what it likes. */
function fillBudget(stored: unknown, now: number): AgentConfig['budget'] {
  const usual = createBudget(now)
  const fields = isRecord(stored) ? Object.entries(stored) : []
  const usable = fields.filter(
    ([name, value]) => !Object.hasOwn(usual, name) || typeof value === typeof usual[name as keyof typeof usual],
  )
  return { ...usual, ...Object.fromEntries(usable) }
}

/** With a list that is missing, or holds no names, every run of the agent would fail. */
export function fillTools(stored: unknown): AgentConfig['tools'] {
  const tools = isRecord(stored) ? stored : {}
  const namesIn = (list: unknown) => [list].flat().filter(isText)
  return {
    ...tools,
    allow: namesIn(tools.allow),
    deny: namesIn(tools.deny),
    requireApproval: namesIn(tools.requireApproval),
  }
}

/** Work that a crash has cut off left its agent in a state that it would never leave. */
function recoverStatus(config: AgentConfig, log: (message: string) => void): boolean {
  const { name, status, adapterType } = config
  if (status === 'running' || status === 'pending_approval') {
    log(`[STABILITY] Reset stuck agent "${name}" from ${status} → idle`)
    config.status = 'idle'
    return true
  }
  if (adapterType === 'openai_inprocess') return false
  if (status === 'paused') {
    config.status = 'idle'
    config.budget.tokensUsedToday = 0
  } else if (status === 'failed') {
    log(`[STABILITY] Reset failed CLI agent "${name}" → idle`)
    config.status = 'idle'
  }
  return false
}
