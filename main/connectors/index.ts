export { ConnectorManager } from './connector-manager.ts'
