/** What a tool does in two or three words, for calls whose arguments are not known. */
const VERBS: Readonly<Record<string, string>> = {
  // coding assistants
  Read: 'Reading a file',
  Edit: 'Editing a file',
  Write: 'Writing a file',
  Bash: 'Running a command',
  Glob: 'Searching for files',
  Grep: 'Searching code',
  WebSearch: 'Searching the web',
  WebFetch: 'Fetching a page',
  Agent: 'Running a sub-agent',
  AskUserQuestion: 'Asking you a question',
  TaskCreate: 'Planning',
  TaskUpdate: 'Updating progress',
  Skill: 'Using a skill',
  TaskList: 'Listing tasks',
  TaskGet: 'Reading a task',
  TaskOutput: 'Reading task output',
  TaskStop: 'Stopping a task',
  TodoWrite: 'Updating todos',
  MultiEdit: 'Editing multiple files',
  NotebookEdit: 'Editing a notebook',
  EnterPlanMode: 'Entering plan mode',
  ExitPlanMode: 'Exiting plan mode',
  EnterWorktree: 'Entering worktree',
  ExitWorktree: 'Exiting worktree',
  Monitor: 'Monitoring',
  PushNotification: 'Sending a notification',
  ScheduleWakeup: 'Scheduling a wake-up',
  ToolSearch: 'Searching tools',
  ListMcpResourcesTool: 'Listing MCP resources',
  ReadMcpResourceTool: 'Reading an MCP resource',
  LSP: 'Querying language server',
  BashOutput: 'Reading shell output',
  KillBash: 'Stopping shell',
  SendMessage: 'Sending a message',
  CronCreate: 'Scheduling a cron',
  CronDelete: 'Removing a cron',
  CronList: 'Listing crons',
  RemoteTrigger: 'Triggering a webhook',

  // the app's own tools
  execute_command: 'Running a command',
  shell: 'Running a command',
  write_file: 'Writing a file',
  read_file: 'Reading a file',
  list_files: 'Browsing files',
  search_files: 'Searching for files',
  move_file: 'Moving a file',
  delete_file: 'Deleting a file',
  open_url: 'Opening a link',
  scrape_page: 'Reading a web page',
  open_app: 'Opening an app',
  send_notification: 'Sending a notification',
  get_system_info: 'Checking system info',
  calendar_list_events: 'Checking your calendar',
  calendar_create_event: 'Creating a calendar event',
  set_reminder: 'Setting a reminder',
  set_timer: 'Setting a timer',
  bluetooth_devices: 'Managing Bluetooth',
  see_screen: 'Looking at your screen',
  read_window: 'Reading a window',
  control_screen: 'Controlling the screen',
  web_search: 'Searching the web',
  web_fetch: 'Fetching a page',
  reflect: 'Reflecting',

  // media
  image_generate: 'Generating an image',
  tts_speak: 'Generating speech',
  audio_transcribe: 'Transcribing audio',
  image_edit: 'Editing an image',
  image_variation: 'Creating image variations',
  text_embed: 'Computing embeddings',
  moderate_content: 'Checking content safety',
  video_generate: 'Generating a video',

  // memory, orbs, agents and connectors
  memory_read: 'Recalling from memory',
  memory_write: 'Remembering something',
  create_orb: 'Building an orb',
  edit_orb: 'Editing an orb',
  list_installed_orbs: 'Checking installed orbs',
  spawn_agent: 'Starting an agent',
  list_agents: 'Checking agents',
  stop_agent: 'Stopping an agent',
  message_agent: 'Messaging an agent',
  rename_agent: 'Renaming an agent',
  gmail_read_inbox: 'Reading your inbox',
  classroom_list_coursework: 'Checking your coursework',
}

/**
 * Tries the most exact wording first: the full name in VERBS, the name without "tarvio", an orb's
 * call, the action of an MCP tool, and at last the name itself split into words. Each step runs
 * only if those before it found nothing, so their order decides what a name that fits several of
 * them reads.
 */
export function humanToolVerb(name: string): string {
  // Taken off only at the beginning, in capitals or not, and with at least one separator:
  // "tarvio_memory_read" becomes "memory_read", which VERBS knows.
  const bareName = name.replace(/^tarvio[_.\- ]+/i, '')
  const known = verbOf(name) ?? verbOf(bareName)
  if (known) return known
  if (bareName.startsWith('orb_')) return describeOrbCall(bareName)
  const action = actionOfMcpTool(name)
  if (action) return sentence(action)
  // The words are split before the letters are made small, since the split looks for a capital
  // after a small letter: "NotebookRead" becomes "Notebook Read", then "notebook read", and
  // `sentence` raises the first letter again.
  return sentence(bareName.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase())
}

export function describeOrbCall(name: string): string {
  // Drops "orb" and the part after it: "orb_todo_add_item" leaves "add item". "orb_todo" leaves
  // nothing and gets the general wording.
  const words = name.split('_').slice(2).join(' ')
  return words ? `Orb: ${words}` : 'Using an orb'
}

/**
 * "mcp__browser__take_screenshot" asks a server named "browser" to "take_screenshot". Of a server that the user has added, the name
 * holds its id: "mcp_custom_docs-m3x1_search". Tarvio's own servers begin the names of their tools with "tarvio_" and "eb_", and
 * Codex names no servers: "eb_navigate". Null for the names of other tools.
 */
export function actionOfMcpTool(name: string): string | null {
  // The last double underscore ends the server's name, so that name may hold single ones. For a
  // custom server the name ends at the first underscore after "mcp_custom_", and hyphens become
  // underscores so that "take-screenshot" matches the same action as "take_screenshot".
  const action = name.startsWith('mcp__')
    ? name.slice(name.lastIndexOf('__') + 2)
    : /^(?:mcp_custom_[^_]*_|eb_)(.+)/.exec(name)?.[1]?.replaceAll('-', '_')
  // Small letters come first because the prefixes and the keys of the action table are written in
  // them. One prefix is taken off: "tarvio_gmail_search" becomes "gmail_search".
  return action?.toLowerCase().replace(/^(?:tarvio|eb)_/, '') ?? null
}

/**
 * Only the first letter is changed, so callers that want the rest small must see to it themselves.
 * An empty name stays empty.
 */
export function sentence(name: string): string {
  const words = name.replaceAll('_', ' ').trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/**
 * Looks at own keys only, so "constructor" is not found here and ends up as the plain sentence
 * "Constructor".
 */
function verbOf(name: string): string | undefined {
  return Object.hasOwn(VERBS, name) ? VERBS[name] : undefined
}
