/*
 * Describes to the model the six tools with which an agent reads and rearranges its organisation's
 * board. The descriptions and parameter schemas are data only; the executors of the same names in
 * org-board-tools.ts do the work. Places and agents are given by display name, so the usual path
 * is to read the board first, then create or move by the names found there, and to add a division
 * where a department name is ambiguous.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Shared by the two tools that place an agent in a department, and required by neither. The
 * executor reads a blank value as not given, so an ambiguous department name is then refused
 * rather than guessed.
 */
const DIVISION_NAME = {
  type: 'string',
  description: 'Its division, only to tell apart departments of the same name in several divisions',
}

/**
 * The keys must match those that createOrgBoardTools returns, and the parameter names those that
 * its executors read out of params: a renamed parameter would just arrive there as missing.
 * `satisfies` checks the shape but keeps the exact keys in the type, where an annotation would
 * widen them.
 */
export const ORG_BOARD_TOOL_DEFINITIONS = {
  list_org_board: {
    description:
      "Read-only snapshot of your organization's board: the executive owner, divisions with their managers, departments with their managers, and workers. Use it before you change the board, to learn which division and department names exist and where each agent sits.",
  },
  create_division: {
    description:
      'Create a new top-level division, such as "Marketing" or "Engineering", in your organization. It starts empty, apart from a "General" department that is created with it.',
    parameters: { name: { type: 'string', description: 'Display name, at most 60 characters' } },
    required: ['name'],
  },
  add_department_in_division: {
    description:
      'Add a department inside an existing division. Call list_org_board first when you are unsure which divisions exist.',
    parameters: {
      name: { type: 'string', description: 'Display name, at most 60 characters' },
      divisionName: { type: 'string', description: 'Display name of the division' },
    },
    required: ['name', 'divisionName'],
  },
  create_agent_in_dept: {
    description:
      "Create an agent inside an existing department. isManager: true also makes it the department's manager, clearing any existing manager seat. Returns the new agent's id and the ids of its department and division.",
    parameters: {
      name: { type: 'string', description: 'Name of the agent' },
      prompt: { type: 'string', description: 'System prompt or role description' },
      model: { type: 'string', description: 'Model id; the organization-wide default when left out' },
      departmentName: { type: 'string', description: 'Name of the department, which must exist' },
      divisionName: DIVISION_NAME,
      isManager: { type: 'boolean', description: 'Whether it takes the manager seat of the department' },
    },
    required: ['name', 'departmentName'],
  },
  move_agent_to_dept: {
    description: 'Move an existing agent to a department of the board.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent' },
      departmentName: { type: 'string', description: 'Name of the department' },
      divisionName: DIVISION_NAME,
    },
    required: ['agentName', 'departmentName'],
  },
  assign_agent_as_manager: {
    description:
      'Promote an existing agent to a manager seat: executive (top of the organization), division (chief of a division) or department (manager of a department). It goes on working by its schedule if it has one, and on demand otherwise.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent' },
      scope: { type: 'string', enum: ['executive', 'division', 'department'], description: 'Which kind of seat' },
      scopeName: { type: 'string', description: 'Name of the division or department; left out for executive' },
    },
    required: ['agentName', 'scope'],
  },
} satisfies AgentToolDefinitions
