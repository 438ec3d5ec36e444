/** Runs of agents that work through a coding CLI of this computer: each is one run of the program. */
import { join } from 'node:path'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { persistLocalAdapterAutomationTrace } from '../../../cli/local-runs/automation-source.ts'
import type {
  LocalAdapterContext,
  LocalAdapterOptions,
  LocalAdapterResult,
} from '../../../cli/local-runs/local-adapter.ts'
import type { LocalExecutors } from '../../../cli/local-runs/local-executors.ts'
import type { AutomationRunner, AutomationTraces } from '../../../computer-use/traces/automation-traces.ts'
import { writeContinuityLedger, writeRecentRunsMemory, writeResearchLedger } from '../../../memory/agents/index.ts'
import type { MemorySync } from '../../../memory/index.ts'
import { DEFAULT_CLAUDE_LOCAL_MODEL } from '../../../providers/agent-models.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { resolveProjectFolder } from '../../project-folder.ts'
import { iconsForCliEvents } from '../../runtime/run/activity-icons.ts'
import type { AgentBrowsing } from '../../runtime/run/agent-parts.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { buildTaskText } from '../../runtime/run/run-texts.ts'
import { classifyEventVisibility } from '../../runtime/run-source.ts'
import { listInboxForRun, markInboxRead, UNREAD_TASKS } from '../../runtime/tasks/inbox.ts'
import type { TraceSpan } from '../../runtime/tracing/trace-span.ts'
import { RunTranscriptLog } from '../../runtime/transcripts/run-transcript-log.ts'
import type { AgentManager } from '../agent-manager.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import type { AgentDeliveries } from '../organisation.ts'
import type { RunTaskOptions } from '../pipeline/run-task-options.ts'
import { isOfClaude } from '../record/provider-policy.ts'
import type { OutputVerification } from '../verification/output-verification.ts'
import { CliActivityFeed } from './cli-activity-feed.ts'
import { buildCliPrompt, type CliPrompt, type CliPromptServices } from './cli-prompt.ts'
import { type CliSession, loadPersistedCliSession, saveCliSession } from './cli-session-file.ts'
import { answersElsewhere, isUserChat } from './run-directives.ts'
import { listToolLines } from './tool-lines.ts'

/**
 * Ten minutes, for each of the CLIs. The turn limit below goes to Claude alone.
 */
const TIMEOUT_S = 600
const MAX_CLAUDE_TURNS = 25

/**
 * What differs between the CLIs; the rest of a run is the same for all of them.
 */
type Cli = {
  title: 'Claude' | 'Codex' | 'Gemini'
  /**
   * The name of the method on the local executors that #execute calls.
   */
  execute: 'executeClaudeLocal' | 'executeCodexLocal' | 'executeGeminiLocal'
  /**
   * Each CLI has its own file, so an agent that changes its adapter never hands the session id of
   * one program to another.
   */
  sessionFile: string
  runner: AutomationRunner
  /**
   * Whether the transcript gets a line for each tool call. The ledgers, the trace and the icons
   * get the events either way.
   */
  hasToolLines: boolean
  optionsFor: (model: string) => LocalAdapterOptions
}

/**
 * Keyed by the agent's adapterType. The type promises a Cli for any key, so a lookup has to check
 * for undefined itself.
 */
const CLIS: Record<string, Cli> = {
  claude_local: {
    title: 'Claude',
    execute: 'executeClaudeLocal',
    sessionFile: 'claude-session.json',
    runner: 'claude_code',
    hasToolLines: true,
    // An agent may still carry the model of another provider: "gpt-5.4" becomes the default here,
    // "opus" is passed on.
    optionsFor: (model) => ({
      model: isOfClaude(model) ? model : DEFAULT_CLAUDE_LOCAL_MODEL,
      maxTurns: MAX_CLAUDE_TURNS,
      dangerouslySkipPermissions: true,
    }),
  },
  codex_local: {
    title: 'Codex',
    execute: 'executeCodexLocal',
    sessionFile: 'codex-session.json',
    runner: 'codex',
    hasToolLines: false,
    optionsFor: (model) => ({ model, dangerouslyBypassApprovals: true }),
  },
  gemini_local: {
    title: 'Gemini',
    execute: 'executeGeminiLocal',
    sessionFile: 'gemini-session.json',
    runner: 'gemini_cli',
    hasToolLines: true,
    optionsFor: (model) => ({ model }),
  },
}

