/** Does one run: inside the app, where its time is limited, or with a coding CLI. Then its output goes where it belongs. */
import { NO_PROVIDER_TEXT } from '../../../providers/failure-texts.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { isUserChatEvent } from '../../runtime/run-source.ts'
import type { AgentTracer } from '../../runtime/tracing/agent-tracer.ts'
import type { TraceSpan } from '../../runtime/tracing/trace-span.ts'
import type { LocalCliRuns } from '../cli-runs/local-cli-runs.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { AgentDeliveries } from '../organisation.ts'
import type { OutputVerification } from '../verification/output-verification.ts'
import type { AgentDreams } from './agent-dreams.ts'
import type { RunTaskOptions } from './run-task-options.ts'
import { workWithinTime } from './work-within-time.ts'

const NO_ANSWER = "I processed your message but couldn't generate a response. Try again or rephrase."
/**
 * Opens the text that `#pause` returns, which adds "Agent paused." to it.
 */
const OVER_BUDGET = 'Daily token budget exceeded.'

type Dependencies = {
  /** Writes to the logs of the mounted account. */
  getTracer: () => AgentTracer
  /**
   * A function, so the CLI runner is looked up when a CLI run begins and need not exist yet when
   * this class is constructed.
   */
  others: () => { localCliRuns: LocalCliRuns }
  outputVerification: Pick<OutputVerification, 'verifyRunOutput'>
  agentDeliveries: Pick<AgentDeliveries, 'routeCompletedAgentOutput'>
  dreams: AgentDreams
  /** False while the user has none. */
  findUsualModel: (agent: LoadedAgent) => boolean
  ensureRuntime: (agent: LoadedAgent) => NonNullable<LoadedAgent['runtime']>
  broadcastStatus: (agent: LoadedAgent) => void
  now: () => number
  log: (message: string) => void
}

export class RunTasks {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * An arrow property, so it keeps `this` when it is handed on as a plain function. With
   * `answered` the model isn't asked again: that result only goes through the checks and the
   * delivery. Failures come back in `error` or are thrown on, and the span is ended either way.
   */
  readonly runAgentTask = async (
    agent: LoadedAgent,
    task: string,
    options: RunTaskOptions,
    answered?: AgentRunResult,
  ): Promise<AgentRunResult> => {
    // Comes before the span is opened, so a run without a model leaves no trace and changes no
    // budget.
    if (!this.#dependencies.findUsualModel(agent)) return { output: '', tokensUsed: 0, error: NO_PROVIDER_TEXT }
    const { id, name, model, adapterType = 'openai_inprocess' } = agent.config
    const span = this.#dependencies.getTracer().startRun(id, name, model, adapterType)
    // Has to come before `#runInProcess` compares the tokens, or yesterday's use would pause the
    // agent today.
    this.#resetDailyBudgetIfNeeded(agent)
    // An answer that is already there takes the in-process path even for a CLI agent, since only
    // that path accepts one.
    const isForCli = adapterType !== 'openai_inprocess' && !answered
    try {
      const result = isForCli
        ? await this.#runLocalCli(agent, task, options, span)
        : await this.#runInProcess(agent, task, options, span, answered)
      // A stopped run carries no error, yet ends its span as ERROR.
      const success = result.error === undefined && !result.wasStopped
      span.setAttributes({ 'gen_ai.usage.input_tokens': result.tokensUsed, 'tarvio.run.success': success })
      span.end(success ? 'OK' : 'ERROR')
      return result
    } catch (error) {
      span.setAttributes({ 'tarvio.run.success': false })
      span.end('ERROR')
      throw error
    }
  }

  async #runLocalCli(agent: LoadedAgent, task: string, options: RunTaskOptions, span: TraceSpan) {
    const result = await this.#dependencies.others().localCliRuns.runLocalCli(agent, task, options, span)
    // Tokens of a CLI run are added to the day's use here, and the config is saved only when there
    // are some.
    if (result.tokensUsed > 0) {
      agent.config.budget.tokensUsedToday += result.tokensUsed
      agent.save()
    }
    return result
  }

