/**
 * Presses, fills and reads elements of other programs. The helper program is started by the first run that needs it and stays
 * until the app quits. Made with a `HelperConversation` called "AX bridge" that launches `accessibility-actions`.
 */
import type { AxBridge, AxBridgeReply, ElementQuery, SeenElement } from '../desktop/elements.ts'
import type { HelperConversation } from './helper-conversation.ts'

export type ActionRequest = { appPid: number } & (
  | ({ action: 'click' | 'focus' | 'getState'; elementId?: string } & ElementQuery)
  | ({ action: 'setValue'; elementId: string; value: string } & SeenElement)
  | { action: 'getFocusedState' }
  | { action: 'clickAtPosition'; x: number; y: number }
)

/**
 * Turns each call into one request to the helper program. It holds no state of its own beyond the
 * helper and an optional signal.
 */
export class AccessibilityBridge implements AxBridge {
  readonly #helper: HelperConversation
  readonly #signal: AbortSignal | undefined

  constructor(helper: HelperConversation, signal?: AbortSignal) {
    this.#helper = helper
    this.#signal = signal
  }

  /**
   * The new bridge shares this one's helper. Its signal takes the place of one that this bridge
   * may have; the two are not combined.
   */
  until(signal: AbortSignal): AxBridge {
    return new AccessibilityBridge(this.#helper, signal)
  }

  initialize(): Promise<void> {
    return this.#helper.start()
  }

  isAvailable(): boolean {
    return this.#helper.isReady
  }

  /**
   * An id only tells a place in the tree that was read, and another element may have moved there.
   * With `seen` the helper can compare, and it answers "stale" in place of clicking the wrong one.
   */
  click(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply> {
    return this.#send({ action: 'click', elementId, appPid, ...seen })
  }

  setValue(elementId: string, value: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply> {
    return this.#send({ action: 'setValue', elementId, value, appPid, ...seen })
  }

  focus(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply> {
    return this.#send({ action: 'focus', elementId, appPid, ...seen })
  }

  getState(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply> {
    return this.#send({ action: 'getState', elementId, appPid, ...seen })
  }

  getFocusedState(appPid: number): Promise<AxBridgeReply> {
    return this.#send({ action: 'getFocusedState', appPid })
  }

  /**
   * Without an id the helper has to search. Where several elements fit, it presses none and gives
   * their number as the reason.
   */
  clickByAttributes(query: ElementQuery, appPid: number): Promise<AxBridgeReply> {
    return this.#send({ action: 'click', appPid, ...query })
  }

  focusByAttributes(query: ElementQuery, appPid: number): Promise<AxBridgeReply> {
    return this.#send({ action: 'focus', appPid, ...query })
  }

  /**
   * May be refused with a reason, such as when something else covers the place, so the reply has
   * to be looked at.
   */
  clickAtPosition(x: number, y: number, appPid: number): Promise<AxBridgeReply> {
    return this.#send({ action: 'clickAtPosition', x, y, appPid })
  }

  /** For good. */
  close(): void {
    // This ends the helper for the bridges made by until(), too.
    this.#helper.close()
  }

  async #send(request: ActionRequest): Promise<AxBridgeReply> {
    // Once aborted, nothing more is sent. The signal also goes along to ask(), for an abort during
    // the wait.
    this.#signal?.throwIfAborted()
    const element = 'elementId' in request ? request.elementId : undefined
    const timeoutMessage = `AX command timeout: ${request.action} on ${element}`
    return (await this.#helper.ask(request, timeoutMessage, this.#signal)) as AxBridgeReply
  }
}
