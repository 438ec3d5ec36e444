/** The drawings of the tool icons: outlines on a grid of 24 by 24, which `ToolIcon` strokes in one colour. */
import * as icon from 'lucide'

/**
 * An SVG tag with its attributes, the form in which lucide has its icons, too, so shapes from
 * there and from here can stand in one list. `ToolIcon` passes both to `createElement`.
 */
type Shape = readonly [tag: string, attributes: Readonly<Record<string, string | number | undefined>>]
/**
 * Painted in this order, later shapes over earlier ones. Read-only, because several drawings share
 * the same parts.
 */
export type ToolDrawing = readonly Shape[]

/**
 * Each `M` lifts the pen, so one path can hold separate lines: `M8 9h6M8 13h4` is one from 8 to 14
 * and, below it, one from 8 to 12.
 */
const path = (d: string): Shape => ['path', { d }]
const circle = (cx: number, cy: number, r: number): Shape => ['circle', { cx, cy, r }]
/**
 * From the top left corner: `box(3, 3, 18, 18)` reaches from 3 to 21 and leaves 3 free on each
 * side.
 */
const box = (x: number, y: number, width: number, height: number, rx = 2): Shape => [
  'rect',
  { x, y, width, height, rx },
]
/**
 * Filled and without a stroke, which would add half its width around `r`.
 */
const dot = (cx: number, cy: number, r: number): Shape => [
  'circle',
  { cx, cy, r, fill: 'currentColor', stroke: 'none' },
]
/**
 * Makes a new shape, because the one given may belong to a lucide icon that is also drawn at full
 * strength elsewhere.
 */
const faint = ([tag, attributes]: Shape, opacity: number): Shape => [tag, { ...attributes, opacity }]

const bullets = path('M3 5h.01M3 12h.01M3 19h.01')
/** These two stand at the bottom right of what they belong to. */
const magnifier = [circle(17, 17, 3), path('m21 21-1.9-1.9')]
const pencil = path(
  'M21.38 16.63a1 1 0 0 0-3-3l-4.01 4a2 2 0 0 0-.51.86l-.84 2.87a.5.5 0 0 0 .62.62l2.87-.84a2 2 0 0 0 .86-.5z',
)
/**
 * The bar lies between 4 and 9, so the dots of `browser` sit at 6.5, its middle; the eye of
 * `read_window` is at 14.5, the middle of the rest down to 20.
 */
const browserWindow = [box(2, 4, 20, 16), path('M2 9h20')]
/**
 * Picking a shape by its index relies on the order within the lucide icon, and `!` keeps the
 * compiler quiet about it: look at these drawings after an update of lucide.
 */
const speechBubble = icon.MessageSquare[0]!
const cube = icon.Box[0]!
/**
 * Open at the top between 8 and 16, where the arrows of `memory_read` and `memory_write` pass at
 * 12.
 */
const head = path('M8 6.4A6.5 6.5 0 0 0 8.5 17v3h7v-3A6.5 6.5 0 0 0 16 6.4M10 22.5h4')
const terminal = icon.SquareTerminal
const bell = icon.Bell

/**
 * `satisfies` checks every drawing but keeps the exact keys, which a type annotation would widen
 * to `string`. A key is also a tool name that is matched before any word, so adding one can change
 * the icon of a tool that a rule in `RULES` served until then.
 */
