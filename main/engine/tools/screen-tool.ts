/*
 * Carries out an instruction on the user's screen and answers what came of it. After checking the
 * instruction and the access to the desktop, control_screen takes one of three ways: a loop whose
 * steps Claude Code decides, a hand-off to another coding CLI with an idle tab, or a loop with a
 * model picked from the chat models. Both loops run through runTask, which runs the session, saves
 * its trace and words the answer. What runTask throws is caught by its caller and comes back as an
 * error object.
 */
import type { RunLabels } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { CuaModelAdapter, CuaSessionOptions, RunCuaSession } from '../../computer-use/loop/cua-session.ts'
import { type DesktopAccess, findMissingAccess } from '../../computer-use/safety/desktop-access.ts'
import { handOffScreenTask, OUTCOME_ELSEWHERE, type ScreenCli } from '../../computer-use/screen-hand-off.ts'
import { formatCuaActionLog } from '../../computer-use/traces/automation-texts.ts'
import type { AutomationTraces } from '../../computer-use/traces/automation-traces.ts'
import { saveTrace } from '../../computer-use/traces/save-trace.ts'
import { parseJson } from '../../parse-json.ts'
import type { BuiltinTool } from '../builtin-tool.ts'
import type { ChatModels } from '../chat-models.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { textOf } from './argument-values.ts'
import { describeRun, labelsOf, pickLoopModel, reportSteps, withoutKeys } from './automation-answer.ts'
import type { ToolExecutors } from './define-tools.ts'

/**
 * Applies only when the model gives no number of its own; a given number is passed on as it is.
 */
const MAX_STEPS = 30
const CLAUDE_MODEL = 'claude-sonnet'

type Turn = Parameters<BuiltinTool['execute']>[1]
type Dependencies = {
  runCuaSession: RunCuaSession
  safety: DesktopAccess
  /** Whether Claude Code works in one of its tabs; then it decides on the steps. */
  isClaudeActive: () => boolean
  createClaudeAdapter: () => CuaModelAdapter
  /** The coding CLIs that could take the task over, the preferred one first. */
  otherClis: ScreenCli[]
  automationTraces: AutomationTraces
  extractAccessibilityTree: (appName: string) => Promise<string>
  captureScreen: () => Promise<{ dataUrl: string } | null>
  chatModels: Pick<ChatModels, 'pickAutomationModel'>
  log: (message: string) => void
}

/** Works with the programs on the user's screen, one step after the other. */
export function createScreenTool(dependencies: Dependencies) {
  const { isClaudeActive, log } = dependencies
  return {
    async control_screen({ instruction: given, max_steps }, turn) {
      const instruction = textOf(given).trim()
      log(`control_screen CALLED with: ${instruction.slice(0, 100)}`)
      if (!instruction) return { error: 'Missing instruction.' }
      // Comes before the choice of a way, so that neither a loop nor a hand-off starts while an
      // access is missing.
      const obstacle = await findMissingAccess(
        dependencies.safety,
        (name) =>
          `${name} permission is required. Go to System Settings → Privacy & Security → ${name} and enable Tarvio.`,
      )
      log(`control_screen access: ${obstacle ?? 'given'}`)
      if (obstacle) return { error: obstacle }
      const task = { instruction, maxSteps: isNumber(max_steps) ? max_steps : MAX_STEPS }
      // While Claude Code is active, no hand-off is tried.
      if (isClaudeActive()) return decideWithClaude(dependencies, task, turn)
      // A null from handOff means that no CLI took the task, and only then does the loop start;
      // running both would do the task twice.
      return (await handOff(dependencies, instruction, turn)) ?? decideWithService(dependencies, task, turn)
    },
  } satisfies ToolExecutors
}

type Task = { instruction: string; maxSteps: number }

async function decideWithClaude(dependencies: Dependencies, task: Task, turn: Turn) {
  const { chatModels, createClaudeAdapter, log } = dependencies
  log('control_screen: using Claude Code as CUA decision model')
  // Created outside the try so that the catch below can still reach it to dispose of it.
  const modelAdapter = createClaudeAdapter()
  try {
    // Only the chat model is needed, as the planner: the steps are decided through the adapter, so
    // the loop model is left aside.
    const { chatModel } = pickLoopModel(chatModels, turn.session)
    const options = { model: CLAUDE_MODEL, plannerModel: chatModel, modelAdapter }
    // The await matters: with a bare return, a rejection would pass by the catch, and the adapter
    // would not be disposed of there.
    return await runTask(dependencies, task, turn, options, 'claude_code')
  } catch (error) {
    modelAdapter.dispose()
    const message = errorMessage(error)
    log(`control_screen Claude Code CUA error: ${withoutKeys(message)}`)
    return { error: `CUA failed: ${message || 'unknown error'}` }
  }
}

