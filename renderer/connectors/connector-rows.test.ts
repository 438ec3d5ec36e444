/*
 * Checks how connector states, server statuses and the catalog become two lists of rows. Small
 * builders fill in the fields a case leaves out, and `read` flattens a row into one line, so that
 * order, detail and end are compared together. Linear is given a server address here, because a
 * service without one ignores its server's status when its end is chosen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CONNECTOR_CATALOG } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { McpServerStatus } from '../../window-bridge/mcp-servers.ts'
import { type ConnectorRow, listConnectorRows } from './connector-rows.ts'

const state = (id: string, rest: Partial<ConnectorState> = {}) => ({ id, connected: false, ...rest }) as ConnectorState
/**
 * An empty message spreads to nothing, so such a status has no `error` at all.
 */
const status = (status: McpServerStatus['status'], message = '') =>
  ({ status, retryCount: 0, ...(message && { error: { message } }) }) as McpServerStatus
const withServer = CONNECTOR_CATALOG.map((service) =>
  service.id === 'linear' ? { ...service, mcpServerUrl: 'https://mcp.linear.app' } : service,
)

function list(connectors: ConnectorState[], mcpStatusById: Record<string, McpServerStatus> = {}) {
  return listConnectorRows({ connectors, mcpStatusById, awaitingBrowser: new Set(), catalog: withServer })
}
/**
 * Ends without a reason yield false there, which the filter drops along with a missing detail.
 */
const read = ({ name, detail, end }: ConnectorRow) =>
  [name, detail, end.kind, 'reason' in end && end.reason].filter(Boolean).join(' | ')

// `pd:Telegram` is left out despite its capital letter. `custom:2` shows that the live status
// outranks the stored state: it is stored as `connected` but ends in a retry.
test('servers, apps and connected services stand first, each with what fits its state', () => {
  const { first, others } = list(
    [
      state('pd:Telegram', { connected: true }),
      state('pd:microsoft_teams', { connected: true }),
      state('pd:trello', { connected: true, health: 'stale' }),
      state('slack', { connected: true, userEmail: 'a@b.c' }),
      state('gmail', { connected: true, health: 'stale' }),
      state('custom:1', { displayName: 'Notes', mcpState: 'connected', mcpToolCount: 1 }),
      state('custom:2', { mcpState: 'connected' }),
      state('custom:3', { mcpState: 'disconnected', mcpToolCount: 2 }),
    ],
    { 'custom:2': status('error', 'Refused'), linear: status('connected') },
  )
  // Linear stands among the first because its server is connected, yet its end is still `connect`,
  // as no connector state says that the service is.
  assert.deepEqual(first.map(read), [
    'Notes | 1 tool | connected',
    '2 | retry | Refused',
    '3 | 2 tools | idle',
    'Microsoft Teams | connected',
    'Trello | renew | Connection needs re-authentication',
    'Gmail | Read and send emails | renew | Connection needs re-authentication',
    'Linear | Track issues and projects | connect',
    'Slack | Connected as a@b.c | connected',
  ])
  // Of the twelve services, Gmail, Linear and Slack have moved to the first list.
  assert.equal(others.length, 9)
})

test('without any connection every service can be connected, and one whose server failed can be tried again', () => {
  // A server in error does not count as connected, so Linear stays among the others but offers a
  // retry.
  const { first, others } = list([], { linear: status('error', 'Refused') })
  assert.equal(first.length, 0)
  const names = others.map(({ name, end }) => (end.kind === 'connect' ? name : `${name}: ${end.kind}`))
  assert.equal(
    names.join(', '),
    'Calendar, Classroom, Drive, Figma, GitHub, Gmail, Google Docs, Google Sheets, Google Slides, Linear: retry, Notion, Slack',
  )
})
