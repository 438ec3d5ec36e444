/**
 * The prompt of an agent that works through a coding CLI. It gets a single text for each run, so all that it must know stands
 * in front of the task.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { buildBrowserFewShotBlock, fewShotModelFamily } from '../../../browser/few-shot/browser-few-shot.ts'
import type { ConnectorsService } from '../../../connectors/index.ts'
import {
  buildContinuityMemorySection,
  buildResearchMemorySection,
  isResearchLikeAgent,
  searchWikiMemory,
  VAULT_MEMORY_RULES,
} from '../../../memory/agents/index.ts'
import type { OrganisationMemories } from '../../../memory/index.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { describeNow } from '../../../time-zone.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { buildInboxSection } from '../../runtime/run/prompt/inbox-section.ts'
import type { DeliveryTexts } from '../../runtime/run/reviews.ts'
import { buildRepetitionNote, describeReview } from '../../runtime/run/run-texts.ts'
import type { TeamMember } from '../../runtime/run/runtime-hooks.ts'
import type { AgentSkillStore } from '../../runtime/skills/agent-skill-store.ts'
import { buildAgentSkillsManifest } from '../../runtime/skills/skill-prompts.ts'
import { listInboxForRun } from '../../runtime/tasks/inbox.ts'
import { REPORTING_RULE } from '../../runtime/tasks/task-messages.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { TeamDirectory } from '../messaging/team-directory.ts'
import type { OrgChart } from '../organisation.ts'
import { isInboxRun } from '../pipeline/run-rules.ts'
import type { RunTaskOptions } from '../pipeline/run-task-options.ts'
import { BROWSER_INSTRUCTIONS, HARDENING } from './browser-instructions.ts'
import { buildChatReplyDirective } from './run-directives.ts'

/**
 * Stands between blocks only. Inside a block the parts are joined by an empty line, so the rule
 * marks where one subject ends.
 */
const SEPARATOR = '\n\n---\n\n'

