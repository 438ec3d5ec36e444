import { type BridgeTransport, unreachable } from './bridge-transport.ts'

export type ConnectorsBridge = ReturnType<typeof createConnectorsBridge>

export function createConnectorsBridge({
  request,
  packingRequest,
  requestWithFallback,
  subscription,
}: BridgeTransport) {
  return {
    openConnectorOAuth: request('tarvio:open-connector-oauth', 1),
    getConnectorStates: request('tarvio:get-connector-states', 0),
    disconnectConnector: request('tarvio:disconnect-connector', 1),
    mcpConnect: request('tarvio:mcp-connect', 2),
    mcpDisconnect: request('tarvio:mcp-disconnect', 1),
    mcpListTools: request('tarvio:mcp-list-tools', 0),
    customMcpAdd: request('tarvio:custom-mcp-add', 1),
    customMcpDelete: request('tarvio:custom-mcp-delete', 1),
    customMcpList: request('tarvio:custom-mcp-list', 0),
    featuredList: requestWithFallback('tarvio:featured-list', 0, () => []),
    featuredOpenSetup: requestWithFallback('tarvio:featured-open-setup', 1, unreachable),
    featuredAdd: requestWithFallback('tarvio:featured-add', 1, unreachable),
    mcpGetState: request('tarvio:mcp-get-state', 1),
    mcpForgetAuth: request('tarvio:mcp-forget-auth', 1),
    mcpStatusList: request('tarvio:mcp-status-list', 0),
    mcpStatusGet: request('tarvio:mcp-status-get', 1),
    mcpRetry: request('tarvio:mcp-retry', 1),
    mcpSelfTest: request('tarvio:mcp-self-test', 1),
    testMcpServer: packingRequest('dori:test-mcp-server', (url: string, headers?: Record<string, string>) => ({
      url,
      headers,
    })),
    listDriveFiles: request('dori:list-drive-files', 1),
    listClassroomCourses: request('dori:list-classroom-courses', 1),
    pipedreamConfigured: request('pipedream:configured', 0),
    pipedreamConnectToken: request('pipedream:connect-token', 0),
    pipedreamListApps: request('pipedream:list-apps', 0),
    pipedreamListAppsExtended: request('pipedream:list-apps-extended', 0),
    pipedreamListConnected: request('pipedream:list-connected', 0),
    pipedreamDisconnect: request('pipedream:disconnect', 1),

    onMcpStatusChanged: subscription('tarvio:mcp-status-changed'),
    onMcpAuthRequired: subscription('tarvio:mcp-auth-required'),
    onMcpAuthProgress: subscription('tarvio:mcp-auth-progress'),
    onMcpAuthComplete: subscription('tarvio:mcp-auth-complete'),
    onMcpAuthError: subscription('tarvio:mcp-auth-error'),
    onConnectorOAuthResult: subscription('tarvio:connector-oauth-result'),
    onConnectorTokenRefreshed: subscription('tarvio:connector-token-refreshed'),
    onConnectorStatesChanged: subscription('tarvio:connector-states-changed'),
  }
}
