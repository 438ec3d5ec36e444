export type ToolInput = Record<string, unknown>

/** One line that says in plain words what a call does. `input` is missing until the call's round has ended. */
export function getToolDescription(name: string, _input?: ToolInput): string {
  return name
}
