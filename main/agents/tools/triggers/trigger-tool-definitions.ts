/*
 * Describes to the model two tools by which an agent manages its own schedules and triggers. It is
 * data alone: the executors that createTriggerTools returns under the same two keys do the work.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Only the action is required, because what else is needed depends on it: a cron create needs a
 * schedule, a trigger create needs a type, and update and delete need an id. The executors check
 * this themselves and answer with an error text the model can act on. An action they do not know
 * makes them list.
 */
export const TRIGGER_TOOL_DEFINITIONS = {
  manage_cron: {
    description: 'Create, update, delete or list your own recurring schedules. You run on the one set last.',
    parameters: {
      action: { type: 'string', enum: ['create', 'update', 'delete', 'list'], description: 'What to do' },
      id: { type: 'string', description: 'Trigger id, for update and delete' },
      schedule: { type: 'string', description: 'Cron expression, such as "0 9 * * 1-5"' },
      task: { type: 'string', description: 'What to do on each run' },
    },
    required: ['action'],
  },
  manage_triggers: {
    description:
      'Create, delete or list your own automated triggers: file watches, webhooks or agent-message triggers.',
    parameters: {
      action: { type: 'string', enum: ['create', 'delete', 'list'], description: 'What to do' },
      type: {
        type: 'string',
        enum: ['file_watch', 'webhook', 'agent_message'],
        description: 'Trigger type, for create',
      },
      config: {
        type: 'object',
        description: 'Settings of the new trigger',
        properties: {
          path: { type: 'string', description: 'File or folder to watch, for file_watch' },
          pattern: {
            type: 'string',
            description: 'Which file names count, such as "*.csv" or "*.{jpg,png}", for file_watch. All do without it',
          },
          fromAgentId: { type: 'string', description: 'Id of the agent whose messages count, for agent_message' },
        },
      },
      id: { type: 'string', description: 'Trigger id, for delete' },
    },
    required: ['action'],
  },
} satisfies AgentToolDefinitions
