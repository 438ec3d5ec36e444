/**
 * The instructions of an agent, put together anew for each run: who it is, what it may do, how it talks to the user, and what it
 * knows. A part whose source fails or is not there is left out.
 */
import { existsSync } from 'node:fs'
import type { PlaybookEntry } from '../../../../../window-bridge/agent-learning.ts'
import { errorMessage } from '../../../../../window-bridge/result.ts'
import type { SopRecord } from '../../../../../window-bridge/sops.ts'
import type { AgentActiveTaskStore, ChannelStore, DeliberationStore } from '../../../../channels/index.ts'
import { DESKTOP_AGENT_PROMPT } from '../../../../engine/index.ts'
import {
  buildContinuityMemorySection,
  buildMemoryRules,
  buildResearchMemorySection,
  isResearchLikeAgent,
  searchWikiMemory,
} from '../../../../memory/agents/index.ts'
import type { MemoryService } from '../../../../memory/index.ts'
import { quoted } from '../../../../model-text/quoted.ts'
import { describeNow } from '../../../../time-zone.ts'
import { isCoordinatorModeAgent } from '../../../agent-roles.ts'
import { isPromptFilled } from '../../../manager/record/agent-defaults.ts'
import { buildPlaybookSection } from '../../playbook/playbook-prompt.ts'
import type { RunSource } from '../../run-source.ts'
import type { AgentSkillStore } from '../../skills/agent-skill-store.ts'
import { buildAgentSkillsManifest, buildSkillMaintenancePrompt } from '../../skills/skill-prompts.ts'
import type { AgentSopStore } from '../../sops/agent-sop-store.ts'
import type { SopManager } from '../../sops/sop-manager.ts'
import { buildAgentSopsManifest, buildSopPromptSection } from '../../sops/sop-prompts.ts'
import type { AgentTasks } from '../../tasks/agent-tasks.ts'
import { buildCoordinatorSystemPrompt } from '../../tasks/coordinator-prompt.ts'
import { listInboxForRun } from '../../tasks/inbox.ts'
import { REPORTING_RULE } from '../../tasks/task-messages.ts'
import { formatRecentRuns } from '../../transcripts/recent-runs.ts'
import type { AgentRun } from '../agent-run.ts'
import type { RuntimeAgent } from '../agent-runtime.ts'
import type { AgentStores } from '../agent-stores.ts'
import type { DeliveryTexts, OrgAwareness } from '../reviews.ts'
import { buildConnectedServicesSection } from './connected-services.ts'
import { buildInboxSection } from './inbox-section.ts'
import { buildContactList, buildRosterSection, hasContacts } from './roster-section.ts'
import { buildSharedMemoryBlock } from './shared-memory-section.ts'
import {
  CAPABILITIES,
  COMMUNICATION,
  NO_OTHER_TOOLS,
  NO_TOOLS,
  SELF_IMPROVEMENT,
  TALKING_TO_THE_USER,
} from './standing-instructions.ts'
import {
  buildActiveTasksSection,
  buildCheckinRule,
  buildDeliberationSection,
  buildDeliveryThreadSection,
} from './work-sections.ts'

/**
 * Lessons read from the playbook serve later builds for five minutes. A run that ends sooner
 * replaces them through setLessons, so the next prompt doesn't wait for this limit.
 */
const LEARNING_CACHE_MS = 5 * 60_000
const SOP_CACHE_MS = 10 * 60_000
const SHOWN_PLANS = 3
const SHOWN_RUNS = 5
const SHOWN_SCRATCHPADS = 6
const SHOWN_ACTIVE_TASKS = 10
/**
 * Runs from these sources get the delivery style whatever tools they have. A message from a
 * colleague isn't listed, since #buildDelivery lets that depend on the tools and on open tasks.
 */
const TRIGGERS: RunSource[] = ['cron', 'catch_up', 'heartbeat', 'webhook', 'file_watch', 'agent_completion']

