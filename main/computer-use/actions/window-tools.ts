/** Shows the displays and windows to a model, and lets it choose among them. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { DisplayGeometry, WindowInfo } from '../desktop/desktop.ts'
import { type ActionArguments, numberOf, plainTextOf } from './action-arguments.ts'
import { type ActionRun, failed, NO_ACTION, succeeded } from './action-run.ts'
import type { CuaActionResult } from './cua-action.ts'

const MAX_LISTED_WINDOWS = 12

export async function listDisplays(run: ActionRun): Promise<CuaActionResult> {
  const { screen } = run.desktop
  const target = await screen.getTargetDisplay().catch(() => null)
  const displays = screen.listDisplays() // they are known from then on
  const lines = displays.map((display, index) => {
    const mark = target && display.id === target.id ? ' [target]' : ''
    return `${index + 1}. [${display.id ?? 'unknown'}] ${describeDisplay(display)}${mark}`
  })
  const answer = lines.length > 0 ? `Displays ${run.took}:\n${lines.join('\n')}` : `No displays found ${run.took}.`
  return succeeded(answer, NO_ACTION)
}

export async function selectDisplay(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { screen } = run.desktop
  const id = plainTextOf(args['display_id']).trim()
  const type = 'select_display'
  if (!id) return failed('select_display failed: display_id is required. Use list_displays first.', { type })
  if (id === 'auto') {
    screen.clearTargetDisplayOverride()
    const message = `Cleared pinned display and returned to automatic targeting ${run.took}.`
    return succeeded(message, { type, tier: 3, tierMs: run.tierMs })
  }
  const display = screen.selectTargetDisplay(id)
  if (!display) {
    return failed(`select_display failed: no display found for id "${id}". Use list_displays first.`, { type })
  }
  const message = `Pinned work to display ${display.id ?? id} (${describeDisplay(display)}) ${run.took}.`
  return succeeded(message, { type, tier: 3, tierMs: run.tierMs })
}

function describeDisplay({ width, height, originX, originY }: DisplayGeometry): string {
  return `${width}x${height} @${originX},${originY}`
}

/** For a picture of one program the others are hidden, and a task may be about two. */
export async function listWindows(run: ActionRun): Promise<CuaActionResult> {
  const windows = await run.desktop.windows.listOpenWindows()
  const lines = windows.slice(0, MAX_LISTED_WINDOWS).map(({ id, ownerName, title, bounds, isOnScreen }, index) => {
    const shown = bounds ? `${bounds.width}x${bounds.height} @${bounds.x},${bounds.y}` : 'bounds unknown'
    const place = isOnScreen ? shown : 'hidden until you focus it'
    return oneLine(`${index + 1}. [${id}] ${ownerName || 'unknown'} — ${title || '[untitled]'} (${place})`)
  })
  const answer =
    lines.length > 0 ? `Visible windows ${run.took}:\n${lines.join('\n')}` : `No visible windows found ${run.took}.`
  return succeeded(answer, NO_ACTION)
}

export async function focusWindow(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { windows } = run.desktop
  const type = 'focus_window'
  const listed = chooseWindow(args, await windows.listOpenWindows())
  const owner = listed?.ownerName ?? plainTextOf(args['owner_name']).trim()
  const title = listed?.title ?? plainTextOf(args['title']).trim()
  if (!listed && !owner) {
    const advice = 'Use list_windows first and target by index, id, owner_name, or title.'
    return failed(`focus_window failed: no matching visible window found. ${advice}`, { type })
  }
  const action = { type, windowId: listed?.id, ownerName: owner, windowTitle: title } as const
  run.context.signal.throwIfAborted()
  // A program that has no window yet is started.
  if (!(await windows.activateWindowOwner({ id: listed?.id, pid: listed?.ownerPID, ownerName: owner, title }))) {
    const name = `${owner || 'target window'}${title && ` (${title})`}`
    return failed(`focus_window failed: could not raise ${name}.`, action)
  }
  const message = `Focused ${owner || 'window'}${title && ` — ${title}`} ${run.took}`
  return succeeded(message, { ...action, tier: 3, tierMs: run.tierMs })
}

/** Whose window a `focus_window` call means: the list of allowed applications holds for that one. */
export function focusWindowTargetApp(args: ActionArguments, openWindows: WindowInfo[]): string | undefined {
  return chooseWindow(args, openWindows)?.ownerName || plainTextOf(args['owner_name']).trim() || undefined
}

function chooseWindow(args: ActionArguments, windows: WindowInfo[]): WindowInfo | undefined {
  const windowId = numberOf(args['window_id'])
  const position = Math.floor(numberOf(args['index']) ?? 0)
  const owner = plainTextOf(args['owner_name']).trim().toLowerCase()
  const title = plainTextOf(args['title']).trim().toLowerCase()
  return (
    windows.find(({ id }) => id === windowId) ??
    windows[position - 1] ??
    windows.find(
      (window) =>
        (owner || title) &&
        (!owner || window.ownerName?.toLowerCase() === owner) &&
        window.title?.toLowerCase().includes(title),
    )
  )
}
