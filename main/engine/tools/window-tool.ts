import { errorMessage } from '../../../window-bridge/result.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const WINDOWS_LISTED = 10
const OWNERS_NAMED = 5

type OpenWindow = { ownerName: string; title: string; ownerPID: number }
type Dependencies = {
  /** From front to back, without the app's own. */
  listWindows: () => Promise<OpenWindow[]>
  /** The window's elements as text, or a short sentence that says why there are none. */
  extractAccessibilityTree: (appName: string, pid: number) => Promise<string>
}

export function createWindowTool({ listWindows, extractAccessibilityTree }: Dependencies) {
  return {
    async read_window(args) {
      try {
        const name = textOf(args['window_name'])
        const windows = await listWindows()
        if (!name) {
          const hint = 'Call read_window with window_name to read a specific window.'
          return { available_windows: windows.slice(0, WINDOWS_LISTED).map(describe), total: windows.length, hint }
        }
        const window = windows.find(({ ownerName, title }) => [ownerName, title].some((text) => contains(text, name)))
        if (!window) {
          const owners = windows.slice(0, OWNERS_NAMED).map(({ ownerName }) => ownerName)
          return { error: `Window "${name}" not found. Available: ${owners.join(', ')}` }
        }
        const content = await extractAccessibilityTree(window.ownerName, window.ownerPID)
        return { window: describe(window), content }
      } catch (error) {
        return { error: errorMessage(error) || 'Failed to read window' }
      }
    },
  } satisfies ToolExecutors
}

function describe({ ownerName, title }: OpenWindow): string {
  return `${ownerName}: ${title}`
}

function contains(text: string, part: string): boolean {
  return text.toLowerCase().includes(part.toLowerCase())
}
