/** Reads what the result cards show from what tools answered. Null where there is nothing of the kind. */
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { ToolInput } from './tool-descriptions.ts'

export type CommandOutcome = {
  command: string
  folder: string
  output: string
  error: string
  /** null where nobody told it. */
  exitCode: number | null
  success: boolean
}
export type WrittenFile = { path: string; size: number }
export type TextChange = { path: string; removed: string; added: string }
export type AutomationTraceResult = {
  traceId: string
  tracePath: string | undefined
  summary: string | undefined
  stepsTaken: number | undefined
  /** The share of steps whose effect was seen on the screen. */
  verificationRate: number | null
  recoveryEvents: number
}

/** The coding CLIs answer with what the command has printed, and nothing else. */
export function parseCommandOutcome(content: string, input: ToolInput = {}): CommandOutcome | null {
  const result = parseRecord(content)
  const command = textOf(result?.['command'])
  if (!result || !command) {
    const asked = withoutShell(textOf(input['command']))
    const output = printed(content)
    return asked ? { command: asked, folder: '', output, error: '', exitCode: null, success: true } : null
  }
  return {
    command,
    folder: textOf(result['cwd']),
    output: printed(textOf(result['output'])),
    error: printed(textOf(result['error'])),
    exitCode: numberOf(result['exitCode']) ?? 0,
    success: result['success'] === true,
  }
}

/** Codex tells how it has a shell run the command. */
export function withoutShell(command: string): string {
  const [, quoted, word] = /^(?:\/\w+)*\/\w*sh -l?c (?:'([\s\S]*)'|([\w./-]+))$/.exec(command) ?? []
  return quoted?.replaceAll(`'\\''`, "'") ?? word ?? command
}

/** Colours and the like are orders to a terminal. */
const TERMINAL_ORDER = /(?!\s)\p{Cc}\[[\d;:?]*[A-Za-z]/gu

function printed(output: string): string {
  return /^\((?:Bash completed with )?no output\)$/.test(output) ? '' : output.replace(TERMINAL_ORDER, '')
}

export function parseWrittenFile(content: string): WrittenFile | null {
  const result = parseRecord(content)
  const path = textOf(result?.['path'])
  return path && result?.['success'] === true ? { path, size: numberOf(result['size']) ?? 0 } : null
}

/** The sentence with which a call failed. */
export function parseFailure(content: string): string {
  const result = parseRecord(content)
  return result?.['success'] === true ? '' : textOf(result?.['error'])
}

export function textChangeOf(input: ToolInput = {}): TextChange | null {
  const change = {
    path: textOf(input['file_path']),
    removed: textOf(input['old_string']),
    added: textOf(input['new_string']), // empty where something was only deleted
  }
  return change.path && change.removed ? change : null
}

export function parseAutomationTraceResult(content: string): AutomationTraceResult | null {
  const result = parseRecord(content)
  const traceId = textOf(result?.['trace_id'])
  if (!result || !traceId) return null
  return {
    traceId,
    tracePath: textOf(result['trace_path']) || undefined,
    summary: textOf(result['summary']) || undefined,
    stepsTaken: numberOf(result['steps_taken']),
    verificationRate: numberOf(result['verification_rate']) ?? null,
    recoveryEvents: numberOf(result['recovery_events']) ?? 0,
  }
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

export function withHomeAsTilde(path: string): string {
  return path.replace(/^\/Users\/[^/]+/, '~')
}

export function fileNameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1) || path
}

function parseRecord(text: string): Record<string, unknown> | null {
  if (!/^\s*\{/.test(text)) return null
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

const textOf = (value: unknown) => (isText(value) ? value : '')
const numberOf = (value: unknown) => (isNumber(value) ? value : undefined)
