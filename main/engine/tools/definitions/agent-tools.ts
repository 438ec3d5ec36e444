/*
 * Holds what the model is told of the tools for agents, their organizations and the board on which
 * they sit. Nothing is carried out here: `defineTools` joins each entry with the executor of the
 * same name and leaves out those that have none. The descriptions are instructions to the model,
 * for instance to show a plan and wait for a yes before an agent is created, so a change of
 * wording can change what it does. Parameters that several tools share are constants, which keeps
 * their names and texts the same in each.
 */
import { AGENT_ADAPTER_TYPES } from '../../../providers/agent-models.ts'
import type { ToolDefinition } from './tool-definition.ts'

/** One of the two is needed. */
const agent = {
  agent_name: { type: 'string', description: 'Name of the agent.' },
  agent_id: { type: 'string', description: 'Id of the agent, in place of its name.' },
}
/**
 * Follows the description of `budgetPerDay` both where an agent is created and where it is
 * updated. It names no unit, so it has to stand behind a sentence that speaks of tokens. By these
 * numbers the default of 50000 a day pays for three steps (45000) but not for a fourth (60000),
 * which is why the model is told to give more to an agent with longer or more frequent work.
 */
const STEP_COST =
  'Each step of its work takes about 15000, so give one that takes several steps, or runs more than once a day, what it needs.'
/**
 * The position in the organization, one of a fixed list, as opposed to `role`, which is free text
 * and becomes the system prompt. The tools take this constant in by its short form, so its name is
 * also the name of the parameter that the model sees: renaming it here would rename the argument
 * that the executors receive. `defineTools` passes the list on to the model and does not itself
 * check an argument against it.
 */
const agentRole = {
  type: 'string',
  description: 'Its position in the organization.',
  enum: [
    'ceo',
    'cto',
    'cmo',
    'cfo',
    'engineer',
    'designer',
    'pm',
    'qa',
    'devops',
    'researcher',
    'support',
    'sales',
    'operations',
    'general',
  ],
}

/**
 * Each key is the name by which the model calls the tool and by which its executor is found, so
 * both have to be renamed together. `satisfies` checks the entries but keeps their exact names,
 * from which `ToolExecutors` is derived; a plain `Record<string, …>` would accept an executor
 * under any name. The order here is the order in which the model sees them. `spawn_agent` has no
 * `required`, because its second call needs only `confirmed` and `planId`; what the first one
 * needs is said in the descriptions. Entries without `parameters`, such as `list_orgs`, get an
 * empty schema from `defineTools`.
 */
