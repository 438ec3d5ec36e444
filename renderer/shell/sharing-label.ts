/*
 * Puts the shared windows and tabs into words: a lone window by its program's name, anything else
 * by numbers.
 */
import type { BrowserTab, OpenWindow } from '../../window-bridge/prompt-context.ts'

type Shared = { windows: readonly Pick<OpenWindow, 'ownerName'>[]; tabs: readonly Pick<BrowserTab, 'tabId'>[] }

/** What the next prompt shows of other programs, in one line. */
export function sharingPillLabel({ windows, tabs }: Shared, chromeBridgeConnected: boolean): string {
  const [onlyWindow] = windows
  if (!tabs.length) return `Sharing ${windows.length === 1 ? onlyWindow!.ownerName : count(windows, 'window')}`
  // Without windows the 0 is filtered out, so one tab gives '1 tab', not '0 + 1 tab'.
  const shared = [windows.length && count(windows, 'window'), count(tabs, 'tab')].filter(Boolean).join(' + ')
  return `Sharing ${shared}${chromeBridgeConnected ? '' : ' · Chrome disconnected'}`
}

const count = ({ length }: readonly unknown[], noun: string) => `${length} ${noun}${length > 1 ? 's' : ''}`
