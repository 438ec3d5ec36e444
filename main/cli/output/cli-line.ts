/** What the translators share: the coding CLIs print one JSON record on each line, and now and then something else. */
import type { NormalizedEvent, TokenUsage } from '../../../window-bridge/chat.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

/** Turns what one program prints into the events of a run. Each process needs one of its own. */
export interface CliTranslator {
  /** None for a line that is no JSON, or that says nothing to the user. */
  translate(line: string): NormalizedEvent[]
  /** To be called when the process has ended: the events that waited for what might have followed. */
  end(): NormalizedEvent[]
  /** By which the program goes on with the conversation; null until it has told. */
  readonly sessionId: string | null
  /** Empty until the program has told. */
  readonly model: string
  /** What was begun with a tool must not be done again from the start. */
  readonly hasCalledTool: boolean
  /** Whether the latest text goes on right where the one before has stopped, and is no text of its own. */
  readonly continuesText: boolean
}

/** Of a program that ends with its answer. */
export interface CliRunTranslator extends CliTranslator {
  readonly isToolAtWork: boolean
}

export type CliLine = Record<string, unknown>

export function readCliLine(line: string): CliLine | null {
  try {
    const value: unknown = JSON.parse(line)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

export function recordOf(value: unknown): CliLine {
  return isRecord(value) ? value : {}
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The first that is text and not empty. */
export function firstText(...values: unknown[]): string {
  return values.find((value): value is string => isText(value) && value !== '') ?? ''
}

/** The first that is a number other than zero. */
export function firstNumber(...values: unknown[]): number {
  return values.find((value): value is number => Number.isFinite(value) && value !== 0) ?? 0
}

/** The arguments of a tool call as text. */
export function inputText(input: unknown): string {
  if (isText(input)) return input
  return isRecord(input) ? JSON.stringify(input, null, 2) : ''
}

/** The card of a call in a tab takes its input from here. */
export function toolInputUpdate(
  call: { id: string; name: string; input: unknown },
  message: { id: string; model: string; usage: TokenUsage },
): NormalizedEvent {
  const input = isText(call.input) ? { input: call.input } : recordOf(call.input)
  const content = [{ type: 'tool_use' as const, id: call.id, name: call.name, input }]
  return { type: 'task_update', message: { ...message, role: 'assistant', content, stop_reason: 'tool_use' } }
}