type Dependencies = CliPromptServices & {
  agentManager: Pick<AgentManager, 'dreams' | 'executeAgent' | 'onAgentStatusChange' | 'userMessages'>
  localExecutors: Pick<LocalExecutors, Cli['execute']>
  agentDeliveries: AgentDeliveries
  outputVerification: OutputVerification
  embeddedBrowserManager: AgentBrowsing
  automationTraces: AutomationTraces
  memorySync: MemorySync
  broadcastToWindows: PushToPages
  now: () => number
}

/**
 * All that belongs to one run. It is put together once in runLocalCli, before the program starts,
 * and handed from step to step.
 */
type Run = {
  agent: LoadedAgent
  cli: Cli
  /** Without what stands in front of it for the CLI. */
  task: string
  options: RunTaskOptions
  span: TraceSpan
  /**
   * Its text goes to the CLI, its subject to the ledgers and the trace, and its shownInboxIds
   * decide which messages are marked as read.
   */
  prompt: CliPrompt
  /** It goes on with that conversation. */
  session: CliSession | null
  transcript: RunTranscriptLog
  /**
   * The session under which the transcript keeps this run's lines. It is not the session id of the
   * CLI.
   */
  runId: string
  startedAt: number
}

/**
 * A run goes from runLocalCli, which prepares it, to #execute, which waits for the program, and on
 * to #complete, which records and delivers the result. abort() reaches a run from outside through
 * #running. The agent can be closed during any wait, by a deletion or a change of accounts, so
 * isClosed is checked again after waiting.
 */
