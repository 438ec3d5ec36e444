/** Runs a few steps of an agent in one call, and stops as soon as the page is another than the one they were meant for. */
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { readMeantArguments } from '../../model-text/meant-arguments.ts'
import { type BrowserToolResult, fail, ok } from './action-result.ts'
import { BROWSER_TOOLS } from './eb-tools.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import { isSwitchedOn } from './switches.ts'

const MIN_STEPS = 2
/**
 * The refusal in runBatch spells out both limits as text, so change them together.
 */
const MAX_STEPS = 5
const USUAL_WAIT_MS = 500
const MAX_WAIT_MS = 5_000
/**
 * As a share of the body's length before the step: 0.2 is a fifth, grown or shrunk.
 */
const MAX_UNNOTICED_CHANGE = 0.2
/**
 * From the tool's name to the action that runAction knows. Tools not listed here are refused, so a
 * batch can't contain another batch.
 */
const STEP_ACTIONS: Record<string, string> = {
  eb_click: 'click',
  eb_type: 'type',
  eb_press: 'press',
  eb_scroll: 'scroll',
}
const STEP_TOOLS = 'eb_click, eb_type, eb_press, eb_scroll, eb_wait'

type RunAction = (action: string, params: Record<string, unknown>) => Promise<BrowserToolResult>

/**
 * Steps are checked only when their turn comes: a faulty third step is refused after two have run,
 * and their results go back with the refusal.
 */
export async function runBatch(
  steps: unknown,
  session: EmbeddedBrowserSession | null,
  noBrowser: BrowserToolResult,
  runAction: RunAction,
): Promise<BrowserToolResult> {
  if (isSwitchedOn('TARVIO_DISABLE_BATCH')) {
    return fail('invalid_input', { error: 'eb_batch disabled via TARVIO_DISABLE_BATCH=1' })
  }
  if (!Array.isArray(steps) || steps.length < MIN_STEPS || steps.length > MAX_STEPS) {
    return fail('invalid_input', { error: 'eb_batch requires an `actions` array of 2–5 items' })
  }
  if (!session) return noBrowser

  const results: { index: number; tool: string; result: BrowserToolResult }[] = []
  const refuse = (error: string, index: number, invalid_tool?: string) =>
    fail('invalid_input', {
      error,
      data: {
        results,
        aborted_at: index,
        reason: 'invalid_action',
        failed_step: index,
        ...(invalid_tool && { invalid_tool }),
      },
    })
  // The page before the first step, with which the page after it is compared.
  let page = await session.measurePage()
  for (const [index, step] of steps.entries()) {
    const tool = isRecord(step) ? step['tool'] : undefined
    if (typeof tool !== 'string') return refuse(`Step ${index} is missing a tool name`, index)
    // Unknown tools get an empty list of properties here and are refused just below.
    const params = readMeantArguments(isRecord(step.params) ? step.params : {}, {
      properties: Object.hasOwn(BROWSER_TOOLS, tool) ? BROWSER_TOOLS[tool]!.parameters : {},
    })
    const action = Object.hasOwn(STEP_ACTIONS, tool) ? STEP_ACTIONS[tool] : undefined
    if (!action && tool !== 'eb_wait') {
      return refuse(`Step ${index} has unsupported tool "${tool}" (allowed: ${STEP_TOOLS})`, index, tool)
    }
    // A wait is done here and doesn't reach runAction, so it leaves no entry of its own with the
    // caller.
    const result = action ? await runAction(action, params) : await pause(params['ms'])
    results.push({ index, tool, result })
    if (!result.success) {
      // The batch itself answers with ok; the failure is in its data. If the second step fails,
      // failed_step is 1 and aborted_at is 2.
      return ok({ data: { results, aborted_at: index + 1, reason: 'step_failed', failed_step: index } })
    }
    // No step follows that could hit a changed page, so it isn't measured again.
    if (index === steps.length - 1) break

    const next = await session.measurePage()
    // From 1000 to 1250 is 0.25 and stops the batch; from 1000 to 850 is -0.15 and doesn't. A
    // length of 0 can't be divided by, so then only the address counts.
    const growth = page.bodyHashLen > 0 ? (next.bodyHashLen - page.bodyHashLen) / page.bodyHashLen : 0
    const url_changed = next.url !== page.url
    if (url_changed || Math.abs(growth) > MAX_UNNOTICED_CHANGE) {
      const dom_delta_pct = Math.round(growth * 100) / 100
      const observed_change = { url_changed, dom_delta_pct, new_url: next.url }
      return ok({ data: { results, aborted_at: index + 1, reason: 'page_changed', observed_change } })
    }
    // Each step is compared with the one before, so slow growth over several steps goes through.
    page = next
  }
  return ok({ data: { results, aborted_at: null, final_url: page.url } })
}

export async function pause(wanted: unknown): Promise<BrowserToolResult> {
  // Missing, unreadable and 0 become 500, -20 becomes 0, and 60000 becomes 5000.
  const ms = Math.min(MAX_WAIT_MS, Math.max(0, Number(wanted) || USUAL_WAIT_MS))
  await wait(ms)
  return ok({ data: `Waited ${ms}ms` })
}
