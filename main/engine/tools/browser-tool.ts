/*
 * Carries out an instruction in Chrome by way of an extension, with a model that decides the
 * steps. A call picks the model, waits for the extension, runs the task, saves its trace and
 * describes the run. While the task runs, `reportSteps` tells the tab of its steps; afterwards
 * `describeSteps` writes the same steps as text for the model of the chat. A failed connection or
 * run comes back as an `error` in the answer, so that the model can tell the user what to do.
 */
import type { RunLabels, TraceAction, TraceStep } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import { runBrowserTask } from '../../browser/extension/browser-task.ts'
import type { ChromeExtensionBridge } from '../../browser/extension/chrome-extension-bridge.ts'
import type { AutomationSafety } from '../../computer-use/safety/automation-safety.ts'
import type { AutomationTraces } from '../../computer-use/traces/automation-traces.ts'
import { saveTrace } from '../../computer-use/traces/save-trace.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ChatModels } from '../chat-models.ts'
import { textOf } from './argument-values.ts'
import { describeRun, labelsOf, pickLoopModel, reportSteps, withoutKeys } from './automation-answer.ts'
import type { ToolExecutors } from './define-tools.ts'

/**
 * Applies when the call gives no number of steps; a number in `max_steps` takes its place.
 */
const MAX_STEPS = 50
const CONNECT_TIMEOUT_MS = 15_000
/**
 * How many characters of a typed text the action log shows.
 */
const TEXT_SHOWN = 40

/**
 * `completionTransport` and `safety` are not read here. They go on to `runBrowserTask`, which gets
 * the whole object, so they can't be dropped as unused.
 */
type Dependencies = {
  chromeExtensionBridge: ChromeExtensionBridge
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  safety: Pick<AutomationSafety, 'registerActiveAutomation'>
  chatModels: Pick<ChatModels, 'pickAutomationModel'>
  automationTraces: Pick<AutomationTraces, 'save' | 'folder'>
  /** Where the user finds the extension to load it. */
  getExtensionFolder: () => string
  log: (message: string) => void
}

/** Works in the user's own browser, in tabs of its own. */
export function createBrowserTool(dependencies: Dependencies) {
  const { chromeExtensionBridge, chatModels, automationTraces, getExtensionFolder, log } = dependencies
  // A function, so that the folder is asked for only when a message needs it.
  const howToLoad = () =>
    `Open chrome://extensions, enable Developer Mode, and load the Tarvio extension from: ${getExtensionFolder()}`
  return {
    async control_browser({ instruction: given, max_steps }, turn) {
      // Trimmed first, so that an instruction of nothing but spaces counts as missing.
      const instruction = textOf(given).trim()
      log(`control_browser CALLED with: ${instruction.slice(0, 100)}`)
      if (!instruction) return { error: 'Missing instruction.' }
      const maxSteps = isNumber(max_steps) ? max_steps : MAX_STEPS
      const { session, signal } = turn
      // The two differ when `pickAutomationModel` names another model than the one of the chat.
      // The task then runs on that one, and the log says so.
      const { chatModel, loopModel: model } = pickLoopModel(chatModels, session)
      if (model !== chatModel) {
        log(`control_browser: routing through ${model} (user's chat model is ${chatModel}, not used for browser tasks)`)
      }
      // Has a `try` of its own because any failure here means that the extension can't be reached.
      // The answer then tells how to load it, and neither a task nor a trace is begun.
      try {
        await chromeExtensionBridge.ensureConnected(CONNECT_TIMEOUT_MS)
      } catch (error) {
        log(`control_browser ensureConnected failed: ${errorMessage(error)}`)
        return {
          error: 'Chrome extension not connected. Make sure Chrome is running with the Tarvio extension loaded.',
          hint: `Few users have loaded it yet. Tell them how: ${howToLoad()}`,
        }
      }

      const { tabId } = session
      // Read before the task starts: `saveTrace` gets the folder as it stood then, even if it
      // changes during a long run.
      const { folder } = automationTraces
      try {
        const result = await runBrowserTask(dependencies, {
          instruction,
          model,
          maxSteps,
          signal,
          workspace: { ownerKind: 'tab', ownerId: tabId, ownerName: 'Main Chat', label: 'Tarvio', color: 'grey' },
          onStep: reportSteps(turn, 'control_browser'),
        })
        // `model` names the runner here, while `plannerModel` is the language model that chose the
        // steps.
        const labels: RunLabels = {
          ...labelsOf(session),
          source: 'control_browser',
          runner: 'chrome_extension',
          instruction,
          model: 'chrome-extension',
          plannerModel: model,
          maxSteps,
        }
        // A trace that can't be saved is no failure of the task: its id and path are then null,
        // and the answer is still given.
        const trace = saveTrace(automationTraces, result, labels, folder, log)
        const summary = result.summary || 'Browser task completed in Chrome.'
        return describeRun({ ...result, summary }, describeSteps(result.steps), trace)
      } catch (error) {
        const message = errorMessage(error)
        log(`control_browser error: ${withoutKeys(message)}`)
        // The extension can also drop out in the middle of a task, which only the text of the
        // error tells. "not connected" or "extension not", in any case, leads to the advice on
        // loading it; other errors are passed on with their message.
        if (!/not connected|extension not/i.test(message)) return { error: `Browser task failed: ${message}` }
        return { error: `Chrome extension not connected. ${howToLoad()}` }
      }
    },
  } satisfies ToolExecutors
}

/**
 * One line for each step. Step 2 with a `click` on `#go` that timed out becomes `Step 2: click
 * (#go) (FAILED: timeout)`.
 */
function describeSteps(steps: TraceStep[]): string {
  return steps
    .map(({ stepNumber, actions, error }) => {
      const done = actions.map(describeAction).join(', ')
      return `Step ${stepNumber}: ${done}${error ? ` (FAILED: ${error})` : ''}`
    })
    .join('\n')
}

/**
 * Names one object for an action: its address if it has one, else the typed text in quotes, else
 * the selector. An empty text counts as none, so the selector is shown instead, and an action
 * without any of the three is told by its type alone.
 */
function describeAction({ type, url, text, selector }: TraceAction): string {
  const typed = isText(text) && text ? `"${text.slice(0, TEXT_SHOWN)}"` : undefined
  const object = url || typed || selector
  return object ? `${type} (${object})` : type
}
