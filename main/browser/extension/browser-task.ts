/** Carries out a task in the user's own browser: a model sees the tabs and the page, and calls one tool at a time. */
import type { ChatCompletionMessageFunctionToolCall, ChatCompletionMessageParam } from 'openai/resources'
import type {
  CuaRunResult,
  InteractionTraceEntry,
  TraceAction,
  TraceStep,
} from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { type AutomationSafety, describeCancelled } from '../../computer-use/safety/automation-safety.ts'
import { summarizeCuaMetrics } from '../../computer-use/traces/run-metrics.ts'
import { acceptedToolName, uniqueCallId } from '../../model-text/accepted-calls.ts'
import { readMeantArguments } from '../../model-text/meant-arguments.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { roomForShortAnswer } from '../../providers/completions/short-answer.ts'
import { describeToday } from '../../time-zone.ts'
import { BROWSER_LOOP_SYSTEM_PROMPT, buildBrowserTaskMessage, type Observation } from './browser-task-texts.ts'
import {
  BROWSER_EXTENSION_TOOLS,
  browserToolToTraceAction,
  executeBrowserTool,
  parametersOf,
} from './browser-task-tools.ts'
import type { ChromeExtensionBridge } from './chrome-extension-bridge.ts'
import type { WorkspaceOwner } from './workspaces.ts'

/**
 * Each request to the model uses up a step, also one that brings no tool call or a failing one, so
 * the loop ends in any case.
 */
const MAX_STEPS = 30
/** For what was found, which may be a list. */
const ANSWER_TOKENS = 2_048
const BROWSER = 'Google Chrome'
/** Services refuse an empty message. */
const NO_ANSWER = { role: 'assistant' as const, content: '(No answer.)' }

/**
 * The signal belongs to the caller; the run joins it with one of its own, so either can end it.
 */
export type BrowserTaskOptions = {
  instruction: string
  model: string
  /**
   * Missing or 0 means the default of 30.
   */
  maxSteps?: number
  signal: AbortSignal
  /** Of the group of tabs in which it works. */
  workspace: WorkspaceOwner
  /**
   * Called at once for each step, with typed text already masked where it may be secret.
   */
  onStep?: (step: TraceStep) => void
}
export type BrowserTaskResult = CuaRunResult & { summary: string }

type Dependencies = {
  chromeExtensionBridge: ChromeExtensionBridge
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  safety: Pick<AutomationSafety, 'registerActiveAutomation'>
}

/** Fails when the extension does not connect, and when the model's service does. The user's Escape ends it too. */
export async function runBrowserTask(
  dependencies: Dependencies,
  options: BrowserTaskOptions,
): Promise<BrowserTaskResult> {
  // Comes before the registration, so a failure to connect leaves nothing behind that must be
  // undone.
  await dependencies.chromeExtensionBridge.ensureConnected()
  // The safety part gets this controller and can abort the run without touching the caller's
  // signal.
  const stopped = new AbortController()
  const label = `browser-task:${options.workspace.ownerKind || 'tab'}`
  const leave = dependencies.safety.registerActiveAutomation(stopped, label)
  try {
    // Reaches the request to the model and the checks in the loop. A command already sent to the
    // browser is not cut short; the loop notices the stop before its next request.
    const signal = AbortSignal.any([options.signal, stopped.signal])
    // The await is needed: without it, `finally` would sign off the automation while the loop
    // still runs, and Escape would no longer reach it.
    return await runBrowserToolLoop(dependencies, { ...options, signal })
  } finally {
    leave()
  }
}

/**
 * Each round sends the whole conversation, takes the first tool call of the reply, carries it out
 * and appends its answer with a fresh page message. Ends, with a result instead of an exception,
 * on done, fail, a stop or the last step; a failing model service does throw.
 */
