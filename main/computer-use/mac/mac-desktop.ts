/** The desktop of macOS, through AppleScript and the tools of the system. */
import { execFile } from 'node:child_process'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { parseJson } from '../../parse-json.ts'
import type { DesktopInput, DisplayGeometry, WindowInfo } from '../desktop/desktop.ts'
import type { DesktopSystem, DesktopSystemDependencies } from '../desktop/desktop-system.ts'
import { displayGeometry } from '../desktop/displays.ts'
import { quoteForAppleScript, runAppleScript } from './apple-script.ts'
import { pasteText } from './paste-text.ts'

/**
 * All four limits are in milliseconds.
 */
const OPENING_TIMEOUT_MS = 10_000
const LISTING_TIMEOUT_MS = 5_000
const CAPTURING_TIMEOUT_MS = 3_000
const SCALING_TIMEOUT_MS = 2_000
/** Each window comes with its icon. */
const MAX_LIST_BYTES = 50_000_000
/**
 * Applied after sorting, so the alphabetically first ones are kept.
 */
const MAX_LISTED_APPS = 40
/** The app itself, also when it is started from its source. */
const OWN_NAMES = ['Tarvio', 'Electron']
/**
 * These stay visible whichever app is the target.
 */
const NEVER_HIDDEN = [...OWN_NAMES, 'Finder']

type Dependencies = Pick<DesktopSystemDependencies, 'helpers' | 'programs' | 'daemon'>

/**
 * Holds only the list of displays, which open() reads once. Windows, apps and the frontmost
 * program are asked of the system anew at each call, since they change while a run goes on.
 */
export class MacDesktop implements DesktopSystem {
  readonly #dependencies: Dependencies
  /**
   * Empty until open() has succeeded, so that has to be awaited before listDisplays().
   */
  #displays: DisplayGeometry[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * The list is replaced in the last step, so a failed command or an unreadable answer rejects and
   * leaves the earlier list as it was. An answer without data counts as no displays.
   */
  async open(): Promise<void> {
    const { ok, data = '[]', error } = await this.#dependencies.daemon.sendCommand({ action: 'displays' })
    if (!ok) throw new Error(error || 'The displays could not be read.')
    this.#displays = (JSON.parse(data) as Parameters<typeof displayGeometry>[0][]).map(displayGeometry)
  }

  close(): void {}

  listDisplays(): DisplayGeometry[] {
    return this.#displays
  }

  /**
   * Rejects if the helper fails, runs over its time or prints more than the buffer holds.
   */
  async listWindows(): Promise<WindowInfo[]> {
    const { command, args, env } = await this.#dependencies.helpers.launch('window-list')
    // The helper's own variables come last, so they win over those inherited.
    const options = { env: { ...process.env, ...env }, timeout: LISTING_TIMEOUT_MS, maxBuffer: MAX_LIST_BYTES }
    const { stdout } = await promisify(execFile)(command, args, options)
    return parseWindowList(stdout)
  }

  async isOwnWindowInFront(): Promise<boolean> {
    return OWN_NAMES.includes(await this.getFrontmostApp())
  }