export type PromptServices = {
  channelStore: Pick<ChannelStore, 'getChannel'>
  deliberationStore: Pick<DeliberationStore, 'getDeliberationSession'>
  agentActiveTaskStore: Pick<AgentActiveTaskStore, 'listActiveTasksForAgent'>
  agentSkillStore: Pick<AgentSkillStore, 'listAgentSkills'>
  agentSopStore: Pick<AgentSopStore, 'listAgentSops'>
  sopManager: Pick<SopManager, 'listSOPs'>
  /** The skills that the user has installed. */
  skillManager: { buildManifest(options: { includePaths: boolean }): string }
  orgChart: OrgAwareness
  deliveryTexts: DeliveryTexts
  listConnectedConnectors: () => string[]
  /** What agents are told of the user's desktop. */
  getComputerUseFragment: () => string
  now: () => number
  log: (message: string) => void
}

type Dependencies = {
  agent: RuntimeAgent
  stores: AgentStores
  tasks: AgentTasks
  services: PromptServices
}

/**
 * What changes from run to run, while the agent, its stores and the services stay with the
 * AgentPrompt. With memories null, the memory rules, the wiki notes for the role and the shared
 * block are left out, and the rest is built as usual.
 */
export type PromptSubject = {
  run: AgentRun
  toolNames: string[]
  /** What a coordinator could use if it did the work itself. */
  workerTools: string[]
  memories: MemoryService | null
}

export type AgentInstructions = {
  text: string
  /** The messages that stand in it. */
  shownInboxIds: string[]
}

/**
 * Serves one agent over many runs. Only the two caches outlive a build, so a new instance for each
 * run would read the playbook and the procedures each time.
 */
