/**
 * Which drawing stands for a tool. Tools come from many makers, so beside the names that have a drawing of their own,
 * words inside a name decide.
 */
import { TOOL_DRAWINGS, type ToolDrawingKey } from './tool-drawings.ts'

/** The first that fits decides: the short words far down are found inside many names. */
const RULES: readonly [ToolDrawingKey, RegExp][] = [
  ['screenshot', /screenshot|capture/],
  ['keyboard', /key_press|keypress|keyboard|type_text|hold_key/],
  ['click', /click|mouse/],
  ['move', /drag/],
  ['scroll', /scroll/],
  ['resize', /zoom/],
  ['duplicate', /clipboard/],
  ['play', /open_app/],
  ['click', /cursor_position/],
  ['lock', /granted_application|request_access/],
  ['fetch', /fetch|^(?!.*download_file_content).*download/],
  ['upload', /upload|post_file/],
  ['navigate', /navigate|goto|open_url/],
  ['wait', /wait|sleep/],
  ['select', /select|dropdown/],
  ['read_window', /^(?!.*see_window).*window/],
  ['fetch', /webpage|vercel_url/],
  ['link', /domain|availability/],
  ['Skill', /skill/],
  ['reflect', /reflect|think_aloud/],
  ['NotebookEdit', /notebook/],
  ['MultiEdit', /multi_?edit/],
  ['TodoWrite', /todo/],
  ['EnterPlanMode', /plan_mode|exitplan|enterplan/],
  ['EnterWorktree', /worktree|branch|git_/],
  ['Monitor', /^(?!.*agent).*monitor/],
  ['bell', /notif|alert|toast|reaction/],
  ['ScheduleWakeup', /schedule|wakeup|alarm|reminder/],
  ['CronList', /cron/],
  ['ListMcpResourcesTool', /mcp_resource|listmcp|readmcp/],
  ['LSP', /lsp|language_server/],
  ['RemoteTrigger', /webhook|trigger/],
  ['KillBash', /^(?=.*kill).*(bash|shell)/],
  ['comment', /reply|comment/],
  ['thread', /thread/],
  ['SendMessage', /^(?=.*send).*(message|msg|chat)/],
  ['SendMessage', /send_email|mail_send|^(?!.*compose_design).*compose/],
  ['palette', /canvas/],
  ['thread', /channel|slack/],
  ['spawn_agent', /^(?=.*spawn).*agent/],
  ['stop_agent', /^(?=.*stop).*agent/],
  ['message_agent', /^(?=.*message).*agent/],
  ['rename_agent', /^(?=.*rename).*agent/],
  ['list_agents', /^(?=.*list).*agent/],
  ['Agent', /agent|delegate/],
  ['memory_read', /memory_read|recall/],
  ['memory_write', /memory_write|remember|observation/],
  ['memory_read', /memory|knowledge|wiki/],
  ['list_installed_orbs', /orb/],
  ['gmail_read_inbox', /inbox|mail|draft/],
  ['tag', /label/],
  ['calendar', /event|calendar|time_zone/],
  ['classroom_list_coursework', /classroom|coursework/],
  ['TaskCreate', /plan|task/],
  ['AskUserQuestion', /ask|question/],
  ['search', /search|find|query|lookup/],
  ['see_screen', /see_screen|see_window|view_screen/],
  ['control_screen', /screen|display/],
  ['lock', /auth|login|credential|secret|^(?!.*file_permission).*permission/],
  ['dollar', /charge|invoice|payment|checkout|subscription|refund|stripe|price/],
  ['folder', /folder|directory/],
  ['file', /file/],
  ['cloud', /drive|storage|s3|blob/],
  ['image', /image|photo|picture|thumbnail|asset/],
  ['play', /video|audio|media|play_/],
  ['palette', /canva|figma|draw|paint|^(?!.*compose_design).*design/],
  ['grid', /miro|whiteboard|^(?!.*dashboard).*board/],
  ['share', /share|export|publish_to/],
  ['deploy', /publish|deploy|release|rollout/],
  ['approve', /approve|accept|confirm|resolve/],
  ['reject', /reject|decline|cancel|dismiss/],
  ['star', /star|favorite|pin|bookmark/],
  ['chart', /chart|analytic|metric|stats|report|dashboard|insight/],
  ['translate', /translate|locale|language/],
  ['attach', /attach|clip/],
  ['tag', /tag/],
  ['user', /user/],
  ['group', /team|group|member/],
  ['log', /log|history/],
  ['diff', /diff|compare/],
  ['duplicate', /duplicate|clone|copy/],
  ['move', /^(?!.*remove).*move|reorder/],
  ['resize', /resize|crop/],
  ['duplicate', /merge|combine/],
  ['generate', /generate|produce|synthesize|compose_design/],
  ['log', /outline|structure/],
  ['Write', /write|put|post|create/],
  ['Edit', /edit|update|patch|modify/],
  ['Read', /read|get|view|open|list|inspect/],
  ['Bash', /bash|shell|command|exec|run/],
  ['browser', /browser|page|tab/],
  ['TaskStop', /delete|remove|rm|clear/],
]

/** Undefined for a name that tells nothing. */
export function toolDrawingKey(name: string): ToolDrawingKey | undefined {
  // Only letters after an underscore change, the first one stays: `Task_create` becomes
  // `TaskCreate`, which is a key, but `web_fetch` becomes `webFetch`, which is none, and the word
  // "fetch" decides later.
  const inPascalCase = name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())
  // The patterns in `RULES` know only lower case. It also lets `READ_FILE` find the key
  // `read_file`.
  const lowerCased = name.toLowerCase()
  // Each of these changes the lower-cased name by itself, they do not build on one another, and
  // one that finds nothing to replace repeats the name. `mcp__disk__read_file` loses its prefix in
  // the second and `mcp_disk_read_file` in the third. The last makes `see_screen` of "see screen",
  // and lets words with an underscore, such as `git_`, be found in "git status".
  const candidates = [
    lowerCased,
    lowerCased.replace(/^mcp__.*?__/, ''),
    lowerCased.replace(/^mcp_.*?_/, ''),
    lowerCased.replace(/^tarvio[_.\- ]+/, ''),
    lowerCased.replace(/[ .]/g, '_'),
  ]
  // All spellings are tried as exact keys before any word counts: by its words,
  // `mcp__disk__read_file` would end at `file` instead of `read_file`. Among the words, the whole
  // name goes before the shortened ones, so `mcp__slack__ping` gets `thread` for "slack"; "ping"
  // alone contains "pin" and would get `star`.
  return [name, inPascalCase, ...candidates].find(isKey) ?? candidates.map(keyOf).find((key) => key !== undefined)
}

/** `text` is in lower case. */
function keyOf(text: string): ToolDrawingKey | undefined {
  // Some patterns refuse a name with a lookahead to leave it to a later rule: `see_window` is
  // passed over by `read_window` and reaches `see_screen`. A new rule therefore has to be checked
  // against those above and below it.
  return RULES.find(([, words]) => words.test(text))?.[0]
}

function isKey(text: string): text is ToolDrawingKey {
  // Own properties only: with `in`, a tool called "constructor" would count as a key, and what
  // `ToolIcon` then got would be no list of shapes.
  return Object.hasOwn(TOOL_DRAWINGS, text)
}
