/*
 * Describes the tools with which agents hand out tasks, follow and judge them, and send each other
 * messages. A task given through delegate_task or execute_agent is meant to come back by its
 * taskId: the one who works on it names it in report_task_status, the one who gave it in
 * review_task, and list_tasks shows its state in between. The remaining tools carry plain text to
 * an agent, a manager or the group and need no task.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Shared by execute_agent and delegate_task, so a new wording reaches both. Neither requires it.
 */
const ACCEPTANCE_CRITERIA = { type: 'string', description: 'What done looks like' }

/**
 * Three enums speak of a task's progress and are not interchangeable. The filter of list_tasks
 * takes states, such as "accepted", while review_task takes decisions, such as "accept". A report
 * may name only "in_progress", "completed" or "failed", each of which is also a state to filter
 * by. What is left out of required is optional for the model, such as feedback, evidence and
 * context. The satisfies clause checks the shape but keeps the exact keys in the type, which an
 * annotation could widen.
 */
export const TASK_TOOL_DEFINITIONS = {
  list_tasks: {
    description: 'List recent delegated tasks that you own, with their status, assignee and latest result.',
    parameters: {
      status: {
        type: 'string',
        enum: ['delegated', 'in_progress', 'completed', 'failed', 'accepted', 'rejected', 'reopened', 'cancelled'],
        description: 'Only tasks in this state',
      },
      agentName: { type: 'string', description: 'Only tasks assigned to this agent' },
    },
  },
  execute_agent: {
    description:
      'Delegate a concrete task to an existing agent of your group. It has to answer with a task notification, which reaches you later.',
    parameters: {
      agentName: { type: 'string', description: 'Agent to delegate to' },
      task: { type: 'string', description: 'Concrete task for the worker' },
      context: { type: 'string', description: 'Relevant context' },
      acceptanceCriteria: ACCEPTANCE_CRITERIA,
    },
    required: ['agentName', 'task'],
  },
  review_task: {
    description: 'Accept, reject, reopen or cancel a delegated task, with specific feedback.',
    parameters: {
      taskId: { type: 'string', description: 'Id of the task' },
      decision: { type: 'string', enum: ['accept', 'reject', 'reopen', 'cancel'], description: 'Your decision' },
      feedback: { type: 'string', description: 'Why, and what is still missing' },
    },
    required: ['taskId', 'decision'],
  },
  report_task_status: {
    description: 'Report progress or a final result of a delegated task back to another agent.',
    parameters: {
      agentName: { type: 'string', description: 'Agent that receives the update' },
      taskId: { type: 'string', description: 'Id of the task' },
      status: { type: 'string', enum: ['in_progress', 'completed', 'failed'], description: 'State of the task' },
      summary: { type: 'string', description: 'One-line summary' },
      result: { type: 'string', description: 'Detailed result or progress' },
      evidence: { type: 'string', description: 'Proof: files changed, commands run, links, screenshots' },
    },
    required: ['agentName', 'taskId', 'status', 'summary', 'result'],
  },
  message_agent: {
    description: 'Send a direct message to another agent.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent' },
      message: { type: 'string', description: 'The message' },
    },
    required: ['agentName', 'message'],
  },
  delegate_task: {
    description: 'Assign a sub-task to another agent. Creates a durable task record and notifies the assignee.',
    parameters: {
      agentName: { type: 'string', description: 'Agent to delegate to' },
      task: { type: 'string', description: 'Concrete task for the agent' },
      context: { type: 'string', description: 'Relevant context' },
      acceptanceCriteria: ACCEPTANCE_CRITERIA,
    },
    required: ['agentName', 'task'],
  },
  message_manager: {
    description:
      'Send a message to your department manager: for approvals, escalations or requests that concern other departments.',
    parameters: {
      message: { type: 'string', description: 'The message' },
      type: { type: 'string', enum: ['info', 'approval', 'help'], description: 'What you need (default info)' },
    },
    required: ['message'],
  },
  broadcast_department: {
    description: 'Send a message to all agents of your group.',
    parameters: { message: { type: 'string', description: 'The message' } },
    required: ['message'],
  },
} satisfies AgentToolDefinitions
