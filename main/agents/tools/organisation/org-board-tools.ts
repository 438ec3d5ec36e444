/** Agents read and change the chart of their own organisation, by its names. */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { OrgBoard } from '../../../organisation/org-board.ts'
import type { OrgChartOperations } from '../../../organisation/org-chart-operations.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { findAgent } from '../team/find-agent.ts'
import { tellingFailures } from '../telling-failures.ts'
import { checkNewAgent } from './agent-fields.ts'

type Dependencies = { agentManager: AgentManager; orgBoard: OrgBoard; orgChartOperations: OrgChartOperations }

/**
 * The organisation comes from the calling agent's own config in each of these tools and is no
 * parameter, so the model can't name another one. What an executor throws reaches the agent as an
 * error text through tellingFailures, which is why the board's refusals aren't caught here.
 */
export function createOrgBoardTools({ agentManager, orgBoard, orgChartOperations }: Dependencies) {
  return {
    list_org_board: tellingFailures((_params, setting) =>
      JSON.stringify(orgBoard.snapshotOrgBoard(orgOf(setting)), null, 2),
    ),

    create_division: tellingFailures((params, setting) => {
      const { id, name } = orgChartOperations.createDivision(textOf(params['name']), orgOf(setting))
      return done({ divisionId: id, name })
    }),

    add_department_in_division: tellingFailures((params, setting) => {
      const [wanted, division] = [textOf(params['name']), textOf(params['divisionName'])]
      const made = orgBoard.createDepartmentInDivisionByName(wanted, division, orgOf(setting))
      // Picks the four fields that the model needs for later calls; whatever else the board
      // returns stays out of the answer.
      const { id: departmentId, name: departmentName, divisionId, divisionName } = made
      return done({ departmentId, departmentName, divisionId, divisionName })
    }),

    create_agent_in_dept: tellingFailures(async (params, setting) => {
      // Comes before anything is made: a blank name, an overlong text or an invalid schedule
      // throws here and leaves the board as it was.
      checkNewAgent(params)
      const [name, prompt] = [textOf(params['name']), textOf(params['prompt'])]
      const model = textOf(params['model']).trim()
      // A blank prompt still gives a role: for Bob it is "Agent named Bob." A blank model adds no
      // key at all, because spreading '' adds nothing, so the default can apply. Only a real
      // `true` asks for the manager seat, not the text "true".
      const worker = {
        name,
        role: prompt.trim() ? prompt : `Agent named ${name}.`,
        ...(model && { model }),
        ...readDepartment(params),
        isManager: params['isManager'] === true,
      }
      // Records which agent made the new one, by the name that it has at this moment.
      const spawnedByName = setting.parts.agent.config.name
      const maker = { orgId: orgOf(setting), spawnedBy: 'agent', spawnedByName } as const
      return done(await orgBoard.createAgentInDepartmentByName(worker, maker))
    }),

    move_agent_to_dept: tellingFailures((params, setting) => {
      // An unknown name comes back as a result and isn't thrown, so it has to be turned into an
      // answer before the agent is used.
      const found = findAgent(params['agentName'], setting.parts.agent.config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      const agentId = found.agent.id
      return done({
        agentId,
        ...orgBoard.moveAgentToDepartmentByName(agentId, readDepartment(params), orgOf(setting)),
      })
    }),

    assign_agent_as_manager: tellingFailures((params, setting) => {
      const found = findAgent(params['agentName'], setting.parts.agent.config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      const agentId = found.agent.id
      const seat = { scope: params['scope'] as Scope, scopeName: textOf(params['scopeName']) }
      return done({ agentId, ...orgBoard.assignAgentAsManagerByName(agentId, seat, orgOf(setting)) })
    }, describeSeatFailure),
  } satisfies AgentToolExecutors
}

/**
 * Taken from the board's own method, so that the scopes can't drift apart from what it accepts.
 */
type Scope = Parameters<OrgBoard['assignAgentAsManagerByName']>[1]['scope']

/**
 * `||` and not `??`: an empty orgId means the default organisation too.
 */
function orgOf({ parts }: ToolSetting): string {
  return parts.agent.config.orgId || DEFAULT_ORG_ID
}

/**
 * The result is spread last, so a `success` field of its own would replace the `true`.
 */
function done(result: object): string {
  return JSON.stringify({ success: true, ...result })
}

/**
 * A blank division is left out rather than sent as '': { departmentName: 'Rockets', divisionName:
 * ' ' } becomes { departmentName: 'Rockets' }, which lets the board look through all divisions.
 */
function readDepartment(params: Record<string, unknown>) {
  const divisionName = textOf(params['divisionName']).trim()
  return { departmentName: textOf(params['departmentName']), ...(divisionName && { divisionName }) }
}

/**
 * Recognises the ambiguous name by the end of the board's message. If that wording changes, the
 * hint silently disappears from the answer. With a "Rockets" in both Space and Marketing, the
 * agent is told how to go on; other messages pass unchanged.
 */
function describeSeatFailure(error: unknown): string {
  const message = errorMessage(error)
  return message.endsWith('exists in multiple divisions.')
    ? `${message} Resolve via assign_manager IPC with the explicit deptId.`
    : message
}
