/** What an agent's model is told of the tools. Each subject has its definitions beside what carries them out, and joins here. */
import type { ToolDefinition } from '../../engine/tools/definitions/tool-definition.ts'
import { FILE_TOOL_DEFINITIONS } from './files/file-tool-definitions.ts'
import type { AgentToolName } from './tool-table.ts'

export type AgentToolDefinitions = { [Name in AgentToolName]?: ToolDefinition }

export const TOOL_DEFINITIONS: AgentToolDefinitions = {
  ...FILE_TOOL_DEFINITIONS,
}
