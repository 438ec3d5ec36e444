import { isRecord } from '../../../window-bridge/shapes.ts'
import type { ToolArguments } from '../builtin-tool.ts'

/** Undefined for what is no JSON object, such as text that was cut off. */
export function parseToolArguments(text: string): ToolArguments | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
