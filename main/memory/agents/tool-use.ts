import type { NormalizedEvent } from '../../../window-bridge/chat.ts'

/** What a run did with its tools, as its events tell. */
export type ToolUse = {
  calls: { toolName: string; input: string }[]
  results: string[]
  /** Of finished calls, by the name of the tool. */
  counts: Map<string, number>
}

export function readToolUse(events: NormalizedEvent[] = []): ToolUse {
  const names = new Map<string, string>()
  const inputs = new Map<string, string[]>()
  /** Indexes are used again; the latest call is meant. */
  const nameByIndex = new Map<number, string>()
  const results: string[] = []
  const counts = new Map<string, number>()
  for (const event of events) {
    if (event.type === 'tool_call') {
      names.set(event.toolId, event.toolName)
      nameByIndex.set(event.index, event.toolName)
    } else if (event.type === 'tool_call_update') {
      const pieces = inputs.get(event.toolId)
      if (pieces) pieces.push(event.partialInput)
      else inputs.set(event.toolId, [event.partialInput])
    } else if (event.type === 'tool_call_complete') {
      const toolName = nameByIndex.get(event.index) ?? `tool_index_${event.index}`
      counts.set(toolName, (counts.get(toolName) ?? 0) + 1)
      if (event.result) results.push(event.result)
    }
  }
  const calls = Array.from(inputs, ([id, pieces]) => ({ toolName: names.get(id) ?? 'tool', input: pieces.join('') }))
  return { calls, results, counts }
}