async function decideWithService(dependencies: Dependencies, task: Task, turn: Turn) {
  const { chatModels, log } = dependencies
  log(`control_screen: starting CUA loop for: ${task.instruction.slice(0, 200)}`)
  const { chatModel, loopModel } = pickLoopModel(chatModels, turn.session)
  // The model that works the screen may differ from the one the user chats with. It then does the
  // planning as well, and the log says so.
  if (loopModel !== chatModel) {
    log(
      `control_screen: routing through ${loopModel} (user's chat model is ${chatModel}, not used for screen automation)`,
    )
  }
  try {
    return await runTask(dependencies, task, turn, { model: loopModel, plannerModel: loopModel }, 'native_cua')
  } catch (error) {
    const message = errorMessage(error)
    log(`control_screen ERROR: ${withoutKeys(message)}`)
    // Some errors carry the status of the HTTP answer, which tells a refused key from a busy
    // service.
    if (isRecord(error) && isNumber(error.status)) log(`control_screen HTTP status: ${error.status}`)
    return { error: message }
  }
}

/**
 * Both loops meet here and differ only in `models` and `runner`. Nothing is caught, so each caller
 * words its own failure.
 */
async function runTask(
  { runCuaSession, automationTraces, captureScreen, log }: Dependencies,
  { instruction, maxSteps }: Task,
  turn: Turn,
  models: Pick<CuaSessionOptions, 'model' | 'plannerModel' | 'modelAdapter'>,
  runner: 'claude_code' | 'native_cua',
) {
  const { session, signal } = turn
  const { folder } = automationTraces
  // The adapter is among the spread models only on the way through Claude Code. The instruction
  // gets the context of describeDone in front, and the turn's signal is handed on so that the
  // session can be stopped with the turn.
  const result = await runCuaSession({
    ...models,
    instruction: describeDone(session.messages) + instruction,
    maxSteps,
    signal,
    screenshotHandler: captureScreen,
    onStep: reportSteps(turn, 'control_screen'),
  })
  const { model, plannerModel } = models
  // The trace keeps the bare instruction, without the context that the session got in front of it,
  // and the names of the models without the adapter.
  const labels: RunLabels = {
    ...labelsOf(session),
    source: 'control_screen',
    runner,
    instruction,
    model,
    plannerModel,
    maxSteps,
  }
  const trace = saveTrace(automationTraces, result, labels, folder, log)
  return describeRun(result, formatCuaActionLog(result.steps), trace)
}

/** null when none takes it. */
async function handOff(dependencies: Dependencies, instruction: string, { session }: Turn) {
  const { otherClis, log } = dependencies
  // The first CLI with an idle tab wins, so the order of the list decides. The comparison is with
  // undefined, so an id that is falsy would still count as a tab.
  const cli = otherClis.find(({ manager }) => manager.findIdleTabId(session.tabId) !== undefined)
  if (!cli) return null
  log(`control_screen: routing through connected ${cli.label} session`)
  try {
    const { requestId, assistantMode } = labelsOf(session)
    const owner = { requestId, assistantMode }
    // A false answer and a thrown error end alike: they are logged and lead to the null below,
    // which lets the caller start its own loop.
    if (
      await handOffScreenTask(dependencies, cli, { instruction, mayScript: true, owner, askingTabId: session.tabId })
    ) {
      // Success means here that the task was handed over, not that it is done; no step was taken
      // by this tool, hence the 0.
      return {
        success: true,
        steps_taken: 0,
        summary: `Task routed to ${cli.label} with a11y context. ${OUTCOME_ELSEWHERE}`,
        action_log: `Delegated to ${cli.label} session`,
      }
    }
    log('control_screen: session sendMessage returned false, falling back to CUA loop')
  } catch (error) {
    log(`control_screen: session routing failed: ${errorMessage(error)}`)
  }
  return null
}

/** What the tools of this request have opened already; a model would open it again. */
function describeDone(messages: readonly MainChatMessage[]): string {
  // Only what follows the last user message belongs to this request. Without such a message the
  // index is -1, and adding 1 makes it 0, so the whole list counts.
  const request = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
  // Goes from the newest message to the oldest and keeps the tool answers that report success and
  // name an app. Notes opened before Safari gives "Already opened: Safari. Already opened: Notes".
  const opened = request.toReversed().flatMap(({ role, content }) => {
    const answer = role === 'tool' && content ? parseJson(content) : undefined
    return isRecord(answer) && answer.success && isText(answer.app) && answer.app
      ? [`Already opened: ${answer.app}`]
      : []
  })
  // An empty text leaves the instruction as it was given.
  if (opened.length === 0) return ''
  return `CONTEXT: The following has already been done for you: ${opened.join('. ')}. Do NOT repeat these actions. Start from the current screen state.\n\n`
}
