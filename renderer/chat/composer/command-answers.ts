/** What the composer's own commands say in the tab. */
import type { AvailableModel } from '../../state/available-models.ts'
import type { RunResult, SessionTab } from '../../state/session-tab.ts'

export const HELP_MESSAGE = [
  ['/clear', 'Clear conversation history'],
  ['/cost', 'Show token usage and cost'],
  ['/model', 'Show model info & switch models'],
  ['/mcp', 'Show MCP server status'],
  ['/skills', 'Show available skills'],
  ['/help', 'Show this list'],
]
  .map((help) => help.join(' — '))
  .join('\n')

/**
 * Joins the figures of the last run, for instance "$0.0123 · 4.2s · 1 turn · 1,200 in / 80 out"
 * for 0.0123 dollars, 4200 ms, one turn and 1200 and 80 tokens in an English locale. The token
 * part is left out when the input count is zero or absent.
 */
export function costMessage(lastResult: RunResult | null): string {
  if (!lastResult) return 'No cost data yet — send a message first.'
  const { totalCostUsd, durationMs, numTurns, usage } = lastResult
  const { input_tokens: input, output_tokens: output = 0 } = usage
  // All three must be zero or absent; a run with only a duration still gets its line, with
  // "$0.0000" in front.
  if (!totalCostUsd && !durationMs && !input) return 'The last run did not tell what it has cost.' // as those of Codex
  return [
    `$${totalCostUsd.toFixed(4)}`,
    `${(durationMs / 1000).toFixed(1)}s`,
    `${numTurns} ${numTurns === 1 ? 'turn' : 'turns'}`,
    ...(input ? [`${input.toLocaleString()} in / ${output.toLocaleString()} out`] : []),
  ].join(' · ')
}

export type NamedModel = Pick<AvailableModel, 'id' | 'label'>

type Session = Pick<SessionTab, 'sessionModel' | 'sessionVersion' | 'sessionMcpServers' | 'claudeSessionId'>

export function modelMessage(
  models: readonly NamedModel[],
  chosenModel: string | undefined,
  { sessionModel, sessionVersion }: Session,
  appVersion: string | undefined,
): string {
  // The user's choice wins over the model the session reported. The result is compared with ids,
  // not labels, and if no listed model has that id, no row gets the filled mark.
  const current = chosenModel ?? sessionModel ?? 'default'
  const version = sessionVersion ?? appVersion
  return [
    version ? `Connected runtime ${version}` : 'Connected runtime',
    '',
    ...models.map(({ id, label }) => `  ${id === current ? '●' : '○'} ${label}`),
    '',
    'Switch model: type /model <name>',
    '  e.g. /model qwen3.5',
  ].join('\n')
}

const MARKS: Record<string, string> = { connected: '✓', failed: '✗' }

export function mcpMessage({ sessionMcpServers, claudeSessionId }: Session): string {
  if (!sessionMcpServers.length) {
    // Without servers, the session id tells a session that has none from a tab where no session
    // has started.
    return claudeSessionId
      ? 'No MCP servers connected in this session.'
      : 'No MCP data yet — send a message to start a session.'
  }
  const servers = sessionMcpServers as { name: string; status: string }[]
  // A status without a mark of its own gets the hollow one: "pending" for a server "files" reads "
  // ○ files — pending".
  const lines = servers.map(({ name, status }) => `  ${MARKS[status] ?? '○'} ${name} — ${status}`)
  return [`MCP Servers (${servers.length}):`, ...lines].join('\n')
}
