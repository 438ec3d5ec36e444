/** Splits a longer task into subtasks before it begins. Each gets a conversation of its own. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { parseJsonReply } from '../../model-text/json-reply.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../providers/completions/short-answer.ts'
import { wordForDesktop } from './desktop-wording.ts'

/**
 * Caps the planner's answer, which is a handful of short steps.
 */
const PLAN_TOKENS = 300
/**
 * In characters. A shorter task is planned only if it names two actions.
 */
const MIN_PLANNED_LENGTH = 80
/**
 * At least ten characters must lie between the two verbs, on one line, so that close pairs stay
 * one task: "click OK then save" has nine between them and doesn't match.
 */
const TWO_ACTIONS =
  /\b(?:type|save|open|click|navigate|fill|enter|press)\b.{10,}\b(?:type|save|open|click|navigate|fill|enter|press)\b/i
/**
 * Looks only at the start and wants a space after the verb, so "Open Safari" matches and "Opening
 * Safari" doesn't.
 */
const ONE_ACTION = /^(?:open|click|go to|navigate|type|search)\s/i

/**
 * Written for macOS and put through wordForDesktop at the call. The closing demand for a bare JSON
 * array matches what the reply is parsed as, so the two must change together.
 */
const PLANNER_PROMPT = `Decompose this macOS desktop task into 2-5 PRESCRIPTIVE steps for a computer-use agent. Each step must specify the EXACT tool calls to make, not vague descriptions.

Rules:
- If the instruction says "CONTEXT: Already opened: [App]", do NOT include an "Open [App]" step. The app is already open and focused. Start from the NEXT action.
- To open an app (only if not already opened): "Open [App]: press_key('cmd+space'), type_text(text='[App]') without element_id, press_key('enter'), wait for app to load"
- To type text: "Type [text]: click the AXTextArea element in the accessibility tree, then type_text(element_id='[id]', text='[text]')"
- To save: "Save file: press_key('cmd+s') or press_key('cmd+shift+s') for Save As, fill filename in the save dialog, choose location, press_key('enter')"
- To navigate menus: "Menu action: click AXMenuBarItem, then click the AXMenuItem child"
- NEVER say "if needed" or "if prompted" — always include the explicit action sequence

Return a JSON array of strings. ONLY JSON.`

type Dependencies = {
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  isMac: boolean
  log: (message: string) => void
}

/** The task itself where it is short, and where no plan can be had, as after the user has stopped it. */
export async function planCuaSubtasks(
  { completionTransport, isMac, log }: Dependencies,
  instruction: string,
  model: string,
  signal: AbortSignal,
): Promise<string[]> {
  // Length alone isn't enough: a search for a long phrase is still one action. Such a task is
  // planned only if the next test finds a second verb in it.
  const isLong = instruction.length >= MIN_PLANNED_LENGTH && !ONE_ACTION.test(instruction)
  if (!isLong && !TWO_ACTIONS.test(instruction)) return [instruction]
  try {
    // Everything from here on may fail without harm to the task, since the catch below turns any
    // error into the unsplit instruction.
    const { response } = await completionTransport.resilientCompletion({
      model,
      messages: [
        { role: 'system', content: wordForDesktop(PLANNER_PROMPT, isMac) },
        { role: 'user', content: instruction },
      ],
      ...shortAnswer(model, PLAN_TOKENS, 0),
      feature: 'cua-planner',
      signal,
    })
    const reply = answerText(response)
    const plan = parseJsonReply(reply, Array.isArray)
    // An answer with text but no array is thrown, so that it shows up in the log. An empty answer
    // or an empty array goes on to the next line and falls back silently.
    if (!plan && reply) throw new Error('the answer is no plan')
    if (!plan?.length) return [instruction]
    log(`Planner: ${plan.length} subtasks`)
    // A step that came as an object is kept as its JSON, so {"step":"Save"} becomes that same text
    // and the number and order of steps stay as planned.
    return plan.map((subtask) => (isText(subtask) ? subtask : JSON.stringify(subtask)))
  } catch (error) {
    // An abort by the user ends here too. The caller gets a normal result and has to look at its
    // own signal before it starts on the task.
    log(`Planner failed: ${errorMessage(error)}`)
    return [instruction]
  }
}