export class LocalCliRuns {
  readonly #dependencies: Dependencies
  /** An agent has one run at a time. */
  readonly #running = new Map<string, { abort: AbortController; ended: Promise<unknown> }>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The result says whether the run has failed or was stopped. */
  async runLocalCli(
    agent: LoadedAgent,
    queuedTask: string,
    options: RunTaskOptions,
    span: TraceSpan,
  ): Promise<AgentRunResult> {
    const { agentManager, embeddedBrowserManager, now } = this.#dependencies
    const { config, agentDir } = agent
    // An agent without an adapterType looks up '' and ends in the error below. As the status has
    // not changed yet, nothing needs to be undone.
    const cli = CLIS[config.adapterType ?? '']
    if (!cli) throw new Error(`Agent "${config.name}" works with no known CLI`)
    const task = buildTaskText({ task: queuedTask, context: options })
    // Built before the status changes, so a prompt that cannot be built does not leave the agent
    // as running.
    const prompt = buildCliPrompt(agent, task, options, this.#dependencies)
    config.status = 'running'
    config.lastRunAt = now()
    agentManager.onAgentStatusChange(agent)
    const transcript = new RunTranscriptLog({ ...this.#dependencies, agentDir })
    const runId = transcript.createSession('run')
    // The folder must be the one #execute uses, since a saved session from another folder is
    // dropped. Null also comes back when the conversation has reached its limit of runs and this
    // is no user chat.
    const session = loadPersistedCliSession(agentDir, cli.sessionFile, {
      cwd: locateWorkspace(agent),
      isUserChat: isUserChat(options),
      log: this.#dependencies.log,
    })
    const run: Run = { agent, cli, task, options, span, prompt, session, transcript, runId, startedAt: now() }
    // The task is written before the program starts, so it stands in the transcript even if the
    // run is cut off.
    this.#openTranscript(run)
    embeddedBrowserManager.beginRun(config.id)
    try {
      const { result, wasStopped } = await this.#execute(run)
      // For a closed agent nothing is saved, counted or delivered. Writing now could put files
      // into a folder that was deleted, or change what an account that was left should find on its
      // return.
      if (agent.isClosed) return { output: '', tokensUsed: 0, wasStopped: true }
      return await this.#complete(run, result, wasStopped)
    } finally {
      // Nothing may leave it running: the queue would stand still.
      this.#endRunning(agent)
    }
  }

  /** Ends the agent's run, if there is one. Resolves when its program has ended. */
  async abort(agentId: string): Promise<void> {
    // Without a run there is nothing to wait for, and the call resolves at once.
    const running = this.#running.get(agentId)
    running?.abort.abort()
    await running?.ended
  }

  /**
   * Starts the program and waits for its end. A stop shows in wasStopped, while an error of the
   * executor goes on to the caller.
   */
  async #execute({ agent, cli, prompt, session }: Run): Promise<{ result: LocalAdapterResult; wasStopped: boolean }> {
    const { agentManager, localExecutors } = this.#dependencies
    const { config } = agent
    const { id: agentId, name: agentName, model, workspace = {} } = config
    const cwd = locateWorkspace(agent)
    const { repoUrl, branch } = workspace
    const feed = new CliActivityFeed({
      ...this.#dependencies,
      agent: config,
      // A function, so the feed can ask at the time it shows something.
      showsThoughts: () => !agentManager.userMessages.isChatReplyAgent(agentId),
    })
    // Each run needs its own, because an aborted signal stays aborted.
    const abort = new AbortController()
    const context: LocalAdapterContext = {
      agentId,
      agentName,
      sessionId: session?.sessionId ?? null,
      onLog: (stream, text) => {
        // The program may still write while it ends, and output for a closed agent is dropped.
        if (!agent.isClosed) feed.onLog(stream, text)
      },
      signal: abort.signal,
    }
    const place = { cwd, ...(repoUrl && { repoUrl }), ...(branch && { branch }), timeoutSec: TIMEOUT_S }
    // There is no await between this start and the entry in #running, so abort() cannot slip in
    // between and miss the program.
    const work = localExecutors[cli.execute](prompt.text, { ...place, ...cli.optionsFor(model) }, context)
    // abort() waits for the end only, so a failure is swallowed in this copy. The await below
    // still gets it.
    const running = { abort, ended: work.catch(() => {}) }
    this.#running.set(agentId, running)
    try {
      const result = await work
      if (!agent.isClosed) feed.end()
      // Only abort() triggers this signal. A run that ends by its time limit therefore counts as
      // failed, not as stopped.
      return { result, wasStopped: abort.signal.aborted }
    } finally {
      // Removes only its own entry, in case a later run of the same agent has already put another
      // in its place.
      if (this.#running.get(agentId) === running) this.#running.delete(agentId)
    }
  }

  // ---- its end

  async #complete(run: Run, result: LocalAdapterResult, wasStopped: boolean): Promise<AgentRunResult> {
    const { agentManager, agentDeliveries, outputVerification, log } = this.#dependencies
    const { agent, cli, task, options, span } = run
    const { config } = agent
    const isChat = isUserChat(options)
    // 1200 tokens in and 300 out make 1500. A CLI that reports no usage counts as 0.
    const tokensUsed = result.usage ? result.usage.inputTokens + result.usage.outputTokens : 0
    this.#try('session not saved', run, () => {
      const { sessionId } = result
      // A new conversation starts at 1. One loaded with 9 is saved with 10, and then the next run
      // that is no user chat begins a new one.
      const runs = (run.session?.runs ?? 0) + 1
      // Without a session id the file stays as it was, and the next run may go on with the older
      // conversation.
      if (sessionId) saveCliSession(agent.agentDir, cli.sessionFile, { sessionId, cwd: locateWorkspace(agent), runs })
    })
    this.#closeTranscript(run, result, tokensUsed)
    // A stop outranks the result, so a stopped run is never recorded as a success or a failure.
    this.#writeLedgers(run, result, wasStopped ? 'stopped' : result.success ? 'success' : 'failed')
    this.#saveTrace(run, result)
    if (!result.output.trim()) {
      log(
        `[STABILITY] Agent "${config.name}" (${config.adapterType}) produced empty output. Errors: ${result.errors.join('; ')}`,
      )
    }
    // Done before the inbox is listed again at the end, or the messages just dealt with would look
    // like new work.
    const hasReadInbox = this.#markInboxRead(run, result)
    // A stopped run says nothing about the agent, so neither counter moves.
    if (!wasStopped) this.#countRun(run, result.success)
    this.#endRunning(agent)

    const activityIcons = iconsForCliEvents(result.events)
    // Noted before the delivery is awaited, so the queue has the answer even if the agent is
    // closed meanwhile.
    if (!wasStopped && result.success) agent.queue.noteAnswer({ output: result.output, tokensUsed, activityIcons })
    // What went wrong is no result for anybody but the user who waits for it.
    if (!wasStopped && (result.success || isChat)) {
      await agentDeliveries.routeCompletedAgentOutput(config, task, result.output, options, activityIcons)
      // Meanwhile the agent may have been deleted, or its account left.
      if (!agent.isClosed) agentManager.dreams.maybeDream(agent, span)
      if (config.verificationPrompt && result.output) {
        await outputVerification.judgeRunOutput(config, result.output, span)
      }
    }
    await this.#writeRecentRuns(run)
    // Only after the messages were marked as read. Otherwise the same ones would wake the agent
    // over and over.
    if (hasReadInbox) this.#askForNextRun(agent)

    // A run without output still needs a text for the caller, for example "Claude local agent
    // failed". The transcript, the ledgers and the delivery got the output as it was.
    const output = result.output || `${cli.title} local agent ${result.success ? 'completed' : 'failed'}`
    // A failed task carries its text as "error", a failed user chat as "unanswered", and a stopped
    // run has neither.
    return {
      output,
      tokensUsed,
      activityIcons,
      ...(wasStopped && { wasStopped }),
      ...(!result.success && !wasStopped && { [isChat ? 'unanswered' : 'error']: output }),
    }
  }

