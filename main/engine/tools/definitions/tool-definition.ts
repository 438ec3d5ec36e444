/** What the model is told of a tool. */
export type ToolDefinition = {
  /** Tells what the tool does, and when it must or must not be used. */
  description: string
  /** A JSON schema for each parameter. */
  parameters?: Record<string, object>
  /** Names of parameters; none when left out. */
  required?: string[]
}
