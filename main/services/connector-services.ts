/**
 * The services behind connected apps and MCP servers. They stand apart from `services.ts` because the coding CLIs start the
 * connectors MCP server with every run, and that needs these services and nothing else of the app.
 */
import { SIGNED_OUT_PROFILE_ID } from '../app/accounts/account-profile.ts'
import type { createConnectorUpdates } from '../app/connector-updates.ts'
import type { Frame } from '../app/frame.ts'
import { openInDefaultBrowser } from '../app/web-addresses.ts'
import {
  answerConnectorRequests,
  buildConnectorStateList,
  CloudWorker,
  CONNECTOR_CALLBACK_PORT,
  ConnectedApps,
  ConnectorHealthDaemon,
  ConnectorManager,
  ConnectorMcpLinks,
  ConnectorSignIns,
  ConnectorsService,
  Pipedream,
  PipedreamAppCatalog,
} from '../connectors/index.ts'
import { getWorkerBaseUrl } from '../worker-address.ts'
import { createMcpServices, type McpServicesDependencies } from './mcp-services.ts'
import type { ServedPages } from './served-pages.ts'

export function createConnectorServices(dependencies: McpServicesDependencies) {
  const { shell, accounts, broadcastToWindows, attempt, log, logMain } = dependencies
  const { system } = shell
  const { fetch } = system
  const now = Date.now
  const mcp = createMcpServices(dependencies)
  const { mcpClient } = mcp
  const connectorManager = new ConnectorManager({
    locateFolder: () => accounts.getAccountUserDataRoot(),
    secrets: system.secrets,
    fetch,
    environment: process.env,
    now,
    log: (message) => logMain(`[connectors] ${message}`),
  })

  const logPipedream = (message: string) => log('pipedream', message)
  const cloudWorker = new CloudWorker({ workerBaseUrl: getWorkerBaseUrl(), fetch })
  const getCurrentAccountId = () => accounts.getCurrentAccountId()
  const pipedream = new Pipedream({
    worker: cloudWorker,
    getSignedInUserId() {
      const accountId = getCurrentAccountId()
      return accountId === SIGNED_OUT_PROFILE_ID ? null : accountId
    },
    now,
    log: logPipedream,
  })
  const pipedreamAppCatalog = new PipedreamAppCatalog({ worker: cloudWorker, log: logPipedream })
  const connectedApps = new ConnectedApps({ connectorManager, pipedream, getCurrentAccountId, now, attempt })

  const healthDaemon = new ConnectorHealthDaemon({
    connectorManager,
    pipedream,
    fetch,
    now,
    log: (message) => logMain(`[health] ${message}`),
  })
  const parts = { ...mcp, connectorManager, healthDaemon, pipedream, connectedApps, getCurrentAccountId, fetch }
  const connectorsService = new ConnectorsService(parts)

  const listConnectorStates = () => buildConnectorStateList(parts)
  const broadcastConnectorStates = () => {
    attempt('broadcastConnectorStates send error', () =>
      broadcastToWindows('tarvio:connector-states-changed', listConnectorStates()),
    )
  }
  healthDaemon.onChange(broadcastConnectorStates)
  mcpClient.onToolsChanged(broadcastConnectorStates)

  return {
    ...mcp,
    connectorManager,
    connectorsService,
    healthDaemon,
    cloudWorker,
    pipedream,
    pipedreamAppCatalog,
    connectedApps,
    listConnectorStates,
    broadcastConnectorStates,
  }
}

type ConnectorServices = ReturnType<typeof createConnectorServices>
type ConnectorUpdates = ReturnType<typeof createConnectorUpdates>

/** What connects services: only the app itself does that, since it takes the user. */
export function createConnectorLinks(dependencies: ConnectorServices & ConnectorUpdates & { frame: Frame }) {
  const { frame, healthDaemon, connectorsChanged } = dependencies
  const { accounts, logMain } = frame
  const { system } = frame.shell
  const connectorMcpLinks = new ConnectorMcpLinks({
    ...dependencies,
    getCurrentAccountId: () => accounts.getCurrentAccountId(),
    log: logMain,
  })
  const connectorSignIns = new ConnectorSignIns({
    ...dependencies,
    callbackPort: CONNECTOR_CALLBACK_PORT,
    fetch: system.fetch,
    openInBrowser: (address) =>
      openInDefaultBrowser(system, address, (reason) => logMain(`Failed to open browser: ${reason}`)),
    connected(connectorId) {
      connectorsChanged()
      connectorMcpLinks.connectConnectorMcp(connectorId)
      healthDaemon.forceRecheck(connectorId)
    },
    log: logMain,
  })
  return { connectorMcpLinks, connectorSignIns }
}

type ConnectorPages = ServedPages & ConnectorServices & ConnectorUpdates & ReturnType<typeof createConnectorLinks>

export function serveConnectorPages(services: ConnectorPages): void {
  answerConnectorRequests(services.pageCalls, { ...services, logMain: services.frame.logMain })
}
