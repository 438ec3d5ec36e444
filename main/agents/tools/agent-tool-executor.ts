import type { AgentToolResult } from '../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../runtime/run/tools/tool-setting.ts'
import type { AgentToolName } from './tool-table.ts'

/**
 * Carries a tool out for the agent and the run of `setting`. The arguments fit the tool's schema; a text may still be blank.
 * What the agent can do something about is answered with `toolErrorResult`, not thrown.
 */
export type AgentToolExecutor = (
  params: Record<string, unknown>,
  setting: ToolSetting,
) => ToolAnswer | Promise<ToolAnswer>

export type ToolAnswer = string | AgentToolResult

export type AgentToolExecutors = { [Name in AgentToolName]?: AgentToolExecutor }
