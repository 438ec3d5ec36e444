import { textOf } from '../../engine/tools/argument-values.ts'
import { toolErrorResult } from '../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutor } from './agent-tool-executor.ts'

/** For a tool that makes others run, which costs the user money: nobody runs for an empty text. */
export function needingText(field: string, execute: AgentToolExecutor): AgentToolExecutor {
  return (params, setting) =>
    textOf(params[field]).trim() ? execute(params, setting) : toolErrorResult(`${field} is empty`)
}