  async #runInProcess(
    agent: LoadedAgent,
    task: string,
    options: RunTaskOptions,
    span: TraceSpan,
    answered: AgentRunResult | undefined,
  ): Promise<AgentRunResult> {
    const { config } = agent
    // Reaching the limit is enough: with 1000 tokens a day, a run still starts at 999 used, but
    // not at 1000.
    const isOverBudget = config.budget.tokensUsedToday >= config.budget.perDayTokens
    if (isOverBudget && !answered) return this.#pause(agent)

    const result = answered ?? (await this.#answer(agent, task, options, span))
    // The agent may have been closed while the model worked. Such results go back as they are,
    // neither verified nor delivered.
    if (result.error !== undefined || result.wasStopped || agent.isClosed) return result
    const isChat = isUserChatEvent(options.source ?? 'direct', options.requestedBy)
    // Why there is no answer is told to who waits for it. It is no work to deliver, and no part of what a team discusses.
    if (result.unanswered !== undefined && !isChat && options.source !== 'channel_mention') return result
    // A reaction without text counts as the answer. Further down, a chat would get `NO_ANSWER` on
    // top of it.
    if (result.hasReacted && !result.output.trim()) return result
    // Output of nothing but spaces counts as none: a chat gets `NO_ANSWER`, other runs an empty
    // text. Real output keeps its outer spaces.
    const answer = result.output.trim() ? result.output : isChat ? NO_ANSWER : ''
    const { agentDeliveries, outputVerification, dreams } = this.#dependencies
    const output = config.verificationPrompt ? await outputVerification.verifyRunOutput(agent, answer, span) : answer
    // Judging takes a while, in which the agent may be stopped or deleted, or its account left.
    if (config.status === 'stopped') return { ...result, output, wasStopped: true }
    // For a closed agent the output still goes back to the caller, but isn't delivered.
    if (!agent.isClosed) {
      await agentDeliveries.routeCompletedAgentOutput(config, task, output, options, result.activityIcons)
      dreams.maybeDream(agent, span)
    }
    return { ...result, output }
  }

  /**
   * The runtime is fetched before the clock starts, so setting it up takes nothing from the time
   * limit. The queue hears of the answer through `onAnswered`, unless the agent is closed by then.
   */
  #answer(agent: LoadedAgent, task: string, options: RunTaskOptions, runSpan: TraceSpan): Promise<AgentRunResult> {
    const runtime = this.#dependencies.ensureRuntime(agent)
    const onAnswered = (result: AgentRunResult) => {
      if (!agent.isClosed) agent.queue.noteAnswer(result)
    }
    return workWithinTime(agent, runtime, this.#dependencies.log, () =>
      runtime.run(task, { ...options, runSpan, onAnswered }),
    )
  }

  /**
   * The reason is returned as `unanswered`, not as `error`, so the run doesn't count as failed.
   */
  #pause(agent: LoadedAgent): AgentRunResult {
    agent.config.status = 'paused'
    agent.save()
    this.#dependencies.broadcastStatus(agent)
    const text = `${OVER_BUDGET} Agent paused.`
    return { output: text, tokensUsed: 0, unanswered: text, isReason: true }
  }

  /**
   * Days change at midnight UTC: at 01:30 in a zone two hours ahead it is still 23:30 of the day
   * before, and the count stays. `budget` is changed in place.
   */
  #resetDailyBudgetIfNeeded(agent: LoadedAgent) {
    const { budget } = agent.config
    const today = new Date(this.#dependencies.now()).toISOString().slice(0, 10)
    if (budget.lastResetDate === today) return
    Object.assign(budget, { tokensUsedToday: 0, lastResetDate: today })
    agent.save()
  }
}