export class AgentPrompt {
  readonly #dependencies: Dependencies
  readonly #lessons: Remembered<PlaybookEntry[]>
  readonly #sops: Remembered<SopRecord[]>

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const { now } = dependencies.services
    this.#lessons = new Remembered(LEARNING_CACHE_MS, now)
    this.#sops = new Remembered(SOP_CACHE_MS, now)
  }

  /** The playbook as it is after the run that has just ended. */
  setLessons(lessons: PlaybookEntry[]): void {
    // The empty subject must be the one that #buildLearningSection asks for, or the lessons set
    // here would be read again from the store. Setting them also starts their five minutes anew.
    this.#lessons.set('', lessons)
  }

  /**
   * Gathers the inbox, the recent runs and the knowledge first, then sets them into the body for
   * the agent's kind. The caller gets the ids of the shown messages with the text, both from the
   * same inbox section, so that they agree on what was told.
   */
  async build(subject: PromptSubject): Promise<AgentInstructions> {
    const { agent, services } = this.#dependencies
    const { config, agentDir } = agent
    const inbox = buildInboxSection(listInboxForRun(agentDir, agent.hooks.hasRunToCome))
    // The only wait in the build. What follows runs in one go, so the roster, the tasks and the
    // stores can't change between two parts of the same prompt.
    const recentRuns = await formatRecentRuns(agentDir, SHOWN_RUNS, subject.run.id)
    const knowledge = this.#buildKnowledge(subject, inbox.text, recentRuns)
    const body = isCoordinatorModeAgent(config)
      ? this.#buildCoordinatorBody(subject, knowledge)
      : this.#buildWorkerBody(subject, knowledge)
    // The procedures of the department and the body are one element, so the join below puts no
    // blank line between them. The other elements are set apart by it.
    const text = [
      DESKTOP_AGENT_PROMPT,
      this.#try('identity', () => services.orgChart.buildSelfAwarenessPreamble(config)),
      this.#buildLearningSection(),
      this.#buildDepartmentSopSection() + body,
      services.getComputerUseFragment(),
      // At the end: services keep what they have read of instructions that begin with the same text.
      describeNow(services.now()),
    ]
    // A part that failed or had nothing to say is an empty string here. Without the filter it
    // would leave a run of blank lines in the text.
    return { text: text.filter((part) => part.trim()).join('\n\n'), shownInboxIds: inbox.shownIds }
  }

  // ---- what kind of agent it is

  #buildWorkerBody(subject: PromptSubject, knowledge: string): string {
    const { agent, services } = this.#dependencies
    const { id, name } = agent.config
    const { toolNames } = subject
    // Headings and fixed texts stay even when a part set in through #try is empty. The services
    // are described only to an agent that holds `pipedream_api`, because their instructions tell
    // it to call that tool.
    return `You are ${name}, an autonomous AI agent.

${this.#buildRole()}${buildRosterSection(agent.hooks.getTeamRoster())}${this.#buildWork(subject)}

## Your Capabilities
You have ${toolNames.length} tools: ${toolNames.join(', ')}
${toolNames.length > 0 ? NO_OTHER_TOOLS : NO_TOOLS}

${CAPABILITIES}

${toolNames.includes('pipedream_api') ? this.#try('connected services', () => buildConnectedServicesSection(services.listConnectedConnectors())) : ''}

## Communication
Agents in your group: ${this.#listGroup()}
${COMMUNICATION}

${TALKING_TO_THE_USER}

${SELF_IMPROVEMENT}

${buildSkillMaintenancePrompt()}

${this.#try('skills', () => buildAgentSkillsManifest(services.agentSkillStore.listAgentSkills(id)))}
${this.#try('procedures', () => buildAgentSopsManifest(services.agentSopStore.listAgentSops(id)))}
${this.#try('skill library', () => this.#buildLibrary())}
## Playbook
${knowledge}`
  }

  /**
   * Differs from the worker's body in what it leaves out: skills, procedures, the library and the
   * connected services. The coordinator's own prompt takes their place, and the team stands in a
   * section of its own.
   */
  #buildCoordinatorBody(subject: PromptSubject, knowledge: string): string {
    const { config, hooks } = this.#dependencies.agent
    const roster = hooks.getTeamRoster()
    // Only tools the coordinator lacks count as the workers'. With own tools a and b, and worker
    // tools b and c, just c is named as theirs.
    const workerTools = subject.workerTools.filter((name) => !subject.toolNames.includes(name))
    return `${buildCoordinatorSystemPrompt({ agentName: config.name, ownTools: subject.toolNames, workerTools })}

${this.#buildRole()}${this.#buildWork(subject)}

## Your Team
${hasContacts(roster) ? buildContactList(roster) : `Agents in your group: ${this.#listGroup()}`}

## Memory And Context
${knowledge}`
  }

  #buildRole(): string {
    const { config } = this.#dependencies.agent
    const { role, promptToFollow, goal, systemPrompt } = config
    // A goal that merely repeats the role is blanked, so the same sentence doesn't stand under two
    // headings. The prompt to follow is blanked likewise when isPromptFilled holds for the config.
    const sections = [
      ['Your Role', role],
      ['Prompt to Follow', isPromptFilled(config) ? '' : promptToFollow],
      ['Your Goal', goal === role ? '' : goal],
      ['Agent Spec (from import)', systemPrompt],
    ]
    // A missing, empty or blank text gives no entry at all, so no heading stands without a body.
    // With only a role of " Dig ", the result is "## Your Role" and "Dig" below it.
    return sections.flatMap(([title, text]) => (text?.trim() ? [`## ${title}\n${text.trim()}`] : [])).join('\n\n')
  }

  #listGroup(): string {
    const { config, hooks } = this.#dependencies.agent
    const others = hooks.getDepartmentAgents().filter(({ id }) => id !== config.id)
    // An agent alone in its department gives an empty join, which is falsy, so the prompt says
    // "none" and doesn't end in an open colon.
    return others.map(({ name }) => name).join(', ') || 'none'
  }

  #buildLibrary(): string {
    const manifest = this.#dependencies.services.skillManager.buildManifest({ includePaths: false })
    // An empty manifest is returned as it is, which keeps the heading from announcing a library
    // with nothing in it.
    return manifest && `${LIBRARY_HEAD}\n\n${manifest}\n`
  }

  // ---- what it is working on

  #buildWork(subject: PromptSubject): string {
    const { agent, services } = this.#dependencies
    const { channelStore, agentActiveTaskStore, now } = services
    // Tasks, deliberation and delivery each have their own #try, so a failure in one store costs
    // only its own part. They are joined without a separator.
    const tasks = this.#try('active tasks', () =>
      buildActiveTasksSection(
        agentActiveTaskStore.listActiveTasksForAgent(agent.config.id, { limit: SHOWN_ACTIVE_TASKS }),
        (channelId) => channelStore.getChannel(channelId)?.name,
        now(),
      ),
    )
    const deliberation = this.#try('deliberation', () => this.#buildDeliberation(subject.run))
    return tasks + deliberation + this.#try('delivery', () => this.#buildDelivery(subject))
  }

  #buildDeliberation({ channelContext }: AgentRun): string {
    const sessionId = channelContext?.deliberationSessionId
    const session = sessionId && this.#dependencies.services.deliberationStore.getDeliberationSession(sessionId)
    // A run outside a deliberation has no session id, and an id whose session isn't found ends
    // here too. Both leave the section out without a log entry.
    if (!session) return ''
    // Names are looked up among all agents, not just those of the department. An id that none of
    // them has gives undefined as its name.
    const agents = this.#dependencies.agent.hooks.listAllAgents()
    return buildDeliberationSection(session, channelContext, (agentId) => agents.find(({ id }) => id === agentId)?.name)
  }

  /**
   * Picks at most one rule on how the run should hand over its result. The order of the checks is
   * the precedence: a check-in comes before an answer to a delivery, and both come before anything
   * that follows from the source of the run.
   */
  #buildDelivery({ run, toolNames }: PromptSubject): string {
    const { replyToDelivery, taskCheckin, context } = run
    const { tasks, services } = this.#dependencies
    const { deliveryTexts } = services
    if (taskCheckin) return `\n\n${buildCheckinRule(taskCheckin)}`
    if (replyToDelivery) {
      return buildDeliveryThreadSection(replyToDelivery, deliveryTexts.formatThread(replyToDelivery.threadId))
    }
    const { source, requestedBy } = context
    const isOfColleague = source === 'agent_message' && requestedBy !== 'user'
    // Work a colleague is waiting for is reported back to them, even if the agent could also
    // publish a delivery. So this has to be asked before the tools are looked at.
    if (isOfColleague && tasks.hasTaskToReport()) return `\n\n${REPORTING_RULE}`
    // A heartbeat run gets the style in any case, a colleague's message only with
    // `publish_delivery` among the tools, and a message requested by the user gets nothing.
    const delivers = TRIGGERS.includes(source) || (isOfColleague && toolNames.includes('publish_delivery'))
    return delivers ? `\n\n${deliveryTexts.buildDeliveryOutputStyle(source)}` : ''
  }

  // ---- what it knows

  /** Much of it was read in web pages and mails. */
  #buildKnowledge({ run, memories, toolNames }: PromptSubject, inbox: string, recentRuns: string): string {
    const { agent, stores, tasks } = this.#dependencies
    const { config, agentDir } = agent
    const { subject: task } = run
    // Kept by itself because it is used twice: as a note of its own, and as an argument to the
    // shared memory block that follows it.
    const ofRole = memories ? searchWikiMemory(memories, config, '', 'Relevant Wiki Memory For Your Role') : ''
    const notes = [
      this.#try('continuity', () => buildContinuityMemorySection(agentDir, task)),
      this.#try('research', () =>
        isResearchLikeAgent(config, task) ? buildResearchMemorySection(agentDir, task) : '',
      ),
      this.#try('notes', () => stores.notes.buildContextBlock()),
      ofRole,
      memories ? buildSharedMemoryBlock(memories, config, ofRole) : '',
      this.#try('plans', () => stores.plans.formatRecentPlans(SHOWN_PLANS)),
    ]
    const known = notes.filter((note) => note.trim()).map((note) => note.trim())
    // Nothing is put between these parts, so each brings its own blank lines, as the inbox and the
    // recent runs do. The memory rules stand outside the quoted block, since they are instructions
    // and not remembered content.
    return [
      memories ? `${buildMemoryRules(toolNames)}\n\n` : '',
      quoted('memory', known.join('\n\n')),
      this.#try('playbook', () => stores.playbook.buildPlaybookFileSection()),
      this.#try('scratchpads', () => this.#buildScratchpadContext()),
      inbox,
      this.#try('tasks', () => tasks.buildTaskLedgerSection(agent.hooks.hasRunToCome)),
      recentRuns && `\n\n## Recent Runs\n${quoted('recent_runs', recentRuns)}`,
    ].join('')
  }

  #buildScratchpadContext(): string {
    const isThere = ({ path }: { path: string }) => existsSync(path) // the system empties its folder for temporary files
    // Missing files are dropped before the list is cut. Of eight scratchpads with three gone, five
    // are shown; cutting first could have left only three.
    const scratchpads = this.#dependencies.tasks.getAccessibleScratchpads().filter(isThere).slice(0, SHOWN_SCRATCHPADS)
    if (scratchpads.length === 0) return ''
    const lines = scratchpads.map(({ taskId, path }) => `- ${taskId}: ${path}`)
    return `\n\n## Active Scratchpads\n${quoted('scratchpads', lines.join('\n'))}`
  }

  #buildLearningSection(): string {
    const { stores, services } = this.#dependencies
    const load = () => stores.playbook.readPlaybookEntries()
    // Only the entries are cached. The section is built anew with the current time in each prompt,
    // and the store is read just when the cache can't serve.
    const build = () => buildPlaybookSection(this.#lessons.get('', load), services.now())
    return this.#try('lessons', () => quoted('lessons', build()))
  }

  #buildDepartmentSopSection(): string {
    const { agent, services } = this.#dependencies
    const { departmentId } = agent.config
    // Without a department the cache isn't touched. With one, its id is the cache subject, so an
    // agent moved to another department gets the new procedures at once, not after ten minutes.
    if (!departmentId) return ''
    const load = () => services.sopManager.listSOPs(departmentId)
    return this.#try('department procedures', () => buildSopPromptSection(this.#sops.get(departmentId, load)))
  }

  /**
   * Takes a function and not a finished text, because the source must fail inside the try to be
   * caught. It doesn't wait for promises, so a part that needs one has to be awaited before.
   */
  #try(part: string, build: () => string): string {
    try {
      return build()
    } catch (error) {
      this.#dependencies.services.log(`no ${part} in the prompt: ${errorMessage(error)}`)
      return ''
    }
  }
}

const LIBRARY_HEAD = `## Available Skills (full library — pull when relevant)
The user has these skills installed across all CLIs. Pull one when it fits a task better than your primary skills: call \`read_skill\` with the skill name, or read the path shown, to load its body.`

/** Read again when it is too old, or was read for something else. */
class Remembered<Value> {
  readonly #maxAgeMs: number
  readonly #now: () => number
  /**
   * A single place, empty until the first read. A value for another subject pushes out the one
   * before it.
   */
  #known: { subject: string; value: Value; readAt: number } | undefined

  constructor(maxAgeMs: number, now: () => number) {
    this.#maxAgeMs = maxAgeMs
    this.#now = now
  }

  get(subject: string, load: () => Value): Value {
    const known = this.#known
    // The limit itself counts as too old: lessons read at 0 are still used at 299,999 ms and read
    // again at 300,000.
    if (known?.subject === subject && this.#now() - known.readAt < this.#maxAgeMs) return known.value
    // If load throws, set is never reached and the old entry stays, so the next get tries again.
    // The age counts from the end of the load.
    return this.set(subject, load())
  }

  set(subject: string, value: Value): Value {
    this.#known = { subject, value, readAt: this.#now() }
    return value
  }
}
