import { errorMessage } from '../../../window-bridge/result.ts'
import { AccessibilityBus, type ElementAddress } from '../../computer-use/linux/accessibility-bus.ts'

const TIME_LIMIT_MS = 6_000
const UNAVAILABLE = '[Accessibility unavailable — turn on assistive technologies in the settings of this desktop]'
const MAX_LINES = 120
const MAX_DEPTH = 3
const MAX_SHOWN_LENGTH = 80
/** A longer value without a label says nothing. */
const MAX_LONE_VALUE_LENGTH = 120

/** Reads the window of the program that the user has in front, or its first. A slow program is read as far as time allows. */
export async function readLinuxWindow(name: string, pid: number, log: (message: string) => void): Promise<string> {
  const bus = new AccessibilityBus()
  const lines: string[] = []
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`no answer within ${TIME_LIMIT_MS} ms`)), TIME_LIMIT_MS)
  })
  try {
    const read = async () => {
      await bus.open()
      return readElements(bus, name, pid, lines)
    }
    return await Promise.race([read(), limit])
  } catch (error) {
    log(`[a11y] ${name} could not be read to its end: ${errorMessage(error)}`)
    return lines.join('\n') || UNAVAILABLE
  } finally {
    clearTimeout(timer)
    bus.close()
  }
}

type OpenBus = Pick<
  AccessibilityBus,
  'listPrograms' | 'listChildren' | 'readPid' | 'readRole' | 'readLabel' | 'readValue' | 'readStates'
>

/** Also keeps what it has read in `lines` as it goes on. */
export async function readElements(bus: OpenBus, name: string, pid: number, lines: string[] = []): Promise<string> {
  const program = await findProgram(bus, name, pid)
  if (!program) return `${name} not found`
  const windows = await bus.listChildren(program)
  const states = await Promise.all(windows.map((window) => bus.readStates(window)))
  const window = windows[states.findIndex((state) => state.has('active'))] ?? windows[0]
  if (!window) return 'No windows'
  lines.push(`Window: ${await bus.readLabel(window)}`)
  for (const element of await bus.listChildren(window)) await addLines(bus, element, 0, lines)
  return lines.join('\n')
}

async function findProgram(bus: OpenBus, name: string, pid: number): Promise<ElementAddress | undefined> {
  const programs = await bus.listPrograms()
  const pids = await Promise.all(programs.map((program) => bus.readPid(program)))
  const names = await Promise.all(programs.map((program) => bus.readLabel(program)))
  return programs[pids.indexOf(pid)] ?? programs[names.indexOf(name)]
}

/** Elements without a text of their own, such as frames, take no line and no level. */
async function addLines(bus: OpenBus, element: ElementAddress, level: number, lines: string[]): Promise<void> {
  if (level > MAX_DEPTH || lines.length > MAX_LINES) return
  try {
    if (!(await bus.readStates(element)).has('showing')) return // such as what is in a closed menu
    const [role, label] = await Promise.all([bus.readRole(element), bus.readLabel(element)])
    const value = role === 'password text' ? '' : await bus.readValue(element)
    const isShown = label !== '' || (value !== '' && value.length < MAX_LONE_VALUE_LENGTH)
    if (isShown) {
      const tellsMore = value !== '' && value !== label && value.length < MAX_SHOWN_LENGTH
      const shownLabel = label && `: ${label.slice(0, MAX_SHOWN_LENGTH)}`
      lines.push(`${'  '.repeat(level)}${role}${shownLabel}${tellsMore ? ` = ${value}` : ''}`)
    }
    for (const child of await bus.listChildren(element)) {
      if (lines.length >= MAX_LINES) return
      await addLines(bus, child, isShown ? level + 1 : level, lines)
    }
  } catch {
    // The window has changed meanwhile, and the element is gone.
  }
}
