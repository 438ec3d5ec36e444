/** What one tool call works with. Everything in it refuses to go on once the call's signal is aborted. */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Log } from '../../app/log.ts'
import type { BrowserSession } from '../browser/browser-session.ts'
import type { ExtractBrowserDom } from '../browser/dom-extraction.ts'
import type { DesktopInput, DesktopScreen, DesktopWindows } from '../desktop/desktop.ts'
import type { AxBridge, AxBridgeReply } from '../desktop/elements.ts'
import type { AutomationSafety } from '../safety/automation-safety.ts'
import type { CuaAction, CuaActionContext, CuaActionResult } from './cua-action.ts'

const RAISE_DELAY_MS = 200

export type ActionDependencies = {
  input: DesktopInput
  screen: DesktopScreen
  windows: DesktopWindows
  bridge: AxBridge
  safety: Pick<AutomationSafety, 'notifyExpectedEscape' | 'checkAppAllowlist'>
  browser: BrowserSession
  extractBrowserDom: ExtractBrowserDom
  log: Log
}

/** Those of the program that the model's tree was read from. */
export type ReachableElements = { bridge: AxBridge; appPid: number }
type BridgeAnswer = AxBridgeReply & { isUnanswered?: boolean }

export class ActionRun {
  readonly context: CuaActionContext
  readonly desktop: ActionDependencies
  readonly input: DesktopInput
  readonly #startedAt = performance.now()

  constructor(desktop: ActionDependencies, context: CuaActionContext) {
    this.desktop = desktop
    this.context = context
    this.input = desktop.input.until(context.signal)
  }

  /** null where only pointer and keys are left. */
  get elements(): ReachableElements | null {
    const { bridge } = this.desktop
    const { appPid, signal } = this.context
    return appPid !== null && bridge.isAvailable() ? { bridge: bridge.until(signal), appPid } : null
  }

  get tierMs(): number {
    return Math.round(performance.now() - this.#startedAt)
  }

  /** The end of most answers. */
  get took(): string {
    return `(${this.tierMs}ms)`
  }

  log(message: string): void {
    this.desktop.log('cua', message)
  }

  async pause(ms: number): Promise<void> {
    const { signal } = this.context
    await wait(ms, undefined, { signal }).catch(() => signal.throwIfAborted())
  }

  /** Brings a program to the front, and gives it the keyboard. */
  async raise(pid: number): Promise<void> {
    this.context.signal.throwIfAborted()
    await this.desktop.windows.focusProcessByPid(pid)
    await this.pause(RAISE_DELAY_MS)
  }

  /** A bridge that has broken down answers like one that can't do it: pointer and keys remain. */
  async ask(question: Promise<AxBridgeReply>): Promise<BridgeAnswer> {
    try {
      return await question
    } catch (error) {
      this.context.signal.throwIfAborted()
      return { success: false, reason: errorMessage(error), isUnanswered: true }
    }
  }

  /** An unanswered press may have been done all the same, so no click follows it: a message would be sent twice. */
  async press(question: Promise<AxBridgeReply>): Promise<BridgeAnswer> {
    const answer = await this.ask(question)
    if (answer.isUnanswered && /timeout|crashed/.test(answer.reason ?? '')) {
      throw new Error('it was pressed, but the program has not answered. Look at the screen before you try again.')
    }
    return answer
  }
}

export function succeeded(message: string, action: CuaAction): CuaActionResult {
  return { success: true, message, action }
}

export function failed(message: string, action: CuaAction): CuaActionResult {
  return { success: false, message, action }
}

/** What is recorded of tools that only look. */
export const NO_ACTION: CuaAction = { type: 'wait', ms: 0 }