export const AGENT_TOOLS = {
  spawn_agent: {
    description:
      'Creates an autonomous agent, in two strict steps. First call it with `confirmed` false or left out: it returns a plan with a `planId` and a readable `summary`. Show that summary to the user verbatim, say under it in plain words when the agent will run (few people read cron expressions) and that it begins with a first run at once (only a manager planned with its team waits for that), and wait for an explicit "yes". Only then call it again, with `confirmed` true and that `planId`. NEVER set `confirmed` true on the first call, and never invent a `planId`. Department heads get `isManager` true, and an agent that reports to another names it as its parent. New agents inherit every connector that the user has authenticated, so there is no list of connectors to give.',
    parameters: {
      confirmed: { type: 'boolean', description: 'True only after the user has approved the plan.' },
      planId: { type: 'string', description: 'The id that came with the plan.' },
      name: { type: 'string', description: 'Name of the agent. Required on the first call.' },
      role: { type: 'string', description: "Becomes the agent's system prompt. Required on the first call." },
      agentRole,
      goal: { type: 'string', description: 'What the agent is to achieve. Required on the first call.' },
      department: { type: 'string', description: 'Its department; inferred from the goal when left out.' },
      parentAgentId: { type: 'string', description: 'Id or name of the agent that it reports to.' },
      adapterType: {
        type: 'string',
        description: 'The engine that it runs on; by default "openai_inprocess".',
        enum: AGENT_ADAPTER_TYPES,
      },
      workspace: {
        type: 'object',
        description: 'The project that it works on.',
        properties: { projectPath: { type: 'string' }, repoUrl: { type: 'string' }, branch: { type: 'string' } },
      },
      workingDirectory: { type: 'string', description: 'Short form of `workspace.projectPath`.' },
      schedule: {
        type: 'string',
        description:
          'A cron expression, or a phrase such as "every 30 minutes", "hourly" or "daily". Leave it out for a one-time agent.',
      },
      wakeOnAgents: {
        type: 'array',
        description: 'Agents of the same organization whose completion wakes the new one.',
        items: { type: 'string' },
      },
      model: { type: 'string', description: 'Model to use instead of the default.' },
      tools: {
        type: 'array',
        description:
          'What it may use: `network_fetch`, `file_read`, `file_write`, `notify_user`, `message_main`, `connector_api`, `db_query`, `image_generate`, `image_edit`, `tts_speak`, `audio_transcribe`, `video_generate`. `notify_user` and `message_main` are always granted, and `connector_api`, with which it uses the connected services, where you name no other.',
        items: { type: 'string' },
      },
      budgetPerDay: {
        type: 'number',
        description: `Tokens per day, after which the agent pauses until the next; by default 50000. ${STEP_COST}`,
      },
      isManager: { type: 'boolean', description: 'Whether it heads its department.' },
    },
  },
  list_orgs: {
    description:
      'Lists all organizations: isolated top-level workspaces, each with its own agents, channels, deliveries and memory. Divisions and departments are not organizations.',
  },
  move_agent_to_org: {
    description:
      "Moves an agent to another organization. Use it only when the user explicitly asks for a move to another organization, never for moves between divisions or departments. The agent lands in the target's General division.",
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent.' },
      targetOrgId: { type: 'string', description: 'An id from `list_orgs`.' },
    },
    required: ['agentName', 'targetOrgId'],
  },
  list_agents: {
    description:
      'Lists the agents of the active organization with their status, department, goal and recent activity. For other organizations use `list_orgs`.',
  },
  stop_agent: {
    description:
      'Stops or pauses an agent, as in "stop the X agent" or "kill the monitor". Its run ends, and it does nothing by its schedule until it is run again.',
    parameters: agent,
  },
  message_agent: {
    description:
      "Sends a conversational message into an agent's existing chat thread. To start a task now, use `run_agent` instead.",
    parameters: {
      ...agent,
      message: { type: 'string', description: 'The message.' },
    },
    required: ['message'],
  },
  run_agent: {
    description:
      'Runs an agent with a task now. By default it waits for the agent and returns its output; with `wait` false it only queues the run.',
    parameters: {
      ...agent,
      task: { type: 'string', description: 'What the agent is to do.' },
      wait: { type: 'boolean', description: 'Whether to wait for its output; by default true.' },
    },
    required: ['task'],
  },
  read_channel_messages: {
    description:
      'Reads the recent messages of one of Tarvio\'s own channels, oldest first, by default in the active organization. Use it whenever the user refers to "#name". It does not read Slack or other outside services.',
    parameters: {
      channel_name: { type: 'string', description: 'Name of the channel without the leading #, in any case.' },
      channel_id: { type: 'string', description: 'Id of the channel.' },
      limit: { type: 'number', description: 'How many messages: 1 to 50, by default 25.' },
    },
  },
  read_dm_history: {
    description:
      "Reads the user's recent direct chat with an agent, oldest first. It holds only what the user and the agent wrote, without background runs and tool calls.",
    parameters: {
      ...agent,
      limit: { type: 'number', description: 'How many messages: 1 to 50, by default 20. Few are shown in full.' },
    },
  },
  restart_agent: {
    description:
      'Restarts a stopped, failed, paused or idle agent: it works on its goal at once, and by its schedule from then on.',
    parameters: {
      ...agent,
      message: { type: 'string', description: 'Sent to the agent after the restart.' },
    },
  },
  rename_agent: {
    description: 'Renames an agent.',
    parameters: {
      ...agent,
      new_name: { type: 'string', description: 'The new name.' },
    },
    required: ['new_name'],
  },
  check_agent_status: {
    description:
      "Returns an agent's status, goal, token usage, triggers, cron jobs, custom tools and last output, and its latest runs with what each was to do and has answered.",
    parameters: agent,
  },
  set_agent_department: {
    description: 'Assigns an agent to a department or section, which is created when it does not exist.',
    parameters: {
      ...agent,
      department: { type: 'string', description: 'Name of the department.' },
    },
    required: ['department'],
  },
  set_agent_manager: {
    description: 'Makes an agent the manager of its department, or takes that role away.',
    parameters: {
      ...agent,
      is_manager: { type: 'boolean', description: 'Whether it manages its department.' },
    },
    required: ['is_manager'],
  },
  list_org_board: {
    description:
      'Returns the board of the active organization, to read only: the executive owner, every division with its manager, and every department with its manager and its worker agents. Use it BEFORE changing the board, to learn which divisions and departments exist and where each agent sits.',
  },
  create_division: {
    description:
      'Creates a division on the board of the active organization. It starts with a default "General" department.',
    parameters: {
      name: { type: 'string', description: 'Name of the division, at most 60 characters.' },
    },
    required: ['name'],
  },
  add_department_in_division: {
    description:
      'Adds a department to an existing division. When unsure which divisions exist, call `list_org_board` first.',
    parameters: {
      name: { type: 'string', description: 'Name of the department, at most 60 characters.' },
      divisionName: { type: 'string', description: 'Name of the division.' },
    },
    required: ['name', 'divisionName'],
  },
  create_agent_in_dept: {
    description: 'Creates an agent in an existing department.',
    parameters: {
      name: { type: 'string', description: 'Name of the agent.' },
      prompt: { type: 'string', description: 'Its system prompt or role.' },
      model: { type: 'string', description: 'By default the default model of the organization.' },
      departmentName: { type: 'string', description: 'Name of the department, which must exist.' },
      divisionName: { type: 'string', description: 'Only needed to tell departments of the same name apart.' },
      isManager: {
        type: 'boolean',
        description: "Also gives it the department's manager seat, whose holder loses it.",
      },
    },
    required: ['name', 'departmentName'],
  },
  move_agent_to_dept: {
    description: 'Moves an agent to another department on the board.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent.' },
      departmentName: { type: 'string', description: 'Name of the department.' },
      divisionName: { type: 'string', description: 'Name of its division.' },
    },
    required: ['agentName', 'departmentName'],
  },
  assign_agent_as_manager: {
    description:
      'Promotes an agent to a manager seat. It goes on working by its schedule if it has one, and on demand otherwise.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent.' },
      scope: { type: 'string', description: 'What it is to manage.', enum: ['executive', 'division', 'department'] },
      scopeName: { type: 'string', description: 'Name of the division or department; left out for "executive".' },
    },
    required: ['agentName', 'scope'],
  },
  delete_agent: {
    description: 'Deletes an agent and all its data, permanently.',
    parameters: agent,
  },
  update_agent: {
    description:
      "Changes an agent's role, goal, model, engine, schedule, daily budget, name, reporting line, department or manager state.",
    parameters: {
      ...agent,
      role: { type: 'string', description: 'New system prompt.' },
      goal: { type: 'string', description: 'New goal.' },
      model: { type: 'string', description: 'New model.' },
      adapterType: {
        type: 'string',
        description: 'The engine that it runs on.',
        enum: AGENT_ADAPTER_TYPES,
      },
      schedule: { type: 'string', description: 'A cron expression; an empty text removes the schedule.' },
      budgetPerDay: {
        type: 'number',
        description: `Tokens per day, which cost the user money: raise it only when they ask for that. ${STEP_COST}`,
      },
      name: { type: 'string', description: 'New name.' },
      parentAgentId: { type: 'string', description: 'Id of the agent that it reports to.' },
      department: { type: 'string', description: 'Name of its new department.' },
      isManager: { type: 'boolean', description: 'Whether it heads its department.' },
      agentRole,
    },
  },
  list_agent_skills: {
    description: 'Lists the skill documents installed on an agent: procedures that the agent treats as authoritative.',
    parameters: agent,
  },
  add_agent_skill: {
    description:
      "Installs a skill on an agent. Only its description stands in the agent's prompt; the instructions are loaded when the description matches the task.",
    parameters: {
      ...agent,
      skill_name: { type: 'string', description: 'Short name; it is lowercased and dashed.' },
      description: { type: 'string', description: 'When the skill should be used.' },
      instructions: { type: 'string', description: 'The full text of the skill in markdown.' },
    },
    required: ['skill_name', 'description', 'instructions'],
  },
  remove_agent_skill: {
    description: 'Removes a skill from an agent.',
    parameters: {
      ...agent,
      skill_name: { type: 'string', description: 'Name of the skill.' },
    },
    required: ['skill_name'],
  },
  generate_character: {
    description: "Generates a pixel-art character for an agent's figure in the office scene.",
    parameters: {
      agent_name: { type: 'string', description: 'Name of the agent.' },
      appearance: { type: 'string', description: 'What the character looks like.' },
    },
    required: ['agent_name', 'appearance'],
  },
  edit_character: {
    description: "Gives an agent's figure a stock character or a newly generated one.",
    parameters: {
      ...agent,
      sprite: { type: 'string', description: 'A stock character: `morty`, `dexter`, `nova` or `rio`.' },
      appearance: { type: 'string', description: 'What it looks like; generates a new character instead.' },
    },
    required: ['agent_name'],
  },
} satisfies Record<string, ToolDefinition>
