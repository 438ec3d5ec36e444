/*
 * Reads a window through the accessibility bus and turns its element tree into indented lines of
 * text. The reading races against a time limit, and a failure of either kind is logged and
 * answered with a fixed sentence instead of an error. The formatting is apart from the reading and
 * needs no bus, so it can be run on any tree.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ElementNode } from '../../computer-use/desktop/elements.ts'
import { tidyTree } from '../../computer-use/elements/tidy-tree.ts'
import { AccessibilityBus } from '../../computer-use/linux/accessibility-bus.ts'
import { readElementTree } from '../../computer-use/linux/element-tree.ts'
import { markCut } from '../../cut-text.ts'

const TIME_LIMIT_MS = 6_000
const UNAVAILABLE = '[Accessibility unavailable — turn on assistive technologies in the settings of this desktop]'
const MAX_LINES = 120
const MAX_DEPTH = 3

type Options = { log: (message: string) => void; longestPart: number }

/** Reads the window of the program that the user has in front, or its first. A slow program is read as far as time allows. */
export async function readLinuxWindow(name: string, pid: number, { log, longestPart }: Options): Promise<string> {
  const bus = new AccessibilityBus()
  // Opening comes first because the search for the program and the reading of its tree both go
  // over this bus.
  const read = async () => {
    await bus.open()
    const program = await bus.findProgram(pid, name)
    return program
      ? describeWindow(tidyTree((await readElementTree(bus, program)).tree), longestPart)
      : `${name} not found`
  }
  const over = new AbortController()
  const limit = wait(TIME_LIMIT_MS, undefined, { signal: over.signal }).then(() => {
    throw new Error(`no answer within ${TIME_LIMIT_MS} ms`)
  })
  try {
    return await Promise.race([read(), limit])
  } catch (error) {
    log(`[a11y] ${name} could not be read: ${errorMessage(error)}`)
    return UNAVAILABLE
  } finally {
    // Aborting rejects the timer if it is still running. The handler is there first, so that this
    // rejection does not go unhandled.
    limit.catch(() => {})
    over.abort()
    bus.close()
  }
}

/** In the form that windows of macOS have. */
export function describeWindow(windows: ElementNode[], longestPart: number): string {
  // Where no window is marked active, the first one is told.
  const window = windows.find(({ states }) => states?.includes('active')) ?? windows[0]
  if (!window) return 'No windows'
  const lines = [`Window: ${window.name ?? ''}`]
  /** Elements without a text of their own take no line and no level. */
  const addLines = ({ role, name = '', value = '', children = [] }: ElementNode, level: number) => {
    // Levels 0 to 3 are shown. The heading counts as a line, so up to 120 element lines follow it
    // before the walk stops.
    if (level > MAX_DEPTH || lines.length > MAX_LINES) return
    const isShown = name !== '' || value !== ''
    if (isShown) {
      const shownName = name && `: ${markCut(name, longestPart)}`
      // A value equal to the name is left out: "Town" with the value "Town" gives "StaticText:
      // Town".
      const shownValue = value && value !== name ? ` = ${markCut(value, longestPart)}` : ''
      lines.push(`${'  '.repeat(level)}${role.replace('AX', '')}${shownName}${shownValue}`)
    }
    for (const child of children) addLines(child, isShown ? level + 1 : level)
  }
  for (const element of window.children ?? []) addLines(element, 0)
  if (lines.length > MAX_LINES) lines.push('[truncated]')
  return lines.join('\n')
}
