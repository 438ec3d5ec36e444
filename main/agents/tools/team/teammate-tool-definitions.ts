/*
 * Tells the model how to call the tools with which an agent makes, hires, fires, asks and finds
 * colleagues, and looks at the run before its own. The matching executors come from
 * `createTeammateTools`, which destructures the arguments under the parameter names given here, so
 * a name has to change in both places. The object is spread into `TOOL_DEFINITIONS`. Whether an
 * agent is offered one of the tools is decided elsewhere, by the rows of `TOOL_TABLE`.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * `satisfies` rejects a key that has no row in `TOOL_TABLE`, yet keeps the exact keys in the type.
 * The descriptions work as instructions: `find_teammate` names `message_teammate`, so a renamed
 * tool must be renamed in the texts too. Some of what they say is carried out by the executors: an
 * omitted `goal` of a child is derived from its maker's, and `view_upstream_run` has no `required`
 * list because it falls back to the agent that woke the run.
 */
export const TEAMMATE_TOOL_DEFINITIONS = {
  spawn_agent: {
    description: 'Create a child agent for a specific sub-task. It inherits your department and reports back to you.',
    parameters: {
      name: { type: 'string', description: 'Name of the child agent' },
      role: { type: 'string', description: 'System prompt or role description of the child' },
      goal: { type: 'string', description: 'Goal of the child' },
      schedule: { type: 'string', description: 'Cron expression, if the child should run repeatedly' },
    },
    required: ['name', 'role'],
  },
  hire_agent: {
    description:
      'Hire a persistent sub-agent who reports to you on the organization chart: a dedicated specialist with an ongoing responsibility. You can have at most 3 hired agents.',
    parameters: {
      name: { type: 'string', description: 'Unique display name of the new agent' },
      description: { type: 'string', description: 'Role or title, such as "SEO Analyst"' },
      specialty: { type: 'string', description: 'Domain or focus' },
      model: { type: 'string', description: 'Model id' },
      systemPrompt: { type: 'string', description: 'Mission and standing instructions' },
      schedule: { type: 'string', description: 'Cron expression' },
    },
    required: ['name', 'description', 'specialty', 'model', 'systemPrompt'],
  },
  fire_agent: {
    description:
      'Remove a sub-agent that you hired. You cannot fire agents that other agents or the user have created.',
    parameters: {
      agentName: {
        type: 'string',
        description: 'Exact name of the hired agent, or its id where several have the name',
      },
    },
    required: ['agentName'],
  },
  message_teammate: {
    description:
      'Message a reachable organization contact (your manager, a peer or a direct report) when a task matches their specialty, you need their data, or work must be relayed up or down the chain. Not for tasks that you can handle yourself.',
    parameters: {
      agentName: { type: 'string', description: 'Exact name of the contact' },
      message: { type: 'string', description: 'The message' },
      waitForReply: { type: 'boolean', description: 'True: wait for the reply. False: fire and forget' },
    },
    required: ['agentName', 'message', 'waitForReply'],
  },
  find_teammate: {
    description:
      'Find the best reachable organization contact for a task, ranked by specialty and availability. Use it before message_teammate when you are unsure whom to ask.',
    parameters: { taskDescription: { type: 'string', description: 'What you need done' } },
    required: ['taskDescription'],
  },
  view_upstream_run: {
    description:
      'Look at the upstream run that woke you. Without arguments: the most recent completed run of that agent.',
    parameters: {
      agentId: { type: 'string', description: "Another agent of your organization, for that agent's most recent run" },
      runId: { type: 'string', description: 'One specific run' },
    },
  },
} satisfies AgentToolDefinitions