async function runBrowserToolLoop(
  { chromeExtensionBridge: bridge, completionTransport }: Dependencies,
  options: BrowserTaskOptions,
): Promise<BrowserTaskResult> {
  const { instruction, model, maxSteps, signal, workspace, onStep } = options
  const run = new TaskRecord(onStep)
  // A failed first look does not end the task. The model then starts with "No workspace tabs." and
  // can look around with its own tools.
  const first = await bridge.getDomSnapshot(workspace).catch(() => null)
  let observation: Observation | null = isRecord(first) ? first : null
  const messages: ChatCompletionMessageParam[] = [
    { role: 'system', content: `${BROWSER_LOOP_SYSTEM_PROMPT}\n\n${describeToday()}` },
    { role: 'user', content: buildBrowserTaskMessage(instruction, observation) },
  ]

  // Kept for the whole run, since an id must be unique in the conversation and not just in one
  // reply.
  const callIds = new Set<string>()
  for (let stepNumber = 1; stepNumber <= (maxSteps || MAX_STEPS); stepNumber++) {
    if (signal.aborted) return run.end(false, describeCancelled(signal))
    const request = {
      ...{ model, messages, tools: BROWSER_EXTENSION_TOOLS, temperature: 0, feature: 'cua' as const, signal },
      max_completion_tokens: roomForShortAnswer(model, ANSWER_TOKENS),
    }
    // An abort makes the request fail as well. That failure is read as a cancelled run, while any
    // other goes on to the caller.
    const answered = await completionTransport.resilientCompletion(request).catch((error) => {
      if (!signal.aborted) throw error
      return null
    })
    // What the user has stopped meanwhile must not be carried out.
    if (signal.aborted || !answered) return run.end(false, describeCancelled(signal))
    const message = answered.response.choices[0]?.message
    // A reply without choices still costs a step, and the model is asked again.
    if (!message) {
      run.addIdleStep(stepNumber, 'No assistant message.')
      messages.push(NO_ANSWER, { role: 'user', content: 'No tool call was produced. Call a tool.' })
      continue
    }
    const calls = (message.tool_calls ?? []).filter((given) => given.type === 'function')
    // All calls are cleaned, also those that will not run, because all of them stand in the next
    // request.
    const sent = calls.map((given) => acceptedCall(given, callIds))
    const [call, ...others] = sent
    const isEmpty = !call && !message.content
    // The key `tool_calls` is left out when there is no call, so that no empty list is sent.
    messages.push(
      isEmpty ? NO_ANSWER : { role: 'assistant', content: message.content, ...(call && { tool_calls: sent }) },
    )
    if (!call) {
      run.addIdleStep(stepNumber, 'No tool call produced.')
      messages.push({ role: 'user', content: 'You must call a tool. Do not answer with plain text.' })
      continue
    }

    const { name } = call.function
    // JSON.parse cannot fail here, because acceptedCall has written these arguments with
    // JSON.stringify. The schema then serves to read them as meant, such as "7" as a number.
    const args = readMeantArguments(JSON.parse(call.function.arguments), parametersOf(name))
    const action = browserToolToTraceAction(name, args)
    // Has to be called before any user message is pushed, so that the answers directly follow the
    // message with the calls.
    const answer = (content: string) => {
      messages.push({ role: 'tool', tool_call_id: call.id, content })
      // Model services refuse a conversation in which a call has no answer.
      for (const { id } of others) {
        messages.push({ role: 'tool', tool_call_id: id, content: 'Not carried out: one tool per step.' })
      }
    }
    // Neither ending answers its call: the conversation is not sent again after this.
    if (name === 'done') {
      run.addStep(stepNumber, action, observation)
      return run.end(true, textOr(args.summary, 'Browser task completed.'))
    }
    if (name === 'fail') {
      const reason = textOr(args.reason, 'Browser task failed.')
      run.addStep(stepNumber, action, observation, reason)
      return run.end(false, reason)
    }
    try {
      const { message: result, snapshot } = await executeBrowserTool(bridge, workspace, name, args)
      // A reply that is no record, such as null, leaves the last known page in place.
      if (isRecord(snapshot)) observation = snapshot
      // The page must say outright that the field is not secret; a missing `isSecret` counts as
      // secret.
      const isPublic = isRecord(snapshot) && snapshot.isSecret === false
      run.addStep(stepNumber, isPublic ? action : withoutTypedText(action), observation)
      // Must come before the two pushes below. After them, the newest answer and page message
      // would be the ones found and shortened.
      shortenLastObservation(messages)
      answer(result)
      messages.push({ role: 'user', content: buildBrowserTaskMessage(instruction, observation) })
    } catch (error) {
      const reason = errorMessage(error)
      // A failed call brings no page that could vouch for the field, so typed text is masked in
      // every case.
      run.addStep(stepNumber, withoutTypedText(action), observation, reason)
      answer(`ERROR: ${reason}`)
      const advice = `The last tool call failed: ${reason}. Continue by choosing the next best browser action.`
      // No new page message follows, so the last one stays whole and remains what the model works
      // from.
      messages.push({ role: 'user', content: advice })
    }
  }
  return run.end(false, 'Browser task hit the maximum step limit.')
}

/** Services refuse a conversation in which arguments are no JSON, or an id stands twice, and models write both. */
function acceptedCall(call: ChatCompletionMessageFunctionToolCall, callIds: Set<string>) {
  const { name, arguments: args } = call.function
  // Arguments that cannot be read become {}, so the tool runs as if none had been given:
  // browser_read with "no json" reads the current page.
  const accepted = { name: acceptedToolName(name), arguments: JSON.stringify(parseToolArguments(args) ?? {}) }
  return { ...call, id: uniqueCallId(call.id, callIds), function: accepted }
}

/** Unless the page says otherwise, it may have been a password. */
function withoutTypedText(action: TraceAction): TraceAction {
  // Keeps the length, so "rose" is recorded as "****".
  const isTyped = action.type === 'browser_type' && isText(action.text)
  return isTyped ? { ...action, text: '*'.repeat(`${action.text}`.length) } : action
}