export type CliPromptServices = {
  team: Pick<TeamDirectory, 'getTeamRoster'>
  orgChart: OrgChart
  deliveryTexts: DeliveryTexts
  organisationMemories: Pick<OrganisationMemories, 'getMemoryServiceForOrg'>
  agentSkillStore: Pick<AgentSkillStore, 'listAgentSkills'>
  connectorsService: Pick<ConnectorsService, 'getConnectedServicesSummary'>
  /**
   * Handed in instead of read from the process. It decides on HARDENING here and goes on to the
   * few-shot block.
   */
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

export type CliPrompt = {
  text: string
  /** By which the agent's memories are found and written. */
  subject: string
  /** The messages that stand in it. */
  shownInboxIds: string[]
}

/** `task` is the task alone. A part whose source fails is left out. */
export function buildCliPrompt(
  agent: LoadedAgent,
  task: string,
  options: RunTaskOptions,
  services: CliPromptServices,
): CliPrompt {
  const { config, agentDir, queue } = agent
  const { deliveryTexts, agentSkillStore, log } = services
  // Parts come as functions so that their work happens inside the try. An error costs that one
  // part: it becomes an empty string, which the filter at the end removes. What is built without
  // this, such as the identity, the time and the inbox, fails the whole prompt if it throws.
  const build = (part: () => string) => {
    try {
      return part().trim()
    } catch (error) {
      log(`[agent-cli] a part of the prompt of ${config.id} is missing: ${errorMessage(error)}`)
      return ''
    }
  }
  // An agent may have no runtime yet. Then tasks is undefined, and an inbox run takes the bare
  // task as its subject.
  const { tasks } = agent.runtime ?? {}
  // A review request is described by describeReview alone. An inbox run asks describeWork and
  // falls back to the task when that gives nothing; any other run uses the task as it is.
  const subject =
    options.source === 'review_request'
      ? describeReview(task)
      : (isInboxRun(options) && tasks?.describeWork(task)) || task
  // Built ahead of the list because it is needed three times: its text as a block, the same text
  // to decide on REPORTING, and its ids for the result.
  const inbox = buildInboxSection(listInboxForRun(agentDir, (taskId) => queue.hasRunToCome(taskId)))
  const blocks = [
    buildAgentIdentityPreamble(config),
    build(() =>
      isResearchLikeAgent(config, subject) ? quoted('memory', buildResearchMemorySection(agentDir, subject)) : '',
    ),
    build(() => quoted('memory', buildContinuityMemorySection(agentDir, subject))),
    build(() => buildCliWikiMemoryPreamble(config, subject, services)),
    build(() => buildChatReplyDirective(options, deliveryTexts, tasks?.hasTaskToReport())),
    build(() => buildCliTeamPreamble(config, services)),
    build(() => describeServices(services.connectorsService.getConnectedServicesSummary())),
    build(() => buildAgentSkillsManifest(agentSkillStore.listAgentSkills(config.id), { includePaths: true })),
    describeNow(services.now()),
    // Its position tells it to have all its work reviewed. What others have given it comes last, and says otherwise.
    inbox.text.trim(),
    inbox.text.includes('report_task_status') ? REPORTING : '',
    buildRepetitionNote(options),
    options.source === 'agent_completion' ? UPSTREAM : '',
    task,
  ]
  // Empty blocks go before the join, so no two separators meet: three blocks that are left give
  // two separators.
  return { text: blocks.filter(Boolean).join(SEPARATOR), subject, shownInboxIds: inbox.shownIds }
}

function buildAgentIdentityPreamble({ name, role, goal, description, systemPrompt }: AgentConfig): string {
  // A missing fact leaves undefined or an empty string here and is filtered out below. With a role
  // "Editor" and nothing else, the heading is followed by "Role: Editor" alone.
  const facts = [role && `Role: ${role}`, goal && `Goal: ${goal}`, description && `Description: ${description}`]
  // Instructions of nothing but white space count as none, so their heading goes, too.
  const spec = systemPrompt?.trim()
  return [
    `# You are ${name}`,
    ...facts.filter(Boolean),
    ...(spec ? ['## Your specific instructions (verbatim from your marketplace spec)', spec] : []),
    `## Identity lock
You are ${name} — not a generic assistant. Answer in-character for this role. When asked "what can you do?" or similar, describe what YOU specifically do based on your Role + Goal + instructions above, not a generic capability list.`,
  ].join('\n\n')
}

/**
 * `task` is the subject that buildCliPrompt worked out, not the full text of the task. The rules
 * stay when the search finds nothing, but an error in the search takes them along, since the
 * caller wraps the whole part.
 */
function buildCliWikiMemoryPreamble(
  config: AgentConfig,
  task: string,
  { organisationMemories }: Pick<CliPromptServices, 'organisationMemories'>,
): string {
  const memories = organisationMemories.getMemoryServiceForOrg(config.orgId)
  const hits = searchWikiMemory(memories, config, task, 'Relevant Wiki Memory For This Run')
  return [VAULT_MEMORY_RULES, quoted('wiki_memory', hits)].filter(Boolean).join('\n\n')
}

function buildCliTeamPreamble(
  { id, model }: AgentConfig,
  { team, orgChart, environment, log }: Pick<CliPromptServices, 'team' | 'orgChart' | 'environment' | 'log'>,
): string {
  // If this throws, the whole block is left out, the browser instructions included.
  const { sectionName, teammates, managerName, directReports } = team.getTeamRoster(id)
  const position = describePosition(id, orgChart, log)
  // SUBMITTING corrects a tool name and so appears only if the position mentions it. HARDENING is
  // dropped for the exact value "1"; "true" would keep it.
  return [
    position,
    position.includes('submit_for_review') ? SUBMITTING : '',
    `## Your org contacts (${sectionName || 'current org'})
Peers:
${listMembers(teammates)}

Manager: ${managerName || 'none'}
Direct reports:
${listMembers(directReports)}`,
    MESSAGING_TOOLS,
    environment.TARVIO_DISABLE_PROMPT_HARDENING === '1' ? '' : HARDENING,
    BROWSER_INSTRUCTIONS + buildBrowserFewShotBlock(fewShotModelFamily(model), environment),
  ]
    .filter(Boolean)
    .join('\n\n')
}

function describeServices(names: string): string {
  // The summary says "none" in words when nothing is connected; the empty string then removes the
  // block.
  return names === 'none'
    ? ''
    : `The user has connected these services: ${names}. Reach them with the tools of the MCP server tarvio_connectors, not with the browser.`
}

/**
 * Catches its own errors, although the caller would too: this way a failing org chart costs the
 * position alone, and the contacts, messaging tools and browser instructions remain.
 */
function describePosition(agentId: string, orgChart: OrgChart, log: (message: string) => void): string {
  try {
    return orgChart.buildPositionSection(agentId)
  } catch (error) {
    log(`[buildCliTeamPreamble] org-graph derivation failed: ${errorMessage(error)}`)
    return ''
  }
}

function listMembers(members: TeamMember[]): string {
  const tell = ({ name, role, description }: TeamMember) =>
    `- ${name} (${role})${description ? ` — ${description}` : ''}`
  // A member "Ada" with role "Editor" and description "Checks facts" gives "- Ada (Editor) —
  // Checks facts"; without a description the dash goes as well. An empty list gives "- none", so
  // that no heading stands over nothing.
  return members.map(tell).join('\n') || '- none'
}

/** The tasks in the inbox name the tools of agents that need no coding CLI. */
const REPORTING = `You have neither report_task_status nor message_agent, and need no envelope. ${REPORTING_RULE}`

/** Nor are those that its position names. */
const SUBMITTING = 'You have no submit_for_review: tarvio_publish_delivery takes your work to your reviewer.'

/**
 * "Below" means the task, so this has to stay in front of it in the list of blocks.
 */
const UPSTREAM =
  'You have no view_upstream_run. To learn more of the run that is told of below, ask its agent with tarvio_message_teammate.'

/**
 * "These contacts" are the ones listed just before, so this text has to follow them.
 */
const MESSAGING_TOOLS = `You have MCP tools for inter-agent communication:
- tarvio_find_teammate — search for the best teammate for a task
- tarvio_message_teammate — send a message to your manager, peer, or direct report
Use these when a task matches one of these contacts' specialty, you need their input, or you need to relay work up/down the org chain.`
