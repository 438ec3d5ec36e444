/** The windows and tabs that can be shared, in the order in which the panel lists them. */
import type { BrowserTab, OpenWindow } from '../../window-bridge/prompt-context.ts'
import { isChromeWindow } from '../state/session/contexts.ts'

const TOKENS_PER_TAB = 1_500
const TOKENS_PER_WINDOW = 1_000
const WARNING_SHARE = 0.3

export type TabRow = BrowserTab & { /** How many tabs show this address. */ count: number }

/** One row for each address, the shared ones first. */
export function listTabRows(tabs: readonly BrowserTab[], shared: readonly BrowserTab[]): TabRow[] {
  const rows = new Map<string, TabRow>()
  for (const tab of tabs) {
    const row = rows.get(tab.url)
    if (row) row.count++
    else rows.set(tab.url, { ...tab, count: 1 })
  }
  return sharedFirst([...rows.values()], ({ url }) => shared.some((tab) => tab.url === url))
}

/** While the browser can be shared tab by tab, its windows are left out. */
export function listWindowRows(
  windows: readonly OpenWindow[],
  shared: readonly OpenWindow[],
  isChromeConnected: boolean,
): OpenWindow[] {
  const listed = windows.filter((window) => !isChromeConnected || !isChromeWindow(window))
  return sharedFirst(listed, ({ id }) => shared.some((window) => window.id === id))
}

export function isTooMuch(tabs: number, windows: number, contextWindow: number): boolean {
  return tabs * TOKENS_PER_TAB + windows * TOKENS_PER_WINDOW > contextWindow * WARNING_SHARE
}

function sharedFirst<Item>(items: Item[], isShared: (item: Item) => boolean): Item[] {
  return [...items.filter(isShared), ...items.filter((item) => !isShared(item))]
}