  /** Stop, a pause or a deletion may have come meanwhile, and stays. */
  #endRunning(agent: LoadedAgent) {
    // Only "running" turns into "idle", so a second call changes nothing on an idle agent and a
    // stopped one stays stopped.
    if (agent.isClosed || agent.config.status !== 'running') return
    agent.config.status = 'idle'
    this.#dependencies.agentManager.onAgentStatusChange(agent)
  }

  #countRun({ agent, options, runId, task }: Run, success: boolean) {
    const { embeddedBrowserManager } = this.#dependencies
    const { config } = agent
    if (success) {
      // failCount counts failures in a row, as one success sets it back to 0. A failed user chat
      // leaves it as it is.
      config.failCount = 0
      config.completedRunCount = (config.completedRunCount ?? 0) + 1
      embeddedBrowserManager.recordSuccessfulTaskCompletion(config.id, config.orgId, runId, task)
    } else if (!isUserChat(options)) config.failCount++
    agent.save()
  }

  // ---- what is kept of it

  #openTranscript({ transcript, runId, task, options }: Run) {
    const { source = 'direct', requestedBy } = options
    // A run whose answer goes elsewhere is hidden whoever asked for it. Otherwise source and
    // requester decide.
    const displayMode = answersElsewhere(options) ? 'hidden' : classifyEventVisibility(source, requestedBy)
    // Only what is shown as chat appears as said by the user. A cron task is written as "system".
    const role = displayMode === 'chat' ? 'user' : 'system'
    transcript.appendTask({ role, content: task, ...originOf(options), displayMode }, runId, options.firstAskedAt)
  }

  #closeTranscript({ agent, cli, transcript, runId, options }: Run, result: LocalAdapterResult, tokensUsed: number) {
    const { finalAnswer, output, narration, model, events } = result
    const common = { ...originOf(options), adapter: agent.config.adapterType ?? '' }
    // Tool lines come before the answer, in the order of the transcript, and are hidden even in a
    // user chat.
    for (const line of cli.hasToolLines ? listToolLines(events) : []) {
      transcript.append({ role: 'tool', ...line, ...common, displayMode: 'hidden' }, runId)
    }
    // The final answer is preferred, and the whole output stands in when there is none.
    // displayMode is set only for answers that go elsewhere; otherwise the entry carries just its
    // origin.
    transcript.append(
      {
        role: 'assistant',
        content: finalAnswer || output,
        ...(narration && { narrationContent: narration }),
        ...(model && { model }),
        tokensUsed,
        ...common,
        ...(answersElsewhere(options) && { displayMode: 'hidden' as const }),
      },
      runId,
    )
  }

  #writeLedgers(run: Run, result: LocalAdapterResult, status: 'success' | 'failed' | 'stopped') {
    const { organisationMemories, memorySync, now } = this.#dependencies
    const { agent, runId, startedAt, options } = run
    const task = run.prompt.subject
    const { config, agentDir } = agent
    // A function, so each ledger builds its entry within its own #try. If the memory service
    // cannot be had, that is logged like any other failure, and one ledger does not cost the
    // other.
    const entry = () => ({
      ...{ agentDir, agentId: config.id, agentName: config.name, runId, task, startedAt, config, memorySync, now },
      status,
      output: result.output || result.finalAnswer,
      events: result.events,
      memoryService: organisationMemories.getMemoryServiceForOrg(config.orgId),
    })
    this.#try('[agent-continuity] failed', run, () => writeContinuityLedger({ ...entry(), ...originOf(options) }))
    this.#try('[research-memory] failed', run, () => writeResearchLedger(entry()))
  }

  /**
   * Runs on without being awaited: the result does not wait for the trace, and a failure only
   * reaches the log.
   */
  #saveTrace({ agent, cli, prompt }: Run, { events, output, model }: LocalAdapterResult) {
    const { automationTraces, broadcastToWindows, now, log } = this.#dependencies
    if (events.length === 0) return
    const { id: agentId, name: agentName, color } = agent.config
    const run = { events, instruction: prompt.subject, summary: output, model, runner: cli.runner, agentId, agentName }
    persistLocalAdapterAutomationTrace(run, automationTraces)
      .then((record) => {
        // Without a record there is nothing to announce to the windows.
        if (!record) return
        const content = `Saved automation trace ${record.id}`
        broadcastToWindows('tarvio:agent-activity', {
          agentId,
          agentName,
          color,
          timestamp: now(),
          type: 'tool',
          content,
        })
      })
      .catch((error) => log(`[agent-cli] no trace of a run of ${agentId}: ${errorMessage(error)}`))
  }

  async #writeRecentRuns(run: Run) {
    const { agent, runId } = run
    // The delivery and the judging before this were awaited, so the agent may be closed by now.
    if (agent.isClosed) return
    const options = { ...this.#dependencies, agentDir: agent.agentDir, agentName: agent.config.name }
    await writeRecentRunsMemory({ ...options, currentSessionId: runId }).catch((error) =>
      this.#dependencies.log(`[agent-cli] recent runs of ${agent.config.id} not summed up: ${errorMessage(error)}`),
    )
  }

  // ---- the inbox

  /** False when it still holds what this run was shown. */
  #markInboxRead(run: Run, { success, events }: LocalAdapterResult): boolean {
    const { agent, prompt } = run
    // A failed run that produced neither text nor a tool call has done nothing with the messages,
    // so they stay unread for the next one. If it got as far as either, they count as read, even
    // after a stop.
    if (!success && !events.some(({ type }) => type === 'text_chunk' || type === 'tool_call')) return false
    try {
      // Only the messages that stood in the prompt. One that arrived during the run stays unread
      // and can lead to the next run.
      if (prompt.shownInboxIds.length > 0) markInboxRead(agent.agentDir, prompt.shownInboxIds)
      return true
    } catch (error) {
      // With a full disk, each run would ask for the next one to do the same.
      this.#dependencies.log(`the inbox was not marked as read for ${agent.config.id}: ${errorMessage(error)}`)
      return false
    }
  }

  /** A task that came while the agent was running would lie there until somebody wakes it again. */
  #askForNextRun({ config, agentDir, queue, isClosed }: LoadedAgent) {
    const { agentManager, log } = this.#dependencies
    // A stopped agent must not be woken by its own inbox.
    if (isClosed || config.status === 'stopped') return
    // The queue is asked about each task, so that one with a run still to come does not cause a
    // second.
    const waiting = listInboxForRun(agentDir, (taskId) => queue.hasRunToCome(taskId))
    // Plain messages wait for the next run. Other types, such as a task_delegation, are worth a
    // run of their own.
    if (!waiting.some(({ type }) => type !== 'message')) return
    // Not awaited, as this run would otherwise wait for the one that follows it.
    agentManager
      .executeAgent(config.id, UNREAD_TASKS, { source: 'agent_message' })
      .catch((error) => log(`[agent-wake] Failed to wake agent ${config.id}: ${errorMessage(error)}`))
  }

  /** What fails here does not change the outcome of the run. */
  #try(failure: string, { agent }: Run, step: () => unknown) {
    // Catches only what is thrown at once. A step that returns a promise would need its own catch.
    try {
      step()
    } catch (error) {
      this.#dependencies.log(`${failure} for ${agent.config.id}: ${errorMessage(error)}`)
    }
  }
}

/**
 * The project folder if the config yields one, else "workspace" in the agent's folder. Loading the
 * session, running the program and saving the session all use it, and they must agree or the
 * conversation is lost.
 */
function locateWorkspace({ config, agentDir }: { config: AgentConfig; agentDir: string }): string {
  return resolveProjectFolder(config) || join(agentDir, 'workspace')
}

function originOf({ source = 'direct', requestedBy }: RunTaskOptions) {
  // requestedBy is left out when it is not set, so the entries do not carry an empty field.
  return { source, ...(requestedBy && { requestedBy }) }
}
