/** Reads the window of another program as text, for models that cannot look at a picture of it. */
import type { DesktopWindows } from '../../computer-use/desktop/desktop.ts'
import { markCut } from '../../cut-text.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { readLinuxWindow } from './linux-window.ts'
import { readMacWindow } from './mac-window.ts'

const FRONTMOST = 'frontmost'
const MAX_TEXT_LENGTH = 3_000
const PROCESS_LIST_TIMEOUT_MS = 2_000
const LOGGED_CHARACTERS = 80

type Program = { name: string; pid: number }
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
    const program = pid ? { name: appName, pid } : await this.#findProgram(appName)
    log(`[a11y] Extracting for "${appName}" pid=${program?.pid}`)
    if (!program) return `[Process "${appName}" not found]`
    const text = markCut(await this.#readWindow(program, longestText / 2), longestText)
    log(`[a11y] Result: ${text.slice(0, LOGGED_CHARACTERS)}...`)
    return text
  }

  /** A long document leaves room for what stands around it. */
  #readWindow({ name, pid }: Program, longestPart: number): Promise<string> {
    const options = { ...this.#dependencies, longestPart }
    return process.platform === 'darwin' ? readMacWindow(name, pid, options) : readLinuxWindow(name, pid, options)
  }

  /** By one of its windows, or else by what its process is called. */
  async #findProgram(name: string): Promise<Program | undefined> {
    const { activeWindow, visibleWindows } = await this.#dependencies.windows.listVisibleWindows()
    const wanted = name.toLowerCase() // once: a page may send a name of megabytes
    const isInFront = wanted === FRONTMOST
    const window = isInFront ? activeWindow : visibleWindows.find(({ ownerName }) => ownerName.toLowerCase() === wanted)
    if (window) return { name: window.ownerName, pid: window.ownerPID }
    if (isInFront) return undefined
    const list = await this.#dependencies.programs.run('/bin/ps', ['-eo', 'pid,comm'], PROCESS_LIST_TIMEOUT_MS)
    const lines = list.output.split('\n').filter((line) => line.toLowerCase().includes(wanted))
    const pid = lines.map((line) => Number.parseInt(line, 10)).find((id) => id > 0)
    return pid === undefined ? undefined : { name, pid }
  }
}
