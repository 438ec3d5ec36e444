/*
 * Fills in a section's stored settings with defaults and drops entries of the wrong kind from its
 * lists. Each stored MCP server is rebuilt field by field.
 */
import type { SectionMcpServer, SectionPowerups } from '../../window-bridge/organisation.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'

/** The settings of a section, completed from whatever is stored. */
export function normalizePowerups(given: unknown, now: number): SectionPowerups {
  const stored = isRecord(given) ? given : {}
  // The fallback stands in only for a value that is no array. A stored empty `approvalRequired`
  // therefore stays empty and does not get `shell` back.
  const list = (value: unknown, absent: string[]) => (Array.isArray(value) ? value.filter(isText) : absent)
  // Order matters: stored values replace the defaults above the spread, and the filtered lists
  // below it replace the stored ones.
  return {
    model: 'gemini-2.5-flash',
    budgetPerDay: 200_000,
    budgetUsedToday: 0,
    lastResetDate: new Date(now).toISOString().slice(0, 10),
    memoryScope: 'shared',
    ...stored,
    connectors: list(stored.connectors, []),
    tools: list(stored.tools, []),
    approvalRequired: list(stored.approvalRequired, ['shell']),
    mcpServers: Array.isArray(stored.mcpServers) ? stored.mcpServers.filter(isRecord).map(normalizeServer) : [],
  }
}

function normalizeServer({ name, url, headers, enabled }: Record<string, unknown>): SectionMcpServer {
  // Without a record of headers the key is left out altogether. Only an explicit `false` disables
  // a server, so one stored without `enabled` is on.
  return {
    name: isText(name) ? name : '',
    url: isText(url) ? url : '',
    ...(isRecord(headers) && {
      headers: Object.fromEntries(
        Object.entries(headers).filter((header): header is [string, string] => isText(header[1])),
      ),
    }),
    enabled: enabled !== false,
  }
}
