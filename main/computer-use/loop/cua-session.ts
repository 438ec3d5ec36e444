/** One task that a model carries out on the user's desktop, step by step. */
import type { ChatCompletionFunctionTool } from 'openai/resources'
import type { CuaRunResult, TraceStep } from '../../../window-bridge/automation-traces.ts'
import type { CuaAction } from '../actions/cua-action.ts'

/** In the form of the chat completions. */
export type CuaMessagePart =
  { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string; detail: 'low' } }
export type CuaMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | CuaMessagePart[] }
  | { role: 'assistant'; content: string | null; tool_calls?: CuaMessageCall[] }
  | { role: 'tool'; content: string; tool_call_id: string }
/** The arguments are JSON. */
export type CuaMessageCall = { id: string; type: 'function'; function: { name: string; arguments: string } }
export type CuaToolDefinition = ChatCompletionFunctionTool

/** Answers in place of a model service. */
export interface CuaModelAdapter {
  complete(
    messages: CuaMessage[],
    tools: CuaToolDefinition[],
    options: { signal: AbortSignal; maxTokens: number },
  ): Promise<{ toolCalls: { id: string; name: string; args: Record<string, unknown> }[]; text?: string }>
  dispose(): void
}

export type CuaStepRecord = TraceStep & {
  actions: CuaAction[]
  /** A data URL. It is shown, and not kept. */
  screenshot?: string
}

export type CuaSessionOptions = {
  instruction: string
  model: string
  plannerModel?: string
  maxSteps?: number
  contextWindowTokens?: number
  goal?: string
  parentTask?: string
  signal?: AbortSignal
  modelAdapter?: CuaModelAdapter
  screenshotHandler?: () => Promise<{ dataUrl: string } | null>
  allowedApps?: string[]
  onLock?: () => void
  onUnlock?: () => void
  onAbort?: () => void
  onScreenshot?: (dataUrl: string, stepNumber: number) => void
  onStep?: (step: CuaStepRecord) => void
}

/** Rejects only for what nobody foresaw. */
export type RunCuaSession = (options: CuaSessionOptions) => Promise<CuaRunResult & { finalScreenshot?: string }>
