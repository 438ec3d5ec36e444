import type { AgentConfig, AgentPermissions } from './agent-config.ts'
import { rankOfAgentRole } from './agent-roles.ts'
import { isAskedByUser } from './manager/pipeline/run-rules.ts'
import type { ApprovalSubject } from './runtime/run/approvals.ts'
import type { RunSource } from './runtime/run-source.ts'
import { listUnreadInbox } from './runtime/tasks/inbox.ts'

const MAX_SPAWNING_RANK = 2
const WEB_WORDS = /\b(browse|browser|chrome|web|http|fetch|scrape|crawl|url|website|page|puppeteer|selenium)\b/

/** Nobody else has a part in such a run, who may only repeat what a stranger has written, unless it also reads the inbox. */
const OF_ITS_OWN: RunSource[] = ['direct', 'cron', 'catch_up', 'heartbeat']

/** What an agent may do unless its maker says otherwise. `text` tells what it is for. */
export function defaultAgentPermissions(agentRole: string, isManager: boolean, text: string): AgentPermissions {
  const isCeo = agentRole === 'ceo'
  const isSenior = isManager || rankOfAgentRole(agentRole) <= MAX_SPAWNING_RANK
  return {
    canSpawnAgents: isCeo || isSenior,
    canDeleteAgents: isCeo,
    canAccessBrowser: isCeo || isSenior || WEB_WORDS.test(text.toLowerCase()),
    canAccessFilesystem: isCeo,
    approvalRequired: isCeo,
  }
}

/** For those whom an agent makes: it would get past the question below by making itself a CEO. */
export function withoutDeletion(permissions: AgentPermissions): AgentPermissions {
  return { ...permissions, canDeleteAgents: false }
}

/**
 * An agent without the right to delete others has to ask the user, and one with it where somebody else wants it. Answers why it
 * may not, or null.
 */
export async function askToDeleteAgent(
  { config: { permissions }, agentDir }: { config: Pick<AgentConfig, 'permissions'>; agentDir: string },
  { id, name }: Pick<AgentConfig, 'id' | 'name'>,
  run: { source: RunSource; requestedBy?: string } | undefined,
  requestApproval: (subject: ApprovalSubject) => Promise<string | null>,
): Promise<string | null> {
  const isOfItsOwn = () => OF_ITS_OWN.includes(run!.source) && listUnreadInbox(agentDir).length === 0
  if (permissions.canDeleteAgents && (!run || isAskedByUser(run) || isOfItsOwn())) return null
  return requestApproval({
    toolName: 'delete_agent',
    toolDescription: `Delete the agent "${name}" with all its data`,
    parameters: { agentId: id, agentName: name },
  })
}

const ALWAYS_GRANTED = ['notify_user', 'message_main']

/** The names of tools in the record of a planned agent. */
export function defaultAgentTools(
  isManager: boolean,
  isCeo: boolean,
  requested: readonly string[],
  permissions: AgentPermissions,
): string[] {
  const chosen = requested.filter((name) => name && !ALWAYS_GRANTED.includes(name))
  return [
    ...new Set([
      ...(chosen.length > 0 ? chosen : ['connector_api']), // its prompt names the services that the user has connected
      ...ALWAYS_GRANTED,
      ...(permissions.canAccessBrowser ? ['network_fetch'] : []),
      ...(permissions.canAccessFilesystem ? ['file_read', 'file_write'] : []),
      ...(permissions.canSpawnAgents || isManager || isCeo ? ['message_agent', 'delegate_to_agent'] : []),
    ]),
  ]
}
