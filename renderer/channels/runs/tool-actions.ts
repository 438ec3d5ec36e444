/** How a tool call reads in the timeline of a run. */
import { isRecord } from '../../../window-bridge/shapes.ts'
import { humanToolVerb } from '../../chat/tools/tool-verbs.ts'
import { type IconDrawing, icons } from '../../kit/index.ts'
import { prettifyToolName, truncate } from '../texts.ts'

/**
 * `params` stays `unknown` on purpose: whoever reads it has to check with `isRecord` first.
 */
type ToolCall = { toolName: string; toolLabel?: string; params?: unknown }
type Params = Record<string, unknown>
/** Without a label the tool's own name is told. */
type Action = { icon: IconDrawing; label?: (params: Params) => string | false | undefined }

/**
 * Tested against the end of a path, in any case: "shots/A.JPG" is a picture, "a.png.txt" is not.
 */
const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|heic|heif|tiff?|svg)$/i
/**
 * For these two the tool's name says too little, so `actionOf` looks at `params.action` as well.
 */
const BROWSER_TOOLS = ['browse_web', 'control_browser']

const cut = (value: unknown, max: number) => truncate(value, max)
/**
 * Without an address this returns the empty or missing value itself, not a string to show. Callers
 * therefore pass the result through `text`.
 */
const navigate = ({ url }: Params) => url && `Navigate to ${cut(url, 60)}`
const quoted = (text: unknown) => `"${cut(text, 40)}"`

/**
 * With an address it reads "Navigate to …", cut to 60 characters; without one `text` gives
 * `undefined` and the fixed words step in.
 */
const OPEN_PAGE: Action = { icon: icons.compass, label: (params) => text(navigate(params)) || 'Open page' }
const NEW_TAB: Action = { icon: icons.browserWindow, label: () => 'Create new tab' }
const SCREENSHOT: Action = { icon: icons.camera, label: () => 'Take screenshot' }
/** What is typed may be a password. The picture of the browser hides that. */
const TYPE: Action = { icon: icons.keyboard, label: () => 'Type' }
const PRESS: Action = { icon: icons.keyboard, label: ({ key }) => (key ? `Press key: ${key}` : 'Press key') }
/**
 * Inside this label `text` is the call's parameter and hides the function `text` of this module.
 * The same holds for `click` below.
 */
const FIND: Action = { icon: icons.search, label: ({ text }) => (text ? `Find: ${quoted(text)}` : 'Find element') }
const READ_PAGE: Action = { icon: icons.page, label: () => 'Read page' }

/**
 * Several spellings of one action share one entry. Keys have to be in lower case, because
 * `actionOf` lowers the action before it looks here; a key with a capital would not be found.
 */
const BROWSER_ACTIONS: Record<string, Action | undefined> = {
  navigate: OPEN_PAGE,
  open: OPEN_PAGE,
  goto: OPEN_PAGE,
  new_tab: NEW_TAB,
  create_tab: NEW_TAB,
  close_tab: { icon: icons.browserWindow, label: () => 'Close tab' },
  screenshot: SCREENSHOT,
  take_screenshot: SCREENSHOT,
  click: { icon: icons.pointer, label: ({ text }) => (text ? `Click ${quoted(text)}` : 'Click') },
  type: TYPE,
  fill: TYPE,
  press: PRESS,
  press_key: PRESS,
  keypress: PRESS,
  find: FIND,
  find_element: FIND,
  search: FIND,
  get_state: READ_PAGE,
  read: READ_PAGE,
  scroll: { icon: icons.scroll, label: ({ direction }) => (direction ? `Scroll ${direction}` : 'Scroll') },
  wait: { icon: icons.time, label: () => 'Wait' },
}
/**
 * For an action that the table lacks. An address is still worth telling; without one the label is
 * `undefined`, and `buildActionLabel` falls back to the tool's own label or name.
 */
const OTHER_BROWSER_ACTION: Action = { icon: icons.compass, label: (params) => text(navigate(params)) }

/**
 * Looked up by the exact name of the tool, with no change of case. Labels built with `&&` are
 * wrapped in `text`, which turns a missing parameter into `undefined`, so that the fallbacks of
 * `buildActionLabel` apply instead of a half sentence such as "Write undefined".
 */
const ACTIONS: Record<string, Action | undefined> = {
  network_fetch: { icon: icons.language, label: ({ url }) => text(url && `Fetch ${cut(url, 60)}`) },
  read_file: {
    icon: icons.textFile,
    // The path is made a string before the test, as it may be of another type. "a/cat.png" reads
    // "Looking at image", "a/notes.md" reads "Read a/notes.md".
    label: ({ path }) => text(path && (PICTURE.test(`${path}`) ? 'Looking at image' : `Read ${cut(path, 60)}`)),
  },
  write_file: { icon: icons.write, label: ({ path }) => text(path && `Write ${cut(path, 60)}`) },
  bash: { icon: icons.terminal, label: ({ command }) => text(command && `Run: ${cut(command, 70)}`) },
  reflect: { icon: icons.plan, label: () => 'Reflect' },
  plan: { icon: icons.plan },
  create_plan: { icon: icons.plan },
  manage_cron: { icon: icons.time, label: () => 'Schedule' },
  message_teammate: { icon: icons.chat, label: ({ agentName }) => text(agentName && `Message ${agentName}`) },
  delegate_task: { icon: icons.chat, label: ({ agentName }) => text(agentName && `Delegate to ${agentName}`) },
  message_main: { icon: icons.chat },
  message_manager: { icon: icons.chat },
  pipedream_api: {
    icon: icons.language,
    // The empty string stands in for a missing address because `truncate` would otherwise write
    // out "undefined".
    label: ({ app, url }) => text(app && `${prettifyToolName(`${app}`)}: ${cut(url ?? '', 50)}`),
  },
  connector_api: { icon: icons.language },
  use_mcp_tool: { icon: icons.tool, label: ({ name }) => text(name && humanToolVerb(`${name}`)) },
  read_skill: { icon: icons.textFile, label: ({ name }) => text(name && `Load skill: ${name}`) },
}
const OTHER_TOOL: Action = { icon: icons.tool }

/** Parameters come from a model and may be anything. */
function text(value: unknown): string | undefined {
  // The empty string counts as missing too, so callers can go on with `||` or `??` alike.
  return typeof value === 'string' && value ? value : undefined
}

function actionOf({ toolName, params }: ToolCall): Action {
  // Asks for own keys only. A tool named "constructor" would otherwise find what each object
  // inherits, which is no `Action`.
  const known = (table: Record<string, Action | undefined>, name: string) =>
    Object.hasOwn(table, name) ? table[name] : undefined
  if (!BROWSER_TOOLS.includes(toolName)) return known(ACTIONS, toolName) ?? OTHER_TOOL
  // Parameters that are no record, or that lack an action, end as the empty string. No key matches
  // that, so they get `OTHER_BROWSER_ACTION`.
  const action = isRecord(params) ? `${params.action ?? ''}`.toLowerCase() : ''
  return known(BROWSER_ACTIONS, action) ?? OTHER_BROWSER_ACTION
}

export function buildActionLabel(call: ToolCall): string {
  // Labels take their parameters apart at once, so they get an empty record where there is none.
  // The order of fallbacks is the label built here, then the call's `toolLabel`, then its name:
  // `create_plan` without a `toolLabel` reads "Create Plan".
  const label = actionOf(call).label?.(isRecord(call.params) ? call.params : {})
  return label || call.toolLabel || prettifyToolName(call.toolName)
}

export function getActionIcon(call: ToolCall): IconDrawing {
  return actionOf(call).icon
}
