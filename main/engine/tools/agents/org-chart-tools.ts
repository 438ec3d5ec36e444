/** Arranges the organisations, their divisions and departments, and who works where. */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import type { AgentConfig } from '../../../agents/agent-config.ts'
import { nameOf, textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { fitsAnswer } from '../fits-answer.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'

/**
 * Shows the organisations and their board, and creates, fills and rearranges what is on it. The
 * executors read names from the model's arguments, resolve agents and the organisation here, and
 * leave the change itself to the board, the chart operations or the agent sections. Most of them
 * act on the organisation that getOrgId picks, whereas set_agent_department stays within the
 * agent's own. Problems found here are mostly thrown, not returned, so nothing after them runs.
 */
const SCOPES = ['executive', 'division', 'department'] as const
/**
 * Second argument to kit.tool for tools that answer with a success field. move_agent_to_org
 * answers with ok instead, and so passes its own object.
 */
const FAILURE = { success: false } as const

export function createOrgChartTools(kit: AgentToolKit) {
  const { orgFiles, orgBoard, orgChartOperations, agentSections, getActiveOrgId } = kit.services
  // A function and not a constant, because the tools are made once while the active organisation
  // can change between calls. Without an active one, the first listed is taken, then the default
  // id.
  const getOrgId = () => getActiveOrgId() ?? orgFiles.listOrgs()[0]?.id ?? DEFAULT_ORG_ID
  // The hint is joined straight onto "not found", so it must bring its own punctuation and space.
  const requireNamedAgent = (name: string, hint = ''): AgentConfig => {
    const agent = kit.lookup.findByName(name)
    if (!agent) throw new Error(`Agent "${name}" not found${hint}`)
    return agent
  }
  const readDepartment = (args: Record<string, unknown>) => {
    const divisionName = nameOf(args['divisionName']).trim()
    // A blank division is left out entirely, so that the board sees no division named instead of
    // an empty name.
    return { departmentName: nameOf(args['departmentName']), ...(divisionName && { divisionName }) }
  }

  return {
    list_orgs: kit.tool(() => {
      const activeOrgId = getActiveOrgId()
      // Read once for all organisations and then sorted out by orgId below.
      const divisions = orgFiles.listDivisions()
      const orgs = orgFiles.listOrgs().map(({ id, name, isDefault = false }) => ({
        ...{ id, name, isDefault, isActive: id === activeOrgId },
        divisions: divisions.filter(({ orgId }) => orgId === id).map((division) => division.name),
      }))
      return { activeOrgId, orgs }
    }),

    move_agent_to_org: kit.tool(
      (args) => {
        const [agentName, targetOrgId] = [nameOf(args['agentName']), nameOf(args['targetOrgId'])]
        if (!agentName || !targetOrgId) throw new Error('Both agentName and targetOrgId are required.')
        const hint = '. Use list_agents (scoped to active org) or list_orgs to see all orgs.'
        const agent = requireNamedAgent(agentName, hint)
        // Only the id counts here, so an organisation's name given as the target is not found.
        const org = orgFiles.listOrgs().find(({ id }) => id === targetOrgId)
        if (!org) throw new Error(`Target org "${targetOrgId}" not found. Call list_orgs first.`)
        const { divisionName } = orgChartOperations.moveAgentToOrg(agent.id, org.id)
        return { ok: true, summary: `Moved "${agent.name}" to org "${org.name}" (division: ${divisionName}).` }
      },
      { ok: false },
    ),

    list_org_board: kit.tool(() => {
      const board = orgBoard.snapshotOrgBoard(getOrgId())
      if (fitsAnswer(board)) return board // the last divisions would be cut off, and made a second time
      // Every division and department stays in the answer, and only the lists of workers shrink to
      // numbers: a department with twelve workers gets workers: 12.
      const divisions = board.divisions.map(({ departments, ...division }) => ({
        ...division,
        departments: departments.map(({ workers, ...department }) => ({ ...department, workers: workers.length })),
      }))
      // The shortened divisions must come after the spread, or the full ones from the board would
      // replace them.
      return { ...board, note: 'Workers are only counted. list_agents tells who they are.', divisions }
    }),

    create_division: kit.tool((args) => {
      const { id: divisionId, name, orgId } = orgChartOperations.createDivision(nameOf(args['name']), getOrgId())
      return { success: true, divisionId, name, orgId }
    }, FAILURE),

    add_department_in_division: kit.tool((args) => {
      const [name, wanted] = [nameOf(args['name']), nameOf(args['divisionName'])]
      const made = orgBoard.createDepartmentInDivisionByName(name, wanted, getOrgId())
      // The answer takes its names from the department that was made, not from the arguments, so
      // the model learns which division it ended up in.
      const { id: departmentId, name: departmentName, divisionId, divisionName } = made
      return { success: true, departmentId, departmentName, divisionId, divisionName }
    }, FAILURE),

    create_agent_in_dept: kit.tool(async (args) => {
      const name = nameOf(args['name'])
      const model = nameOf(args['model']).trim()
      const prompt = textOf(args['prompt'])
      // A blank prompt still yields a role, such as "Agent named Ada.", and a blank model is left
      // out. Only a real true makes a manager; the text "true" does not.
      const worker = {
        name,
        role: prompt.trim() ? prompt : `Agent named ${name}.`,
        ...(model && { model }),
        ...readDepartment(args),
        isManager: args['isManager'] === true,
      }
      const maker = { orgId: getOrgId(), spawnedBy: 'user' as const }
      return { success: true, ...(await orgBoard.createAgentInDepartmentByName(worker, maker)) }
    }, FAILURE),

    move_agent_to_dept: kit.tool((args) => {
      // Looked up first, so an unknown agent throws before the board is touched.
      const agentId = requireNamedAgent(nameOf(args['agentName'])).id
      return {
        success: true,
        agentId,
        ...orgBoard.moveAgentToDepartmentByName(agentId, readDepartment(args), getOrgId()),
      }
    }, FAILURE),

    assign_agent_as_manager: kit.tool((args) => {
      const agentId = requireNamedAgent(nameOf(args['agentName'])).id
      // Searching the known scopes turns an unchecked argument into one of the three literal
      // types. The match is exact, so "Division" with a capital is refused.
      const scope = SCOPES.find((known) => known === args['scope'])
      if (!scope) {
        throw new Error(`Invalid scope "${nameOf(args['scope'])}". Use "executive", "division", or "department".`)
      }
      const seat = { scope, scopeName: nameOf(args['scopeName']) }
      return { success: true, agentId, ...orgBoard.assignAgentAsManagerByName(agentId, seat, getOrgId()) }
    }, FAILURE),

    set_agent_department: kit.tool((args) => {
      const { id, orgId = DEFAULT_ORG_ID } = kit.requireAgent(args)
      const department = nameOf(args['department']).trim()
      if (!department) return { error: 'department is required.' }
      // The department name is resolved to a section first, in the agent's own organisation, since
      // the move needs the section's id. The reply uses the name the board gave back, which may
      // differ from the one asked for.
      const { sectionId, departmentName } = orgBoard.findPlaceForNewAgent(department, orgId)
      agentSections.moveAgentToSection(id, sectionId)
      return { success: true, message: `Agent moved to department "${departmentName}".` }
    }),
  } satisfies ToolExecutors
}
