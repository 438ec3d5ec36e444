/*
 * Describes the two plan tools as plain data. Only create_plan takes a parameter, the task, and it
 * cannot do without it.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

export const PLAN_TOOL_DEFINITIONS = {
  list_plans: { description: 'List your recent ULTRAPLAN artifacts.' },
  create_plan: {
    description: 'Run ULTRAPLAN for a task, save the plan artifact and return the plan.',
    parameters: { task: { type: 'string', description: 'Task to plan' } },
    required: ['task'],
  },
} satisfies AgentToolDefinitions
