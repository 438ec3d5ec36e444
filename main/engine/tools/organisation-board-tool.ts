/*
 * Gives the model a tool that answers a snapshot of one organisation's board. The manager is asked
 * for on each call, so a tool created before the agents are loaded works as soon as they are.
 * Until then, or when the manager throws, the answer is an error object.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ToolOutput } from '../builtin-tool.ts'
import type { ToolExecutors } from './define-tools.ts'

type Boards = {
  listOrgs(): { id: string }[]
  snapshotOrgBoard(orgId: string): ToolOutput
}
type Dependencies = {
  /** null until the agents are loaded. */
  getAgentManager: () => Boards | null
  /** The organisation that the user is looking at. */
  getActiveOrgId: () => string | null
}

export function createOrganisationBoardTool({ getAgentManager, getActiveOrgId }: Dependencies) {
  return {
    async list_org_board() {
      const agentManager = getAgentManager()
      if (!agentManager) return { error: 'Agent system is not initialized.' }
      try {
        // With no organisation on screen and a list of a and b, this asks for a; an empty list
        // makes the optional chain undefined, which leaves the fixed id.
        return agentManager.snapshotOrgBoard(getActiveOrgId() ?? agentManager.listOrgs()[0]?.id ?? 'default-org')
      } catch (error) {
        return { error: errorMessage(error) }
      }
    },
  } satisfies ToolExecutors
}
