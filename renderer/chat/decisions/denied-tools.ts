import { isRecord, isText } from '../../../window-bridge/shapes.ts'

/** Each name once. Coding CLIs tell of a refusal by the tool's name, or by a record that holds it. */
export function deniedToolNames(tools: unknown[]): string[] {
  const names = tools.map((tool) => (isRecord(tool) ? tool['toolName'] : tool))
  return [...new Set(names.filter(isText).filter(Boolean))]
}
