import type { NormalizedEvent } from '../../../../window-bridge/chat.ts'
import { cutText } from '../../../cut-text.ts'

const SHOWN_OF_INPUT = 2_000
const SHOWN_OF_RESULT = 2_000

type ToolLine = { toolName: string; toolCallId: string; content: string }

/** What a coding CLI has done in a run, a line for each call of a tool that has ended. */
export function listToolLines(events: NormalizedEvent[]): ToolLine[] {
  /** The latest of each index: every message of the CLI counts anew. */
  const calls = new Map<number, { toolName: string; toolId: string }>()
  const inputs = new Map<string, string>()
  const lines: ToolLine[] = []
  for (const event of events) {
    if (event.type === 'tool_call') calls.set(event.index, event)
    if (event.type === 'tool_call_update') {
      inputs.set(event.toolId, (inputs.get(event.toolId) ?? '') + event.partialInput)
    }
    const call = event.type === 'tool_call_complete' ? calls.get(event.index) : undefined
    if (event.type !== 'tool_call_complete' || !call) continue
    const { toolName, toolId } = call
    const input = cutText(inputs.get(toolId) ?? '', SHOWN_OF_INPUT)
    const result = cutText(event.result ?? '', SHOWN_OF_RESULT) || '(no output)'
    lines.push({ toolName, toolCallId: toolId, content: `${toolName}(${input}) → ${result}` })
  }
  return lines
}
