/** Reads what Claude Code shows in its terminal. */

/** Its window frames, and the bars of its code blocks. */
const FRAMES = /[╭╮╰╯│─╔╗╚╝║═┌┐└┘├┤┬┴┼▌▐▀▄]/g
/** Older versions draw the first one; the other may stand in a text, too. */
const BULLET = /⏺|^●/
const SPINNER_STATUS = /\s[✢✻✽✶✳·⠂⠐]\s.*$/
const ONLY_SPINNER = /^[✢✻✽✶✳·⏺●⏵⠂⠐⠸-⠿⣰-⣿\s]*$/
/**
 * What it writes while it works. The same words begin or end many an answer, so only a status as it looks counts. In a raw text
 * the build can't escape what is beyond ASCII, so that stands here as escapes.
 */
const STATUS_LOOK = String.raw`(?:\u2026|\.{3}|\s*\(|\s+for\s+\d|$)`
const STATUS_AT_END = new RegExp(
  String.raw`\s(?:Improvising|Running|Thinking|Working|Crunching|Bunning|Twisting|Saut\u00e9ed|Worked)${STATUS_LOOK}.*$`,
)
const STATUS_AT_START = new RegExp(
  `^(?:improvising|running|thinking|working|crunching|twisting|sautéing|sauteing|flambéing|flambeing|skedaddling|combobulating|perusing)${STATUS_LOOK}`,
  'i',
)
const TOOL_CALL = /^call(?:ing|ed) computer-use/i
const TOOL_RESULT = '⎿'
/** Stands behind what it shows in short, such as several calls in one line. */
const SHORTENED = /ctrl\+o to expand/i
const NOTICE = /^\s*[⎿∷]\s*/
const WORK_IS_DONE = /^[✢✻✽✶✳·] \S+ for \d/
const MAX_REPLIES = 6

const INPUT_MARK = /^[❯>›]/
const INPUT_FRAME = '────'
const READY_MODES = ['auto mode on', 'bypass permissions on', 'plan mode on', 'accept edits on']
const WORKING = 'esc to interrupt'
const READY_TEXTS = ['Type a message', '⏎ to send', 'Send message', 'weekly limit', 'claude.ai connector']
export const PERMISSION_MENU = /computer use needs macos permissions/i
const QUESTION = /enter to (?:confirm|continue)|esc to cancel/i

/** Whether the line stands there only while the program waits for its user. */
function isPtyPromptLine(line: string): boolean {
  if (READY_MODES.some((mode) => line.includes(mode)) && !line.includes(WORKING)) return true
  return READY_TEXTS.some((text) => line.includes(text))
}

/** Below the last answer stand the input field and a line that tells the mode. */
function footerOf(lines: string[]): string[] {
  const field = lines.findLastIndex((line) => INPUT_MARK.test(line))
  return lines.slice(Math.max(field, 0))
}

export function isWorking(lines: string[]): boolean {
  return footerOf(lines).some((line) => line.includes(WORKING))
}

export function isWaitingForTask(lines: string[]): boolean {
  return !isWorking(lines) && footerOf(lines).some(isPtyPromptLine)
}

/** Such as whether the folder is trusted. A Return would choose an answer. */
export function isAskingUser(lines: string[]): boolean {
  return lines.some((line) => QUESTION.test(line))
}

/** Waits for what only the user can do, in the settings of the system. */
export function hasPermissionMenu(lines: string[]): boolean {
  return lines.some((line) => PERMISSION_MENU.test(line))
}

export function hasInputField(lines: string[]): boolean {
  return lines.some((line) => line.includes(INPUT_FRAME)) && lines.some((line) => line.includes('❯'))
}

/** Above its input field the program repeats each task that it has taken. */
export function countTasks(lines: string[]): number {
  return lines.filter((_, index) => isTask(lines, index)).length
}

/** What stands between the last of them and the input field. */
export function findResponse(lines: string[]): string[] {
  const task = lines.findLastIndex((_, index) => isTask(lines, index))
  const field = lines.findLastIndex((line) => INPUT_MARK.test(line))
  return lines.slice(task + 1, field > task ? field : undefined)
}

/** The input field begins with the same mark, but has a frame. */
function isTask(lines: string[], index: number): boolean {
  return INPUT_MARK.test(lines[index]!) && !lines[index - 1]?.includes(INPUT_FRAME)
}

/** Not while only the task itself stands there. */
export function hasAnswered(response: string[]): boolean {
  return response.some(beginsStatement)
}

/** What has stopped the program, such as a missing sign-in. It ends other work with a line that tells how long it took. */
export function findFailure(response: string[]): string | null {
  const last = response.findLastIndex(beginsStatement)
  if (!NOTICE.test(response[last] ?? '') || response.some((line) => WORK_IS_DONE.test(line))) return null
  return toOneLine(response.slice(last)).replace(NOTICE, '')
}

function beginsStatement(line: string): boolean {
  return /^\S|^\s*⎿/.test(line) && !isFrame(line)
}

/** The answer in what stands on the screen. */
export function cleanPtyScreenText(text: string): string {
  const lines = text.replaceAll('\r\n', '\n').replaceAll('\r', ' ').split('\n')
  const replies = findReplies(lines)
  if (replies.length > 0) return joinLines(replies.slice(-MAX_REPLIES).flat())
  return joinLines(lines.map(withoutFrames).filter(isPlainText))
}

/** The lines of each. It begins with a bullet, and what belongs to it is indented. */
function findReplies(lines: string[]): string[][] {
  const replies: string[][] = []
  let current: string[] | null = null
  for (const line of lines) {
    const bullet = line.search(BULLET)
    if (bullet !== -1) {
      const first = readReplyLine(line.slice(bullet))
      current = isPtyReplyLine(first) || isFrame(line.slice(bullet + 1)) ? [first] : null
      if (current) replies.push(current)
    } else if (withoutFrames(line).startsWith(TOOL_RESULT)) {
      // The call before it is no reply. Its bullet blinks, so it may seem to belong to the reply above.
      current?.splice(current.lastIndexOf('') + 1)
      current = null
    } else if ((line && !/^\s/.test(line)) || SHORTENED.test(line)) current = null
    else if (!isFrame(line)) current?.push(withoutFrames(line))
  }
  return replies.filter((reply) => reply.some(Boolean))
}

function readReplyLine(line: string): string {
  const text = withoutFrames(line).replace(/^[⏺●\s]+/, '')
  return text.replace(SPINNER_STATUS, '').replace(STATUS_AT_END, '').trim()
}

function isPtyReplyLine(line: string): boolean {
  return ![ONLY_SPINNER, TOOL_CALL, STATUS_AT_START, SHORTENED].some((other) => other.test(line))
}

function isPlainText(line: string): boolean {
  if (/^[❯>›\s]*$/.test(line) || ONLY_SPINNER.test(line) || /^\d+$/.test(line) || /^[;?]/.test(line)) return false
  return ![...READY_MODES, '⏵⏵', 'ctrl+o to expand'].some((text) => line.includes(text))
}

/** What the screen says, for a message. Its drawings say nothing. */
export function toOneLine(lines: string[]): string {
  const hasWords = (line: string) => /[\p{L}\p{N}]/u.test(line)
  return lines.map(withoutFrames).filter(hasWords).join(' ')
}

function withoutFrames(line: string): string {
  return line.replace(FRAMES, '').trim()
}

/** Such as the top of a table. */
function isFrame(line: string): boolean {
  return line.trim() !== '' && withoutFrames(line) === ''
}

function joinLines(lines: string[]): string {
  return lines.join('\n').trim()
}
