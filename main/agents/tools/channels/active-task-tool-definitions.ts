/*
 * Tells the model how to keep track of work taken on in channels and how to take part in a
 * deliberation there. The texts carry the rules of use, such as when to claim and when to clear,
 * while createActiveTaskTools carries out the four tools about active tasks. A claim returns the
 * id that clearing and updating need, so the descriptions lead the model from one tool to the
 * next.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Shared by the two tools that act on an existing task. It asks for the full id because the
 * executors pass it on as given.
 */
const taskId = { type: 'string', description: 'Full task id, from set_active_task or the list in your prompt' }
/**
 * Shared by both deliberation tools and required by neither, in keeping with the default that it
 * promises.
 */
const sessionId = {
  type: 'string',
  description: 'Deliberation session. Defaults to the one that the current run belongs to.',
}

/**
 * The limits in these texts are prose. The cap of 10 tasks does not follow MAX_TASKS_PER_CHANNEL,
 * which the refusal in set_active_task prints, so the two have to be changed together. The bounds
 * of checkinIntervalSec are not part of the schema either, and the executor hands on any finite
 * number. Likewise, blockingIssue is needed for a block only, which the required list can't
 * express, so the description says it. get_active_tasks has no required list because it works
 * without arguments.
 */
export const ACTIVE_TASK_TOOL_DEFINITIONS = {
  set_active_task: {
    description:
      'Claim a task IMMEDIATELY when the user or another agent assigns you work in a channel. You are reminded of your active tasks on every wake; without a claim the work will be forgotten by the next turn. Use it for any commitment that spans more than one reply. claimMessage also posts a short "I am on it" reply in the same call. At most 10 active tasks per channel. Clear the task with the returned id when you have finished.',
    parameters: {
      channelId: { type: 'string', description: 'Channel of the task; you must be a member' },
      description: { type: 'string', description: 'Short description; more than 500 characters are cut' },
      claimMessage: { type: 'string', description: 'Also posted to the channel, as your "I am on it" reply' },
      checkinIntervalSec: {
        type: 'number',
        description: 'How often you want to be woken to check on the task, in seconds, 60 to 3600',
      },
    },
    required: ['channelId', 'description'],
  },
  get_active_tasks: {
    description:
      'List your active tasks. You seldom need it, since they already stand in your system prompt: use it for a snapshot, or when that list seems stale.',
    parameters: { channelId: { type: 'string', description: 'Only the tasks of this channel' } },
  },
  clear_active_task: {
    description:
      'Clear a task the moment the work is genuinely done, not when you intend to finish it. You are then no longer reminded of it. completionMessage also posts a short "done" message in the channel of the task. Only who created a task can clear it.',
    parameters: {
      taskId,
      completionMessage: { type: 'string', description: 'Also posted to the channel, as your "done" reply' },
    },
    required: ['taskId'],
  },
  update_task_activity: {
    description:
      'Note that you are still on a task, without posting: for scheduled check-ins with nothing new to report. Not a substitute for clearing a finished task.',
    parameters: {
      taskId,
      ts: { type: 'number', description: 'Time of the activity in Unix milliseconds (default now)' },
    },
    required: ['taskId'],
  },
  record_deliberation_position: {
    description:
      'Record your current stance in an active channel deliberation without posting another message, once your evidence or reply makes the stance clear.',
    parameters: {
      sessionId,
      position: { type: 'string', enum: ['support', 'block', 'stand_aside', 'open'], description: 'Your stance' },
      blockingIssue: { type: 'string', description: 'Required for block: a concise, concrete blocker' },
    },
    required: ['position'],
  },
  propose_deliberation_conclusion: {
    description:
      'Post a concise final conclusion and mark the deliberation as concluded. Only when the consensus state has no unresolved block or open stance.',
    parameters: { sessionId, body: { type: 'string', description: 'Final conclusion text to post' } },
    required: ['body'],
  },
} satisfies AgentToolDefinitions
