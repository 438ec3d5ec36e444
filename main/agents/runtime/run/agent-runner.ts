/** Carries out the runs of one agent: lets its model work until there is an answer, and says how the run has ended. */
import type { AgentBusEventContent } from '../../../../window-bridge/agent-events.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText } from '../../../cut-text.ts'
import { describeBudgetError, describeModelErrorForUser, lacksService } from '../../../providers/failure-texts.ts'
import { BudgetExceededError } from '../../../providers/usage/budget.ts'
import { tokenCount } from '../../../providers/usage/token-count.ts'
import { listInboxForRun, markInboxRead, UNREAD_TASKS } from '../tasks/inbox.ts'
import { AgentLoop, type LoopSetting, type LoopTurn } from './agent-loop.ts'
import type { AgentBrowsing, AgentParts } from './agent-parts.ts'
import type { AgentRun } from './agent-run.ts'
import { Conversation } from './conversation/conversation.ts'
import { FactExtraction } from './conversation/fact-extraction.ts'
import { openMemories } from './open-memories.ts'
import { RunAftermath, type RunOutcome } from './run-aftermath.ts'
import type { AgentRunResult } from './run-options.ts'
import { RunPreparation } from './run-preparation.ts'
import {
  buildTaskText,
  describeMissingAnswer,
  describeMissingReply,
  REFLECTION_REQUEST,
  REPLY_REQUEST,
} from './run-texts.ts'

/**
 * Bounds only the text of a bus event. The run's result and the outcome handed to the ledgers keep
 * the full output.
 */
const MAX_EVENT_LENGTH = 4_000
const SHOWN_OF_MESSAGE = 80
const OVER_BUDGET_TEXT = 'Daily token budget exceeded.'

/**
 * Uses one conversation for all its runs, so a run must have ended before the next begins.
 * AgentRuntime sees to that with its queue.
 */
export class AgentRunner {
  readonly #parts: AgentParts
  readonly #conversation: Conversation
  readonly #loop: AgentLoop
  readonly #preparation: RunPreparation
  readonly #aftermath: RunAftermath

