/**
 * The instructions with which every request of the main chat begins. They are put together anew for each, so that the model
 * knows of an agent or a skill that came during the turn.
 */
import type { AssistantMode } from '../../../window-bridge/chat.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { cutText } from '../../cut-text.ts'
import { describeToday } from '../../time-zone.ts'
import type { BuiltinTool } from '../builtin-tool.ts'
import type { ConnectedContext } from '../main-chat-session.ts'
import { DESKTOP_AGENT_PROMPT } from './desktop-agent-prompt.ts'
import {
  ANSWERS_AND_DOCUMENTS,
  ANSWERS_OUTSIDE,
  agentGuidance,
  IDENTITY_AND_BEHAVIOR,
  MENTIONS,
  modeGuidance,
  ORGANIZATION_RULES,
  PLACES_IN_APP,
} from './guidance.ts'
import { buildApiToolingPrimer } from './tooling-primer.ts'

/**
 * Counted after white space has been joined, so line breaks and indentation in a role use up no
 * room.
 */
const MAX_ROLE_LENGTH = 80
/** Says what a skill is for; some go on with pages of examples. */
const MAX_SKILL_LENGTH = 250

/** Who works for the user, and where. */
export type Organisations = {
  orgs: { id: string; name: string }[]
  /**
   * A division reaches the prompt through its orgId alone: one that points to no listed
   * organisation appears nowhere.
   */
  divisions: { name: string; orgId: string }[]
  /**
   * An agent without an orgId is listed only while no organisation is active.
   */
  agents: { id: string; name: string; status?: string; role?: string; orgId?: string }[]
}

/**
 * Functions instead of values, since they are called again for each prompt and so give the state
 * of that moment. They are also called detached from their object, so an implementation must not
 * rely on `this`.
 */
type Dependencies = {
  getOrganisations(): Organisations
  /** The one that the user is looking at. */
  getActiveOrgId(): string | null
  listSkills(): { name: string; description: string }[]
  /** Where the agents' own files lie. */
  getAgentsFolder(): string
  getOrbsFolder(): string
  now: () => number
}

/** What the request is about. */
export type PromptSubject = {
  mode: AssistantMode
  /**
   * Only those with the id gmail or classroom are named in the prompt; others are passed over in
   * silence.
   */
  connectors: readonly ConnectedContext[]
  /**
   * Null or empty leaves out both the folder and the advice on how to use it.
   */
  projectPath: string | null
  /** The user reads the answer on a phone or in a team chat. */
  isOutside: boolean
  /**
   * When empty, the block that introduces the tools is left out.
   */
  tools: readonly BuiltinTool[]
  /** Notes of earlier conversations. */
  recall: string
  /** About the user. */
  facts: readonly string[]
}

/**
 * Stands directly below the line with the working directory, to which its words refer.
 */
const NAME_THE_FOLDER =
  'Commands, lists of files and searches begin in the home directory unless you give them the working directory, so give it to them for work on its files.'

export class SystemPrompt {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Joins up to four blocks with a blank line between them. A block without content yields false
   * or an empty string, which the filter drops, so no stray gaps arise. The recalled text goes
   * through withoutClosingTag because it quotes earlier conversations, and a closing tag in it
   * would end the block early.
   */
  build(subject: PromptSubject): string {
    const { tools, recall, facts } = subject
    return [
      this.buildSystemPrompt(subject),
      tools.length > 0 && buildApiToolingPrimer(tools),
      facts.length > 0 && factsBlock(facts),
      // Last, since it changes with each question: services keep what they have read of instructions that stay the same.
      recall && `<recalled_memories>\n${withoutClosingTag('recalled_memories', recall)}\n</recalled_memories>`,
    ]
      .filter(Boolean)
      .join('\n\n')
  }

  /**
   * Gives the part that needs no tools, facts or recalled notes. Entries are joined by single line
   * breaks, so an empty string among them makes a blank line, and a part that does not apply
   * spreads an empty list and leaves no trace.
   */
  buildSystemPrompt({
    mode,
    connectors,
    projectPath,
    isOutside,
  }: Omit<PromptSubject, 'tools' | 'recall' | 'facts'>): string {
    const { getOrganisations, getActiveOrgId, listSkills, getAgentsFolder, getOrbsFolder, now } = this.#dependencies
    // The organisations and the active id are read once and handed to both describing functions,
    // so the hierarchy and the list of agents speak of the same moment.
    const organisations = getOrganisations()
    const activeOrgId = getActiveOrgId()
    const skills = listSkills()
    return [
      DESKTOP_AGENT_PROMPT,
      '',
      IDENTITY_AND_BEHAVIOR,
      `${describeToday(now())} \`get_system_info\` tells the time of day.`,
      modeGuidance(mode),
      ...(projectPath ? [`Working directory: ${projectPath}`, NAME_THE_FOLDER] : []),
      ANSWERS_AND_DOCUMENTS,
      PLACES_IN_APP,
      `The user's orbs lie in ${getOrbsFolder()}, each in a folder. To change or mend one, edit its panel.html by the guide.md beside these folders.`,
      ...(isOutside ? [ANSWERS_OUTSIDE] : []),
      ...describeAccounts(connectors),
      '',
      ...describeOrganisations(organisations, activeOrgId),
      '',
      ...describeAgents(organisations.agents, activeOrgId),
      '',
      MENTIONS,
      agentGuidance(getAgentsFolder()),
      ...(skills.length > 0
        ? [
            'Available skills you can invoke:',
            ...skills.map(({ name, description }) => `- ${name}: ${shortLine(description, MAX_SKILL_LENGTH)}`),
            "Use the invoke_skill tool to run any of these when relevant to the user's request.",
          ]
        : []),
    ].join('\n')
  }
}

