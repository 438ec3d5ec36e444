/** What a model is told of this computer before its first look at the screen. */
import { sanitizeAppName } from '../desktop/app-names.ts'
import type { DesktopApps } from '../desktop/desktop.ts'

const RUNNING_TOLD = 15
const INSTALLED_TOLD = 25

/** null when the computer doesn't tell. */
export async function buildSessionContext(apps: DesktopApps, log: (message: string) => void): Promise<string | null> {
  try {
    // A front application that can't be read costs only its own line. If either list fails, the
    // whole context is given up and null is returned.
    const [running, front, installed] = await Promise.all([
      apps.listRunningApps(),
      apps.getFrontmostApp().catch(() => 'unknown'),
      apps.listInstalledApps(),
    ])
    log(`[context] Session: front=${front}, running=${running.length}, installed=${installed.length}`)
    // Cuts the list before joining it. With 40 running applications the model reads the first 15,
    // while the log line above still says 40.
    const name = (names: string[], count: number) => names.slice(0, count).map(sanitizeAppName).join(', ')
    return [
      '<session-context>',
      `Frontmost app: ${sanitizeAppName(front)}`,
      `Running apps: ${name(running, RUNNING_TOLD)}`,
      `Installed apps: ${name(installed, INSTALLED_TOLD)}`,
      '</session-context>',
      'Use this context. Do not re-discover what is already known.',
    ].join('\n')
  } catch {
    return null
  }
}

/** A model would open an application again that is there already. */
export async function noteOpenApp(
  instruction: string,
  apps: DesktopApps,
  log: (message: string) => void,
): Promise<string> {
  // The name ends at the first comma, full stop or joining word: "Open Text Editor and write a
  // letter" gives "text editor". Only the first match in the instruction is looked at.
  const wanted = /\bopen\s+([\w\s]+?)(?:,|\.| and | then | if |$)/i.exec(instruction)?.[1]?.trim().toLowerCase()
  if (!wanted) return instruction
  const running = await apps.listRunningApps().catch(() => [])
  // Part of a name is enough, so "editor" finds "Text Editor". With several matches the first in
  // the list is taken.
  const name = running.find((app) => app.toLowerCase().includes(wanted))
  if (!name) return instruction
  log(`[planner] Auto-detected running app: ${name} — skipping open step`)
  // The instruction itself stays whole; the note in front of it overrides the step to open.
  return `CONTEXT: Already opened: ${name}. Do NOT reopen it.\n\n${instruction}`
}
