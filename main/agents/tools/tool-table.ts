/** All tools that agents may have, in the order in which their models see them, and who is offered which. */
import type { OrgRole } from '../../../window-bridge/org-positions.ts'
import type { AgentConfig } from '../agent-config.ts'
import { openMemories } from '../runtime/run/open-memories.ts'
import type { ToolSetting } from '../runtime/run/tools/tool-setting.ts'

/** What decides on the tools of a run. */
export type Offering = {
  /**
   * Conditions read the run's context and its inbox thread from here, and the agent's services and
   * memories through `parts`.
   */
  setting: ToolSetting
  /**
   * Read by `isHiringAgent` for the manager flag and the counts of hires and runs.
   */
  config: AgentConfig
  /** The agent hands work out, and does none itself. */
  isCoordinator: boolean
  /** Its seat in the organisation. */
  ownRole: OrgRole
  /** By the lists of names that the user has given the agent. */
  isToolAllowed(name: string): boolean
}

/**
 * One line of `TOOL_TABLE`. A function in `offered` gets the whole `Offering` but not the name of
 * its own tool, so a condition that asks the user's lists must be given the name. `kept` is a
 * separate matter from `offered`: a row can be `always` and still have no `kept`.
 */
export type ToolRow = {
  /** For people. */
  label: string
  /** `filter` goes by the user's lists, which the others ignore. */
  offered: 'always' | 'filter' | ((offering: Offering) => boolean)
  /** Who keeps the tool: runs that come from Slack, and coordinators. */
  kept?: { inSlackRuns?: true; forCoordinators?: true }
}

/**
 * `as const` keeps the value as the literal `true`, which `kept` demands; a plain `boolean` would
 * not fit the type.
 */
const PHONE = { inSlackRuns: true } as const
const COORDINATOR = { forCoordinators: true } as const
/**
 * Merges the two marks, for tools that both Slack runs and coordinators keep.
 */
const BOTH = { ...PHONE, ...COORDINATOR } as const

/**
 * The comparison is strict: five completed runs are not enough, the sixth opens hiring.
 */
const MAX_RUNS_BEFORE_HIRING = 5

/**
 * The keys are the source of `AgentToolName`, and with it of the names that definitions may use.
 * `satisfies` checks every row but keeps those keys; an annotation as `Record<string, ToolRow>`
 * would widen the names to `string`. Moving a row changes the order that models see. The helpers
 * called in the rows stand further down, which works because function declarations are hoisted; as
 * `const` arrows they would fail while the module loads.
 */