/** Only the newest page stays whole in the conversation. What the others said may be asked for, but nothing is clicked there. */
function shortenLastObservation(messages: ChatCompletionMessageParam[]) {
  // Relies on the prefix that buildBrowserTaskMessage writes. The advice after a failed call does
  // not start so and is passed over.
  const at = messages.findLastIndex(
    ({ role, content }) => role === 'user' && isText(content) && content.startsWith('Task:'),
  )
  // `at` is the position in the conversation, not a step number. Position 0 is the system prompt,
  // and -1 means that no page message was found.
  if (at > 0) messages[at] = { role: 'user', content: `[Previous observation at step ${at}]` }
  // Answers with a page are JSON objects and begin with a brace; errors and "Not carried out" do
  // not, so JSON.parse meets no plain text.
  const page = messages.findLast(({ role, content }) => role === 'tool' && isText(content) && content.startsWith('{'))
  // Changes the message in place. JSON.stringify leaves out undefined keys, so the elements vanish
  // while text and tabs stay.
  if (page) page.content = JSON.stringify({ ...JSON.parse(`${page.content}`), elements: undefined })
}

/**
 * An empty text counts as missing.
 */
function textOr(value: unknown, otherwise: string): string {
  return (isText(value) && value) || otherwise
}

/** What a run has done so far. */
class TaskRecord {
  /**
   * Holds every round, whereas the entries below hold only those with a tool call. An idle round
   * therefore lengthens the steps but not the trace.
   */
  readonly #steps: TraceStep[] = []
  readonly #entries: InteractionTraceEntry[] = []
  readonly #onStep: BrowserTaskOptions['onStep']

  constructor(onStep: BrowserTaskOptions['onStep']) {
    this.#onStep = onStep
  }

  addIdleStep(stepNumber: number, error: string) {
    this.#tell({ stepNumber, actions: [], success: false, error })
  }

  /**
   * The step succeeded exactly when no error is given. On failure, `observation` is the last page
   * known before it.
   */
  addStep(stepNumber: number, action: TraceAction, observation: Observation | null, error?: string) {
    const success = error === undefined
    this.#entries.push(buildBrowserTraceEntry(stepNumber, action, observation, success))
    this.#tell({ stepNumber, actions: [action], success, verified: success, ...(error && { error }) })
  }

  end(success: boolean, summary: string): BrowserTaskResult {
    const [steps, interactionTrace] = [this.#steps, this.#entries]
    // The metrics need both lists: the trace for what was done, the steps also for the idle
    // rounds.
    return { success, steps, summary, interactionTrace, metrics: summarizeCuaMetrics(interactionTrace, steps) }
  }

  #tell(step: TraceStep) {
    this.#steps.push(step)
    this.#onStep?.(step)
  }
}

function buildBrowserTraceEntry(
  stepNumber: number,
  action: TraceAction,
  observation: Observation | null,
  verified: boolean,
): InteractionTraceEntry {
  const tabs = Array.isArray(observation?.tabs) ? observation.tabs.filter(isRecord) : []
  // Where no tab is marked as active, the first stands in; without tabs it is undefined, and the
  // fallbacks below apply.
  const activeTab = tabs.find(({ active }) => active) ?? tabs[0]
  // The page's own title goes first, then that of the active tab; if both are missing or empty the
  // title is null.
  const title = textOr(observation?.title, textOr(activeTab?.title, '')) || null
  const window = { ownerName: BROWSER, title }
  // Two tabs give "1:Shop|2:Cart". The joined names change when a tab is opened, closed or
  // renamed, and so does the hash built from them.
  const tabNames = tabs.map((tab) => `${tab.browserTabId ?? tab.id}:${tab.title ?? ''}`)
  return {
    stepNumber,
    timestamp: Date.now(),
    mode: 'browser',
    frontmostApp: BROWSER,
    appFamily: 'browser',
    browserTabId: (observation?.browserTabId ?? activeTab?.browserTabId ?? null) as number | null,
    windowOwner: BROWSER,
    windowTitle: title,
    windowStackHash: `chrome-extension:${tabNames.join('|')}`,
    visibleWindows: [window],
    workspaceSummary: textOr(
      observation?.workspaceSummary,
      `attention=${BROWSER}:${textOr(activeTab?.title, '[untitled]')}`,
    ),
    workspaceTaskSummary: textOr(observation?.title, '') || null,
    workspaceTransitionKind: stepNumber === 1 ? 'initial' : 'stable',
    attentionWindow: window,
    taskOriginWindow: window,
    taskFlowKind: 'local',
    actions: [action],
    verified,
    changedSignals: verified ? ['browser_dom'] : [],
    ...(!verified && { failureKind: 'tool_error' }),
  }
}
