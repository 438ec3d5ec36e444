/**
 * The main chat: a conversation for each tab, and one turn at a time in each. A caller hands in a prompt; everything that
 * comes of it reaches the pages as events of the tab, and exactly one `task_complete` or `error` ends it.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type {
  NormalizedEvent,
  SessionSummary,
  SessionTimelineEntry,
  ShownEnd,
  TabHealthReport,
} from '../../window-bridge/chat.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../window-bridge/shapes.ts'
import type { MediaInToolOutput } from '../model-text/media-in-tool-output.ts'
import { withoutQuotedFiles } from '../model-text/quoted-text.ts'
import { plainFailure } from '../plain-failure.ts'
import type { CompletionTransport } from '../providers/completions/completion-transport.ts'
import { toFriendlyErrorMessage } from '../providers/failure-texts.ts'
import type { ChatMemory } from './chat-memory.ts'
import type { ChatPersistence } from './chat-persistence.ts'
import { EXTERNAL_TAB, type ExternalContext } from './external-context.ts'
import type { MainChatSession } from './main-chat-session.ts'
import type { SystemPrompt } from './prompt/system-prompt.ts'
import type { ToolTable } from './tool-table.ts'
import { chooseActiveModel, type ModelSource } from './turn/active-model.ts'
import { ImageBlocks } from './turn/attachments.ts'
import { assistantPayload, CompletionLoop, type LoopTurn } from './turn/completion-loop.ts'
import { textsGivenIn } from './turn/given-texts.ts'
import { ModelRequests } from './turn/model-requests.ts'
import type { Prompt } from './turn/prompt.ts'
import { PromptAnswers } from './turn/prompt-answers.ts'
import { RequestMessages } from './turn/request-messages.ts'
import { ToolCalls } from './turn/tool-calls.ts'

type Dependencies = {
  providerManager: ModelSource
  completionTransport: Pick<CompletionTransport, 'streamChatCompletion'>
  tools: ToolTable
  systemPrompt: SystemPrompt
  memory: ChatMemory
  /** Shows the pictures that a tool names. */
  media: MediaInToolOutput
  /** Sends to the overlay. Without one, events are lost and the turns go on. */
  pushToOverlay: PushToPages
  /** Called once a prompt has been answered, or has failed; the place for work that must not hold up the answer. */
  afterTurn(turn: EndedTurn): void
  now: () => number
  log: (message: string) => void
  logError: (label: string, error: unknown) => void
}

export type EndedTurn = { session: Readonly<MainChatSession>; prompt: string }

