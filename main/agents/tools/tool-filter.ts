import { findConnector } from '../../../window-bridge/connector-catalog.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { AgentToolName } from './tool-table.ts'

/** Words for abilities that lists of names held before there were tools. A list of nothing else allows everything. */
const LEGACY_CAPABILITY_WORDS = ['web', 'file_read', 'file_write', 'notify', 'control_browser']

/** Agents that were written for a coding CLI list its tools. These do the same here. */
const CLI_TOOLS: Partial<Record<string, AgentToolName>> = {
  Read: 'file_read',
  Glob: 'file_read',
  Grep: 'file_read',
  Write: 'file_write',
  Edit: 'file_write',
  Bash: 'execute_command',
  WebFetch: 'network_fetch',
  WebSearch: 'network_fetch',
}

/** A connected service, or one of its tools as chats and coding CLIs have them. Agents reach each through the same tool. */
const SERVICE_TOOL = /^tarvio_(gmail|calendar|drive|classroom|connector)_/

/** By the lists of names that the user has given the agent. */
export function toolFilter({ allow, deny }: Pick<AgentConfig['tools'], 'allow' | 'deny'>): (name: string) => boolean {
  const allowed = allow.every((name) => LEGACY_CAPABILITY_WORDS.includes(name)) ? [] : allow.map(ownNameOf)
  const denied = deny.map(ownNameOf)
  return (name) => !denied.includes(name) && (allowed.length === 0 || allowed.includes(name))
}

function ownNameOf(tool: string): string {
  if (SERVICE_TOOL.test(tool) || findConnector(tool)) return 'connector_api'
  return Object.hasOwn(CLI_TOOLS, tool) ? CLI_TOOLS[tool]! : tool
}
