/** What other subsystems use of the services that the user has connected. */

export { CloudWorker } from './cloud-worker.ts'
export { ConnectedApps } from './connected-apps.ts'
export { ConnectorManager } from './connector-manager.ts'
export { Pipedream } from './pipedream.ts'
export { PipedreamAppCatalog } from './pipedream-app-catalog.ts'