  constructor(parts: AgentParts) {
    const { agent, services, closing } = parts
    const facts = new FactExtraction({ ...services, agent: agent.config, closing })
    this.#parts = parts
    // What this callback collects is flushed in #keepFacts, so both have to share this one
    // extraction.
    this.#conversation = new Conversation((message) => facts.add(message))
    this.#preparation = new RunPreparation(parts)
    this.#aftermath = new RunAftermath(parts, this.#preparation, this.#conversation)
    this.#loop = new AgentLoop({
      conversation: this.#conversation,
      modelCalls: services.modelCalls,
      onCall: (run) => this.#keepFacts(run, facts),
      onTurnEnd: (turn, run) => this.#handleTurnEnd(turn, run),
    })
  }

  // ---- a run of the queue

  async run(run: AgentRun): Promise<AgentRunResult> {
    const { agent, services, standing, reports, browser } = this.#parts
    const { config } = agent
    // Asked before anything else is touched: a refused run sets the status to paused but gets no
    // transcript entry, no end event and no ledger line from here.
    if (!standing.beginRun(run)) {
      standing.setStatus('paused', OVER_BUDGET_TEXT)
      const text = `${OVER_BUDGET_TEXT} Agent paused.`
      return { output: text, tokensUsed: 0, unanswered: text, isReason: true }
    }
    this.#browse((browsers) => browsers.beginRun(config.id))
    browser.beginRun()
    standing.setStatus('running')
    reports.appendTask(run, {
      role: run.isUserChatReply ? 'user' : 'system',
      content: run.isUserChatReply ? run.task : buildTaskText(run),
    })
    // Stands before the try because each way out, #endStopped included, reads from the
    // conversation what was said in this run.
    this.#conversation.beginRun()
    try {
      // Only work that nobody is chatting about sits out a pause of the model here. A user's chat
      // message goes straight on.
      if (!run.isUserChatReply) await services.modelCalls.waitOutPause(config.model, run.signal)
      const missingKey = services.modelCalls.getCredentialsError(config.model)
      if (missingKey) return this.#endWithoutKey(run, missingKey)
      // The inner await is needed: without it, a rejection of #complete would pass by the catch
      // below.
      return await this.#complete(await this.#answer(run))
    } catch (error) {
      // There are three cases. A Stop or a close has isFailure false and ends quietly, a time
      // limit has isFailure true and brings its own error, and with no end at all the thrown error
      // counts. The strict comparison with false keeps that last case, where end is undefined, out
      // of #endStopped.
      const { end } = run
      if (end?.isFailure === false) return this.#endStopped(run)
      return await this.#fail(run, end?.error ?? errorMessage(error))
    }
  }

  /**
   * Prepares the run, prompts the model and settles on a reply. It throws when the run was ended,
   * or when the model failed and nobody waits for words; other model failures become the reply
   * themselves.
   */
  async #answer(run: AgentRun): Promise<Answer> {
    const { modelCalls } = this.#parts.services
    const setting = await unlessEnded(run, this.#preparation.prepare(run))
    const { agent, tools } = setting
    const modelLabel = modelCalls.getLoopModel(agent.model).id
    const isKnown = (text: string) => this.#conversation.holds(text)
    const prompt = await unlessEnded(run, this.#preparation.buildPrompt(setting, isKnown))
    try {
      await this.#loop.prompt(setting, prompt, buildTaskText(run))
    } catch (error) {
      // It is told so, and answers in words.
      if (!run.end && tools.list.length > 0 && !modelCalls.takesTools(agent.model)) return this.#answer(run)
      // In a chat or after a mention somebody waits, so the error is turned into a reply. A
      // scheduled run rethrows it, which leads to #fail.
      const isAwaited = run.isUserChatReply || run.context.source === 'channel_mention'
      if (run.end || !isAwaited) throw error
      const failure = errorMessage(error)
      this.#log(`the model gave no answer: ${failure}`)
      return { setting, reply: describeFailure(error, modelLabel), failure }
    }
    const reply = this.#conversation.extractLastAssistantText()
    // An empty reply is fine for a run outside of the chat, or where a reaction already stood in
    // for words.
    if (reply || !run.isUserChatReply || run.hasReacted) return { setting, reply }
    // If the model sent nothing at all, the user is told so without a further call. If it did
    // produce something but ended without text, it is asked once more for a reply.
    if (!this.#hasAnswered()) return { setting, reply: describeMissingAnswer(modelLabel) }
    return { setting, reply: (await this.#askForReply(setting)) || describeMissingReply(modelLabel) }
  }

  /**
   * A failed request is only logged, so the result may be empty and the caller falls back to a
   * fixed text. The error goes on only if the run was ended.
   */
  async #askForReply(setting: LoopSetting): Promise<string> {
    await this.#loop.prompt(setting, REPLY_REQUEST).catch((error) => {
      if (setting.run.end) throw error
      this.#log(`no reply when asked for one: ${errorMessage(error)}`)
    })
    return this.#conversation.extractLastAssistantText()
  }

  /**
   * Looks for content of whatever kind, not just text, and only among the messages of this run.
   */
  #hasAnswered(): boolean {
    return this.#conversation.runMessages.some(({ role, content }) => role === 'assistant' && content.length > 0)
  }

  // ---- a turn outside of the queue

  /** Nobody is told that the agent runs, and its budget is not asked. */
  async sendMessage(run: AgentRun): Promise<{ output: string; error?: string }> {
    const { agent, services, standing, reports, browser } = this.#parts
    browser.beginRun()
    this.#log(`received message: ${run.task.slice(0, SHOWN_OF_MESSAGE)}`)
    reports.appendTranscript(run, { role: 'user', content: run.task })
    this.#conversation.beginRun()
    try {
      await services.modelCalls.waitOutPause(agent.config.model, run.signal)
      const missingKey = services.modelCalls.getCredentialsError(agent.config.model)
      // Goes back as plain output without an error field, and the agent's failures are not counted
      // up.
      if (missingKey) {
        this.#log(`ERROR: ${missingKey}`)
        return { output: missingKey }
      }
      const setting = await unlessEnded(run, this.#preparation.prepare(run))
      // The model gets the bare text here, without the prompt that #answer builds around a task.
      await this.#loop.prompt(setting, run.task)
      const reply = this.#conversation.extractLastAssistantText()
      standing.lastOutput = reply
      reports.tellReply(run, reply)
      return { output: reply }
    } catch (error) {
      // A turn that was ended answers with the last known output and is not counted as a failure.
      if (run.end) return { output: standing.lastOutput }
      const message = errorMessage(error)
      this.#log(`sendMessage error: ${message}`)
      standing.countFailure()
      return { output: `Error: ${message}`, error: message }
    } finally {
      // Sent on each way out of the try, the early return for a missing key included, so that the
      // pages learn that the turn is over.
      reports.sendActivity({ type: 'run_done' })
    }
  }

  // ---- while the model works

  #keepFacts(run: AgentRun, facts: FactExtraction) {
    const { agent, services } = this.#parts
    const memories = openMemories(this.#parts)
    if (!memories) return
    const staged = services.organisationMemories.getStagedMemoryServiceForOrg(agent.config.orgId)
    facts.flushBeforeCompaction(memories, staged, run.span)
  }

  #handleTurnEnd(turn: LoopTurn, run: AgentRun) {
    const { standing, reports } = this.#parts
    const { usage, stopReason } = turn.message
    // Tokens count for a turn that failed, too. The save at the end comes after this, so that it
    // includes them.
    standing.countTokens(run, tokenCount(usage.totalTokens))
    reports.reportTurn(turn, run)
    // After a failed or aborted turn the inbox stays unread, and a later turn that succeeds can
    // still mark it.
    if (stopReason !== 'error' && stopReason !== 'aborted') this.#markInboxRead(run)
    standing.save(this.#conversation.messageCount)
  }

  /** Only now has a model seen what stands there. */
  #markInboxRead(run: AgentRun) {
    const { agent, closing } = this.#parts
    if (run.hasReadInbox || closing.aborted) return
    try {
      if (run.shownInboxIds.length > 0) markInboxRead(agent.agentDir, run.shownInboxIds)
      // Set even when no items were shown, so later turns skip this step. If marking throws, it
      // stays false: the next turn tries again, and #askForNextRun asks for nothing, since the
      // items still unread would otherwise call for run after run.
      run.hasReadInbox = true
    } catch (error) {
      this.#log(`the inbox was not marked as read: ${errorMessage(error)}`)
    }
  }

  // ---- its end

  /** Once the answer is told, it counts, whatever ends the rest. */
  async #complete({ setting, reply, failure }: Answer): Promise<AgentRunResult> {
    const { run } = setting
    const { standing, reports, browser } = this.#parts
    standing.lastOutput = reply
    // Reached with a failure as well, if that was told to the user as the reply. Runs that end in
    // #fail are the ones that can count against the agent.
    standing.countSuccess()
    standing.endRunning(reply)
    const output = run.isUserChatReply ? reports.endChatTurn(run, reply) : reply
    // The event and the ledgers get the raw error, while the user reads the friendlier reply. With
    // a refused key, the reply says that the key isn't working and the outcome holds the service's
    // own message.
    const outcome: RunOutcome = failure ? { status: 'failed', output: failure } : { status: 'success', output }
    // Told before #learn, whose model calls take time, so that the answer need not wait for them.
    if (!failure) run.tellAnswer(this.#resultOf(run, output))
    this.#emitEnd(run, outcome)
    if (!run.isUserChatReply) this.#aftermath.recordLearning(run, outcome)
    browser.saveTrace()
    this.#aftermath.writeLedgers(run, outcome)
    if (!failure) await this.#learn(setting)
    standing.forgetRun()
    this.#askForNextRun(run)
    // The result is built anew instead of reusing the one told above, because the reflection may
    // have added tokens since.
    return { ...this.#resultOf(run, output), ...(failure && { unanswered: failure }) }
  }

  /** Costs calls of the model, so it ends with the run. */
  async #learn(setting: LoopSetting) {
    const { run, tools } = setting
    // The end is checked again before each step, since a Stop can come during the one before. A
    // chat turn skips the reflection but gets the brief and the recent runs; a routine gets the
    // recent runs alone.
    if (run.end) return
    if (!run.isUserChatReply && !run.isRoutine && tools.list.some(({ name }) => name === 'reflect')) {
      await this.#loop
        .prompt(setting, REFLECTION_REQUEST)
        .catch((error) => this.#log(`no reflection: ${errorMessage(error)}`))
    }
    if (!run.end && !run.isRoutine) await this.#aftermath.writeBrief(run)
    if (!run.end) await this.#aftermath.writeRecentRuns(run)
  }

  /** A schedule goes on once the key is there, so this does not count against the agent. */
  #endWithoutKey(run: AgentRun, text: string): AgentRunResult {
    const { standing, reports } = this.#parts
    standing.lastOutput = text
    standing.endRunning(text)
    if (run.isUserChatReply) reports.endChatTurn(run, text)
    return { output: text, tokensUsed: 0, unanswered: text }
  }

  #endStopped(run: AgentRun): AgentRunResult {
    // Sets no status, because AgentRuntime.stop has done so before it ends the run. If nothing was
    // said, the last output stays as it was, and the substitute text goes only to the event and
    // the ledgers, not into the result.
    const { standing, reports } = this.#parts
    const said = this.#conversation.extractLastAssistantText()
    if (said) standing.lastOutput = said
    const output = run.isUserChatReply ? reports.endChatTurn(run, said) : said
    const outcome: RunOutcome = { status: 'stopped', output: output || 'Stopped before it was finished.' }
    this.#emitEnd(run, outcome)
    this.#aftermath.writeLedgers(run, outcome)
    standing.forgetRun()
    return { ...this.#resultOf(run, output), wasStopped: true }
  }

  async #fail(run: AgentRun, error: string): Promise<AgentRunResult> {
    const { standing, reports } = this.#parts
    const output = `Error: ${error}`
    // Errors that lacksService recognises are not held against the agent, much as with a missing
    // key.
    if (!lacksService(error)) standing.countFailure()
    standing.lastOutput = output
    standing.endRunning(output)
    standing.save(this.#conversation.messageCount)
    if (run.isUserChatReply) reports.endChatTurn(run, output)
    this.#emitEnd(run, { status: 'failed', output: error })
    if (!run.isUserChatReply) this.#aftermath.recordLearning(run, { status: 'failed', output: error })
    this.#aftermath.writeLedgers(run, { status: 'failed', output })
    // A run that hit its time limit comes here with its end set and skips this step.
    if (!run.end) await this.#aftermath.writeRecentRuns(run)
    this.#askForNextRun(run)
    return { ...this.#resultOf(run, output), error }
  }

  #resultOf(run: AgentRun, output: string): AgentRunResult {
    const { tokensUsed, hasReacted } = run
    return { output, tokensUsed, activityIcons: run.getRunActivityIcons(), ...(hasReacted && { hasReacted }) }
  }

  #emitEnd({ id }: AgentRun, { status, output }: RunOutcome) {
    const { agent, eventBus, closing } = this.#parts
    if (closing.aborted) return
    const taskId = id ?? ''
    // A stopped run has no event type of its own and goes out as task.failed. An error thrown
    // while emitting is logged, so it can't undo a run that has already ended.
    const text = cutText(output, MAX_EVENT_LENGTH)
    const event: AgentBusEventContent =
      status === 'success'
        ? { type: 'task.completed', taskId, result: text }
        : { type: 'task.failed', taskId, error: text }
    try {
      eventBus.emitEvent(agent.config.id, event)
    } catch (error) {
      this.#log(`[agent-event-bus] emit ${event.type} failed: ${errorMessage(error)}`)
    }
  }

  /** A task that came while the agent was running would lie there until somebody wakes it again. */
  #askForNextRun(run: AgentRun) {
    const { agent, closing } = this.#parts
    if (closing.aborted || !run.hasReadInbox || agent.config.status === 'stopped') return
    try {
      // Plain messages do not start another run by themselves; one unread item of another type is
      // enough to do so.
      if (listInboxForRun(agent.agentDir, agent.hooks.hasRunToCome).some(({ type }) => type !== 'message')) {
        agent.hooks.requestRun(UNREAD_TASKS)
      }
    } catch (error) {
      // This run's answer counts all the same.
      this.#log(`the next run was not asked for: ${errorMessage(error)}`)
    }
  }

  /** The browser that the user watches may be of help, but no run depends on it. */
  #browse(work: (browsers: AgentBrowsing) => void) {
    const { embeddedBrowserManager } = this.#parts.services
    try {
      work(embeddedBrowserManager)
    } catch (error) {
      this.#log(`the embedded browser was not told of the run: ${errorMessage(error)}`)
    }
  }

  #log(message: string) {
    const { agent, services } = this.#parts
    services.log(`"${agent.config.name}" ${message}`)
  }
}

/**
 * What #answer hands to #complete. With a failure set, the reply is the sentence for the user and
 * the failure is the raw error.
 */
type Answer = {
  setting: LoopSetting
  reply: string
  /** Why there was none; the reply then tells the user. */
  failure?: string
}

function describeFailure(error: unknown, modelLabel: string): string {
  return error instanceof BudgetExceededError
    ? describeBudgetError(error)
    : describeModelErrorForUser(errorMessage(error), modelLabel)
}

/** What takes its time does not keep a run that was stopped. */
function unlessEnded<Value>({ signal }: AgentRun, work: Promise<Value>): Promise<Value> {
  // Settles with the work or with the abort, whichever comes first. The work is not cancelled,
  // only no longer waited for. A signal that has already aborted fires no further event, hence the
  // check before listening.
  return new Promise((resolve, reject) => {
    const end = () => reject(signal.reason)
    if (signal.aborted) return end()
    signal.addEventListener('abort', end, { once: true })
    // The listener is taken off once the work settles, so that a run which awaits several steps
    // does not gather them on its signal. An error that comes after the abort is swallowed here,
    // as the promise is already settled.
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', end))
  })
}
