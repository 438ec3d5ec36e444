/** Keys go to whatever window is in front, which may be another one than the model has seen. */
import type { ActionRun } from './action-run.ts'

const RAISE_DELAY_MS = 200
const SELECT_DELAY_MS = 50
const SECRET_ROLES = ['AXSecureTextField']

/** The chat, in which the user has just asked for this, must not get what is meant for another program. */
export async function leaveOwnWindow(run: ActionRun, toolName = 'type_text'): Promise<void> {
  const { windows } = run.desktop
  if (!(await windows.isOwnWindowInFront())) return
  const appPid = run.context.appPid ?? (await windows.listVisibleWindows()).activeWindow?.ownerPID
  if (appPid === undefined) return // the keys may be for the system's own search field
  await bringForward(run, appPid)
  run.log(`[${toolName}] Activated target app (PID ${appPid}) before typing — was focused on Tarvio`)
}

/** For a text that belongs into an element of the program that the model has seen. */
export async function enterTargetApp(run: ActionRun): Promise<void> {
  const { appPid } = run.context
  await leaveOwnWindow(run)
  const { activeWindow, visibleWindows } = await run.desktop.windows.listVisibleWindows()
  const hasWindow = visibleWindows.some(({ ownerPID }) => ownerPID === appPid)
  if (appPid !== null && hasWindow && activeWindow?.ownerPID !== appPid) await bringForward(run, appPid)
}

/** undefined where it can't be told. */
export async function findFocusedRole(run: ActionRun): Promise<string | undefined> {
  const { elements } = run
  if (!elements) return undefined
  const { activeWindow } = await run.desktop.windows.listVisibleWindows()
  const focused = await run.ask(elements.bridge.getFocusedState(activeWindow?.ownerPID ?? elements.appPid))
  return focused.state?.role
}

async function bringForward(run: ActionRun, appPid: number) {
  await run.desktop.windows.focusProcessByPid(appPid)
  await run.pause(RAISE_DELAY_MS)
}

export async function enterText(run: ActionRun, text: string, clear: boolean): Promise<void> {
  const { input } = run
  if (clear) {
    await input.keyCombo(['cmd', 'a'])
    await run.pause(SELECT_DELAY_MS)
    if (!text) await input.keyPress('delete')
  }
  if (text) await input.typeTextFast(text)
}

/** Asterisks for what went into a password field, whose role is given: messages and records are kept. */
export function withoutSecret(text: string, role: string | undefined): string {
  return role && SECRET_ROLES.includes(role) ? '*'.repeat(text.length) : text
}
