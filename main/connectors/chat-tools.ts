import { isRecord } from '../../window-bridge/shapes.ts'
import type { BuiltinTool } from '../engine/index.ts'
import { fitsAnswer } from '../engine/tools/fits-answer.ts'
import { keepWhole } from '../engine/tools/keep-whole.ts'
import type { ConnectorsService } from './connectors-service.ts'

/** The tools of the connected services, as the main chat's models get them. */
export function connectorToolsToChatTools(
  service: Pick<ConnectorsService, 'getServiceToolSpecs' | 'callTool'>,
): BuiltinTool[] {
  return service.getServiceToolSpecs().map(({ name, description, inputSchema }) => ({
    name,
    description,
    parameters: { required: [], ...inputSchema },
    async execute(args, { signal }) {
      const result = asRecord(await service.callTool(name, args, signal))
      // The colleague or the issue that the user has in mind may stand at the end of a list.
      return fitsAnswer(result)
        ? result
        : { ...(await keepWhole(JSON.stringify(result, null, 2))), ...listsLast(result) }
    },
  }))
}

/** Models and MCP clients take a record only, but services answer with lists, too. */
export function asRecord(result: unknown): Record<string, unknown> {
  return isRecord(result) ? result : { result }
}

/** Many services say behind the list that it goes on, and the end is cut off. */
function listsLast(result: Record<string, unknown>): Record<string, unknown> {
  const rank = (value: unknown) => Number(Array.isArray(value))
  return Object.fromEntries(Object.entries(result).toSorted(([, one], [, other]) => rank(one) - rank(other)))
}
