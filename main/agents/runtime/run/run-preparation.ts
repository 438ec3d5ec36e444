/** Puts together what an agent's model works with in a run: instructions, tools, and what is known that may help. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { NOTES_OF_RUNS, retrieveUserMemory, searchWikiMemory } from '../../../memory/agents/index.ts'
import type { MemoryService } from '../../../memory/index.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { waitForOwnTurn } from '../../../own-turn.ts'
import { isCoordinatorModeAgent } from '../../agent-roles.ts'
import { formatRecentChat } from '../transcripts/recent-chat.ts'
import type { LoopSetting } from './agent-loop.ts'
import type { AgentParts } from './agent-parts.ts'
import type { AgentRun } from './agent-run.ts'
import { openMemories } from './open-memories.ts'
import { AgentPrompt } from './prompt/agent-prompt.ts'
import { buildPromptText, buildTaskText, describeReview } from './run-texts.ts'
import type { AgentTool } from './tools/agent-tool.ts'
import { ToolSetting } from './tools/tool-setting.ts'

/**
 * Turns an agent's parts and one run into what the model loop needs, in two steps that share the
 * run. `prepare` comes first: it settles the subject of the run, refreshes the tools and builds
 * the instructions that name them. `buildPrompt` then takes that setting and puts memories and
 * recent chat before the task, searching the wiki by the subject found earlier. Recalled notes,
 * chat and user memory are only a help: when reading them fails, the error is logged and the run
 * goes on without them.
 */
const RECALLED_NOTES = 3
/**
 * Engagement is recorded for notes that turn up together. A single note has no partner, so it is
 * shown but not recorded.
 */
const MIN_RELATED_MEMORIES = 2

export class RunPreparation {
  readonly prompt: AgentPrompt
  readonly #parts: AgentParts

  constructor(parts: AgentParts) {
    this.#parts = parts
    this.prompt = new AgentPrompt(parts)
  }

  async prepare(run: AgentRun): Promise<LoopSetting> {
    const { agent, services, stores, tasks } = this.#parts
    // Taken before the first wait, so the returned setting keeps this model even if the config
    // changes meanwhile.
    const { id, model } = agent.config
    await waitForOwnTurn()
    const { source, requestedBy } = run.context
    if (source === 'agent_message' && requestedBy !== 'user') run.subject = tasks.describeWork(run.task)
    // This comes second so that it wins for a review. A request made of `REVIEW 7`, `Submission: a
    // hedge` and `Required action: approve`, with blank lines between them, leaves `Submission: a
    // hedge` as the subject.
    if (run.isReview) run.subject = describeReview(run.task)
    const setting = new ToolSetting(run, this.#parts)
    // The refresh has to come before the instructions, which list the tools by name.
    await setting.tools.refresh()
    // A coordinator's instructions also name the tools its workers would have. They are not added
    // to the tools it can call itself.
    const workerTools = isCoordinatorModeAgent(agent.config) ? services.agentTools.buildTools(setting, 'worker') : []
    const instructions = await this.prompt.build({
      run,
      toolNames: namesOf(setting.tools.list),
      workerTools: namesOf(workerTools),
      memories: openMemories(this.#parts),
    })
    // Only noted here. Nothing is marked as read yet, because the model has not seen the messages.
    run.shownInboxIds = instructions.shownInboxIds
    return {
      run,
      agent: { id, model },
      instructions: instructions.text,
      tools: setting.tools,
      recall: this.#recall(() =>
        stores.notes.buildRecallContext(run.subject, RECALLED_NOTES, Object.values(NOTES_OF_RUNS)),
      ),
    }
  }

  /** `isKnown` tells of a text whether the model sees it in what was said before. */
  async buildPrompt({ run, instructions }: LoopSetting, isKnown: (text: string) => boolean): Promise<string> {
    const { config, agentDir } = this.#parts.agent
    // Only a reply in the user's chat gets the earlier chat, and not when the run brings an
    // external context.
    const chat =
      run.isUserChatReply && !run.externalContext ? this.#recall(() => formatRecentChat(agentDir, isKnown)) : ''
    const earlierChat = quoted('earlier_in_this_chat', chat)
    const memories = openMemories(this.#parts)
    if (!memories) return buildPromptText(run, [earlierChat])
    const { block, ids } = await this.#retrieveUserMemory(run, memories)
    const heading = 'Relevant Wiki Memory For This Task'
    // After another agent's run this is the text about that agent and its reply, and the subject
    // plays no part.
    const subject = buildTaskText({ ...run, task: run.subject })
    // User memory has to be fetched first, since the keys of its notes go into this search.
    const wikiMemory = searchWikiMemory(memories, config, subject, heading, ids, instructions)
    return buildPromptText(run, [quoted('user_memory', block), quoted('wiki_memory', wikiMemory), earlierChat])
  }

  /** `ids` are the keys of the notes in the block. */
  async #retrieveUserMemory(run: AgentRun, memoryService: MemoryService): Promise<{ block: string; ids: string[] }> {
    const { agent, services } = this.#parts
    const { id: agentId, name, orgId } = agent.config
    const log = (line: string) => services.log(`[${name}] ${line}`)
    try {
      const engagement = services.organisationMemories.getEngagementTrackerForOrg(orgId)
      engagement.markEngagement(agentId)
      const { block, metrics } = await retrieveUserMemory({
        userMessage: run.task,
        isUserChatReply: run.isUserChatReply,
        agentId,
        agentConfig: agent.config,
        memoryService,
        env: services.environment,
        log,
      })
      const { ids } = metrics
      if (ids.length >= MIN_RELATED_MEMORIES) engagement.recordBatch(agentId, 'user', 'user', ids)
      return { block, ids }
    } catch (error) {
      log(`retriever: error ${errorMessage(error)}`)
      return { block: '', ids: [] }
    }
  }

  /**
   * Catches only what `read` throws while it runs, so `read` must not be asynchronous.
   */
  #recall(read: () => string): string {
    try {
      return read()
    } catch (error) {
      this.#parts.services.log(`[${this.#parts.agent.config.name}] nothing recalled: ${errorMessage(error)}`)
      return ''
    }
  }
}

function namesOf(tools: AgentTool[]): string[] {
  return tools.map(({ name }) => name)
}
