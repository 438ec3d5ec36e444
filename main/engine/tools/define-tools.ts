/**
 * The tools that Tarvio itself gives the main chat. `definitions/` holds what the model is told of each. A tool is offered
 * once something carries it out: `main/services/chat-tools.ts` is where each subsystem adds its own.
 */
import type { BuiltinTool } from '../builtin-tool.ts'
import { AGENT_TOOLS } from './definitions/agent-tools.ts'
import { CONNECTOR_TOOLS } from './definitions/connector-tools.ts'
import { CONTROL_AND_SKILL_TOOLS } from './definitions/control-and-skill-tools.ts'
import { DEVICE_TOOLS } from './definitions/device-tools.ts'
import { MEDIA_TOOLS } from './definitions/media-tools.ts'
import { SUBSCRIPTION_TOOLS } from './definitions/subscription-tools.ts'
import type { ToolDefinition } from './definitions/tool-definition.ts'

/** In the order in which the model sees them. */
const DEFINITIONS = {
  ...CONNECTOR_TOOLS,
  ...DEVICE_TOOLS,
  ...AGENT_TOOLS,
  ...CONTROL_AND_SKILL_TOOLS,
  ...MEDIA_TOOLS,
  ...SUBSCRIPTION_TOOLS,
}

/** What carries the tools out, by their names. */
export type ToolExecutors = { [Name in keyof typeof DEFINITIONS]?: BuiltinTool['execute'] }

export function defineTools(executors: ToolExecutors): BuiltinTool[] {
  const definitions = Object.entries<ToolDefinition>(DEFINITIONS)
  return definitions.flatMap(([name, { description, parameters: properties = {}, required = [] }]) => {
    const execute = executors[name as keyof ToolExecutors]
    return execute ? [{ name, description, parameters: { type: 'object', properties, required }, execute }] : []
  })
}
