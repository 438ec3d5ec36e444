import { errorMessage } from '../../../window-bridge/result.ts'
import { toolErrorResult } from '../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutor } from './agent-tool-executor.ts'

/** For a tool that answers with what the system says of a failure. */
export function tellingFailures(execute: AgentToolExecutor, describe = errorMessage): AgentToolExecutor {
  return async (params, setting) => {
    try {
      return await execute(params, setting)
    } catch (error) {
      return toolErrorResult(describe(error))
    }
  }
}
