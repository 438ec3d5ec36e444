/** Reads what a model gave to a tool, and what Google answered: either may be of any shape. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

export type ToolArguments = Record<string, unknown>

/** Sends a request to one service of the user and answers its JSON. Rejects with a sentence for the model. */
export type ServiceRequest = (url: string, init?: { method: string; body: object }) => Promise<unknown>

export function readCount(value: unknown, { usual, min, max }: { usual: number; min: number; max: number }): number {
  const count = value === null || value === '' ? Number.NaN : Number(value)
  return Number.isFinite(count) ? Math.min(max, Math.max(min, Math.round(count))) : usual
}

export function readText(value: unknown): string {
  return textOf(value).trim()
}

export function textOf(value: unknown): string {
  return isText(value) ? value : ''
}

export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

export function collapseWhitespace(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
