/*
 * Describes to the model the tools with which an agent makes and changes other agents and arranges
 * the departments that list them. As in the board's definitions, this is data only:
 * workforce-tools.ts holds an executor for each key. Agents and departments are named in plain
 * text, and the executors look the names up. The descriptions also carry rules that the model has
 * to know in advance, such as what an empty text or an empty list does.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * In update_agent, leaving a field out and sending it empty differ: without `goal` the goal stays,
 * with '' it is cleared. This holds for the schedule, the folder and the wake list as well, but an
 * empty name, role or model is ignored. These texts must keep step with readPatch in
 * workforce-tools.ts, which decides it. The id that delete_department accepts is the one that
 * list_departments prints in brackets, or that the refusal for several namesakes lists.
 */
export const WORKFORCE_TOOL_DEFINITIONS = {
  create_agent: {
    description:
      'Create a new agent with a name, a role and optional configuration. wakeOnAgents sets up "On agent done" triggers: the new agent is cued whenever a listed upstream agent finishes a substantive run. Only agents of the same organization count, and circles are prevented; leave it out or empty for no trigger. workingDirectory binds the agent to a project folder.',
    parameters: {
      name: { type: 'string', description: 'Name of the agent' },
      role: { type: 'string', description: 'System prompt or role description' },
      goal: { type: 'string', description: 'What it is to achieve' },
      model: {
        type: 'string',
        description: 'Model id, such as claude-sonnet-4-6, gpt-5.5, gpt-5.4, gemini-2.5-flash or qwen3.5:cloud',
      },
      schedule: { type: 'string', description: 'Cron expression' },
      department: { type: 'string', description: 'Where it works; your own department by default' },
      wakeOnAgents: { type: 'array', items: { type: 'string' }, description: 'Names or ids of upstream agents' },
      workingDirectory: { type: 'string', description: 'Absolute path of a project folder' },
    },
    required: ['name', 'role'],
  },
  update_agent: {
    description:
      'Update an existing agent: its role, goal, model, schedule, name, manager status, "On agent done" wake list or working directory.',
    parameters: {
      agentName: { type: 'string', description: 'Current name of the agent' },
      role: { type: 'string', description: 'New system prompt or role description' },
      goal: { type: 'string', description: 'New goal' },
      model: { type: 'string', description: 'New model id' },
      schedule: { type: 'string', description: 'New cron expression; empty text removes the schedule' },
      name: { type: 'string', description: 'New name' },
      isManager: { type: 'boolean', description: 'Whether it leads others' },
      wakeOnAgents: {
        type: 'array',
        items: { type: 'string' },
        description: 'Names or ids of upstream agents; an empty list clears them',
      },
      workingDirectory: {
        type: 'string',
        description: 'Absolute path of a project folder; empty text clears it',
      },
    },
    required: ['agentName'],
  },
  move_agent_to_department: {
    description: 'Move an agent to a different department or section.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent' },
      department: { type: 'string', description: 'Name of the department' },
    },
    required: ['agentName', 'department'],
  },
  list_departments: { description: 'List all departments or sections and the agents in each.' },
  create_department: {
    description: 'Create a new department or section for organizing agents.',
    parameters: { name: { type: 'string', description: 'Name of the department' } },
    required: ['name'],
  },
  delete_department: {
    description: 'Delete a department or section. Its agents move to General.',
    parameters: {
      department: { type: 'string', description: 'Name of the department, or its id where several have the name' },
    },
    required: ['department'],
  },
} satisfies AgentToolDefinitions
