/** Finds out from the events of an agent's run whether it drove a browser or the desktop, and then keeps a trace of it. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type {
  AutomationPlace,
  AutomationRunner,
  AutomationTraceRequest,
  AutomationTraces,
} from '../../computer-use/traces/automation-traces.ts'

type AutomationSource = AutomationTraceRequest['source']

const BROWSER_PATTERNS = [
  /\bbrowser[_-]?(?:open|navigate|click|type|scroll|read|elements)\b/i,
  /\b(?:playwright|puppeteer|selenium|webdriver|devtools|chrome|chromium|firefox|safari|edge)\b/i,
  /\b(?:dom|selector|css selector|xpath|tab)\b/i,
]
const SCREEN_PATTERNS = [
  /\b(?:click|double_click|triple_click|middle_click|drag|scroll|type_text|press_key|click_coordinate)\b/i,
  /\b(?:list_displays|select_display|list_windows|focus_window|request_screenshot|cursor_position|zoom_region)\b/i,
  /\b(?:accessibility|a11y|screen|display|window|desktop|computer_use|computer use|cliclick|osascript|system events|screencapture)\b/i,
]
/** The first that is named is the one that was used. */
const BROWSERS: [RegExp, string][] = [
  [/firefox/i, 'Firefox'],
  [/\b(?:microsoft )?edge\b/i, 'Microsoft Edge'],
  [/safari/i, 'Safari'],
]
const USUAL_BROWSER = 'Google Chrome'
const BROWSER_WINDOW = 'Browser automation'

type LocalAdapterTraceInput = {
  events: NormalizedEvent[]
  /** What the CLI was asked to do. */
  instruction: string
  /** What it has answered. */
  summary: string
  model: string
  runner: AutomationRunner
  agentId: string
  agentName: string
}

/** null for a run that drove neither. */
export function inferLocalAdapterAutomationSource(events: NormalizedEvent[]): AutomationSource | null {
  const texts = events.map(eventText)
  const score = (patterns: RegExp[]) =>
    texts.reduce((sum, text) => sum + patterns.filter((pattern) => pattern.test(text)).length, 0)
  const browser = score(BROWSER_PATTERNS)
  const screen = score(SCREEN_PATTERNS)
  if (browser + screen === 0) return null
  return browser >= screen ? 'control_browser' : 'control_screen'
}

/** null when there was nothing to keep. */
export async function persistLocalAdapterAutomationTrace(
  { events, instruction, summary, model, runner, agentId, agentName }: LocalAdapterTraceInput,
  automationTraces: Pick<AutomationTraces, 'buildAutomationTraceContext' | 'begin'>,
): Promise<{ id: string; path: string } | null> {
  const source = inferLocalAdapterAutomationSource(events)
  if (!source) return null
  const browser = source === 'control_browser' ? usedBrowser(events) : null
  const context = await automationTraces.buildAutomationTraceContext(source, browser ? browserPlace(browser) : {})
  const recording = automationTraces.begin(
    {
      ...context,
      ...(browser && inBrowser(browser, context)),
      ...{ source, instruction, model, assistantMode: 'agent', ownerKind: 'agent', agentId, agentName },
    },
    runner,
  )
  for (const event of events) recording.record(event)
  if (recording.isEmpty) return null
  const { traceId, tracePath } = recording.save(summary)
  return { id: traceId, path: tracePath }
}

function usedBrowser(events: NormalizedEvent[]): string {
  const texts = events.map(eventText)
  const used = BROWSERS.find(([pattern]) => texts.some((text) => pattern.test(text)))
  return used?.[1] ?? USUAL_BROWSER
}

function browserPlace(browser: string, title: string = BROWSER_WINDOW) {
  return {
    frontmostApp: browser,
    windowOwner: browser,
    windowTitle: title,
    visibleWindows: [{ ownerName: browser, title }],
  }
}

/** The browser may have worked unseen, behind what the user has in front. */
function inBrowser(browser: string, { windowTitle, visibleWindows }: AutomationPlace): Partial<AutomationPlace> {
  const isSeen = visibleWindows.some(({ ownerName }) => ownerName?.toLowerCase().includes(browser.toLowerCase()))
  return { ...browserPlace(browser, windowTitle ?? BROWSER_WINDOW), ...(isSeen && { visibleWindows }) }
}

function eventText(event: NormalizedEvent): string {
  switch (event.type) {
    case 'tool_call':
      return event.toolName
    case 'tool_call_update':
      return event.partialInput
    case 'tool_call_complete':
      return event.result ?? ''
    case 'text_chunk':
      return event.text
    case 'task_complete':
      return event.result
    case 'error':
      return event.message
    default:
      return ''
  }
}
