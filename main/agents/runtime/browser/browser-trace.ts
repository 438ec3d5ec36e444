/** What an agent does in its own browser during a run, step by step, as an automation trace. */
import type { InteractionTraceEntry } from '../../../../window-bridge/automation-traces.ts'
import type { AutomationTraces } from '../../../computer-use/traces/automation-traces.ts'
import { summarizeCuaMetrics } from '../../../computer-use/traces/run-metrics.ts'
import type { AgentBrowserSession, AgentBrowserSnapshot } from './agent-browser-session.ts'

const BROWSER = 'Google Chrome'
/**
 * When one of these succeeds, address and title count as changed; other actions except `wait`
 * count as a change of the page's content.
 */
const NAVIGATIONS = ['navigate', 'open', 'new_tab', 'focus_tab', 'close_tab', 'back']

/** As the tool passes it, for example `{ type: 'navigate', url }`. */
export type BrowserAction = { type: string; [parameter: string]: unknown }
export type BrowserActionOutcome = { action: BrowserAction; success: boolean; error?: string }

type Transition = 'initial' | 'stack_changed' | 'window_switched' | 'stable'
/**
 * The entry travels with its step, so the two lists that are saved have the same length and order.
 */
type Step = BrowserStep & { entry: ReturnType<typeof buildEntry> }
type BrowserStep = { stepNumber: number; actions: BrowserAction[]; success: boolean; error?: string; verified: boolean }

type Dependencies = { automationTraces: Pick<AutomationTraces, 'save'>; now: () => number }

/**
 * Collects the steps of one run: record after each action, save at the end. Saving clears the
 * steps, and `clear` drops those of a run that was not saved.
 */
export class BrowserTrace {
  readonly #dependencies: Dependencies
  #steps: Step[] = []
  /**
   * What the next step is compared with; null until a step has been recorded, which makes that one
   * 'initial'.
   */
  #previous: AgentBrowserSnapshot | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** A browser that cannot even tell where it is leaves no step. */
  async recordAgentBrowserAction(session: AgentBrowserSession, outcome: BrowserActionOutcome): Promise<void> {
    const { success, error } = outcome
    // Has to come before the wait below: the session remembers only the last plain text, and
    // another action could replace it meanwhile.
    const action = withoutPassword(outcome.action, session)
    // `inspect` is an action of the session like others, so it starts Chrome if it is closed.
    // After `end` it rejects, and no step is recorded.
    const snapshot = await session.inspect().catch(() => null)
    if (!snapshot) return
    // Nothing is awaited between here and the push, so calls that overlap still get different
    // numbers, from 1 and without gaps.
    const stepNumber = this.#steps.length + 1
    const entry = buildEntry({
      stepNumber,
      timestamp: this.#dependencies.now(),
      action,
      success,
      snapshot,
      transition: compare(this.#previous, snapshot),
    })
    // `verified` merely repeats whether the action succeeded; the page isn't checked again.
    this.#steps.push({ stepNumber, actions: [action], success, ...(error && { error }), verified: success, entry })
    this.#previous = snapshot
  }

  /** null when there is nothing to keep. */
  saveAgentBrowserTraceIfNeeded(agent: { id: string; name: string }): { id: string; path: string } | null {
    const { automationTraces } = this.#dependencies
    if (this.#steps.length === 0) return null
    // The entries are saved as a list of their own, so they are taken out of the steps.
    const steps = this.#steps.map(({ entry: _, ...step }) => step)
    const interactionTrace = this.#steps.map(({ entry }) => entry)
    const saved = automationTraces.save(
      {
        success: steps.every(({ success }) => success),
        summary: `Isolated agent browser session for ${agent.name}`,
        steps,
        interactionTrace,
        metrics: summarizeCuaMetrics(interactionTrace, steps),
      },
      {
        source: 'control_browser',
        runner: 'agent_browser',
        instruction: `Agent-owned isolated browser session for ${agent.name}`,
        model: 'agent-browser',
        plannerModel: 'agent-browser',
        maxSteps: steps.length,
        assistantMode: 'agent',
        ownerKind: 'agent',
        agentId: agent.id,
        agentName: agent.name,
      },
    )
    // Reached only when `save` has returned: if it throws, the steps stay and can be saved by a
    // later call.
    this.clear()
    return saved
  }

  /** At the start of each run. */
  clear(): void {
    this.#steps = []
    this.#previous = null
  }
}

/**
 * Returns a copy, because the caller's action must keep the real text. Actions other than `type`
 * pass through unchanged.
 */
function withoutPassword(action: BrowserAction, session: AgentBrowserSession): BrowserAction {
  const isTyped = action.type === 'type' && typeof action.text === 'string'
  return isTyped ? { ...action, text: session.maskTyped(action.text as string) } : action
}

/**
 * The number of tabs outranks the rest: going from 1 tab to 2 is 'stack_changed' although the
 * address differs, too. 'window_switched' also covers the same tab after it went to another page.
 */
function compare(previous: AgentBrowserSnapshot | null, current: AgentBrowserSnapshot): Transition {
  if (!previous) return 'initial'
  if (previous.tabCount !== current.tabCount) return 'stack_changed'
  return previous.title !== current.title || previous.url !== current.url ? 'window_switched' : 'stable'
}

type EntryParts = {
  stepNumber: number
  timestamp: number
  action: BrowserAction
  success: boolean
  snapshot: AgentBrowserSnapshot
  transition: Transition
}

/**
 * Describes the browser as if its active tab were the only window, so primary and attention window
 * are the same. `windowStackHash` is readable text, not a digest: with 2 tabs and the title Inbox
 * it begins with `agent-browser:2:Inbox:`. A failed action names no changed signals and gets a
 * `failureKind` instead.
 */
function buildEntry({
  stepNumber,
  timestamp,
  action,
  success,
  snapshot,
  transition,
}: EntryParts): InteractionTraceEntry {
  const { title, url, tabCount, activeTabId } = snapshot
  const window = { ownerName: BROWSER, title }
  const label = `${BROWSER}:${title || '[untitled]'}`
  return {
    stepNumber,
    timestamp,
    mode: 'browser',
    frontmostApp: BROWSER,
    appFamily: 'browser',
    browserTabId: activeTabId,
    windowOwner: BROWSER,
    windowTitle: title,
    windowStackHash: `agent-browser:${tabCount}:${title}:${url}`,
    visibleWindows: [window],
    workspaceSummary: `attention=${label} | primary=${label} | transition=${transition}`,
    workspaceTaskSummary: `attention=${label} | reason=primary | transition=${transition}`,
    workspaceTransitionKind: transition,
    primaryWindow: window,
    attentionWindow: window,
    taskFlowKind: 'local',
    actions: [action],
    verified: success,
    changedSignals: success ? changedSignals(action.type, transition) : [],
    ...(!success && { failureKind: 'tool_error' }),
  }
}

/**
 * Derived from the kind of action, not from a look at the page. A `new_tab` that raises the number
 * of tabs yields all three signals, while a `click` yields `browser_dom` whatever the transition
 * is.
 */
function changedSignals(type: string, transition: Transition): string[] {
  if (type === 'wait') return []
  if (!NAVIGATIONS.includes(type)) return ['browser_dom']
  return ['browser_url', 'browser_title', ...(transition === 'stack_changed' ? ['window_stack'] : [])]
}
