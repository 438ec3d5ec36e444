/** What may be at work for a chat tab lies in several places: the engine, the coding CLIs and the control of the desktop. */
import type { EventOfType, StopAutomationResult, TabHealthReport } from '../../window-bridge/chat.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import type { AutomationSafety } from '../computer-use/safety/automation-safety.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { OrbGeneration } from '../extensions/orbs/orb-generation.ts'
import type { CliSessions, InterruptibleCliSessions } from '../services/cli-services.ts'
import type { Attempt } from './attempt.ts'

/** A coding CLI that is ended reports nothing itself. */
const INTERRUPTED: EventOfType<'task_complete'> = {
  type: 'task_complete',
  result: 'Interrupted',
  costUsd: 0,
  durationMs: 0,
  numTurns: 0,
  usage: {},
  sessionId: '',
}

type Sessions = Pick<CliSessions, 'hasRunningSession' | 'endSession'>
/** Claude Code lives on between two answers, and asks the user before it does something. */
type AskingSessions = Sessions & {
  isAnswering(tabId: string): boolean
  questionsOf(tabId: string): EventOfType<'permission_request'>[]
  answerQuestion(tabId: string, questionId: string, isAllowed: boolean): boolean
}
type InterruptibleSessions = Sessions & Pick<InterruptibleCliSessions, 'interrupt'>

type CliChats = {
  claudeCodeManager: AskingSessions & InterruptibleSessions
  codexManager: InterruptibleSessions
  geminiManager: InterruptibleSessions
  ollamaClaudeBridge: AskingSessions
}

type Dependencies = CliChats & {
  tarvioEngine: Pick<TarvioEngine, 'abort' | 'abortAll' | 'getHealth'>
  orbGeneration: Pick<OrbGeneration, 'endOrder'>
  desktopSafety: Pick<AutomationSafety, 'stopAllAutomation'>
  desktopController: Pick<DesktopController, 'getComputerUseDispatcher'>
  pushToOverlay: PushToPages
  attempt: Attempt
}

export class TabWork {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** `channelKey` names the page's request in the log. */
  async stopTab(tabId: string, channelKey: 'STOP_TAB' | 'ABORT'): Promise<void> {
    const { tarvioEngine, orbGeneration, desktopController, pushToOverlay, attempt, ...clis } = this.#dependencies
    tarvioEngine.abort(tabId)
    orbGeneration.endOrder(tabId)
    await attempt(`[computer-use] abort on ${channelKey} failed`, () =>
      desktopController.getComputerUseDispatcher()?.abortCurrent(),
    )

    let isInterrupted = false
    const stop = (sessions: Sessions, end: () => void) =>
      attempt(`[main] a coding CLI of tab ${tabId} was not stopped`, () => {
        if (!sessions.hasRunningSession(tabId)) return
        end()
        isInterrupted = true
      })
    await stop(clis.claudeCodeManager, () => clis.claudeCodeManager.interrupt(tabId))
    await stop(clis.ollamaClaudeBridge, () => clis.ollamaClaudeBridge.endSession(tabId))
    await stop(clis.codexManager, () => clis.codexManager.interrupt(tabId))
    await stop(clis.geminiManager, () => clis.geminiManager.interrupt(tabId))
    if (isInterrupted) pushToOverlay('tarvio:event', tabId, INTERRUPTED)
  }

  /** The engine's report, with the tabs in which a coding CLI is at work. */
  getHealth(): TabHealthReport {
    const { tabs, ...report } = this.#dependencies.tarvioEngine.getHealth()
    const shown = tabs.map((tab) =>
      isCliAtWork(this.#dependencies, tab.tabId) ? { ...tab, status: 'running' as const, alive: true } : tab,
    )
    return { ...report, tabs: shown }
  }

  /** For a page that was loaded anew, while a coding CLI waits for the user's answer. */
  repeatQuestions(tabId: string): void {
    const { claudeCodeManager, ollamaClaudeBridge, pushToOverlay } = this.#dependencies
    for (const question of [claudeCodeManager, ollamaClaudeBridge].flatMap((asker) => asker.questionsOf(tabId))) {
      pushToOverlay('tarvio:event', tabId, question)
    }
  }

  /** Whether the answer has reached the one who asked. */
  answerQuestion(tabId: string, questionId: string, isAllowed: boolean): boolean {
    const { claudeCodeManager, ollamaClaudeBridge } = this.#dependencies
    return [claudeCodeManager, ollamaClaudeBridge].some((asker) => asker.answerQuestion(tabId, questionId, isAllowed))
  }

  /** Also forgets what the coding CLIs know of the tab. */
  async endCliSessions(tabId: string): Promise<void> {
    const { claudeCodeManager, ollamaClaudeBridge, codexManager, geminiManager, attempt } = this.#dependencies
    for (const sessions of [claudeCodeManager, ollamaClaudeBridge, codexManager, geminiManager]) {
      await attempt(`[main] a coding CLI of tab ${tabId} was not ended`, () => sessions.endSession(tabId))
    }
  }

  async stopAutomation(): Promise<StopAutomationResult> {
    const { tarvioEngine, desktopSafety, desktopController, attempt } = this.#dependencies
    const stopped = { engineAborts: tarvioEngine.abortAll(), automationAborts: 0, controlComputerAborted: false }
    await attempt('[computer-use] automations were not stopped', () => {
      stopped.automationAborts = desktopSafety.stopAllAutomation('User pressed stop button')
    })
    await attempt('[computer-use] abort on STOP_AUTOMATION failed', () => {
      stopped.controlComputerAborted = desktopController.getComputerUseDispatcher()?.abortCurrent() ?? false
    })
    return { ok: true, ...stopped }
  }
}

/** Claude Code lives on between two answers; the others run only while they answer. */
export function isCliAtWork(
  { claudeCodeManager, ollamaClaudeBridge, codexManager, geminiManager }: CliChats,
  tabId: string,
): boolean {
  return (
    [claudeCodeManager, ollamaClaudeBridge].some((sessions) => sessions.isAnswering(tabId)) ||
    [codexManager, geminiManager].some((sessions) => sessions.hasRunningSession(tabId))
  )
}
