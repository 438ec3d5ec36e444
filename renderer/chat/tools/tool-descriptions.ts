/** Says in plain words, on one line, what a call of a tool does. */
import { cutText } from '../../cut-text.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { withoutShell } from './tool-results.ts'
import { actionOfMcpTool, describeOrbCall, humanToolVerb, sentence } from './tool-verbs.ts'

export type ToolInput = NonNullable<TabMessage['toolInput']>

/** The first of these arguments that says something, without the white space around it. */
type Read = (...names: string[]) => string
/**
 * `read` is already bound to the input of the call and gives trimmed text. The raw input comes
 * second, for arguments that are not text, such as the list in `files`.
 */
type Descriptions = Readonly<Record<string, (read: Read, input: ToolInput) => string>>

/**
 * Looked up by the exact name, and only after actionOfMcpTool has found no action in it. An entry
 * whose name begins with "mcp__" or "eb_" would therefore not be reached.
 */
const DESCRIPTIONS: Descriptions = {
  // The tool that is really called stands in the argument `name`, so that name is put into words:
  // "mcp_custom_docs-m3x1_list_pages" reads "List pages".
  use_mcp_tool: (read) => humanToolVerb(read('name')),
  Read: (read) => describeFileRead(read('file_path', 'path')),
  read_file: (read) => describeFileRead(read('path')),
  Edit: (read) => `Editing ${fileName(read('file_path'))}`,
  Write: (read) => `Writing ${fileName(read('file_path'))}`,
  file_write: (_, { files }) => `Changing ${Array.isArray(files) ? files.map(fileName).join(', ') : 'files'}`,
  write_file: (read) => `Writing ${fileName(read('path'))}`,
  Glob: (read) => `Searching for ${read('pattern') || 'files'}`,
  Grep: (read) => `Looking for "${read('pattern') || '...'}" in code`,
  Bash: (read) => describeCommand(read('description'), read('command')),
  // The shell around the command has to go first. With it, "/bin/bash -lc make" would be taken for
  // the program "bash", and the whole line would show instead of "make".
  shell: (read) => describeCommand('', withoutShell(read('command'))),
  execute_command: (read) => {
    const command = read('command')
    return command ? `Running: ${cut(command, 55)}` : 'Running a command'
  },
  WebSearch: describeWebSearch,
  web_search: describeWebSearch,
  WebFetch: describeWebFetch,
  web_fetch: describeWebFetch,
  // `about` gives an empty text without a subject, which is what lets `||` put the general wording
  // in its place. The entries that use `quoting` rely on the same.
  Agent: (read) => about('Delegating: ', read('prompt', 'description'), 50, '...') || 'Running a sub-agent',
  AskUserQuestion: () => 'Asking you a question',
  TaskCreate: () => 'Planning next steps',
  TaskUpdate: () => 'Updating progress',
  see_screen: () => 'Looking at your screen',
  image_generate: (read) => quoting('Generating image', read('prompt')) || 'Generating image',
  tts_speak: (read) => quoting('Speaking', read('text')) || 'Generating speech',
  // Uses filePart, not fileName, because fileName would answer "a file" for a missing path and the
  // word "audio" would never show.
  audio_transcribe: (read) => `Transcribing ${filePart(read('audio_path')) || 'audio'}`,
  image_edit: (read) => quoting('Editing image', read('prompt')) || 'Editing image',
  image_variation: () => 'Generating image variations',
  text_embed: () => 'Computing embeddings',
  moderate_content: () => 'Checking content',
  video_generate: (read) => quoting('Generating video', read('prompt')) || 'Generating video',
  memory_read: () => 'Recalling from memory',
  memory_write: (read) => about('Remembering ', read('content', 'key'), 40, '...') || 'Remembering something',
  create_orb: (read) => `Building orb: ${read('name', 'description').slice(0, 40) || 'new orb'}`,
  edit_orb: (read) => `Editing orb: ${read('name', 'orb_id').slice(0, 40) || 'an orb'}`,
  list_installed_orbs: () => 'Checking installed orbs',
  spawn_agent: (read) => `Starting agent: ${read('name').slice(0, 40) || 'new agent'}`,
  list_agents: () => 'Checking running agents',
  stop_agent: () => 'Stopping an agent',
  message_agent: (read) => `Messaging agent: ${read('message').slice(0, 40) || '...'}`,
  rename_agent: (read) => `Renaming agent to ${read('new_name') || '...'}`,
  gmail_read_inbox: () => 'Reading your inbox',
  classroom_list_coursework: () => 'Checking your coursework',
}

const navigate = (read: Read) => (read('url') ? `Navigate to ${read('url')}` : 'Open page')
const takeScreenshot = () => 'Take screenshot'
const type = (read: Read) => (read('text') ? `Type: "${read('text')}"` : 'Type')
const pressKey = (read: Read) => (read('key') ? `Press key: ${read('key')}` : 'Press key')
const find = (read: Read) => (read('text', 'query') ? `Find: "${read('text', 'query')}"` : 'Find element')

