/** The chat tabs of a coding CLI that runs once for each message and then ends. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { InterruptibleCliSessions } from '../../services/cli-services.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { readSentPrompt } from '../prompts/sent-prompt.ts'
import { Exchange, type ExchangeDependencies } from './exchange.ts'
import { KnownConversation } from './known-conversation.ts'
import type { Conversation, MessageEnd, MessageProgram } from './message-program.ts'
import { MessageRun } from './message-run.ts'
import { resolveFolder } from './resolve-folder.ts'
import type { CliSendOptions } from './send-options.ts'
import type { TabPacers } from './tab-pacers.ts'

export type SendReply = true | { ok: false; reason: 'not_installed' | 'busy' | 'no_auth' }

type Dependencies = ExchangeDependencies & {
  programs: LocalPrograms
  cliProcesses: CliProcesses
  pacers: TabPacers
  homeFolder: string
}

type Tab = Omit<Conversation, 'tabId' | 'digest' | 'news'> & {
  /** As the pages have told it for the next message. */
  digest?: string
  prompts: string[]
  known: KnownConversation
  /** At work: the tab takes no other message. */
  run: MessageRun | null
  /** Whose events belong to the tab. A run that was stopped may tell its end, unless the tab has gone on by then. */
  heard: MessageRun | null
}

export class MessageSessions implements InterruptibleCliSessions {
  readonly #program: MessageProgram
  readonly #dependencies: Dependencies
  readonly #tabs = new Map<string, Tab>()
  /** When it was last looked for. */
  #isInstalled = false

  constructor(program: MessageProgram, dependencies: Dependencies) {
    this.#program = program
    this.#dependencies = dependencies
  }

  // ---- the tabs

  /** What is not given stays as it was. */
  startSession(
    tabId: string,
    given: { digest?: string; prompts?: string[]; folder?: string; model?: string },
  ): { success: true } {
    const { homeFolder, log } = this.#dependencies
    const tab = this.#tabOf(tabId)
    if (!tab.run) tab.heard = null
    tab.digest = given.digest ?? tab.digest
    tab.prompts = given.prompts ?? tab.prompts
    const folder = given.folder === undefined ? tab.folder : resolveFolder(given.folder, homeFolder)
    const model = given.model === undefined ? tab.model : given.model || undefined
    const isAnother = folder !== tab.folder || (this.#program.bindsModel && model !== tab.model)
    if (isAnother && tab.id) {
      log(`folder or model changed, resetting ${this.#program.title} session for tab=${tabId}`)
      this.interrupt(tabId)
      tab.id = null
    }
    Object.assign(tab, { folder, model })
    return { success: true }
  }

  interrupt(tabId: string): void {
    const tab = this.#tabs.get(tabId)
    if (!tab?.run) return
    this.#dependencies.log(`interrupt: killing active ${this.#program.name} process tab=${tabId}`)
    tab.run.stop()
    if (!tab.run.exchange.answer) tab.known.forgetLatest() // Gemini keeps no prompt that it has not begun to answer
    tab.run = null
    this.#dependencies.pacers.flush(tabId) // behind the end of the run, it would be an answer of its own
  }

  endSession(tabId: string): void {
    this.#dependencies.pacers.dispose(tabId)
    this.interrupt(tabId)
    this.#tabs.delete(tabId)
  }

  endAllSessions(): void {
    for (const tabId of this.#tabs.keys()) this.endSession(tabId)
  }

  resetForAccountProfile(): void {
    this.endAllSessions()
    this.#dependencies.notes.leaveAccount()
    this.#program.leaveAccount?.()
  }

  notifyConnectorStateChanged(): void {
    this.#program.notifyConnectorStateChanged?.()
  }

  hasRunningSession(tabId: string): boolean {
    return Boolean(this.#tabs.get(tabId)?.run)
  }

  /** Whether a tab, or any, could take a message. */
  isActive(tabId?: string): boolean {
    if (!this.#isInstalled) return false
    if (tabId !== undefined) return !this.hasRunningSession(tabId)
    return this.#tabs.size === 0 || this.findIdleTabId() !== undefined
  }

  /** `askingTabId` is answered by another model just now. */
  findIdleTabId(askingTabId?: string): string | undefined {
    return Array.from(this.#tabs.keys()).find((tabId) => tabId !== askingTabId && !this.hasRunningSession(tabId))
  }

  // ---- messages

  /** Answers when the message was taken or refused. */
  async sendMessage(prompt: string, tabId: string, options: CliSendOptions = {}): Promise<SendReply> {
    const { programs, cliProcesses, log } = this.#dependencies
    const tab = this.#tabOf(tabId)
    if (tab.run) return this.#refuse(tabId, 'busy')
    const run: MessageRun = new MessageRun({
      program: this.#program,
      cliProcesses,
      exchange: new Exchange(this.#dependencies, { ...options, tabId, prompt }),
      onEvent: (event) => this.#tell(tabId, run, event),
      onConversation: (id) => {
        if (tab.run === run) tab.id = id
      },
      log,
    })
    tab.run = run
    tab.heard = run

    const path = await programs.findWithLoginShell(this.#program.name)
    this.#isInstalled = path !== null
    if (!path || !this.#program.canSignIn()) {
      if (tab.run === run) tab.run = null
      return this.#refuse(tabId, path ? 'no_auth' : 'not_installed')
    }
    const { digest = '' } = tab
    if (!tab.id) tab.known = new KnownConversation(tab.prompts)
    const news = tab.digest === undefined ? '' : tab.known.takeNews(digest, tab.prompts)
    tab.digest = undefined
    run
      .answer(path, { ...tab, tabId, digest, news }, readSentPrompt(prompt), options)
      .then((end) => end && this.#finish(tabId, tab, run, end))
    return true
  }

  #refuse(tabId: string, reason: 'not_installed' | 'busy' | 'no_auth'): SendReply {
    this.#dependencies.log(`sendMessage refused: ${reason} tab=${tabId}`)
    return { ok: false, reason }
  }

  #finish(tabId: string, tab: Tab, run: MessageRun, end: MessageEnd) {
    if (tab.run === run) tab.run = null
    if (end.type === 'error') {
      this.#dependencies.log(`run error: ${end.message}`)
      tab.known.forgetLatest()
    }
    const trace = run.exchange.finish(end)
    if (trace) this.#tell(tabId, run, trace)
    this.#tell(tabId, run, end)
  }

  #tell(tabId: string, run: MessageRun, event: NormalizedEvent) {
    if (this.#tabs.get(tabId)?.heard === run) this.#dependencies.pacers.push(tabId, event)
  }

  #tabOf(tabId: string): Tab {
    const known = this.#tabs.get(tabId)
    if (known) return known
    const tab = {
      id: null,
      folder: this.#dependencies.homeFolder,
      prompts: [],
      known: new KnownConversation([]),
      run: null,
      heard: null,
    }
    this.#tabs.set(tabId, tab)
    return tab
  }
}
