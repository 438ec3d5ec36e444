/** Runs a short script of an agent in a page and tells what it returned. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { type BrowserToolResult, fail, ok } from './action-result.ts'
import type { BrowserTab } from './browser-tab.ts'

const NETWORK_CALLS = ['fetch(', 'XMLHttpRequest', 'navigator.sendBeacon', 'postMessage']

/** So Chromium says it. It can't rule it out for all that only reads. */
const MAY_CHANGE = /^EvalError: Possible side-effect/
/** Many models write the body of a function. */
const ILLEGAL_RETURN = /^SyntaxError: Illegal return/
const ONLY_READS =
  'scripts may only read via eb_eval — use eb_click, eb_type, eb_press or eb_scroll. var, async, declared functions, closest, matches and console.log count as changes, too'
/** What such a function answers may run code later, when nothing watches it any more. It could wait for nothing here anyway. */
const ASYNC = /\basync\b/

type EvalResult = { ok: boolean; result?: unknown; error?: string; type: string }

/**
 * What holds for one look at the page only, so the answer says itself whether the script went well. It may only read: the user is
 * asked before a press that buys or deletes something, and could not be before one by a script.
 */
export async function evaluateCode(tab: BrowserTab, code: string, awaitPromise: boolean): Promise<BrowserToolResult> {
  if (!code.trim()) return fail('invalid_input', { error: 'eb_eval requires a non-empty code string.' })
  if (NETWORK_CALLS.some((call) => code.includes(call))) {
    return failed('network calls not permitted via eb_eval — use eb_navigate or eb_network_log')
  }
  if (ASYNC.test(code)) return failed(ONLY_READS)
  try {
    const inBlock = `{\n${code}\n}` // else its constants would change the page
    const value = await tab.read(inBlock, awaitPromise).catch((error) => {
      if (!ILLEGAL_RETURN.test(errorMessage(error))) throw error
      return tab.read(`(() => ${inBlock})()`, awaitPromise)
    })
    return ok({ data: toEvalResult(value) })
  } catch (error) {
    const message = errorMessage(error)
    return failed(MAY_CHANGE.test(message) ? ONLY_READS : message)
  }
}

function failed(error: string): BrowserToolResult {
  return ok({ data: { ok: false, error, type: 'undefined' } satisfies EvalResult })
}

export function toEvalResult(value: unknown): EvalResult {
  if (value === undefined) return { ok: true, type: 'undefined' }
  if (value === null) return { ok: true, result: null, type: 'null' }
  if (typeof value !== 'object') return { ok: true, result: value, type: typeof value }
  try {
    return { ok: true, result: JSON.parse(JSON.stringify(value)), type: 'object' }
  } catch {
    return { ok: false, error: 'return value not serializable', type: 'object' }
  }
}
