/*
 * Sorts a failure into a code by searching its message for telltale words, and hands back both, so
 * that the pages can react to the code and show the message.
 */
import type { BridgeErrorCode, BridgeErrorRecord } from '../../../window-bridge/browser.ts'
import { errorMessage } from '../../../window-bridge/result.ts'

/** The first that fits counts. */
const SIGNS: [RegExp, BridgeErrorCode][] = [
  [/not connected|disconnected/, 'BRIDGE_DISCONNECTED'],
  [/timed out|timeout/, 'TIMEOUT'],
  [/not found|No tab/, 'TAB_NOT_FOUND'],
  [/permission|Permission/, 'PERMISSION_DENIED'],
  [/capture|screenshot/, 'CAPTURE_FAILED'],
  [/suspended/, 'EXTENSION_SUSPENDED'],
]

/** Tells the pages what kind of failure it was. */
export function toBridgeError(failure: unknown, otherwise: BridgeErrorCode = 'BRIDGE_DISCONNECTED'): BridgeErrorRecord {
  const error = errorMessage(failure)
  // "Tab not found: timed out" gives TIMEOUT, whose sign stands earlier.
  return { error, code: SIGNS.find(([sign]) => sign.test(error))?.[1] ?? otherwise }
}
