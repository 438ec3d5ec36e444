/** What the tools that drive browsers and the desktop have in common: their model, their steps and their answer. */
import type { CuaRunResult } from '../../../window-bridge/automation-traces.ts'
import type { BuiltinTool } from '../builtin-tool.ts'
import type { ChatModels } from '../chat-models.ts'

const USUAL_MODEL = 'claude-sonnet-4-6'
/** Errors of providers quote keys. */
const KEY_LIKE = /[\w-]{39,}/g

type Turn = Parameters<BuiltinTool['execute']>[1]
type Run = Pick<CuaRunResult, 'success' | 'summary' | 'steps' | 'metrics'>

export const withoutKeys = (text: string) => text.replace(KEY_LIKE, '[REDACTED]')

/** Not every model of the chat can be trusted with an automation. */
export function pickLoopModel(chatModels: Pick<ChatModels, 'pickAutomationModel'>, session: Turn['session']) {
  const automationModel = chatModels.pickAutomationModel(session.model)
  const chatModel = session.model || automationModel || USUAL_MODEL
  return { chatModel, loopModel: automationModel || chatModel }
}

export function labelsOf({ tabId, activeRequestId, assistantMode }: Turn['session']) {
  return { tabId, requestId: activeRequestId ?? undefined, assistantMode }
}

/** Shows the steps in the tab that asked for them. */
export function reportSteps({ emitEvent }: Turn, toolName: 'control_screen' | 'control_browser') {
  return ({ stepNumber, actions, success, verified = false, error }: StepReport) =>
    emitEvent({
      type: 'cua_step_progress',
      toolName,
      data: { stepNumber, actions, success, verified, error: error ?? null },
    })
}
type StepReport = Pick<CuaRunResult['steps'][number], 'stepNumber' | 'actions' | 'success' | 'verified' | 'error'>

export function describeRun(
  { success, steps, summary, metrics }: Run,
  actionLog: string,
  { id, path }: { id: string | null; path: string | null },
) {
  return {
    success,
    steps_taken: steps.length,
    summary,
    action_log: actionLog,
    verification_rate: metrics.verificationRate,
    recovery_events: metrics.recoveryEvents,
    trace_id: id,
    trace_path: path,
  }
}
