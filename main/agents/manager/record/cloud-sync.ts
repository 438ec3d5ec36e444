/** The agents as the user's cloud keeps them: one row for each. Whoever changed an agent last is right. */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isBoolean, isNumber, isRecord, isText, listOf } from '../../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../../window-bridge/sync.ts'
import { parseJson } from '../../../parse-json.ts'
import type { AgentConfig, AgentPermissions } from '../../agent-config.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { createBudget, DEFAULT_ORG_ID, GENERAL_ID, pickAvatarColor } from './agent-defaults.ts'
import { fillTools } from './read-agent-record.ts'

const SYNCED_FIELDS = [
  'category',
  'color',
  'sectionId',
  'departmentId',
  'divisionId',
  'orgId',
  'adapterType',
  'agentRole',
  'triggers',
  'schedule',
  'frequencyMode',
  'isManager',
  'cronPaused',
  'parentAgentId',
  'promptToFollow',
  'goal',
  'description',
  'author',
  'version',
  'importedFromUrl',
  'specialty',
] as const satisfies (keyof AgentConfig)[]
export const PLACE_FIELDS = ['orgId', 'divisionId', 'departmentId', 'sectionId']
export const MODEL_FIELDS = ['model', 'adapterType']
const FLAGS = ['isManager', 'cronPaused']
/** What an agent may be without. In a row, null takes it away. */
const OPTIONAL_TEXTS = [
  'parentAgentId',
  'promptToFollow',
  'goal',
  'description',
  'author',
  'version',
  'importedFromUrl',
  'specialty',
]
/** Where the user has taken these away, the row says so: other devices keep what is absent, and would send it back. */
const CLEARABLE = ['schedule', 'parentAgentId'] as const

export function agentToSyncRow(here: AgentConfig, op: 'create' | 'update' | 'delete', now: number): AgentSyncRow {
  const config = { ...here, ...here.elsewhere }
  const isDeleted = op === 'delete'
  return {
    agent_id: config.id,
    name: config.name,
    role: config.role || null,
    system_prompt: config.systemPrompt || null,
    model: config.model || null,
    permissions: config.permissions ? JSON.stringify(config.permissions) : null,
    config: JSON.stringify({
      ...Object.fromEntries(SYNCED_FIELDS.map((field) => [field, config[field]])),
      ...Object.fromEntries(CLEARABLE.map((field) => [field, config[field] ?? ''])),
      ...(limitsTools(config.tools) && { tools: config.tools }),
      perDayTokens: config.budget.perDayTokens,
      isStopped: config.status === 'stopped',
    }),
    created_at: config.createdAt || now,
    updated_at: isDeleted ? nextChangeTime(config, now) : config.updatedAt || now,
    deleted_at: isDeleted ? now : null,
  }
}

/** A time ahead of the clock was written while that was wrong. It would keep away all that others change until then. */
export function lastChangeTime({ updatedAt, createdAt }: AgentConfig, now: number): number {
  const changedAt = updatedAt || createdAt || 0
  return changedAt > now ? 0 : changedAt
}

/** A change follows the version it was made to, also where this device's clock is behind that of another. */
export function nextChangeTime({ updatedAt = 0 }: AgentConfig, now: number): number {
  return Math.max(now, updatedAt + 1)
}

/** For the first upload of a device. The file's time serves older records alone, as every run of the agent writes it. */
export function agentForMigration({ config, agentDir }: LoadedAgent, now: number): AgentSyncRow {
  if (config.updatedAt) return agentToSyncRow(config, 'update', now)
  const stats = statSync(join(agentDir, 'config.json'), { throwIfNoEntry: false })
  const writtenAt = Math.floor(stats?.mtimeMs ?? 0)
  const row = agentToSyncRow(config, 'update', now)
  return writtenAt > 0 ? { ...row, updated_at: writtenAt } : row
}