export const TOOL_DRAWINGS = {
  // coding assistants
  Read: icon.BookOpen,
  Edit: icon.Pencil,
  Write: icon.FilePlus,
  Bash: terminal,
  Glob: icon.FolderSearch,
  Grep: [...icon.Search, path('M8 9h6M8 13h4')],
  WebSearch: [
    path('M21.9 10.6A10 10 0 1 0 10.6 21.9M12 2a14.5 14.5 0 0 0-1.4 19.9M12 2a14.5 14.5 0 0 1 3.9 8.6M2 12h9.5'),
    ...magnifier,
  ],
  WebFetch: icon.CloudDownload,
  Agent: [box(4, 9, 16, 11, 3), path('M12 9V4M8 6 6.8 3.5M16 6l1.2-2.5'), dot(9, 14.5, 1.2), dot(15, 14.5, 1.2)],
  AskUserQuestion: [...icon.MessageCircle, path('M9 9.5a3 2.5 0 0 1 6 0c0 2-2 2-3 3.5'), dot(12, 16.5, 0.9)],
  TaskCreate: icon.ListChecks,
  TaskUpdate: [...icon.RotateCw, circle(12, 12, 1.5)],
  TaskList: icon.List,
  TaskGet: [bullets, path('M8 5h13M8 12h3M8 19h3'), ...magnifier],
  TaskOutput: [box(3, 3, 18, 18), path('M7 8h6M7 12h10M7 16h8')],
  TaskStop: [box(3, 3, 18, 18, 4), box(9, 9, 6, 6, 1)],
  TodoWrite: [bullets, path('M8 5h13M8 12h5M8 19h2'), pencil],
  MultiEdit: [...icon.Layers.slice(0, 2), faint(icon.Layers[2]!, 0.4)],
  NotebookEdit: icon.Notebook,
  EnterPlanMode: icon.Map,
  ExitPlanMode: [
    path(
      'M21 11V4.6a1 1 0 0 0-1.4-.9l-3.7 1.9a2 2 0 0 1-1.8 0L9.9 3.4a2 2 0 0 0-1.8 0L3.5 5.7a1 1 0 0 0-.5.9v12.8a1 1 0 0 0 1.4.9l3.7-1.9a2 2 0 0 1 1.8 0l1.1.6',
    ),
    path('M9 3.2v15M15 5.8V12M14 18l2.5 2.5 5-5'),
  ],
  EnterWorktree: [circle(6, 5, 2.5), circle(6, 19, 2.5), circle(18, 7, 2.5), path('M6 7.5v9M18 9.5c0 4-12 1.5-12 7')],
  ExitWorktree: [circle(6, 5, 2.5), circle(6, 19, 2.5), path('M6 7.5v9M6 12h14m-4-4 4 4-4 4')],
  Monitor: icon.Monitor,
  PushNotification: bell,
  ScheduleWakeup: icon.AlarmClock,
  ToolSearch: [...icon.Search, path('m11 7 3.5 2v4L11 15l-3.5-2V9zM7.5 9l3.5 2 3.5-2M11 11v4')],
  ListMcpResourcesTool: icon.Box,
  ReadMcpResourceTool: [cube, circle(12, 12, 1.5)],
  BashOutput: terminal,
  KillBash: [box(3, 3, 18, 18), path('m7 11 2-2-2-2M12.5 12l4 4m0-4-4 4')],
  SendMessage: icon.Send,
  CronCreate: icon.RotateCwClock,
  CronDelete: [path('M21.9 13.3a10 10 0 1 0-8.6 8.6M12 6v6l3.6 1.8M17 17l5 5m0-5-5 5')],
  CronList: icon.ListClock,
  LSP: icon.Code,
  Skill: icon.Star,

  // the app's own tools
  execute_command: terminal,
  write_file: [...icon.File, path('M8 13h5M8 17h3')],
  read_file: [...icon.File, path('M8 13h8M8 17h8')],
  see_screen: icon.Eye,
  image_generate: icon.ImageSparkles,
  tts_speak: icon.Volume2,
  audio_transcribe: [box(5, 3, 5, 10, 2.5), path('M2.5 11a5 5 0 0 0 10 0M7.5 16v4M5 20h5M16 6h5M16 10h5M16 14h3')],
  image_edit: [
    path('M21 10V5a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h5M3 16.5l3.6-3.6a2 2 0 0 1 2.8 0l2.6 2.6'),
    circle(9, 8, 1.5),
    pencil,
  ],
  image_variation: icon.Images,
  text_embed: [circle(5, 19, 2), circle(19, 5, 2), path('M6.5 17.5l9-9M10.5 8.5h5v5')],
  moderate_content: icon.ShieldCheck,
  video_generate: [...icon.Clapperboard, path('m10.5 13.5 4 2.5-4 2.5z')],
  memory_read: [head, path('M12 2.5v10m-2.5-2.5 2.5 2.5 2.5-2.5')],
  memory_write: [head, path('M12 12.5v-10M9.5 5 12 2.5 14.5 5')],
  create_orb: [path('M13.5 4.9a8.5 8.5 0 1 0 5.7 5.9M2.5 13c0 1.7 3.8 3 8.5 3s8.5-1.3 8.5-3M19 2v6M16 5h6')],
  edit_orb: [path('M20.8 10A9 9 0 1 0 10.5 20.9M3 12c0 1.6 3.5 2.9 8 3'), pencil],
  list_installed_orbs: [circle(12, 5, 3), circle(12, 12, 3), circle(12, 19, 3)],
  spawn_agent: icon.UserPlus,
  list_agents: icon.Users,
  stop_agent: icon.UserX,
  message_agent: [
    circle(8, 10, 3.5),
    path(
      'M2 21v-1a4 4 0 0 1 4-4h4a4 4 0 0 1 4 4v1M14 10V4a1.5 1.5 0 0 1 1.5-1.5h5A1.5 1.5 0 0 1 22 4v3a1.5 1.5 0 0 1-1.5 1.5H16z',
    ),
  ],
  rename_agent: icon.UserPen,
  gmail_read_inbox: icon.Mail,
  classroom_list_coursework: icon.GraduationCap,

  // what is done on a screen and in a browser
  browser: [...browserWindow, dot(5.2, 6.5, 0.8), dot(8, 6.5, 0.8), dot(10.8, 6.5, 0.8)],
  screenshot: icon.Camera,
  click: icon.MousePointer2,
  keyboard: icon.Keyboard,
  scroll: icon.Mouse,
  search: icon.Search,
  fetch: icon.Download,
  navigate: icon.Compass,
  wait: icon.Hourglass,
  select: icon.SquareChevronDown,
  read_window: [...browserWindow, path('M7 14.5s1.8-3 5-3 5 3 5 3-1.8 3-5 3-5-3-5-3z'), circle(12, 14.5, 0.8)],
  control_screen: [...icon.Monitor, path('m9.5 6.5 6 2.3-2.6 1-1.1 2.7z')],
  shell: terminal,
  reflect: [speechBubble, path('m12 6.5 1.4 2.7 3 .5-2.2 2.1.5 3-2.7-1.4-2.7 1.4.5-3-2.2-2.1 3-.5z')],
  RemoteTrigger: icon.Radio,

  // verbs that many tools share
  comment: [speechBubble, path('M7 11h10')],
  thread: [icon.MessagesSquare[0]!, faint(icon.MessagesSquare[1]!, 0.5)],
  share: icon.Share,
  duplicate: icon.Copy,
  move: icon.Move,
  generate: icon.WandSparkles,
  deploy: icon.Rocket,
  approve: icon.CircleCheck,
  reject: icon.CircleX,
  star: icon.Star,
  chart: icon.ChartColumn,
  file: icon.File,
  folder: icon.Folder,
  upload: icon.Upload,
  lock: icon.Lock,
  dollar: icon.DollarSign,
  calendar: icon.Calendar,
  user: icon.User,
  group: icon.UsersRound,
  log: [box(3, 4, 18, 16), path('M3 9h18M7 13h10M7 16.5h6')],
  diff: [path('M12 3v18M9 8H3m2.5-2.5L3 8l2.5 2.5M15 16h6m-2.5-2.5L21 16l-2.5 2.5')],
  palette: icon.Palette,
  grid: icon.LayoutGrid,
  cloud: icon.Cloud,
  image: icon.Image,
  play: icon.CirclePlay,
  bell,
  resize: icon.Maximize2,
  translate: icon.Globe,
  link: icon.Link,
  attach: icon.Paperclip,
  tag: icon.Tag,
} satisfies Record<string, ToolDrawing>

/**
 * Follows the object, so a rule that names a removed drawing no longer compiles.
 */
export type ToolDrawingKey = keyof typeof TOOL_DRAWINGS
