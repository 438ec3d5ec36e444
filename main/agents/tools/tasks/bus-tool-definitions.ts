/*
 * Declares three tools that send over the event bus: to one agent, to the manager or to the whole
 * department. Each parameter is required.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Only delegate_to_agent lets the model choose who receives the message, by id or by name. The
 * other two take no address, since the executors work it out from the sender's department or team.
 */
export const BUS_TOOL_DEFINITIONS = {
  delegate_to_agent: {
    description:
      'Send a direct message to another agent over the event bus. The target receives it on its next turn, and wakes up if idle.',
    parameters: {
      agentId: { type: 'string', description: 'Id or name of the target agent' },
      task: { type: 'string', description: 'Task or message to send' },
    },
    required: ['agentId', 'task'],
  },
  report_to_manager: {
    description:
      'Report task completion to your department manager over the event bus. Emits both task.completed and a direct.message to the manager.',
    parameters: { result: { type: 'string', description: 'Result summary for the manager' } },
    required: ['result'],
  },
  broadcast_to_department: {
    description:
      'Broadcast to all agents of your department over the event bus. Each teammate receives an inbox entry and wakes up.',
    parameters: { message: { type: 'string', description: 'The message' } },
    required: ['message'],
  },
} satisfies AgentToolDefinitions
