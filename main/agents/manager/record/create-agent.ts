/*
 * Turns the checked wishes for a new agent into a complete record, without saving it. What the
 * caller left open is derived in order: the cleaned name helps to infer the role, the role decides
 * whether the agent manages, and both shape its usual permissions. Id, section, position and clock
 * come from the surroundings, so nothing is looked up here.
 */
import { oneLine } from '../../../../window-bridge/one-line.ts'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import type { AgentConfig, AgentPermissions } from '../../agent-config.ts'
import { defaultAgentPermissions, withoutDeletion } from '../../agent-permissions.ts'
import { inferAgentRole, rankOfAgentRole } from '../../agent-roles.ts'
import {
  createBudget,
  createCronTriggers,
  DEFAULT_ORG_ID,
  fillPromptToFollow,
  GENERAL_ID,
  pickAvatarColor,
} from './agent-defaults.ts'

/**
 * Roles ranked 1 or lower manage others, unless the input says otherwise.
 */
const MAX_MANAGING_RANK = 1

/** What was wanted of a new agent. Callers have checked it. */
export type CreateAgentInput = {
  name: string
  role: string
  /** Names of tools. */
  tools?: string[] | undefined
  budgetPerDay?: number | undefined
  adapterType?: AgentAdapterType | undefined
  permissions?: AgentPermissions | undefined
  isManager?: boolean | undefined
  /** Nobody has chosen the model and adapter that are given. */
  hasUsualModel?: boolean | undefined
  /** It does nothing until the user runs it. */
  isHeld?: boolean | undefined
} & {
  [Field in
    | 'agentRole'
    | 'model'
    | 'schedule'
    | 'category'
    | 'color'
    | 'sectionId'
    | 'departmentId'
    | 'divisionId'
    | 'orgId'
    | 'spawnedBy'
    | 'spawnedByName'
    | 'parentAgentId'
    | 'generation'
    | 'goal'
    | 'promptToFollow'
    | 'workspace'
    | 'systemPrompt'
    | 'description'
    | 'author'
    | 'version'
    | 'importedFromUrl'
    | 'createdBy'
    | 'specialty']?: AgentConfig[Field] | undefined
}

/**
 * The section comes from here even where the input names one. The position only picks a colour
 * when none is given.
 */
type Surroundings = { id: string; defaultModel: string; sectionId: string; position: number; now: number }

export function createAgentRecord(input: CreateAgentInput, surroundings: Surroundings): AgentConfig {
  const { role, schedule, goal = '' } = input
  const name = oneLine(input.name) // it stands in the prompts of others
  const { id, defaultModel, sectionId, position, now } = surroundings
  const agentRole = input.agentRole ?? inferAgentRole(role, name)
  // An explicit false is kept, since only a missing value falls back to the rank.
  const isManager = input.isManager ?? rankOfAgentRole(agentRole) <= MAX_MANAGING_RANK
  const spawnedBy = input.spawnedBy ?? 'user'
  // These count only where the input brings no permissions. An agent spawned by another agent then
  // gets them without deletion, while given permissions are taken unchanged.
  const usualPermissions = defaultAgentPermissions(agentRole, isManager, `${role} ${name} ${goal}`)
  // A model of blanks trims to an empty string and so yields the default, and an empty schedule is
  // left out. The division falls back to the section's id, not to the general one.
  const config = withoutGaps({
    id,
    name,
    role,
    agentRole,
    adapterType: input.adapterType ?? 'openai_inprocess',
    model: input.model?.trim() || defaultModel,
    schedule: schedule || undefined,
    triggers: createCronTriggers(schedule, now),
    tools: { allow: input.tools ?? [], deny: [], requireApproval: [] },
    budget: createBudget(now, input.budgetPerDay),
    status: input.isHeld ? 'stopped' : 'created',
    createdAt: now,
    failCount: 0,
    category: input.category ?? 'General',
    color: input.color ?? pickAvatarColor(position),
    sectionId,
    departmentId: input.departmentId ?? GENERAL_ID,
    divisionId: input.divisionId ?? sectionId,
    orgId: input.orgId ?? DEFAULT_ORG_ID,
    spawnedBy,
    spawnedByName: input.spawnedByName,
    parentAgentId: input.parentAgentId,
    generation: input.generation,
    goal: input.goal,
    promptToFollow: input.promptToFollow,
    workspace: input.workspace,
    browserContextId: `tarvio-agent-${id}`,
    isManager,
    permissions: input.permissions ?? (spawnedBy === 'agent' ? withoutDeletion(usualPermissions) : usualPermissions),
    systemPrompt: input.systemPrompt,
    description: input.description,
    author: input.author,
    version: input.version,
    importedFromUrl: input.importedFromUrl,
    createdBy: input.createdBy,
    specialty: input.specialty,
  }) as AgentConfig
  // Works on the record in place, so it has to follow the assembly of all fields.
  fillPromptToFollow(config)
  return config
}

/**
 * Drops only undefined, so false, 0 and empty strings stay. The caller casts the result, so the
 * compiler won't notice a required field that was left undefined.
 */
function withoutGaps(fields: object): object {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}