export function createDefaultRecord(
  row: Record<string, unknown>,
  id: string,
  defaultModel: string,
  now: number,
): AgentConfig {
  const { name, role, model, created_at: createdAt } = row
  const { perDayTokens } = readRecord(row.config) ?? {}
  return {
    id,
    name: isText(name) ? name : id,
    role: isText(role) ? role : '',
    agentRole: 'worker',
    adapterType: 'openai_inprocess',
    model: isText(model) ? model : defaultModel,
    triggers: [],
    tools: { allow: [], deny: [], requireApproval: [] },
    budget: createBudget(now, isNumber(perDayTokens) ? perDayTokens : undefined),
    status: saysStopped(row) ? 'stopped' : 'created',
    createdAt: isNumber(createdAt) ? createdAt : now,
    failCount: 0,
    category: 'General',
    color: pickAvatarColor(0),
    sectionId: GENERAL_ID,
    departmentId: GENERAL_ID,
    divisionId: GENERAL_ID,
    orgId: DEFAULT_ORG_ID,
    isFromElsewhere: true,
    spawnedBy: 'user',
    browserContextId: `tarvio-agent-${id}`,
    isManager: false,
    permissions: {
      canSpawnAgents: false,
      canDeleteAgents: false,
      canAccessBrowser: false,
      canAccessFilesystem: false,
      approvalRequired: false,
    },
  }
}

/** Whether the user has stopped the agent; undefined where the row does not say. */
export function saysStopped(row: Record<string, unknown>): boolean | undefined {
  const isStopped = readRecord(row.config)?.isStopped
  return isBoolean(isStopped) ? isStopped : undefined
}

/** Notes what these fields are on the user's other devices, or with null that they are the same here. */
export function noteElsewhere(config: AgentConfig, fields: string[], given: Record<string, unknown> | null): void {
  const others = Object.entries(config.elsewhere ?? {}).filter(([field]) => !fields.includes(field))
  const noted = Object.entries(given ?? {}).filter(([field, value]) => fields.includes(field) && isText(value))
  if (others.length + noted.length > 0) config.elsewhere = Object.fromEntries([...others, ...noted])
  else delete config.elsewhere
}

/** Changes the record itself: a copy would be lost at the next save of who works with it. Answers whether the agent moves. */
export function applySyncRow(
  config: AgentConfig,
  row: Record<string, unknown>,
  findPlaceHere: (place: Record<string, unknown>) => Record<string, unknown> | null,
): boolean {
  const { name, role, model, created_at: createdAt, updated_at: updatedAt } = row
  if (isText(name)) config.name = name
  if (isText(role)) config.role = role
  if (isText(model)) {
    config.model = model
    noteElsewhere(config, MODEL_FIELDS, null)
  }
  if (isText(row.system_prompt)) config.systemPrompt = row.system_prompt
  const permissions = readRecord(row.permissions)
  if (permissions) config.permissions = permissions as AgentPermissions
  if (isNumber(createdAt)) config.createdAt = createdAt
  if (isNumber(updatedAt) && updatedAt) config.updatedAt = updatedAt
  const details = readRecord(row.config) ?? {}
  const placeBefore = placeOf(config)
  const placeHere = findPlaceHere(details)
  const place = placeHere ?? {}
  if (isText(details.sectionId)) noteElsewhere(config, PLACE_FIELDS, placeHere ? null : details)
  for (const field of SYNCED_FIELDS) {
    const given = PLACE_FIELDS.includes(field) ? place[field] : details[field]
    const value = given === null && OPTIONAL_TEXTS.includes(field) ? '' : given
    const isUsable = field === 'triggers' ? isTriggerList : FLAGS.includes(field) ? isBoolean : isText
    if (isUsable(value)) Object.assign(config, { [field]: value })
  }
  const tools = fillTools(details.tools)
  if (limitsTools(tools)) config.tools = tools
  for (const field of CLEARABLE) if (!config[field]) delete config[field]
  return placeOf(config) !== placeBefore
}

/** A row without limits takes none away: it may be from a device that never got them. */
const limitsTools = ({ allow, deny }: AgentConfig['tools']) => allow.length + deny.length > 0

const placeOf = ({ orgId, departmentId, sectionId }: AgentConfig) => [orgId, departmentId, sectionId].join()
const isTriggerList = listOf(isRecord)

function readRecord(value: unknown): Record<string, unknown> | undefined {
  const record = isText(value) ? parseJson(value) : undefined
  return isRecord(record) ? record : undefined
}
