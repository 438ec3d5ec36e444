/**
 * Which commands of agents need the user's word, and which are not run at all. A command may hold a whole file, so none of these
 * looks further than a thousand characters.
 */

const DESTRUCTIVE = /rm\s+-rf\s+[/~]|sudo\s+rm|\bmkfs|\bdd\s+if=/i
const FORCED_PUSH = /git\s+push\s(?:[^;&|\n]{0,1000}\s)?(?:--force|-[a-z]*f)/i
/** `docker run --rm` only leaves no container behind. */
const RISKY = /\b(?:(?<!--)rm|delete|drop|truncate|sudo)\b|git\s+reset\s+--hard/i
/** For the whole computer; what a project needs is installed in its own folder. */
const INSTALLATION =
  /\b(?:brew|pip[\d.]*)(?:\s+-\S{1,100}){0,9}\s+install\b|\bnpm\s+(?:i|install|add)\s(?:[^;&|\n]{0,1000}\s)?(?:-g|--global)\b/i
/**
 * Whoever has written the page then commands the computer. A script in the command itself only reads the page. What stands before
 * is looked for last, as that takes longest.
 */
const DOWNLOADED_CODE =
  /\|(?=\s*(?:sudo\s+|env\s+|\S{0,100}\/)?(?:\w{0,9}sh\b|python[\d.]*(?![\w.]|\s+-[cm]\b)|(?:node|perl|ruby)\b(?!\s+-[a-z]*e\b)|php\b(?!\s+-r\b)))(?<=\b(?:curl|wget)\b[^\n]{0,1000})|[$<]\((?=\s*(?:curl|wget)\b)(?<=\b(?:\w{0,9}sh|eval|source)\s[^\n]{0,1000})/i
/**
 * Where the app has the user's keys: its folders, but for those of the agents and of the media that they make, and its
 * environment.
 */
const KEY_PLACES =
  /\.tarvio(?!\/users\/[^/\s]+\/agents\/)|(?:\.config|Application\\? Support|Roaming)[/\\]Tarvio\b(?![/\\]profiles[/\\][^/\\\s]+[/\\]tarvio[/\\](?:images|audio|videos)[/\\])|\/proc\/.{0,1000}\/environ\b|\bTARVIO_(?:TARVIO_ROOT|USER_DATA_PATH)\b/i

/**
 * Where other programs have theirs, and browsers their sign-ins. To sign in with a key of one's own is no reading of it, and
 * projects have folders named .docker.
 */
const OTHER_KEY_PLACES =
  /(?:^|[\s/"'=])\.(?:(?:ssh(?<!\b(?:ssh|scp|sftp)\s(?:[^;&|\n]{0,40}\s)?-i\s{1,3}[^\s;&|]{0,60})|aws|gnupg|netrc|git-credentials|(?:docker|kube)(?!\/(?!config(?!\/))\w)|mozilla)(?![\w-])|(?:claude\/\.credentials|codex\/auth|gemini\/oauth|config\/(?:gh|google-chrome|chromium)\b))|\/(?:Google\/Chrome|Firefox\/Profiles)\b|\bsecret-tool\b|\bsecurity\s+(?:find|dump|export)-/i
/** Finds the keys too. */
const SEARCH_OF_ALL_FILES =
  /\b(?:[ef]?grep|rg)\s[^|;\n]{0,1000}\s["']?(?:~|\$\{?HOME\}?|\/(?:(?:home|Users)\/[^/\s"']+)?)\/?["']?(?=[\s;|&)]|$)/i

const RISKY_FORMS = [
  RISKY,
  FORCED_PUSH,
  INSTALLATION,
  DOWNLOADED_CODE,
  KEY_PLACES,
  OTHER_KEY_PLACES,
  SEARCH_OF_ALL_FILES,
]

export function isDestructiveCommand(command: string): boolean {
  return DESTRUCTIVE.test(command)
}

export function isRiskyCommand(command: string): boolean {
  return RISKY_FORMS.some((form) => form.test(command))
}