export const TOOL_TABLE = {
  image_generate: { label: 'Generate Image', offered: 'filter' },
  image_edit: { label: 'Edit Image', offered: 'filter' },
  image_variation: { label: 'Image Variations', offered: 'filter' },
  tts_speak: { label: 'Text to Speech', offered: 'filter' },
  audio_transcribe: { label: 'Transcribe Audio', offered: allowedOrInInbox('audio_transcribe') },
  video_generate: { label: 'Generate Video', offered: 'filter' },
  text_embed: { label: 'Embed Text', offered: 'filter' },
  moderate_content: { label: 'Moderate Content', offered: 'filter' },
  network_fetch: { label: 'Network Fetch', offered: 'filter' },
  file_read: { label: 'Read File', offered: allowedOrInInbox('file_read') },
  file_write: { label: 'Write File', offered: 'filter' },
  execute_command: { label: 'Execute Command', offered: 'filter' },
  notify_user: { label: 'Notify User', offered: 'filter' },
  read_skill: { label: 'Read Skill', offered: 'always' },
  read_sop: { label: 'Read SOP', offered: 'always', kept: PHONE },
  message_main: { label: 'Message User', offered: 'filter' },
  publish_delivery: { label: 'Publish Delivery', offered: 'always' },
  submit_for_review: { label: 'Submit For Review', offered: 'always' },
  review_delivery: { label: 'Review Delivery', offered: ({ ownRole }) => ownRole !== 'agent' },
  connector_api: { label: 'Connector API', offered: 'filter' },
  pipedream_api: {
    label: 'Pipedream Connector API',
    // Permission for `connector_api` is enough. `toolFilter` turns the names of connected services
    // into `connector_api`, so an agent whose list names just such a service is offered this tool
    // as well. It disappears only when the lists refuse both names.
    offered: ({ isToolAllowed }) => isToolAllowed('pipedream_api') || isToolAllowed('connector_api'),
  },
  update_playbook: { label: 'Update playbook', offered: 'filter' },
  db_query: { label: 'Database Query', offered: 'filter' },
  list_agents: { label: 'List Agents', offered: ({ isCoordinator }) => isCoordinator, kept: BOTH },
  list_tasks: { label: 'List Tasks', offered: ({ isCoordinator }) => isCoordinator, kept: BOTH },
  check_agent_status: { label: 'Check Agent Status', offered: ({ isCoordinator }) => isCoordinator, kept: BOTH },
  execute_agent: { label: 'Execute Agent', offered: ({ isCoordinator }) => isCoordinator, kept: BOTH },
  review_task: { label: 'Review Task', offered: ({ isCoordinator }) => isCoordinator, kept: BOTH },
  parallel_dispatch: { label: 'Parallel Dispatch', offered: ({ isCoordinator }) => isCoordinator, kept: COORDINATOR },
  list_all_agents: { label: 'List All Agents', offered: 'always' },
  stop_agent: { label: 'Stop Agent', offered: 'always' },
  delete_agent: { label: 'Delete Agent', offered: 'always' },
  create_agent: { label: 'Create Agent', offered: 'always' },
  update_agent: { label: 'Update Agent', offered: 'always' },
  move_agent_to_department: { label: 'Move Agent to Department', offered: 'always' },
  list_departments: { label: 'List Departments', offered: 'always' },
  create_department: { label: 'Create Department', offered: 'always' },
  delete_department: { label: 'Delete Department', offered: 'always' },
  list_org_board: { label: 'List Org Board', offered: 'always' },
  create_division: { label: 'Create Division', offered: 'always' },
  add_department_in_division: { label: 'Add Department in Division', offered: 'always' },
  create_agent_in_dept: { label: 'Create Agent in Department', offered: 'always' },
  move_agent_to_dept: { label: 'Move Agent to Department', offered: 'always' },
  assign_agent_as_manager: { label: 'Assign Agent as Manager', offered: 'always' },
  list_memory: { label: 'List Memory', offered: 'always', kept: COORDINATOR },
  read_memory: { label: 'Read Memory', offered: 'always', kept: COORDINATOR },
  save_memory: { label: 'Save Memory', offered: 'always', kept: COORDINATOR },
  delete_memory: { label: 'Delete Memory', offered: 'always', kept: COORDINATOR },
  list_plans: { label: 'List Plans', offered: 'always', kept: COORDINATOR },
  create_plan: { label: 'Create Plan', offered: 'always', kept: BOTH },
  scratchpad_list: { label: 'List Scratchpads', offered: 'always' },
  scratchpad_read: { label: 'Read Scratchpad', offered: 'always' },
  scratchpad_write: { label: 'Write Scratchpad', offered: 'always' },
  set_goal: { label: 'Set Goal', offered: 'always' },
  reflect: { label: 'Reflect', offered: 'always', kept: PHONE },
  skill_manage: { label: 'Manage Skill', offered: ({ isCoordinator }) => !isCoordinator },
  manage_cron: { label: 'Manage Cron', offered: 'always' },
  manage_triggers: { label: 'Manage Triggers', offered: 'always' },
  report_task_status: { label: 'Report Task Status', offered: 'always', kept: PHONE },
  message_agent: { label: 'Message Agent', offered: 'always', kept: PHONE },
  broadcast_department: { label: 'Broadcast Department', offered: 'always' },
  message_manager: { label: 'Message Manager', offered: 'always', kept: BOTH },
  request_help: { label: 'Request Help', offered: 'always', kept: BOTH },
  delegate_task: { label: 'Delegate Task', offered: 'always', kept: PHONE },
  delegate_to_agent: { label: 'Delegate to Agent (Bus)', offered: 'always', kept: PHONE },
  report_to_manager: { label: 'Report to Manager (Bus)', offered: 'always' },
  broadcast_to_department: { label: 'Broadcast to Department (Bus)', offered: 'always' },
  remember: { label: 'Remember', offered: 'always', kept: BOTH },
  recall: { label: 'Recall', offered: 'always', kept: BOTH },
  forget: { label: 'Forget', offered: 'always', kept: COORDINATOR },
  control_screen: { label: 'Control Screen', offered: 'filter' },
  browse_web: { label: 'Browse Web', offered: 'always', kept: PHONE },
  create_tool: { label: 'Create Tool', offered: 'always' },
  refine_tool: { label: 'Refine Tool', offered: 'always' },
  execute_code: { label: 'Execute Code', offered: 'always' },
  install_skill: { label: 'Install Skill', offered: 'always' },
  spawn_agent: { label: 'Spawn Agent', offered: 'always', kept: COORDINATOR },
  memory_read: { label: 'Read Shared Memory', offered: withMemories('memory_read'), kept: COORDINATOR },
  memory_write: { label: 'Write Shared Memory', offered: withMemories('memory_write'), kept: COORDINATOR },
  memory_search: { label: 'Search Shared Memory', offered: withMemories('memory_search'), kept: COORDINATOR },
  memory_list: { label: 'List Shared Memory', offered: withMemories('memory_list'), kept: COORDINATOR },
  hire_agent: { label: 'Hire Agent', offered: isHiringAgent },
  fire_agent: { label: 'Fire Agent', offered: isHiringAgent },
  message_teammate: { label: 'Message Teammate', offered: 'always', kept: COORDINATOR },
  view_upstream_run: {
    label: 'View Upstream Run',
    // Only a run that was started by the end of another has an upstream run to look at. The
    // executor reads `upstreamAgentId` from the same context.
    offered: ({ setting }) => setting.run.context.source === 'agent_completion',
  },
  react_to_message: { label: 'React', offered: 'always' },
  post_to_channel: { label: 'Post to Channel', offered: 'always' },
  reply_in_channel_thread: { label: 'Reply in Channel Thread', offered: 'always' },
  react_to_channel_message: { label: 'React to Channel Message', offered: 'always' },
  set_active_task: { label: 'Set Active Task', offered: 'always' },
  get_active_tasks: { label: 'Get Active Tasks', offered: 'always' },
  clear_active_task: { label: 'Clear Active Task', offered: 'always' },
  update_task_activity: { label: 'Update Task Activity', offered: 'always' },
  list_channel_files: { label: 'List Channel Files', offered: 'always' },
  read_channel_file: { label: 'Read Channel File', offered: 'always' },
  write_channel_file: { label: 'Write Channel File', offered: 'always' },
  list_channel_folder: { label: 'List Channel Folder', offered: 'always' },
  attach_channel_file: { label: 'Attach Channel File', offered: 'always' },
  unlink_channel_file: { label: 'Unlink Channel File', offered: 'always' },
  list_my_channels: { label: 'List My Channels', offered: 'always' },
  list_channel_members: { label: 'List Channel Members', offered: 'always' },
  get_channel_messages: { label: 'Get Channel Messages', offered: 'always' },
  wait_for_channel_messages: { label: 'Wait For Channel Messages', offered: 'always' },
  record_deliberation_position: { label: 'Record Deliberation Position', offered: 'always' },
  propose_deliberation_conclusion: { label: 'Propose Deliberation Conclusion', offered: 'always' },
  find_teammate: { label: 'Find Teammate', offered: 'always', kept: BOTH },
  control_computer: { label: 'Control Computer', offered: withDesktopController },
} satisfies Record<string, ToolRow>

