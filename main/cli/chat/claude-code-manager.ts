/** The chat tabs that Claude Code serves, each with a session of its own. */
import { randomUUID } from 'node:crypto'
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import { PROCEED_WITH_PLAN } from '../../../window-bridge/cli-sessions.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { cutText } from '../../cut-text.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { CliSessions } from '../../services/cli-services.ts'
import { claudeEnvironment } from '../claude-environment.ts'
import { withContext } from '../file-references.ts'
import { type CliMcpConfig, MAIN_CHAT_MCP_IDENTITY } from '../mcp-config.ts'
import { ClaudeTranslator } from '../output/claude-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { buildCliBrainPrompt } from '../prompts/cli-brain-prompt.ts'
import { readSentPrompt } from '../prompts/sent-prompt.ts'
import { priorConversation } from '../prompts/silent-context.ts'
import { describeGitContext, readProjectName } from '../prompts/working-folder.ts'
import { ClaudeCodeSession, claudeStreamArguments, cutOff, OWN_AGENT_TOOLS } from './claude-code-session.ts'
import type { ClaudeContext } from './claude-context.ts'
import { noteClaudeStart } from './claude-spawn-log.ts'
import { Exchange, type ExchangeDependencies } from './exchange.ts'
import { KnownConversation } from './known-conversation.ts'
import { resolveFolder } from './resolve-folder.ts'
import type { CliSendOptions } from './send-options.ts'
import type { TabPacers } from './tab-pacers.ts'
import { withoutUntrustedSettings } from './untrusted-folder.ts'

const DISALLOWED_TOOLS = ['mcp__chrome__*', 'mcp__claude-in-chrome__*', 'Task', ...OWN_AGENT_TOOLS]
const NOTES_RECALLED = 4
const TASKS_TOLD = 5
const TASK_LENGTH = 150
const LOGGED_LENGTH = 80
const SCREEN_CONTROL_TOOL = /^mcp__computer-use__|^control_computer$|__control_computer$/

/** The pages' names for what Claude Code may do without asking, and its own. */
const PERMISSION_MODES: Record<string, string> = {
  ask: 'default',
  'accept-edits': 'acceptEdits',
  bypass: 'bypassPermissions',
}

export type ClaudeStart = {
  tabId: string
  folder?: string
  /** What was said in the tab so far. */
  digest?: string
  /** Those in it, and the one that follows. */
  prompts?: string[]
  model?: string
  permissionMode?: string
}

type Dependencies = ExchangeDependencies & {
  programs: LocalPrograms
  cliProcesses: CliProcesses
  cliMcpConfig: CliMcpConfig
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  context: ClaudeContext
  pacers: TabPacers
  pushToOverlay: PushToPages
  getConnectedServices: () => string
  getBrowserExamples: () => string
  environment: NodeJS.ProcessEnv
  homeFolder: string
  /** A file that tells how each session was started. */
  spawnLog: string
}

type Tab = {
  folder: string
  permissionMode: string
  /** Claude Code can be told so later only when that was allowed at its start. */
  mayStopAsking: boolean
  model: string | undefined
  digest: string
  prompts: string[]
  known: KnownConversation
  /** Answers why the session could not begin. */
  started: Promise<string | undefined>
  /** Absent while it is being started. */
  session?: ClaudeCodeSession
  /** By which Claude Code knows the conversation. */
  conversation: string | undefined
  /** Since the session began, a service was connected or disconnected, or the proxy changed. It hears of both only then. */
  hasOldTools?: boolean
  /** In which the session works by now. */
  liveMode: string
  exchange?: Exchange
  /** Short summaries, oldest first. */
  recentTasks: string[]
  /** The turn only has to end: what the user says of its plan may come before that. */
  hasProposedPlan?: boolean
  sendAfterPlan?: () => void
}

export class ClaudeCodeManager implements CliSessions {
  readonly #dependencies: Dependencies
  readonly #tabs = new Map<string, Tab>()
  /** In which each tab worked last when it was not planning. */
  readonly #workingModes = new Map<string, string>()
  /** Their conversations go on with the next message. */
  readonly #interrupted = new Map<string, Tab>()
  #hasLoggedScreenControl = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- the sessions of the tabs