export class TarvioEngine {
  readonly #dependencies: Dependencies
  readonly #answers: PromptAnswers
  /** By tab, in the order in which the tabs were opened. */
  readonly #sessions = new Map<string, MainChatSession>()
  #persistence: ChatPersistence | null = null
  #externalContext: ExternalContext | null = null
  #activeOrgIdHint: string | null = null
  /** The organisation that the user was looking at when they asked, for all that the turn does. */
  readonly #orgIdOfTurn = new AsyncLocalStorage<string | null>()
  /** The same for the tabs that a coding CLI answers. */
  readonly #orgIdsOfCliTabs = new Map<unknown, string | null>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const images = new ImageBlocks()
    const requestMessages = new RequestMessages({ ...dependencies, images })
    const modelRequests = new ModelRequests({ ...dependencies, requestMessages, images })
    const toolCalls = new ToolCalls(dependencies)
    const loop = new CompletionLoop({ ...dependencies, toolCalls, modelRequests })
    this.#answers = new PromptAnswers({ ...dependencies, images, loop })
  }

  // ---- conversations

  /**
   * A tab that has a conversation keeps it. A page that was loaded anew in the middle of an answer is told what it has missed
   * of it.
   */
  createSession(tabId: string): void {
    const session = this.#openSession(tabId)
    const message = assistantPayload(session.model ?? 'auto', session.answerSoFar, [], {})
    if (session.isRunning) this.#emit(session, { type: 'task_update', message })
  }

  deleteSession(tabId: string): void {
    const session = this.#sessions.get(tabId)
    if (session) this.#dismiss(session)
  }

  /**
   * Goes on with a stored conversation in the tab. False when there is none of that id, or when others have answered the last
   * prompt that is `shown`; the tab stays as it is then.
   */
  restoreSession(tabId: string, sessionId: string, shown?: ShownEnd): boolean {
    const record = this.#persistence?.loadSessionRecord(sessionId)
    if (!record) return false
    const prompts = record.messages.flatMap(({ place }) => place?.id ?? []) // older conversations name none
    if (shown && prompts.length > 0 && !prompts.includes(shown.lastPrompt)) return false
    const messages = [...record.messages]
    const isUnanswered = messages.at(-1)?.role !== 'assistant' // the app has ended before the answer did
    if (shown?.lastAnswer && isUnanswered) {
      messages.push({ role: 'assistant', content: shown.lastAnswer, timestamp: this.#dependencies.now() })
    }
    this.deleteSession(tabId)
    const { projectPath, createdAt, model } = record
    const session: MainChatSession = {
      ...this.#newSession(tabId),
      ...(!this.#isOpen(sessionId) && { conversationId: sessionId }),
      ...{ messages, projectPath, createdAt, model },
    }
    this.#sessions.set(tabId, session)
    this.#emitSessionInit(session, true)
    return true
  }

  listSessions(projectPath?: string): SessionSummary[] {
    return this.#persistence?.listSessions(projectPath) ?? []
  }

  loadSession(sessionId: string): SessionTimelineEntry[] {
    return this.#persistence?.loadSessionTimeline(sessionId) ?? []
  }

  /** Of those on the user's screen. */
  getFirstTabId(): string | null {
    return this.#sessions.keys().find((tabId) => !tabId.startsWith(EXTERNAL_TAB)) ?? null
  }

  getTabModel(tabId: string): string | null {
    return this.#sessions.get(tabId)?.model ?? null
  }

  getHealth(): TabHealthReport {
    const tabs = Array.from(this.#sessions.values(), (session) => ({
      tabId: session.tabId,
      status: session.status,
      activeRequestId: session.activeRequestId,
      claudeSessionId: session.conversationId,
      alive: session.isRunning,
    }))
    return { tabs, queueDepth: 0 }
  }

  // ---- what the engine works with

  /** The files of the mounted account. */
  setPersistence(persistence: ChatPersistence): void {
    this.#persistence = persistence
  }

  /** Forgets the account that was in use; its files come with the next `setPersistence`. */
  resetForAccountProfile(): void {
    for (const session of [...this.#sessions.values()]) this.#dismiss(session)
    this.#persistence = null
    this.#externalContext = null
    this.#activeOrgIdHint = null
    this.#orgIdsOfCliTabs.clear()
    this.#dependencies.memory.close()
  }

  /** The organisation that the user is looking at. */
  setActiveOrgIdHint(orgId: string | null): void {
    this.#activeOrgIdHint = orgId
  }

  getActiveOrgIdHint(): string | null {
    return this.#activeOrgIdHint
  }

  /** Until a turn has ended, the user may go on to another organisation, where others have the same names. */
  getOrgIdOfTurn(): string | null {
    const orgId = this.#orgIdOfTurn.getStore()
    return orgId === undefined ? this.#activeOrgIdHint : orgId
  }

  /** The user asks in a tab that a coding CLI answers. */
  noteCliPrompt(tabId: string): void {
    this.#orgIdsOfCliTabs.set(tabId, this.#activeOrgIdHint)
  }

  /** A coding CLI calls a tool of the app: as in a turn, wherever the user looks by now. */
  inCliTurn<Result>(tabId: unknown, call: () => Result): Result {
    return this.#orgIdOfTurn.run(this.#orgIdsOfCliTabs.get(tabId) ?? this.#activeOrgIdHint, call)
  }

  /** For turns that bring no context of their own. */
  setExternalContext(context: ExternalContext | null): void {
    this.#externalContext = context
  }

  getExternalContext(): ExternalContext | null {
    return this.#externalContext
  }

  /** When a connected app or MCP server has come or gone. */
  announceTools(): void {
    for (const session of this.#sessions.values()) this.#emitSessionInit(session, true)
  }

  // ---- turns

  /** Stops the turn of the tab. A tool that is running ends by itself first. */
  abort(tabId: string): void {
    this.#sessions.get(tabId)?.abortController?.abort()
  }

  /** Answers how many turns it has stopped. */
  abortAll(): number {
    const running = Array.from(this.#sessions.values(), ({ abortController }) => abortController)
    const toStop = running.filter((controller) => controller && !controller.signal.aborted)
    for (const controller of toStop) controller?.abort()
    return toStop.length
  }

  /** Resolves when the turn has ended: with the final text, or with nothing when it was refused, stopped or failed. */
  async sendMessage(prompt: Prompt): Promise<{ result: string } | undefined> {
    const { providerManager, pushToOverlay, now, afterTurn } = this.#dependencies
    const { tabId } = prompt
    const existing = this.#sessions.get(tabId)
    if (existing?.isRunning) {
      const message = 'A request is already running in this tab.'
      this.#emit(existing, { type: 'error', message, isError: true, sessionId: existing.conversationId })
      return
    }
    const chosenModel = prompt.model || existing?.model || null
    const active = chooseActiveModel(providerManager, chosenModel, Boolean(prompt.images?.length))
    if (!active.ok) {
      pushToOverlay('tarvio:event', tabId, { type: 'error', message: active.error, isError: true })
      return
    }

    const startedAt = now()
    const session = this.#openSession(tabId)
    const turn = this.#beginTurn(session, prompt, chosenModel, active.model)
    try {
      const onStored = () => this.#emitSessionInit(session, false)
      const answer = () => this.#answers.answer(turn, prompt, onStored)
      const { result, numTurns, usage } = await this.#orgIdOfTurn.run(this.#activeOrgIdHint, answer)
      endTurn(session, 'completed')
      const { costUsd } = turn
      const durationMs = now() - startedAt
      const sessionId = session.conversationId
      turn.emitEvent({ type: 'task_complete', result, costUsd, durationMs, numTurns, usage, sessionId })
      return { result: withoutQuotedFiles(result, textsGivenIn(session.messages)) }
    } catch (error) {
      endTurn(session, 'failed')
      if (turn.signal.aborted) this.#emitCancelled(session)
      else this.#reportFailure(session, error, now() - startedAt)
      return
    } finally {
      this.#save(session)
      if (this.#isCurrent(session)) afterTurn({ session, prompt: prompt.text })
    }
  }

  #beginTurn(session: MainChatSession, prompt: Prompt, chosenModel: string | null, activeModel: string): LoopTurn {
    const abortController = new AbortController()
    session.isRunning = true
    session.status = 'running'
    session.abortController = abortController
    session.activeRequestId = prompt.requestId || randomUUID()
    session.model = chosenModel
    session.projectPath = prompt.projectPath || session.projectPath
    session.assistantMode = prompt.assistantMode ?? session.assistantMode
    let isSaved = true
    return {
      session,
      activeModel,
      costUsd: 0,
      externalContext: prompt.externalContext ? { ...prompt.externalContext } : this.#externalContext,
      signal: abortController.signal,
      emitEvent: (event) => {
        if (event.type === 'text_chunk') session.answerSoFar += event.text
        if (event.type === 'task_update') session.answerSoFar = ''
        if (event.type === 'tool_call') prompt.onToolCall?.()
        this.#emit(session, event)
      },
      save: () => {
        const failure = this.#save(session)
        if (failure && isSaved) {
          const text = `\n[This conversation could not be saved on this computer: ${plainFailure(failure)}]\n`
          this.#emit(session, { type: 'text_chunk', text })
        }
        isSaved = !failure
      },
    }
  }

  // ---- how a turn reports

  #emitCancelled(session: MainChatSession) {
    const sessionId = session.conversationId
    this.#emit(session, { type: 'error', message: 'Cancelled', isError: false, sessionId })
  }

  #reportFailure(session: MainChatSession, error: unknown, elapsedMs: number) {
    const { log, logError, pushToOverlay } = this.#dependencies
    const { tabId, conversationId: sessionId } = session
    logError('TarvioEngine sendMessage', error)
    const status = isRecord(error) && isNumber(error['status']) ? ` (${error['status']})` : ''
    log(`error[${tabId}]: ${errorMessage(error)}${status}`)
    if (!this.#isCurrent(session)) return
    const message = toFriendlyErrorMessage(error)
    this.#emit(session, { type: 'error', message, isError: true, sessionId })
    pushToOverlay('tarvio:enriched-error', tabId, {
      message,
      stderrTail: [],
      exitCode: null,
      elapsedMs,
      toolCallCount: 0,
    })
  }

  #emitSessionInit(session: MainChatSession, isWarmup: boolean) {
    this.#emit(session, {
      type: 'session_init',
      sessionId: session.conversationId,
      tools: this.#dependencies.tools.getToolsForSession(session).map(({ name }) => name),
      model: session.model ?? 'auto',
      mcpServers: [],
      skills: [],
      version: 'openai-chat-completions',
      isWarmup,
    })
  }

  /** What is left of a conversation that the tab no longer shows stays unheard. */
  #emit(session: MainChatSession, event: NormalizedEvent) {
    if (this.#isCurrent(session)) this.#dependencies.pushToOverlay('tarvio:event', session.tabId, event)
  }

  // ---- the conversations of the tabs

  #isCurrent(session: MainChatSession): boolean {
    return this.#sessions.get(session.tabId) === session
  }

  /** Two tabs with the same file would overwrite each other's messages, so the second one goes on in a file of its own. */
  #isOpen(conversationId: string): boolean {
    return this.#sessions.values().some((session) => session.conversationId === conversationId)
  }

  #openSession(tabId: string): MainChatSession {
    const existing = this.#sessions.get(tabId)
    if (existing) return existing
    const session = this.#newSession(tabId)
    this.#sessions.set(tabId, session)
    return session
  }

  #newSession(tabId: string): MainChatSession {
    return {
      tabId,
      conversationId: this.#canNameConversation(tabId) ? tabId : randomUUID(),
      createdAt: this.#dependencies.now(),
      messages: [],
      status: 'idle',
      isRunning: false,
      abortController: null,
      closed: new AbortController(),
      activeRequestId: null,
      answerSoFar: '',
      projectPath: null,
      model: null,
      assistantMode: 'chat',
      connectedConnectors: [],
    }
  }

  /** A reopened tab finds its first conversation by its own id. Later ones do not write over that. */
  #canNameConversation(tabId: string): boolean {
    return !tabId.startsWith(EXTERNAL_TAB) && !this.#persistence?.holdsSession(tabId)
  }

  /** Ends whatever runs in it at once; a tool that takes its time is no longer heard afterwards. */
  #dismiss(session: MainChatSession) {
    session.abortController?.abort()
    session.closed.abort()
    if (session.isRunning) this.#emitCancelled(session)
    this.#save(session)
    this.#sessions.delete(session.tabId)
  }

  /** Answers why the conversation could not be stored, and nothing when it was. */
  #save(session: MainChatSession): string | undefined {
    const { now, log } = this.#dependencies
    const { conversationId: sessionId, projectPath, createdAt, model, messages } = session
    if (!this.#persistence || messages.length === 0 || !this.#isCurrent(session)) return
    try {
      this.#persistence.saveSession({ sessionId, projectPath, createdAt, updatedAt: now(), model, messages })
      return
    } catch (error) {
      log(`session ${sessionId} not saved: ${errorMessage(error)}`)
      return errorMessage(error)
    }
  }
}

function endTurn(session: MainChatSession, status: MainChatSession['status']) {
  session.status = status
  session.isRunning = false
  session.abortController = null
  session.activeRequestId = null
  session.answerSoFar = ''
}
