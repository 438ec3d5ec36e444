/**
 * Answers what Claude Code asks while it uses the desktop: whether it may control certain programs, and whether the system's
 * permissions are granted by now. Only the user can grant those.
 */
import type { ComputerUsePermissionEvent } from '../../../window-bridge/computer-use.ts'
import { PERMISSION_MENU } from './claude-screen.ts'

const APPROVAL_INTERVAL_MS = 1_000
const RETRY_CHECK_MS = 5_000
const RETURN = '\r'
const DOWN = '\x1b[B'
/** White space may be missing. */
const APPROVAL = /Computer\s*Use\s*wants\s*to\s*control\s*these\s*apps/
const APPROVAL_OPTIONS = /Allow\s*for\s*this\s*session|Enter\s*to\s*confirm|Esc\s*to\s*cancel/i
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
    if (missing && !isSame) this.#handleMenu(missing)
  }

  close(): void {
    clearTimeout(this.#retryTimer)
  }

  /** Takes the choice that is marked. Answers whether the question is there. */
  #approveApps(text: string): boolean {
    const question = text.search(APPROVAL)
    if (question === -1 || !APPROVAL_OPTIONS.test(text.slice(question))) return false
    if (Date.now() - this.#lastApprovalAt > APPROVAL_INTERVAL_MS) {
      this.#lastApprovalAt = Date.now()
      this.#options.writeKeys(RETURN)
      this.#options.onEvent({ type: 'per-task-approval-confirmed' })
    }
    return true
  }

  #handleMenu(missing: string[]) {
    if (this.#state === 'retrying') return this.#endRetry()
    if (missing.length === 0) {
      this.#state = 'retrying'
      this.#told = ''
      this.#options.writeKeys(DOWN + RETURN)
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

/** null without the whole menu. */
function findMissingPermissions(text: string): string[] | null {
  const menu = text.slice(text.indexOf(PERMISSION_MENU))
  const marks = PERMISSIONS.map((name) => new RegExp(`${name}:\\s*([✘✔])`).exec(menu)?.[1])
  if (!text.includes(PERMISSION_MENU) || marks.includes(undefined)) return null
  return PERMISSIONS.filter((_, index) => marks[index] === '✘')
}