  /**
   * `id` is the number of the window as the system knows it, `width` the width in pixels of the
   * picture that comes back as a data URL. The height follows in proportion.
   */
  async captureWindow(id: number, width: number): Promise<string> {
    const { programs } = this.#dependencies
    const folder = await mkdtemp(join(tmpdir(), 'tarvio-window-')) // others use that place too
    const path = join(folder, 'window.png')
    try {
      // -l picks the window by its number, -x keeps the shutter silent and -o leaves out the
      // window's shadow.
      const captured = await programs.run(
        '/usr/sbin/screencapture',
        [`-l${id}`, '-x', '-o', '-t', 'png', path],
        CAPTURING_TIMEOUT_MS,
      )
      if (!captured.ok) throw new Error(captured.error)
      // Scales the file in place, which is why the same path is read next. Its outcome isn't
      // looked at: a picture in full size is still an answer.
      await programs.run('/usr/bin/sips', ['--resampleWidth', String(width), path], SCALING_TIMEOUT_MS) // or it stays large
      // The file is read to its end before the finally block removes the folder.
      return `data:image/png;base64,${await readFile(path, 'base64')}`
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  async bringToFront(pid: number, window?: { title: string }): Promise<void> {
    // The number goes into the script without quotes, so nothing but a whole number may pass.
    if (!Number.isSafeInteger(pid)) throw new Error(`${pid} is no process.`)
    // Hides Node's global of the same name for the rest of this method.
    const process = `(first process whose unix id is ${pid})`
    // The program first, then the window: a failure here rejects, while one in raising the window
    // is let pass.
    await this.#script(`tell application "System Events" to set frontmost of ${process} to true`)
    if (!window?.title) return
    const named = `(first window of ${process} whose name is ${quoteForAppleScript(window.title)})`
    // Some windows have another name there; the program is in front all the same.
    await this.#script(`tell application "System Events" to perform action "AXRaise" of ${named}`).catch(() => {})
  }

  async activateApp(name: string): Promise<void> {
    await this.#script(`tell application ${quoteForAppleScript(name)} to activate`)
  }

  async openApp(name: string): Promise<void> {
    // The name is an argument of its own, not part of a script, so it isn't quoted for AppleScript
    // as in activateApp.
    const opened = await this.#dependencies.programs.run('/usr/bin/open', ['-a', name], OPENING_TIMEOUT_MS)
    if (!opened.ok) throw new Error(opened.error)
  }

  getFrontmostApp(): Promise<string> {
    return this.#script('tell application "System Events" to get name of first process whose frontmost is true')
  }

  /**
   * Programs that run only in the background are left out. AppleScript prints a list with a comma
   * and a space between its items, hence the separator.
   */
  async listRunningApps(): Promise<string[]> {
    const names = await this.#script(
      'tell application "System Events" to get name of every process whose background only is false',
    )
    return splitNames(names, ', ')
  }

  async listInstalledApps(): Promise<string[]> {
    // A folder that can't be read gives an empty list instead of an error.
    const files = await readdir('/Applications').catch(() => [])
    // "Safari.app" becomes "Safari". Entries without that ending, such as plain folders, are
    // dropped.
    const apps = files.filter((name) => name.endsWith('.app')).map((name) => name.slice(0, -'.app'.length))
    return apps.sort((one, other) => one.localeCompare(other)).slice(0, MAX_LISTED_APPS)
  }

  /**
   * Returns the names of those it has hidden itself, to be given to restoreHiddenApps later. Apps
   * that were already hidden aren't among them, so they stay hidden afterwards.
   */
  async hideOtherApps(targetApp: string): Promise<string[]> {
    // For the target "Notes" the list in the script reads "Notes", "Tarvio", "Electron", "Finder".
    const kept = [targetApp, ...NEVER_HIDDEN].map(quoteForAppleScript).join(', ')
    const hidden = await this.#script(`set hiddenNames to {}
tell application "System Events"
  repeat with eachProcess in (every process whose visible is true and background only is false)
    set processName to name of eachProcess
    if processName is not in {${kept}} then
      set visible of eachProcess to false
      set end of hiddenNames to processName
    end if
  end repeat
end tell
set AppleScript's text item delimiters to linefeed
return hiddenNames as text`)
    // The script joins the names with linefeeds, so a comma in a name does no harm here. If
    // nothing was hidden, the text is empty and so is the list.
    return splitNames(hidden, '\n')
  }

  async restoreHiddenApps(names: string[]): Promise<void> {
    // One after the other, each with its own catch, so one app that is gone doesn't keep the rest
    // hidden.
    for (const name of names) {
      const restoring = `tell application "System Events" to set visible of process ${quoteForAppleScript(name)} to true`
      await this.#script(restoring).catch(() => {}) // the user may have closed it
    }
  }

  /** macOS has no lock that is let go of when its owner is killed and that Node knows. */
  async takeInputTurn(): Promise<() => void> {
    // Resolves at once, and the function it gives does nothing, so callers can take and release a
    // turn as on any desktop.
    return () => {}
  }

  pasteText(text: string, input: Pick<DesktopInput, 'keyCombo'>): Promise<boolean> {
    // Calls the imported function, not this method again.
    return pasteText(text, input)
  }

  #script(script: string): Promise<string> {
    return runAppleScript(this.#dependencies.programs, script)
  }
}

/**
 * Splitting an empty text gives one empty name, which the filter drops, so no output means an
 * empty list.
 */
function splitNames(text: string, separator: string): string[] {
  return text
    .split(separator)
    .map((name) => name.trim())
    .filter(Boolean)
}

function parseWindowList(text: string): WindowInfo[] {
  const windows = parseJson(text)
  // Only the outer array is checked. Its entries are passed on as the helper wrote them.
  return Array.isArray(windows) ? windows : []
}
