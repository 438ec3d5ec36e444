/** Shows the tools of a run at work, tells the model of their failures, and ends them with the run. */
import { errorMessage } from '../../../../../window-bridge/result.ts'
import { isRecord } from '../../../../../window-bridge/shapes.ts'
import { cutText } from '../../../../cut-text.ts'
import { readMeantArguments } from '../../../../model-text/meant-arguments.ts'
import { DONE_ONCE } from '../../../../model-text/repeated-acts.ts'
import { ToolReflection } from '../../tool-reflection.ts'
import { recordToolCallEvent } from '../../tracing/trace-span.ts'
import type { AgentRun } from '../agent-run.ts'
import type { RunReports } from '../run-reports.ts'
import { type AgentTool, type AgentToolResult, toolTextResult } from './agent-tool.ts'

/** A whole mailbox would fill the model's window, and that of later runs. */
export const MAX_RESULT_LENGTH = 100_000
/** To scroll on, or to press a key, may take some. */
const MAX_SAME_CALLS = 5
const SAME_AGAIN =
  '[You have made this same call several times in a row, each time with the same result. If that leads nowhere, go another way, or end with what you have.]'

export function createToolWrapper(run: AgentRun, reports: RunReports): (tool: AgentTool) => AgentTool {
  const reflection = new ToolReflection()
  reflection.setRunSpan(run.span)
  let latest = { call: '', count: 0 }
  /** A model that has lost its way goes on with the same call until its time is up, and each is paid for. */
  const noteRepeats = (call: string, result: AgentToolResult): AgentToolResult => {
    latest = { call, count: latest.call === call ? latest.count + 1 : 1 }
    if (latest.count < MAX_SAME_CALLS) return result
    return { ...result, content: [...result.content, { type: 'text', text: SAME_AGAIN }] }
  }

  return (tool) => {
    const { name, label = name } = tool
    const tell: RunReports['sendActivity'] = (activity) => {
      if (run.isUserChatReply) reports.sendActivity(activity)
    }
    return {
      ...tool,
      label,
      // The check that follows would make "null" of a null, and a list with one entry of a list that was written as text.
      prepareArguments: (args) => (isRecord(args) ? readMeantArguments(args, tool.parameters) : args),
      async execute(toolCallId, params) {
        if (run.acts.isRepeated(name, params)) return toolTextResult(DONE_ONCE)
        const startedAt = performance.now()
        const activityIcons = run.recordToolActivity(name, toolCallId, params)
        tell({ type: 'tool_start', toolName: name, toolLabel: label, toolCallId, params, activityIcons })

        let failure: string | undefined
        const careful = reflection.wrap({
          name,
          execute: async () => {
            try {
              return await tool.execute(toolCallId, params, run.signal)
            } catch (error) {
              failure = errorMessage(error)
              throw error
            }
          },
        })
        const result = shorten(await untilEnd(run.signal, careful.execute()))

        const durationMs = Math.round(performance.now() - startedAt)
        const success = !result.isError
        const error = success ? undefined : (failure ?? textOf(result))
        tell({ type: 'tool_end', toolName: name, toolCallId, success, durationMs, ...(error && { error }) })
        recordToolCallEvent(run.span, name, durationMs, success)
        return noteRepeats(JSON.stringify([name, params, result.content]), result)
      },
    }
  }
}

/** Nobody waits for a tool that does not heed the signal. */
function untilEnd(signal: AbortSignal, answer: Promise<AgentToolResult>): Promise<AgentToolResult> {
  return new Promise((resolve) => {
    const stop = () => resolve({ ...toolTextResult('Stopped.'), isError: true })
    if (signal.aborted) return stop()
    signal.addEventListener('abort', stop, { once: true })
    answer.then((result) => {
      signal.removeEventListener('abort', stop)
      resolve(result)
    })
  })
}

function shorten(result: AgentToolResult): AgentToolResult {
  const content = result.content.map((block) =>
    block.type === 'text' && block.text.length > MAX_RESULT_LENGTH
      ? {
          ...block,
          text: `${cutText(block.text, MAX_RESULT_LENGTH)}\n[truncated, ${block.text.length} characters in all]`,
        }
      : block,
  )
  return { ...result, content }
}

function textOf({ content }: AgentToolResult): string {
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n')
}
