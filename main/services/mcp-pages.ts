import type { createConnectorUpdates } from '../app/connector-updates.ts'
import { answerMcpRequests } from '../mcp/mcp-requests.ts'
import type { createConnectorServices } from './connector-services.ts'
import type { ServedPages } from './served-pages.ts'

type McpPages = ServedPages & ReturnType<typeof createConnectorServices> & ReturnType<typeof createConnectorUpdates>

export function serveMcpPages(services: McpPages): void {
  const { frame, pageCalls } = services
  answerMcpRequests(pageCalls.answer, { ...services, system: frame.shell.system, log: frame.logMain })
}
