import type { RunLabels, TraceAction } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import { type BrowserTaskResult, runBrowserTask } from '../../browser/extension/browser-task.ts'
import type { ChromeExtensionBridge } from '../../browser/extension/chrome-extension-bridge.ts'
import type { AutomationTraces } from '../../computer-use/traces/automation-traces.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ChatModels } from '../chat-models.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const MAX_STEPS = 50
const CONNECT_TIMEOUT_MS = 15_000
const USUAL_MODEL = 'claude-sonnet-4-6'
const TEXT_SHOWN = 40
/** Errors of providers quote keys. */
const KEY_LIKE = /[\w-]{39,}/g

type Dependencies = {
  chromeExtensionBridge: ChromeExtensionBridge
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  chatModels: Pick<ChatModels, 'pickAutomationModel'>
  automationTraces: Pick<AutomationTraces, 'save'>
  /** Where the user finds the extension to load it. */
  getExtensionFolder: () => string
  log: (message: string) => void
}

/** Works in the user's own browser, in tabs of its own. */
export function createBrowserTool(dependencies: Dependencies) {
  const { chromeExtensionBridge, chatModels, automationTraces, getExtensionFolder, log } = dependencies
  /** What was done stands, also when it can't be noted: the model would do it again. */
  const save = (result: BrowserTaskResult, labels: RunLabels) => {
    try {
      return automationTraces.save(result, labels)
    } catch (error) {
      log(`control_browser: the trace was not saved: ${errorMessage(error)}`)
      return { id: null, path: null }
    }
  }
  return {
    async control_browser({ instruction: given, max_steps }, { session, signal, emitEvent }) {
      const instruction = textOf(given).trim()
      log(`control_browser CALLED with: ${instruction.slice(0, 100)}`)
      if (!instruction) return { error: 'Missing instruction.' }
      const maxSteps = isNumber(max_steps) ? max_steps : MAX_STEPS
      const automationModel = chatModels.pickAutomationModel()
      const chatModel = session.model || automationModel || USUAL_MODEL
      const model = automationModel || chatModel
      if (model !== chatModel) {
        log(`control_browser: routing through ${model} (user's chat model is ${chatModel}, not used for browser tasks)`)
      }
      try {
        await chromeExtensionBridge.ensureConnected(CONNECT_TIMEOUT_MS)
      } catch (error) {
        log(`control_browser ensureConnected failed: ${errorMessage(error)}`)
        return {
          error: 'Chrome extension not connected. Make sure Chrome is running with the Tarvio extension loaded.',
        }
      }

      const { tabId, assistantMode } = session
      const requestId = session.activeRequestId ?? undefined
      try {
        const result = await runBrowserTask(dependencies, {
          instruction,
          model,
          maxSteps,
          signal,
          workspace: { ownerKind: 'tab', ownerId: tabId, ownerName: 'Main Chat', label: 'Tarvio', color: 'grey' },
          onStep: ({ stepNumber, actions, success, verified = false, error = null }) =>
            emitEvent({
              type: 'cua_step_progress',
              toolName: 'control_browser',
              data: { stepNumber, actions, success, verified, error },
            }),
        })
        const trace = save(result, {
          ...{ source: 'control_browser', runner: 'chrome_extension', instruction, model: 'chrome-extension' },
          ...{ plannerModel: model, maxSteps, tabId, requestId, assistantMode },
        })
        return describeResult(result, trace)
      } catch (error) {
        const message = errorMessage(error)
        log(`control_browser error: ${message.replace(KEY_LIKE, '[REDACTED]')}`)
        if (!/not connected|extension not/i.test(message)) return { error: `Browser task failed: ${message}` }
        return {
          error: `Chrome extension not connected. Open chrome://extensions, enable Developer Mode, and load the Tarvio extension from: ${getExtensionFolder()}`,
        }
      }
    },
  } satisfies ToolExecutors
}

function describeResult(
  { success, steps, summary, metrics }: BrowserTaskResult,
  { id, path }: { id: string | null; path: string | null },
) {
  const lines = steps.map(({ stepNumber, actions, error }) => {
    const done = actions.map(describeAction).join(', ')
    return `Step ${stepNumber}: ${done}${error ? ` (FAILED: ${error})` : ''}`
  })
  return {
    success,
    steps_taken: steps.length,
    summary: summary || 'Browser task completed in Chrome.',
    action_log: lines.join('\n'),
    verification_rate: metrics.verificationRate,
    recovery_events: metrics.recoveryEvents,
    trace_id: id,
    trace_path: path,
  }
}

function describeAction({ type, url, text, selector }: TraceAction): string {
  const typed = isText(text) && text ? `"${text.slice(0, TEXT_SHOWN)}"` : undefined
  const object = url || typed || selector
  return object ? `${type} (${object})` : type
}
