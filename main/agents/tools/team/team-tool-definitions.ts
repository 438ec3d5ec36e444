/*
 * Describes the team tools to the model: what each does, which parameters it takes and which of
 * them it must give. The texts are all the model has to choose by, so they have to change along
 * with what the tools do.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Shared by the tools that stop or delete, where picking the wrong namesake would do harm.
 */
const AGENT_NAME = { type: 'string', description: 'Name of the agent, or its id where several have the name' }

/**
 * `satisfies` checks the shape of the entries but keeps their exact names in the type, which an
 * annotation would widen.
 */
export const TEAM_TOOL_DEFINITIONS = {
  list_agents: { description: 'List the agents of your group that you can coordinate.' },
  check_agent_status: {
    description: 'Inspect the latest status of an agent of your group.',
    parameters: { agentName: { type: 'string', description: 'Agent to inspect' } },
    required: ['agentName'],
  },
  parallel_dispatch: {
    description:
      'Run several workers in parallel and wait for all results. For independent subtasks. At most 5 workers run at a time; extras queue automatically.',
    parameters: {
      subtasks: {
        type: 'array',
        description: 'One entry for each worker',
        items: {
          type: 'object',
          properties: {
            agentName: { type: 'string', description: 'The worker' },
            task: { type: 'string', description: 'Its concrete task' },
          },
          required: ['agentName', 'task'],
        },
      },
    },
    required: ['subtasks'],
  },
  list_all_agents: { description: 'List every agent in the system with its id, name and status.' },
  stop_agent: {
    description: 'Stop a running agent by name. It is set to stopped, not deleted.',
    parameters: { agentName: AGENT_NAME },
    required: ['agentName'],
  },
  delete_agent: {
    description: 'Permanently delete an agent by name. Stops it first, then removes all its data.',
    parameters: { agentName: AGENT_NAME },
    required: ['agentName'],
  },
} satisfies AgentToolDefinitions
