/** What a coding CLI is told of the app's agents and channels, and which local method carries each tool out. */
import { SUBSCRIPTION_TOOLS } from '../engine/tools/definitions/subscription-tools.ts'
import type { ToolDefinition } from '../engine/tools/definitions/tool-definition.ts'

/**
 * Ties the name a CLI sees to the local method behind it, and the two may differ:
 * `tarvio_spawn_agent` is carried out by `agent_spawn`. `caller` holds names of parameters, not
 * values. With `{ id: 'agent_id', name: 'agent_name' }` the id of the caller travels as `agent_id`
 * and its name as `agent_name`, so both have to be spelled as the method reads them.
 * `isForAgentsOnly` is either `true` or absent, which lets an entry stay silent when the main chat
 * may use the tool too.
 */
export type CuaTool = ToolDefinition & {
  method: string
  /** The parameters of the method that say who calls. The model never fills them in. */
  caller?: { id: string; name?: string }
  /** The main chat only reads in the channels. */
  isForAgentsOnly?: true
}

/**
 * Builds one string property in the JSON Schema form in which tools declare their parameters. It
 * says nothing about whether the value may be left out: that is decided by the `required` list of
 * each tool, so a new parameter that must be given has to be added there as well.
 */
const text = (description: string) => ({ type: 'string', description })
/**
 * Limits and defaults stand only in the words of the description, as in "1 to 50, by default 20".
 * The schema itself carries no minimum, maximum or default, so a limit of 500 still fits this
 * definition.
 */
const number = (description: string) => ({ type: 'number', description })
/**
 * A default has to be told in the description, as `wait_for_reply` does with "by default true",
 * because leaving the flag out and sending `false` are different things for the method.
 */
const flag = (description: string) => ({ type: 'boolean', description })
/**
 * The items are plain strings without a list of allowed values, so a wrong tool or agent name
 * still fits the schema.
 */
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description })

/**
 * Tools that act on an agent cannot use this one. There `agent_id` from `target` already means the
 * agent to stop, delete or change, so these tools name their caller `caller_agent_id`. Were
 * `ACTOR` used beside `target`, one parameter would have to stand for both the one who asks and
 * the one concerned.
 */
const ACTOR = { id: 'agent_id' }
/**
 * Spread into the tools that the main chat is not offered, `post_to_channel` for example. Tools
 * that it keeps, such as `get_channel_messages`, set `caller: ACTOR` by themselves instead. `as
 * const` is needed for the types: without it `isForAgentsOnly` would widen to `boolean`, which
 * does not fit the `true` that `CuaTool` asks for.
 */
const BY_MEMBER = { caller: ACTOR, isForAgentsOnly: true } as const
/**
 * Used whole where the channel is the one parameter, and spread where others join it. It does not
 * make the id compulsory: a tool that needs it repeats `channel_id` in `required`, while
 * `get_active_tasks` leaves it out, so that tasks can be listed without naming a channel.
 */
const channel = { channel_id: text('An id from `list_my_channels`.') }
/** One of the two is needed. */
const target = { agent_name: text('Name of the agent.'), agent_id: text('Its id, in place of its name.') }
/**
 * Shared by `tarvio_spawn_agent` and `tarvio_update_agent`, so a field added here can be set at
 * creation and changed later under the same name. Everything in it is optional in both tools. When
 * updating, `agent_name` from `target` finds the agent and `name` renames it: `agent_name: 'Eve',
 * name: 'Ada'` turns Eve into Ada. Only there does an empty `schedule` have a meaning of its own,
 * which the description of that tool explains.
 */
const profile = {
  goal: text('What the agent is to achieve.'),
  agentRole: text('Its position, such as "engineer", "researcher" or "cmo".'),
  adapterType: {
    type: 'string',
    enum: ['openai_inprocess', 'claude_local', 'codex_local', 'gemini_local'],
    description: 'The engine that it runs on.',
  },
  schedule: text('A cron expression, or a phrase such as "every 30 minutes".'),
  isManager: flag('Whether it heads its department.'),
  department: text('Name of its department.'),
  parentAgentId: text('Id or name of the agent that it reports to.'),
}
/** Either a file of the channel, or one inside a linked folder. */
const channelFile = {
  file_id: text('An id from `list_channel_files`.'),
  folder_id: text('A linked folder, together with `sub_path` and in place of `file_id`.'),
  sub_path: text('Path of the file inside the folder.'),
}
/**
 * Both tools that take this id list `task_id` in their own `required`. The id is that of a claimed
 * task, not of a channel, which is why neither of them asks for `channel_id` as well.
 */
const task = { task_id: text('An id from `get_active_tasks`.') }

/**
 * Keys are the names that CLIs call, so renaming one changes what the models see, while `method`
 * has to match a local method, such as `publish_delivery` in `createDeliveryMethods`. A tool
 * without `parameters` takes no arguments. Where one of several parameters will do, `required`
 * cannot express it: `tarvio_stop_agent` has no such list, and `read_channel_file` demands only
 * the channel. Conditions are told in words too, and `review_delivery` itself refuses a rejection
 * without feedback. The three subscription tools take their texts and parameters from the shared
 * definitions, so edits there show up here.
 */