  /** Answers "reuse" when the tab's session goes on. It may take a message as soon as this has answered. */
  async startSession(start: ClaudeStart): Promise<{ sessionId: string } | { error: string }> {
    const { tabId, digest = '', prompts = [], model } = start
    const { log } = this.#dependencies
    const folder = resolveFolder(start.folder, this.#dependencies.homeFolder)
    const permissionMode = PERMISSION_MODES[start.permissionMode || 'bypass'] ?? start.permissionMode!
    if (permissionMode !== 'plan') this.#workingModes.set(tabId, permissionMode)

    const current = this.#tabs.get(tabId)
    const lives = current && (!current.session || current.session.isAlive)
    const mayWorkSo = permissionMode !== 'bypassPermissions' || current?.mayStopAsking
    if (lives && current.folder === folder && mayWorkSo) {
      const error = await current.started
      if (error) return { error }
      Object.assign(current, { digest, prompts, permissionMode })
      if (model && model !== current.model) current.session?.setModel(model)
      current.model = model || current.model
      if (current.hasOldTools && current.session?.mayEnd) {
        const error = await this.#renewTools(tabId, current)
        if (error) return { error }
      }
      log(`Reusing existing session for tab=${tabId}`)
      return { sessionId: 'reuse' }
    }
    if (current && lives) {
      const isMoved = current.folder !== folder
      const change = isMoved
        ? `cwd changed ${current.folder} → ${folder}`
        : `perm changed ${current.permissionMode} → ${permissionMode}`
      log(`${change}, destroying stale Claude Code session for tab=${tabId}`)
    }
    const earlier = lives ? current : this.#interrupted.get(tabId)
    const { conversation, known } = (earlier?.folder === folder && earlier) || {}
    this.endSession(tabId)

    const tab: Tab = {
      conversation,
      folder,
      permissionMode,
      mayStopAsking: this.#workingModes.get(tabId) === 'bypassPermissions',
      model,
      digest,
      prompts,
      known: (conversation && known) || new KnownConversation(prompts),
      started: Promise.resolve(undefined),
      liveMode: permissionMode,
      recentTasks: [],
    }
    this.#tabs.set(tabId, tab)
    const error = await this.#start(tabId, tab)
    if (error) return { error }
    const sessionId = randomUUID()
    log(`Session created with sessionId=${sessionId}`)
    return { sessionId }
  }

  interrupt(tabId: string): void {
    const tab = this.#tabs.get(tabId)
    this.endSession(tabId)
    if (tab) this.#interrupted.set(tabId, tab)
  }

  endSession(tabId: string): void {
    this.#interrupted.delete(tabId)
    const tab = this.#tabs.get(tabId)
    if (!tab) return
    this.#dependencies.log(`Destroying active session for tab=${tabId}`)
    this.#tabs.delete(tabId)
    tab.session?.destroy()
    this.#dependencies.pacers.dispose(tabId)
  }

  endAllSessions(): void {
    for (const tabId of this.#tabs.keys()) this.endSession(tabId)
  }

  resetForAccountProfile(): void {
    this.endAllSessions()
    this.#interrupted.clear()
    this.#workingModes.clear()
    this.#dependencies.notes.leaveAccount()
  }

  /** Sessions that live get the new tools with their next message. */
  notifyConnectorStateChanged(): void {
    for (const tab of this.#tabs.values()) tab.hasOldTools = true
    this.#writeMcpConfig()
  }

  /** Also while it is being started, so that it can be stopped. */
  hasRunningSession(tabId: string): boolean {
    const tab = this.#tabs.get(tabId)
    return tab !== undefined && (!tab.session || tab.session.isAlive)
  }

  isAnswering(tabId: string): boolean {
    return this.#tabs.get(tabId)?.session?.isAnswering ?? false
  }

  /** Of a tab, or of any. */
  isActive(tabId?: string): boolean {
    return tabId === undefined ? this.findIdleTabId() !== undefined : this.#tabs.get(tabId)?.session?.isAlive === true
  }

  /** The first tab that could take a message. It may turn out to be busy. */
  findIdleTabId(): string | undefined {
    return Array.from(this.#tabs.keys()).find((tabId) => this.isActive(tabId))
  }

  // ---- messages

  /** False, and nothing has happened, when the tab has no live session or is being answered. */
  sendMessage(prompt: string, tabId: string, options: CliSendOptions = {}): boolean {
    const { log } = this.#dependencies
    const tab = this.#tabs.get(tabId)
    const session = tab?.session
    if (!tab || !session?.isAlive) {
      log(`sendMessage called but no active session for tab=${tabId}`)
      return false
    }
    if (session.isAnswering) {
      if (!tab.hasProposedPlan || tab.sendAfterPlan) return false
      tab.sendAfterPlan = () => this.sendMessage(prompt, tabId, options)
      return true
    }
    const { text } = readSentPrompt(prompt)
    log(`Forwarding message to session tab=${tabId}: ${shortened(text, LOGGED_LENGTH)}`)

    const isApproval = text === PROCEED_WITH_PLAN
    if (isApproval) tab.liveMode = 'plan' // which Claude Code may have begun by itself
    this.#workIn(tab, isApproval ? (this.#workingModes.get(tabId) ?? 'default') : tab.permissionMode)
    const isFromPage = !isApproval && options.memoryInput === undefined
    const news = isFromPage ? priorConversation(tab.known.takeNews(tab.digest, tab.prompts)) : ''
    tab.exchange = new Exchange(this.#dependencies, { ...options, tabId, prompt })
    const message = this.#dependencies.context
      .build(text, tab.recentTasks)
      .catch(() => '')
      // What another model gives it to do may quote a page or a mail.
      .then((context) => (isFromPage ? withContext(prompt, context, news) : withContext('', context, prompt)))
    return session.send(message)
  }

  /** Whether the answer has reached Claude Code. */
  answerQuestion(tabId: string, questionId: string, isAllowed: boolean): boolean {
    return this.#tabs.get(tabId)?.session?.answerQuestion(questionId, isAllowed) ?? false
  }

  questionsOf(tabId: string): EventOfType<'permission_request'>[] {
    return this.#tabs.get(tabId)?.session?.questions ?? []
  }

  /** The conversation goes on in another process. */
  #renewTools(tabId: string, tab: Tab): Promise<string | undefined> {
    this.#dependencies.log(`Connected services or the proxy changed, starting the session of tab=${tabId} anew`)
    tab.session?.destroy()
    delete tab.session
    Object.assign(tab, { hasOldTools: false, liveMode: tab.permissionMode })
    return this.#start(tabId, tab)
  }

  /** A tab whose session does not begin is forgotten, so that the next message tries anew. */
  async #start(tabId: string, tab: Tab): Promise<string | undefined> {
    tab.started = this.#begin(tabId, tab).catch(errorMessage)
    const error = await tab.started
    if (!error) return undefined
    this.#dependencies.log(`Session error: ${error}`)
    if (this.#tabs.get(tabId) === tab) this.#tabs.delete(tabId)
    return error
  }

  #workIn(tab: Tab, mode: string) {
    if (tab.liveMode !== mode) tab.session?.setPermissionMode(mode)
    tab.liveMode = mode
  }

  async #begin(tabId: string, tab: Tab): Promise<string | undefined> {
    const { programs, notes, getConnectedServices, getBrowserExamples, environment, spawnLog, log } = this.#dependencies
    const [program, gitContext, projectName] = await Promise.all([
      programs.findWithLoginShell('claude'),
      describeGitContext(programs, tab.folder),
      readProjectName(tab.folder),
    ])
    if (this.#tabs.get(tabId) !== tab) return undefined // it was ended meanwhile
    if (!program) return 'Claude setup is still finishing in Tarvio.'
    const restrictions = withoutUntrustedSettings(tab.folder, this.#dependencies)
    const brain = {
      workingFolder: tab.folder,
      projectName,
      gitContext,
      isTrusted: restrictions.length === 0,
      conversation: tab.digest,
      recalledMemories: notes.recall(tab.digest.slice(0, 200) || tab.folder, NOTES_RECALLED),
      connectedServices: getConnectedServices(),
      browserExamples: getBrowserExamples(),
    }
    const systemPrompt = buildCliBrainPrompt(brain, { platform: process.platform, environment })
    const args = [...this.#argumentsFor(tab, systemPrompt), ...restrictions]
    const environmentOfTab = { ...claudeEnvironment(), TARVIO_CHAT_TAB_ID: tabId }
    const command = { program, folder: tab.folder, args, environment: environmentOfTab }
    const session = new ClaudeCodeSession({
      startProcess: (readers) => this.#dependencies.cliProcesses.start('claude-code-session', command, readers),
      createTranslator: () => inParagraphs(new ClaudeTranslator({ forTab: true })),
      onEvent: (event) => this.#handle(tabId, tab, event),
      onErrorLine: (line) => log(`stderr: ${line}`),
      describeEnd: (end, { isAtWork }) => (isAtWork ? [cutOff(end)] : []),
    })
    tab.session = session
    noteClaudeStart(spawnLog, command).catch(() => {}) // it only helps to find faults
    return session.start()
  }

  #argumentsFor({ permissionMode, mayStopAsking, model, conversation }: Tab, systemPrompt: string): string[] {
    return [
      ...claudeStreamArguments(DISALLOWED_TOOLS),
      ...(conversation ? ['--resume', conversation] : []),
      ...(model ? ['--model', model] : []),
      ...['--permission-mode', permissionMode],
      ...(mayStopAsking && permissionMode !== 'bypassPermissions' ? ['--allow-dangerously-skip-permissions'] : []),
      ...['--append-system-prompt', systemPrompt],
      ...['--mcp-config', this.#writeMcpConfig()],
    ]
  }

  #writeMcpConfig(): string {
    const { cliMcpConfig, accounts } = this.#dependencies
    return cliMcpConfig.writeClaudeMcpConfig(accounts.getAccountUserDataRoot(), MAIN_CHAT_MCP_IDENTITY)
  }

  #handle(tabId: string, tab: Tab, event: NormalizedEvent) {
    const { pacers, pushToOverlay, log } = this.#dependencies
    const { exchange } = tab
    // Until it has said something, it has perhaps kept nothing of the conversation.
    if (event.type !== 'session_init') tab.conversation = tab.session?.conversation ?? tab.conversation
    if (event.type === 'error') {
      log(`Session error: ${event.message}`)
      tab.known.forgetLatest()
    }
    if (event.type === 'session_init') {
      this.#logScreenControl(event.tools)
      if (!exchange) pushToOverlay('tarvio:tab-status-change', tabId, 'running') // so that it can be stopped
    }
    exchange?.add(event)
    if (event.type === 'task_complete') {
      const summary = event.result || exchange?.answer
      if (summary) tab.recentTasks = [...tab.recentTasks, cutText(summary, TASK_LENGTH)].slice(-TASKS_TOLD)
    }
    if (event.type === 'task_complete' || event.type === 'error') {
      tab.exchange = undefined
      const trace = exchange?.finish(event)
      if (trace) pacers.push(tabId, trace)
    }
    if (event.type === 'plan_proposed') tab.hasProposedPlan = true
    const { sendAfterPlan } = tab
    const isOver = event.type === 'task_complete' || event.type === 'error' || event.type === 'session_dead'
    if (isOver) Object.assign(tab, { hasProposedPlan: false, sendAfterPlan: undefined })
    // For the page, the tab has been at work on the next message since that was sent.
    if (!sendAfterPlan || event.type !== 'task_complete') pacers.push(tabId, event)
    if (isOver) sendAfterPlan?.()
  }

  #logScreenControl(tools: string[]) {
    if (this.#hasLoggedScreenControl) return
    this.#hasLoggedScreenControl = true
    const isAvailable = tools.some((tool) => SCREEN_CONTROL_TOOL.test(tool))
    this.#dependencies.log(
      `Computer-use detection: ${isAvailable ? 'available' : 'not available'} (${tools.length} tools)`,
    )
  }
}

function shortened(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length)}...` : text
}