/** What the tools of MCP servers commonly do, whatever the server is called. */
const ACTIONS: Descriptions = {
  navigate,
  open: navigate,
  goto: navigate,
  new_tab: () => 'Create new tab',
  create_tab: () => 'Create new tab',
  close_tab: () => 'Close tab',
  screenshot: takeScreenshot,
  take_screenshot: takeScreenshot,
  get_screenshot: takeScreenshot,
  click: (read) => (read('text') ? `Click "${read('text')}"` : 'Click'),
  type,
  fill: type,
  press: pressKey,
  press_key: pressKey,
  keypress: pressKey,
  find,
  find_element: find,
  search: find,
  get_state: () => 'Read page',
  read: () => 'Read page',
  // Without a direction the trim takes away the space that is left, so the line reads "Scroll".
  scroll: (read) => `Scroll ${read('direction')}`.trim(),
  wait: () => 'Wait',
}

/**
 * Keys are bare program names, matched exactly: "/usr/bin/git" is found as "git", but "python3" is
 * not "python" and shows its command instead.
 */
const PROGRAMS: Readonly<Record<string, string>> = {
  npm: 'Running npm',
  node: 'Running node',
  git: 'Running git',
  ls: 'Listing files',
  cat: 'Reading output',
  mkdir: 'Creating directory',
  rm: 'Removing files',
  cp: 'Copying files',
  mv: 'Moving files',
  curl: 'Fetching data',
  pip: 'Running pip',
  python: 'Running Python',
  npx: 'Running npx',
  yarn: 'Running yarn',
  pnpm: 'Running pnpm',
  cd: 'Changing directory',
  echo: 'Printing output',
  kill: 'Stopping process',
  pkill: 'Stopping processes',
  brew: 'Running Homebrew',
}

const PICTURE_FILE = /\.(png|jpe?g|gif|webp|bmp|hei[cf]|tiff?|svg)$/i

/** `input` is missing until the round of the call has ended. */
export function getToolDescription(name: string, input?: ToolInput): string {
  // Only a missing input ends here. An empty one goes on to the tables, whose entries have
  // wordings for absent arguments: WebSearch reads "Searching the web" without an input, but
  // "Searching the web for "..."" with `{}`.
  if (!input) return humanToolVerb(name)
  // Since textOf trims, an argument of nothing but white space counts as absent and the next name
  // gets its turn. The number 0 becomes the text "0" and is kept.
  const read: Read = (...names) => names.map((field) => textOf(input[field])).find(Boolean) ?? ''
  const action = actionOfMcpTool(name)
  // "browser_" is dropped for the lookup only: "browser_click" finds `click`, while an action
  // without an entry keeps its full name in the sentence.
  if (action) return entryOf(ACTIONS, action.replace(/^browser_/, ''))?.(read, input) ?? sentence(action)
  const describe = entryOf(DESCRIPTIONS, name)
  if (describe) return describe(read, input)
  return name.startsWith('orb_') ? describeOrbCall(name) : humanToolVerb(name)
}

/** The first call, and how many follow it. */
export function toolSummary([first, ...others]: TabMessage[]): string {
  // An empty list has no first call and gives an empty text.
  if (!first) return ''
  const description = getToolDescription(first.toolName || 'Tool', first.toolInput)
  return others.length ? `${description} + ${others.length} more` : description
}

export function describeFileRead(path: string): string {
  return PICTURE_FILE.test(path.trim()) ? 'Looking at image' : `Reading ${fileName(path.trim())}`
}

/**
 * What the caller said about the command wins, then the wording for its program, then the command
 * itself. "python3 run.py" has neither of the first two and shows as it is.
 */
function describeCommand(description: string, command: string): string {
  if (description) return cut(description, 55)
  if (!command) return 'Running a command'
  const program = command.split(/\s/, 1)[0]!
  return entryOf(PROGRAMS, filePart(program)) ?? cut(command, 50)
}

function describeWebSearch(read: Read): string {
  return `Searching the web for "${read('query', 'search_query') || '...'}"`
}

function describeWebFetch(read: Read): string {
  // URL.parse gives null for text that is no address, where the constructor would throw. "example"
  // has no scheme and so reads "Fetching a page".
  return `Fetching ${URL.parse(read('url'))?.hostname || 'a page'}`
}

/** Empty without a subject. */
function about(beginning: string, subject: string, length: number, mark: string): string {
  if (!subject) return ''
  return beginning + cutText(subject, length) + (subject.length > length ? mark : '')
}

function quoting(beginning: string, subject: string): string {
  // An empty subject comes back as it is, without quotation marks, so that `||` in the tables
  // still works. The closing mark follows the sign of the cut: 41 letters show as 40, "…" and the
  // quotation mark.
  return subject && `${about(`${beginning}: "`, subject, 40, '…')}"`
}

/** At most `length` characters, the mark of the cut included. */
function cut(text: string, length: number): string {
  // Three places are kept for the dots: with a length of 55, a text of 56 is cut to 52.
  return text.length > length ? `${cutText(text, length - 3)}...` : text
}

/**
 * Takes unknown values because it also runs over the entries of `files`. A path that ends in a
 * slash leaves nothing after it and reads "a file".
 */
const fileName = (path: unknown) => filePart(textOf(path)) || 'a file'
/**
 * Without a slash lastIndexOf gives -1, so the slice starts at 0 and keeps the whole name.
 */
const filePart = (path: string) => path.slice(path.lastIndexOf('/') + 1)

function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}

/**
 * A plain lookup would also find what objects inherit: a tool named "constructor" would get a
 * function that is no description.
 */
function entryOf<Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