export const CUA_TOOLS: Record<string, CuaTool> = {
  control_computer: {
    method: 'control_computer',
    description:
      "Hands a whole task on the user's desktop to Tarvio's desktop controller, which sees the screen and plans its own steps. Use it for work of several steps in native programs, and the `cua_*` tools for a single action or when it is unavailable.",
    parameters: {
      task: text('The goal in full sentences.'),
      timeoutMs: number('By default 300000, at least 90000.'),
    },
    required: ['task'],
  },
  tarvio_spawn_agent: {
    method: 'agent_spawn',
    caller: { id: 'caller_agent_id' },
    description:
      'Creates an autonomous Tarvio agent on this computer and starts its first run. Use it for every request to create an agent or to schedule work; there is no minimum interval.',
    parameters: {
      name: text('Name of the agent.'),
      role: text('What it is there for; becomes its system prompt.'),
      ...profile,
      tools: texts('Names of tools that it needs beyond the usual ones.'),
      budgetPerDay: number('Tokens per day; by default 50000. Each step of its work takes about 15000.'),
      workspace: {
        type: 'object',
        description: 'The project that it works on.',
        properties: { projectPath: { type: 'string' }, repoUrl: { type: 'string' }, branch: { type: 'string' } },
      },
    },
    required: ['name', 'role'],
  },
  tarvio_list_agents: {
    method: 'agent_list',
    caller: { id: 'caller_agent_id' },
    description:
      'Lists the agents of the organization with their status, schedule, department, goal, last run and its output.',
  },
  tarvio_stop_agent: {
    method: 'agent_stop',
    caller: { id: 'caller_agent_id' },
    description:
      'Stops or pauses an agent: it does nothing by its schedule either, until the user runs it or writes to it.',
    parameters: target,
  },
  tarvio_delete_agent: {
    method: 'agent_delete',
    caller: { id: 'caller_agent_id' },
    description: 'Deletes an agent and all its data, permanently.',
    parameters: target,
  },
  tarvio_update_agent: {
    method: 'agent_update',
    caller: { id: 'caller_agent_id' },
    description: 'Changes an agent. Give only what is to change; an empty `schedule` takes the schedule away.',
    parameters: {
      ...target,
      ...profile,
      name: text('Its new name.'),
      role: text('New system prompt.'),
      model: text('New model.'),
    },
  },
  tarvio_find_teammate: {
    method: 'agent_find_teammate',
    caller: ACTOR,
    description: 'Finds the teammates who can help best with a task.',
    parameters: { task_description: text('What you need help with.') },
    required: ['task_description'],
  },
  tarvio_message_teammate: {
    method: 'agent_message_teammate',
    caller: ACTOR,
    description: 'Sends a message to a teammate, or to any agent when you speak for the user, and waits for the reply.',
    parameters: {
      agent_name: text('Name of the teammate.'),
      message: text('The message.'),
      wait_for_reply: flag('False to go on at once; by default true.'),
    },
    required: ['agent_name', 'message'],
  },
  subscription_create: { method: 'subscription_create', ...SUBSCRIPTION_TOOLS.notify_me_when_agent_finishes },
  subscription_list: { method: 'subscription_list', ...SUBSCRIPTION_TOOLS.list_subscriptions },
  subscription_cancel: { method: 'subscription_cancel', ...SUBSCRIPTION_TOOLS.cancel_subscription },
  tarvio_publish_delivery: {
    method: 'publish_delivery',
    caller: { id: 'agent_id', name: 'agent_name' },
    description: "Delivers finished work to the user's inbox, through your reviewers if you have any.",
    parameters: { title: text('A descriptive title.'), summary: text('The whole result, in markdown.') },
    required: ['title', 'summary'],
  },
  tarvio_review_delivery: {
    method: 'review_delivery',
    caller: { id: 'actorAgentId' },
    description: 'Records your decision on a delivery that you were asked to review.',
    parameters: {
      deliveryId: text('Id of the delivery.'),
      decision: { type: 'string', enum: ['approve', 'reject', 'pass_through'], description: 'Your decision.' },
      feedback: text('What the author has to correct. Required when you reject.'),
    },
    required: ['deliveryId', 'decision'],
  },

  post_to_channel: {
    method: 'agent_post_to_channel',
    ...BY_MEMBER,
    description: 'Posts a message in a channel. @mentions reach the agents that they name.',
    parameters: { ...channel, body: text('The message.') },
    required: ['channel_id', 'body'],
  },
  reply_in_channel_thread: {
    method: 'agent_reply_in_channel_thread',
    ...BY_MEMBER,
    description: 'Replies to a message in its thread.',
    parameters: { ...channel, parent_message_id: text('Id of the message.'), body: text('The reply.') },
    required: ['channel_id', 'parent_message_id', 'body'],
  },
  react_to_channel_message: {
    method: 'agent_react_to_channel_message',
    ...BY_MEMBER,
    description: 'Adds an emoji to a message.',
    parameters: { ...channel, message_id: text('Id of the message.'), emoji: text('One emoji.') },
    required: ['channel_id', 'message_id', 'emoji'],
  },
  list_my_channels: {
    method: 'agent_list_my_channels',
    caller: ACTOR,
    description: 'Lists the channels that you are a member of, or all of them when you speak for the user.',
  },
  list_channel_members: {
    method: 'agent_list_channel_members',
    caller: ACTOR,
    description: 'Lists the members of a channel.',
    parameters: channel,
    required: ['channel_id'],
  },
  get_channel_messages: {
    method: 'agent_get_channel_messages',
    caller: ACTOR,
    description: 'Reads the newest messages of a channel, oldest first.',
    parameters: {
      ...channel,
      limit: number('How many messages: 1 to 50, by default 20.'),
      before_created_at: number('Only messages before this time, in milliseconds.'),
    },
    required: ['channel_id'],
  },
  wait_for_channel_messages: {
    method: 'agent_wait_for_channel_messages',
    ...BY_MEMBER,
    description: 'Waits until others have posted in a channel, and returns what they wrote.',
    parameters: {
      ...channel,
      from_agent_names: texts('Only messages of these; the user is called "user".'),
      from_agent_ids: texts('The same by id.'),
      since_message_id: text('Only messages after this one.'),
      count: number('How many messages to wait for; by default 1.'),
      timeout_sec: number('By default 300, at most 1800.'),
    },
    required: ['channel_id'],
  },
  record_deliberation_position: {
    method: 'agent_record_deliberation_position',
    ...BY_MEMBER,
    description: 'Records where you stand in a deliberation, without posting a message.',
    parameters: {
      deliberation_session_id: text('Id of the deliberation, as in your task.'),
      position: { type: 'string', enum: ['support', 'block', 'stand_aside', 'open'], description: 'Your stance.' },
      blocking_issue: text('What stands in the way, in a sentence. Required when you block.'),
    },
    required: ['deliberation_session_id', 'position'],
  },

  set_active_task: {
    method: 'agent_set_active_task',
    ...BY_MEMBER,
    description: 'Claims a task in a channel, so that others see that you work on it.',
    parameters: {
      ...channel,
      description: text('What you are going to do.'),
      claim_message: text('Posted in the channel when given.'),
      checkin_interval_sec: number('Wakes you for the task this often: 60 to 3600 seconds.'),
    },
    required: ['channel_id', 'description'],
  },
  get_active_tasks: {
    method: 'agent_get_active_tasks',
    ...BY_MEMBER,
    description: 'Lists the tasks that you have claimed and not finished.',
    parameters: channel,
  },
  clear_active_task: {
    method: 'agent_clear_active_task',
    ...BY_MEMBER,
    description: 'Finishes a task that you have claimed.',
    parameters: { ...task, completion_message: text('Posted in the channel when given.') },
    required: ['task_id'],
  },
  update_task_activity: {
    method: 'agent_update_task_activity',
    ...BY_MEMBER,
    description: 'Shows that you are still working on a task.',
    parameters: task,
    required: ['task_id'],
  },

  list_channel_files: {
    method: 'agent_list_channel_files',
    ...BY_MEMBER,
    description: 'Lists the files and linked folders of a channel.',
    parameters: channel,
    required: ['channel_id'],
  },
  read_channel_file: {
    method: 'agent_read_channel_file',
    ...BY_MEMBER,
    description: 'Reads a file of a channel, or one inside a linked folder.',
    parameters: { ...channel, ...channelFile, max_bytes: number('Reads no more than this.') },
    required: ['channel_id'],
  },
  write_channel_file: {
    method: 'agent_write_channel_file',
    ...BY_MEMBER,
    description: 'Replaces the text of a file of a channel, or of one inside a linked folder.',
    parameters: { ...channel, ...channelFile, content: text('The whole new text.') },
    required: ['channel_id', 'content'],
  },
  attach_channel_file: {
    method: 'agent_attach_channel_file',
    ...BY_MEMBER,
    description: 'Adds a new text file to a channel.',
    parameters: { ...channel, name: text('Name of the file.'), content: text('Its text.') },
    required: ['channel_id', 'name', 'content'],
  },
  unlink_channel_file: {
    method: 'agent_unlink_channel_file',
    ...BY_MEMBER,
    description: 'Takes a file out of a channel.',
    parameters: { ...channel, file_id: text('An id from `list_channel_files`.') },
    required: ['channel_id', 'file_id'],
  },
  list_channel_folder: {
    method: 'agent_list_channel_folder',
    ...BY_MEMBER,
    description: 'Lists what a linked folder holds.',
    parameters: { ...channel, folder_id: text('The linked folder.'), sub_path: text('A folder inside it.') },
    required: ['channel_id', 'folder_id'],
  },
}
