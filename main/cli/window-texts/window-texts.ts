/** Reads the window of another program as text, for models that cannot look at a picture of it. */
import type { DesktopWindows } from '../../computer-use/desktop/desktop.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { readLinuxWindow } from './linux-window.ts'
import { readMacWindow } from './mac-window.ts'

const FRONTMOST = 'frontmost'
const MAX_TEXT_LENGTH = 3_000
const PROCESS_LIST_TIMEOUT_MS = 2_000
const LOGGED_CHARACTERS = 80

type Dependencies = {
  programs: LocalPrograms
  windows: Pick<DesktopWindows, 'listVisibleWindows'>
  log: (message: string) => void
}

export class WindowTexts {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The elements of the program's front window, or a sentence that says why there are none. "frontmost" is the one in front. */
  async extractAccessibilityTree(appName: string, pid?: number, longestText = MAX_TEXT_LENGTH): Promise<string> {
    const { log } = this.#dependencies
    const id = pid || (await this.#findPidByWindow(appName)) || (await this.#findPidByProcessName(appName))
    log(`[a11y] Extracting for "${appName}" pid=${id}`)
    if (!id) return `[Process "${appName}" not found]`
    const read = await this.#readWindow(appName, id)
    const text = read.length > longestText ? `${read.slice(0, longestText)}\n[truncated]` : read
    log(`[a11y] Result: ${text.slice(0, LOGGED_CHARACTERS)}...`)
    return text
  }

  #readWindow(appName: string, pid: number): Promise<string> {
    const { programs, log } = this.#dependencies
    const mac = { programs, log }
    return process.platform === 'darwin' ? readMacWindow(appName, pid, mac) : readLinuxWindow(appName, pid, log)
  }

  async #findPidByWindow(name: string): Promise<number | undefined> {
    const { activeWindow, visibleWindows } = await this.#dependencies.windows.listVisibleWindows()
    const wanted = name.toLowerCase()
    if (wanted === FRONTMOST) return activeWindow?.ownerPID
    return visibleWindows.find(({ ownerName }) => ownerName.toLowerCase() === wanted)?.ownerPID
  }

  async #findPidByProcessName(name: string): Promise<number | undefined> {
    const list = await this.#dependencies.programs.run('/bin/ps', ['-eo', 'pid,comm'], PROCESS_LIST_TIMEOUT_MS)
    const wanted = name.toLowerCase() // once: a page may send a name of megabytes
    const lines = list.output.split('\n').filter((line) => line.toLowerCase().includes(wanted))
    return lines.map((line) => Number.parseInt(line, 10)).find((pid) => pid > 0)
  }
}