/**
 * Derived from the table, so adding or removing a row changes the type, and the compiler then
 * points at definitions whose name is gone.
 */
export type AgentToolName = keyof typeof TOOL_TABLE

/**
 * `hasOwn` looks at the table's own rows only; with `in`, inherited names such as "toString" would
 * pass as tools. `keepSendableTools` relies on this to give Tarvio's own tools their places before
 * those of MCP servers.
 */
export function isAgentToolName(name: string): name is AgentToolName {
  return Object.hasOwn(TOOL_TABLE, name)
}

/** In a thread of the inbox, every agent may read and hear what the user sends it there. */
function allowedOrInInbox(name: string): ToolRow['offered'] {
  // Either side is enough, so in an inbox thread the tool is offered even if the user's lists
  // refuse it. Outside of one, `replyToDelivery` is null and the lists alone decide.
  return ({ isToolAllowed, setting }) => isToolAllowed(name) || setting.run.replyToDelivery !== null
}

/**
 * Builds the condition for one memory tool. The name is passed in because the lists are asked for
 * each tool separately: an agent may be allowed `memory_read` and refused `memory_write`.
 */
function withMemories(name: string): ToolRow['offered'] {
  // The lists are asked first, so memories aren't opened for a tool that the user has refused. If
  // there are none to open, the tool isn't offered.
  return ({ isToolAllowed, setting }) => isToolAllowed(name) && openMemories(setting.parts) !== null
}

/**
 * Stands in the table as the function itself, without a call, since it serves one tool and can
 * name it here.
 */
function withDesktopController({ isToolAllowed, setting }: Offering): boolean {
  const { desktopController } = setting.parts.services
  // The dispatcher is asked for whenever the offer is decided, not once at loading, so the answer
  // follows the controller's present state. Null means the tool is left out, even if the lists
  // allow it.
  return isToolAllowed('control_computer') && desktopController.getComputerUseDispatcher() !== null
}

/**
 * Decides on `hire_agent` and `fire_agent` together, so an agent that is offered the one is
 * offered the other. The user's lists are not asked.
 */
function isHiringAgent({ config }: Offering): boolean {
  // A config without `completedRunCount` counts as zero runs. `hireCount` gets no default, because
  // whether it is there at all matters below.
  const { isManager, hireCount, completedRunCount = 0 } = config
  // One of the three is enough. A `hireCount` of 0 still qualifies, as it is compared with
  // undefined and not tested for truth. An agent that is no manager and has no `hireCount`
  // qualifies with 6 completed runs, but not with 5.
  return isManager === true || hireCount !== undefined || completedRunCount > MAX_RUNS_BEFORE_HIRING
}
