import { isRecord } from '../../window-bridge/shapes.ts'
import type { BuiltinTool } from '../engine/index.ts'
import type { ConnectorsService } from './connectors-service.ts'

/** The tools of the connected services, as the main chat's models get them. */
export function connectorToolsToChatTools(
  service: Pick<ConnectorsService, 'getServiceToolSpecs' | 'callTool'>,
): BuiltinTool[] {
  return service.getServiceToolSpecs().map(({ name, description, inputSchema }) => ({
    name,
    description,
    parameters: { required: [], ...inputSchema },
    execute: async (args, { signal }) => asRecord(await service.callTool(name, args, signal)),
  }))
}

/** Models and MCP clients take a record only, but services answer with lists, too. */
export function asRecord(result: unknown): Record<string, unknown> {
  return isRecord(result) ? result : { result }
}
