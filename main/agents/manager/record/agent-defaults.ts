/** What an agent's record holds where nobody has said otherwise. */
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import type { AgentBudget, AgentConfig, AgentTrigger } from '../../agent-config.ts'

export const DEFAULT_ORG_ID = 'default-org'
export const GENERAL_ID = 'general'
const AVATAR_COLORS = ['#9c9a92', '#8a9c92', '#929a8c', '#9a928c', '#8c929a', '#9a8c92', '#92988c', '#8c8a9a']

/** `position`: how many agents there are already. */
export function pickAvatarColor(position: number): string {
  return AVATAR_COLORS[position % AVATAR_COLORS.length]!
}

export function createBudget(now: number, perDayTokens = 200_000): AgentBudget {
  return {
    perTurnTokens: 3_000,
    perSessionTokens: 100_000,
    perDayTokens,
    tokensUsedToday: 0,
    tokensUsedSession: 0,
    lastResetDate: new Date(now).toISOString().slice(0, 10),
  }
}

/** Shows the schedule among the triggers. None for a schedule that is not valid. */
export function createCronTriggers(schedule: string | undefined, now: number): AgentTrigger[] {
  if (!schedule || !parseCronExpression(schedule)) return []
  return [{ id: `cron-${now.toString(36)}`, type: 'cron', enabled: true, config: { expression: schedule } }]
}

export function createCompletionTrigger(upstreamAgentIds: string[], now: number): AgentTrigger {
  return {
    id: `t-completion-${now.toString(36)}`,
    type: 'agent_completion',
    enabled: true,
    config: { upstreamAgentIds },
  }
}

export function fillPromptToFollow(config: AgentConfig): void {
  const { promptToFollow } = config
  const usual = joinRoleAndGoal(config)
  const saysAllTwice = promptToFollow === [config.role?.trim(), config.goal?.trim()].join('\n\n') // as it was once filled
  if (usual && (!promptToFollow?.trim() || saysAllTwice)) config.promptToFollow = usual
}

/** Nobody has written it: it says what role and goal say. */
export function isPromptFilled(config: AgentConfig): boolean {
  return config.promptToFollow === joinRoleAndGoal(config)
}

/** A prompt that was filled so follows role and goal: with the old ones in it, an agent would be told both. */
export function withPromptInStep<Answer>(config: AgentConfig, change: () => Answer): Answer {
  const { promptToFollow } = config
  const wasFilled = isPromptFilled(config)
  const answer = change()
  if (wasFilled && config.promptToFollow === promptToFollow) config.promptToFollow = joinRoleAndGoal(config)
  return answer
}

/** Who was given only a role has it as the goal, too. An imported agent's role is often its goal, cut short. */
function joinRoleAndGoal({ role = '', goal = '' }: AgentConfig): string {
  const isInGoal = goal.trim().startsWith(role.trim().replace(/…$/, ''))
  return [isInGoal ? '' : role.trim(), goal.trim()].filter(Boolean).join('\n\n')
}
