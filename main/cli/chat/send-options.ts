import type { AutomationTraceRequest } from '../../computer-use/traces/automation-traces.ts'

/** What may go with a message to a coding CLI. */
export type CliSendOptions = {
  /** What the user wanted, where the message itself says more than that. */
  memoryInput?: string
  /** The run is kept as a trace of what it did with the desktop. */
  automationTrace?: AutomationTraceRequest
  /** Paths. Only Codex takes them. */
  images?: string[]
  /** Paths of what the user has attached. Gemini reads only in folders that it is told. */
  files?: string[]
}
