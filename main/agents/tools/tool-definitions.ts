/** What an agent's model is told of the tools. Each subject has its definitions beside what carries them out, and joins here. */
import type { ToolDefinition } from '../../engine/tools/definitions/tool-definition.ts'
import type { AgentToolName } from './tool-table.ts'

export type AgentToolDefinitions = { [Name in AgentToolName]?: ToolDefinition }

export const TOOL_DEFINITIONS: AgentToolDefinitions = {}
