/** Keys go to whatever window is in front, which may be another one than the model has seen. */
import type { ActionRun } from './action-run.ts'

const SELECT_DELAY_MS = 50

/** The chat, in which the user has just asked for this, must not get what is meant for another program. */
export async function leaveOwnWindow(run: ActionRun, toolName = 'type_text'): Promise<void> {
  const { windows } = run.desktop
  if (!(await windows.isOwnWindowInFront())) return
  const appPid = run.context.appPid ?? (await windows.listVisibleWindows()).activeWindow?.ownerPID
  if (appPid === undefined) return // the keys may be for the system's own search field
  await run.raise(appPid)
  run.log(`[${toolName}] Activated target app (PID ${appPid}) before typing — was focused on Tarvio`)
}

/** For a text that belongs into an element of the program that the model has seen. */
export async function enterTargetApp(run: ActionRun): Promise<void> {
  const { appPid } = run.context
  await leaveOwnWindow(run)
  const { activeWindow, visibleWindows } = await run.desktop.windows.listVisibleWindows()
  const hasWindow = visibleWindows.some(({ ownerPID }) => ownerPID === appPid)
  if (appPid !== null && hasWindow && activeWindow?.ownerPID !== appPid) await run.raise(appPid)
}

/** Whether what has the keyboard is a field for a password, as far as that can be told. */
export async function isPasswordFocused(run: ActionRun): Promise<boolean> {
  const { elements } = run
  if (!elements) return false
  const { activeWindow } = await run.desktop.windows.listVisibleWindows()
  const focused = await run.ask(elements.bridge.getFocusedState(activeWindow?.ownerPID ?? elements.appPid))
  return focused.state?.isSecure === true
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

/** Messages and records are kept: they show a password as asterisks. */
export function withoutSecret(text: string, isSecure: boolean | undefined): string {
  return isSecure ? '*'.repeat(text.length) : text
}