function describeAccounts(connectors: readonly ConnectedContext[]): string[] {
  const accounts = connectors.filter(({ id }) => id === 'gmail' || id === 'classroom')
  // Returning nothing here, and the leading empty string only below, ties the blank line before
  // the heading to there being an account.
  if (accounts.length === 0) return []
  const lines = accounts.map(({ name, userEmail }) => (userEmail ? `- ${name} (${userEmail})` : `- ${name}`))
  return ['', 'Connected account tools:', ...lines]
}

function describeOrganisations({ orgs, divisions }: Organisations, activeOrgId: string | null): string[] {
  const lines = orgs.map(({ id, name }) => {
    // Matched by id and not by name, so two organisations of the same name keep their own
    // divisions.
    const names = divisions.filter(({ orgId }) => orgId === id).map((division) => division.name)
    return `- id=${id} name="${name}" ${names.length > 0 ? `divisions=[${names.join(', ')}]` : '(no divisions yet)'}`
  })
  // An id that is no longer among the organisations finds nothing, and the prompt then gives the
  // fallback text instead of naming an active one.
  const active = orgs.find(({ id }) => id === activeOrgId)
  return [
    '<organization_hierarchy>',
    ORGANIZATION_RULES,
    'EXISTING ORGANIZATIONS (authoritative — do not invent more):',
    ...(lines.length > 0 ? lines : ['- (none)']),
    active
      ? `ACTIVE ORGANIZATION: "${active.name}" (id: ${active.id}). The roster, deliveries and channels that you see are scoped ` +
        'to it, and your tools make new agents, divisions, departments and channels in it: do not ask which organization is ' +
        'meant. When the user names another existing one, move the new agent there with `move_agent_to_org`, and for anything ' +
        'else ask the user to open that one first.'
      : '(No active org pushed yet — fall back to default-org for new resources.)',
    '</organization_hierarchy>',
  ]
}

/**
 * Lists the agents that the model may refer to, one a line, with the exact ids that the tools
 * need.
 */
function describeAgents(agents: Organisations['agents'], activeOrgId: string | null): string[] {
  // Filters by the id as given, without asking whether that organisation still exists: an id that
  // is gone gives the empty message, while null gives the agents of every organisation.
  const visible = activeOrgId ? agents.filter(({ orgId }) => orgId === activeOrgId) : agents
  if (visible.length === 0) return ['<current_agents>No agents exist yet.</current_agents>']
  return [
    '<current_agents>',
    'Match "the X agent" and similar references fuzzily against this list and use the exact id. Never ask what a name means ' +
      'when there is a reasonable match.',
    ...visible.map(({ id, name, status, role }) => {
      // A missing role, or one of white space alone, becomes an empty string, and the attribute is
      // then left out. An empty status counts as idle, like a missing one.
      const shortRole = shortLine(role ?? '', MAX_ROLE_LENGTH)
      return `- id=${id} name="${name}" status=${status || 'idle'}${shortRole ? ` role="${shortRole}"` : ''}`
    }),
    '</current_agents>',
  ]
}

/**
 * Joins white space before it cuts, so that the limit counts what is shown and an entry of a list
 * keeps to one line. "You\nsell" becomes "You sell".
 */
function shortLine(text: string, length: number): string {
  return cutText(text.replace(/\s+/g, ' ').trim(), length)
}

/**
 * Keeps the order in which the facts come. The text tells the model that the upper of two
 * contradicting facts holds, so the caller must pass the newest first.
 */
function factsBlock(facts: readonly string[]): string {
  return [
    '## What you know about the user',
    'These are things you already know about the user from past conversations. Use them naturally and never cite them as a source. ' +
      'The newest come first: where two of them disagree, the upper one holds. ' +
      'When the user tells you that one is no longer true, save with `memory_write` what is.',
    '',
    ...facts.map((fact) => `- ${fact}`),
  ].join('\n')
}
