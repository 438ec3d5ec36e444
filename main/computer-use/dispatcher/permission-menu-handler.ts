/**
 * Answers what Claude Code asks while it uses the desktop: whether it may control certain programs, and whether the system's
 * permissions are granted by now. Only the user can grant those.
 */
import type { ComputerUsePermissionEvent } from '../../../window-bridge/computer-use.ts'
import { PERMISSION_MENU } from './claude-screen.ts'

const APPROVAL_INTERVAL_MS = 1_000
const RETRY_CHECK_MS = 5_000
const RETURN = '\r'
const UP = '\x1b[A'
const DOWN = '\x1b[B'
/** As older and newer versions ask. White space may be missing. */
const APPROVAL = /(?:Computer\s*Use|Claude)\s*wants\s*to\s*(?:control|use)\s*these\s*apps/i
const APPROVAL_OPTIONS = /Allow\s*for\s*this\s*session|Enter\s*to\s*confirm|Esc\s*to\s*cancel/i
const ALLOW = /^[\s❯\d.]*allow/i
const TRY_AGAIN = /^[\s❯\d.]*try again/i
const PERMISSIONS = ['Accessibility', 'Screen Recording']

export type PermissionMenuOptions = {
  writeKeys: (keys: string) => void
  onEvent: (event: ComputerUsePermissionEvent) => void
}

export class PermissionMenuHandler {
  readonly #options: PermissionMenuOptions
  #state: 'idle' | 'awaiting-grant' | 'retrying' = 'idle'
  /** Of the menu on the screen; null while there is none. */
  #shown: string[] | null = null
  /** What the user was last told. */
  #told = ''
  #retryTimer: NodeJS.Timeout | undefined
  #lastApprovalAt = Number.NEGATIVE_INFINITY

  constructor(options: PermissionMenuOptions) {
    this.#options = options
  }

  /** Given all that is on the screen, whenever it has changed. */
  onScreen(text: string): void {
    if (this.#approveApps(text)) return
    const missing = findMissingPermissions(text)
    const isSame = String(missing) === String(this.#shown)
    this.#shown = missing
    if (missing && !isSame) this.#handleMenu(missing, text.slice(text.search(PERMISSION_MENU)))
  }

  close(): void {
    clearTimeout(this.#retryTimer)
  }

  /** Answers whether the question is there. */
  #approveApps(text: string): boolean {
    const question = text.search(APPROVAL)
    if (question === -1 || !APPROVAL_OPTIONS.test(text.slice(question))) return false
    if (Date.now() - this.#lastApprovalAt > APPROVAL_INTERVAL_MS) {
      this.#lastApprovalAt = Date.now()
      this.#options.writeKeys(findKeys(text.slice(question), ALLOW) ?? RETURN)
      this.#options.onEvent({ type: 'per-task-approval-confirmed' })
    }
    return true
  }

  #handleMenu(missing: string[], menu: string) {
    if (this.#state === 'retrying') return this.#endRetry()
    if (missing.length === 0) {
      this.#state = 'retrying'
      this.#told = ''
      this.#options.writeKeys(findKeys(menu, TRY_AGAIN) ?? DOWN + RETURN)
      this.#retryTimer = setTimeout(() => this.#endRetry(), RETRY_CHECK_MS)
      return
    }
    this.#state = 'awaiting-grant'
    if (this.#told === String(missing)) return
    this.#told = String(missing)
    this.#options.onEvent({ type: 'permission-needed', missing })
  }

  /** A menu that has stayed or come back was not content. */
  #endRetry() {
    clearTimeout(this.#retryTimer)
    this.#state = 'idle'
    this.#options.onEvent(
      this.#shown
        ? { type: 'permission-blocked', reason: 'menu still showing after retry' }
        : { type: 'permission-granted-and-retried' },
    )
  }
}

/** Which lead from the marked option to the wanted one; null where these can't be told. An option may have lines of its own below. */
function findKeys(menu: string, wanted: RegExp): string | null {
  const lines = menu.split('\n')
  const marked = lines.findIndex((line) => /^\s*❯/.test(line))
  const column = lines[marked]?.search(/[^\s❯]/)
  const options = lines.flatMap((line, index) => (line.search(/[^\s❯]/) === column ? [index] : []))
  const target = options.findIndex((index) => wanted.test(lines[index]!))
  if (marked === -1 || target === -1) return null
  const steps = target - options.indexOf(marked)
  return (steps < 0 ? UP : DOWN).repeat(Math.abs(steps)) + RETURN
}

/** null without the whole menu. */
function findMissingPermissions(text: string): string[] | null {
  const start = text.search(PERMISSION_MENU)
  const menu = text.slice(start)
  const marks = PERMISSIONS.map((name) => new RegExp(`${name}:\\s*([✘✗✔✓])`).exec(menu)?.[1])
  if (start === -1 || marks.includes(undefined)) return null
  return PERMISSIONS.filter((_, index) => '✘✗'.includes(marks[index]!))
}
