/** How long each call of a tool may take, and that nothing of it goes on afterwards. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { CuaToolCall } from '../actions/cua-action.ts'

/** What blocks ends by itself when the user stops the run: half a text or a drag is worse than its end. */
type ToolLimits = { interruptBehavior: 'block' | 'cancel'; timeoutMs: number }

export const CUA_TOOL_TIMEOUTS: Record<string, ToolLimits> = {
  list_displays: { interruptBehavior: 'cancel', timeoutMs: 1_000 },
  select_display: { interruptBehavior: 'cancel', timeoutMs: 1_000 },
  list_windows: { interruptBehavior: 'cancel', timeoutMs: 2_000 },
  // On Linux it also starts programs.
  focus_window: { interruptBehavior: 'cancel', timeoutMs: process.platform === 'linux' ? 25_000 : 4_000 },
  click_element: { interruptBehavior: 'cancel', timeoutMs: 3_000 },
  click_coordinate: { interruptBehavior: 'cancel', timeoutMs: 3_000 },
  type_text: { interruptBehavior: 'block', timeoutMs: 5_000 },
  press_key: { interruptBehavior: 'cancel', timeoutMs: 1_000 },
  scroll: { interruptBehavior: 'cancel', timeoutMs: 2_000 },
  drag: { interruptBehavior: 'block', timeoutMs: 5_000 },
  request_screenshot: { interruptBehavior: 'cancel', timeoutMs: 3_000 },
  zoom_region: { interruptBehavior: 'cancel', timeoutMs: 3_000 },
  triple_click: { interruptBehavior: 'cancel', timeoutMs: 2_000 },
  middle_click: { interruptBehavior: 'cancel', timeoutMs: 2_000 },
  cursor_position: { interruptBehavior: 'cancel', timeoutMs: 1_000 },
  computer_batch: { interruptBehavior: 'block', timeoutMs: 30_000 },
  browser_open: { interruptBehavior: 'cancel', timeoutMs: 15_000 },
  browser_navigate: { interruptBehavior: 'cancel', timeoutMs: 20_000 },
  browser_click: { interruptBehavior: 'cancel', timeoutMs: 5_000 },
  browser_type: { interruptBehavior: 'block', timeoutMs: 5_000 },
  browser_scroll: { interruptBehavior: 'cancel', timeoutMs: 3_000 },
  browser_read: { interruptBehavior: 'cancel', timeoutMs: 4_000 },
  browser_elements: { interruptBehavior: 'cancel', timeoutMs: 4_000 },
  done: { interruptBehavior: 'block', timeoutMs: 1_000 },
  fail: { interruptBehavior: 'block', timeoutMs: 1_000 },
}
const OTHER_TOOLS: ToolLimits = { interruptBehavior: 'cancel', timeoutMs: 5_000 }
/** A text that can't be pasted is typed key by key, and so is any for a page, which answers each key. */
const TYPING_MS_PER_CHARACTER = new Map([
  ['type_text', 10],
  ['browser_type', 20],
])

/** They only look, so they may run at the same time. */
export const CUA_OBSERVATION_TOOLS: ReadonlySet<string> = new Set([
  'list_displays',
  'list_windows',
  'request_screenshot',
  'browser_read',
  'browser_elements',
  'cursor_position',
  'zoom_region',
])

/**
 * The signal that `run` gets aborts when the call has ended in whatever way, and when the user stops the run. Whoever works
 * for the call looks at it before each click and key.
 */
export async function runToolWithTimeout<Result>(
  run: (signal: AbortSignal) => Promise<Result>,
  call: Pick<CuaToolCall, 'name' | 'args'>,
  signal: AbortSignal,
): Promise<Result> {
  const { interruptBehavior, timeoutMs } = limitsOf(call)
  const isCancellable = interruptBehavior === 'cancel'
  if (isCancellable && signal.aborted) throw new Error('Aborted')
  const ended = new AbortController()
  const { promise: interruption, reject } = Promise.withResolvers<never>()
  const message = `Tool ${call.name} timed out after ${timeoutMs}ms`
  const timer = setTimeout(() => reject(new Error(message)), timeoutMs)
  if (isCancellable) {
    signal.addEventListener('abort', () => reject(new Error('Aborted')), { once: true, signal: ended.signal })
  }
  try {
    return await Promise.race([interruption, run(AbortSignal.any([signal, ended.signal]))])
  } finally {
    clearTimeout(timer)
    ended.abort(new Error(`${call.name} has ended`))
  }
}

function limitsOf({ name, args }: Pick<CuaToolCall, 'name' | 'args'>): ToolLimits {
  const limits = Object.hasOwn(CUA_TOOL_TIMEOUTS, name) ? CUA_TOOL_TIMEOUTS[name]! : OTHER_TOOLS
  return { ...limits, timeoutMs: limits.timeoutMs + typingMsOf(name, args) }
}

/** Of all texts of a batch together. */
function typingMsOf(name: unknown, args: unknown): number {
  if (!isText(name) || !isRecord(args)) return 0
  if (name === 'computer_batch' && Array.isArray(args['actions'])) {
    const actions = args['actions'].filter(isRecord)
    return actions.reduce((ms, action) => ms + typingMsOf(action['tool'], action['args']), 0)
  }
  return isText(args['text']) ? (TYPING_MS_PER_CHARACTER.get(name) ?? 0) * args['text'].length : 0
}
