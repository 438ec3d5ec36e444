/** Gives a task for the desktop to a coding CLI that is waiting in one of its tabs, and shows it what is on the screen. */
import type { TraceSource } from '../../window-bridge/automation-traces.ts'
import { withoutClosingTag } from '../../window-bridge/without-closing-tag.ts'
import type { CliSendOptions } from '../cli/chat/send-options.ts'
import type { AutomationTraceRequest, AutomationTraces } from './traces/automation-traces.ts'

const SOURCE: TraceSource = 'control_screen'

export type ScreenCli = {
  label: 'Claude Code' | 'Codex' | 'Gemini CLI'
  model: 'claude-code' | 'codex' | 'gemini-cli'
  manager: {
    findIdleTabId(askingTabId?: string): string | undefined
    /** Anything but true is a refusal. */
    sendMessage(prompt: string, tabId: string, options: CliSendOptions): unknown
  }
  /** Says in the tab what it has been given, and lets the user stop it there. */
  showTask(tabId: string, instruction: string): void
}

/** Or who gave the task would take it for done. */
export const OUTCOME_ELSEWHERE =
  'It has only begun. The user sees in its tab what comes of it; you are not told, so do not say that it is done.'

type Dependencies = {
  extractAccessibilityTree: (appName: string) => Promise<string>
  automationTraces: Pick<AutomationTraces, 'buildAutomationTraceContext'>
}
type Task = {
  instruction: string
  /** Whether the CLI may also script the application instead of clicking. */
  mayScript: boolean
  /** Who asks, for the trace that the CLI leaves. */
  owner: Omit<AutomationTraceRequest, 'source' | 'instruction' | 'model'>
  /** Of the chat that gives the task. */
  askingTabId?: string
}

/** Answers whether the CLI has taken it. It works on by itself, in its own tab. */
export async function handOffScreenTask(
  { extractAccessibilityTree, automationTraces }: Dependencies,
  { model, manager, showTask }: ScreenCli,
  { instruction, mayScript, owner, askingTabId }: Task,
): Promise<boolean> {
  const tabId = manager.findIdleTabId(askingTabId)
  if (tabId === undefined) return false
  const [tree, place] = await Promise.all([
    extractAccessibilityTree('frontmost'),
    automationTraces.buildAutomationTraceContext(SOURCE, {}),
  ])
  const automationTrace = { ...place, ...owner, source: SOURCE, instruction, model }
  const message = `${describeScreen(tree, mayScript)}\n\n${instruction}`
  const isTaken = (await manager.sendMessage(message, tabId, { memoryInput: instruction, automationTrace })) === true
  if (isTaken) showTask(tabId, instruction)
  return isTaken
}

function describeScreen(tree: string, mayScript: boolean): string {
  return [
    '<tarvio-screen-context>',
    '<a11y-snapshot>',
    // Nor may it end the whole context, behind which the user speaks.
    withoutClosingTag('tarvio-screen-context', withoutClosingTag('a11y-snapshot', tree)) || '[No a11y data available]',
    '</a11y-snapshot>',
    '<instruction>',
    'Complete this desktop task using your available tools.',
    'The a11y-snapshot above shows the accessibility tree of the focused app.',
    ...(mayScript ? ['Use bash commands, AppleScript, or automation scripts to interact with the app.'] : []),
    '</instruction>',
    '</tarvio-screen-context>',
  ].join('\n')
}
