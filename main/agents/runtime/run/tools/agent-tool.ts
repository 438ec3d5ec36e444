/** A tool as an agent's model gets it. */
export type AgentToolResult = {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  details?: object
  /** The model reads the text in any case; the pages show the call as failed. */
  isError?: true
}

export type AgentTool = {
  name: string
  /** For people. */
  label?: string
  description: string
  /** A JSON schema. A call whose arguments don't fit does not reach the tool. */
  parameters: object
  /** What the model has written, before it is checked. */
  prepareArguments?(args: unknown): unknown
  /** The signal ends with the run; what is answered after that is dropped. */
  execute(toolCallId: string, params: Record<string, unknown>, signal: AbortSignal): Promise<AgentToolResult>
}

export function toolTextResult(text: string): AgentToolResult {
  return { content: [{ type: 'text', text }] }
}

export function toolErrorResult(text: string): AgentToolResult {
  return toolRefusal(`Error: ${text}`)
}

/** For a tool that says in plain words why nothing was done, and what to do now. */
export function toolRefusal(text: string): AgentToolResult {
  return { ...toolTextResult(text), isError: true }
}
