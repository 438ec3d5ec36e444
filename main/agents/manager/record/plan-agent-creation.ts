/** Turns a loose request for an agent, of a user or a model, into what the agent is made from, or says what is wrong. */
import { AGENT_ADAPTER_TYPES, type AgentAdapterType } from '../../../providers/agent-models.ts'
import type { AgentPermissions } from '../../agent-config.ts'
import { defaultAgentPermissions, defaultAgentTools } from '../../agent-permissions.ts'
import { inferAgentRole, rankOfAgentRole } from '../../agent-roles.ts'
import { classifyDepartment } from './classify-department.ts'
import { describeUnknownSchedule, scheduleToCron } from './schedule-to-cron.ts'

const DEFAULT_AGENT_DAILY_TOKENS = 50_000
/**
 * A lower rank stands higher: whoever has a rank of at most 1 manages, unless the request says
 * otherwise.
 */
const MAX_MANAGING_RANK = 1

export type AgentCreationRequest = {
  name?: string
  /** What it is there for. */
  role?: string
  goal?: string
  agentRole?: string
  adapterType?: AgentAdapterType
  schedule?: string
  tools?: string[]
  /**
   * Goes before budgetPerDay where both are given. Requests read by readCreationRequest carry only
   * the other one.
   */
  budgetPerDayTokens?: number
  budgetPerDay?: number
  /**
   * An explicit false is kept, also for a high role; only a missing value is worked out from the
   * rank.
   */
  isManager?: boolean
  /** A department's name. */
  departmentId?: string
  parentAgentId?: string
}

export type AgentCreationPlan = {
  name: string
  role: string
  agentRole: string
  goal: string
  departmentName: string
  /**
   * Already a cron expression, whatever wording the request had. It is absent for an agent that
   * runs on demand.
   */
  schedule?: string
  tools: string[]
  budgetPerDayTokens: number
  permissions: AgentPermissions
  adapterType: AgentAdapterType
  isManager: boolean
  parentAgentId?: string
  systemPromptPreview: string
}

export type AgentCreationAnswer =
  { ok: true; plan: AgentCreationPlan } | { ok: false; errors: string[]; missingConnectors: string[] }

/**
 * Checks everything before it derives anything, so that a model can correct all mistakes in one
 * go.
 */
export function planAgentCreation(request: AgentCreationRequest): AgentCreationAnswer {
  const name = request.name?.trim() ?? ''
  const role = request.role?.trim() ?? ''
  // A blank goal also falls back to the role, so the goal is only reported as missing together
  // with the role.
  const goal = request.goal?.trim() || role
  // Null stands both for no schedule and for one that is not understood. The check below tells
  // them apart by the request's own text: a blank one is fine, "now and then" is an error.
  const schedule = scheduleToCron(request.schedule)
  // With ?? a budget of 0 is kept and then refused below, instead of quietly becoming 50,000.
  const budgetPerDayTokens = request.budgetPerDayTokens ?? request.budgetPerDay ?? DEFAULT_AGENT_DAILY_TOKENS
  // A check that passes leaves something falsy, such as the empty text of describeUnknownAdapter,
  // and the filter drops it.
  const errors = [
    !name && 'Agent name is required.',
    !role && 'Agent role (purpose description) is required.',
    !goal && 'Agent goal is required.',
    request.schedule?.trim() && schedule === null && describeUnknownSchedule(request.schedule),
    request.adapterType && describeUnknownAdapter(request.adapterType),
    !(Number.isFinite(budgetPerDayTokens) && budgetPerDayTokens > 0) && 'Budget must be a positive number of tokens.',
  ].filter((error): error is string => Boolean(error))
  if (errors.length > 0) return { ok: false, errors, missingConnectors: [] }

  const description = `${role} ${name} ${goal}`
  // The order matters from here on: the role decides whether it manages, both shape the
  // permissions, and the tools depend on those. An empty agentRole would be kept by ??, but
  // readCreationRequest leaves that field out.
  const agentRole = request.agentRole ?? inferAgentRole(role, name)
  const isManager = request.isManager ?? rankOfAgentRole(agentRole) <= MAX_MANAGING_RANK
  const departmentName = request.departmentId ?? classifyDepartment(description)
  const permissions = defaultAgentPermissions(agentRole, isManager, description)
  const tools = defaultAgentTools(isManager, agentRole === 'ceo', request.tools ?? [], permissions)
  const plan = {
    name,
    role,
    agentRole,
    goal,
    departmentName,
    ...(schedule && { schedule }),
    tools,
    budgetPerDayTokens,
    permissions,
    adapterType: request.adapterType ?? ('openai_inprocess' as const),
    isManager,
    ...(request.parentAgentId !== undefined && { parentAgentId: request.parentAgentId }),
  }
  // The preview comes last because it quotes finished values, such as the completed list of tools
  // and the cron expression.
  return { ok: true, plan: { ...plan, systemPromptPreview: buildAgentIdentityLine(plan) } }
}

/** Empty for one that is known. An agent with another could never work. */
export function describeUnknownAdapter(adapterType: string): string {
  if (AGENT_ADAPTER_TYPES.some((known) => known === adapterType)) return ''
  return `Adapter type "${adapterType}" is unknown. Use one of ${AGENT_ADAPTER_TYPES.join(', ')}.`
}

/**
 * The locale is fixed, so 50000 reads "50,000" whatever the computer's language is.
 */
function buildAgentIdentityLine(plan: Omit<AgentCreationPlan, 'systemPromptPreview'>): string {
  const { name, role, departmentName, goal, tools, schedule, budgetPerDayTokens } = plan
  return (
    `You are ${name}, a ${role} in the ${departmentName} department. Your goal: ${goal}. ` +
    `You have access to: ${tools.join(', ') || 'none'}. You run ${schedule ? `on schedule ${schedule}` : 'on demand'}. ` +
    `Daily token budget: ${budgetPerDayTokens.toLocaleString('en-US')}.`
  )
}
