/** Windows of other programs and tabs of the user's browser that prompts carry along. */
import type { OpenWindow } from '../../../window-bridge/prompt-context.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { ContextActions, ContextState } from '../session-store-types.ts'
import { answerOf } from './bridge-answer.ts'
import type { SessionAccess } from './changes.ts'

export const INITIAL_CONTEXTS: ContextState = {
  selectedWindowContexts: [],
  selectedTabContexts: [],
  chromeBridgeConnected: false,
}

export function createContextActions({ getState, setState }: SessionAccess, tarvio: TarvioBridge): ContextActions {
  // Takes out whatever matches the item, or appends the item when nothing does. With windows 1 and
  // 2 selected, toggling 2 leaves 1, and toggling 3 gives 1, 2, 3.
  const toggled = <Item>(items: Item[], item: Item, isSame: (other: Item) => boolean) =>
    items.some(isSame) ? items.filter((other) => !isSame(other)) : [...items, item]

  return {
    toggleWindowContext(window) {
      setState(({ selectedWindowContexts: windows }) => ({
        selectedWindowContexts: toggled(windows, window, ({ id }) => id === window.id),
      }))
    },
    clearWindowContexts: () => setState({ selectedWindowContexts: [] }),
    // Compared by address alone, so two tabs that show the same page count as one: toggling the
    // second deselects the first.
    toggleTabContext(tab) {
      setState(({ selectedTabContexts: tabs }) => ({
        selectedTabContexts: toggled(tabs, tab, ({ url }) => url === tab.url),
      }))
    },
    clearTabContexts: () => setState({ selectedTabContexts: [] }),
    pruneStaleTabs(liveTabs) {
      const selected = getState().selectedTabContexts
      // Both must match: a tab that has moved on to another address is no longer what the user
      // picked.
      const live = selected.filter(({ tabId, url }) => liveTabs.some((tab) => tab.tabId === tabId && tab.url === url))
      if (live.length < selected.length) setState({ selectedTabContexts: live })
    },
    async pruneDeadWindows() {
      if (!getState().selectedWindowContexts.length) return
      const open = await answerOf(tarvio.listWindows())
      // Without a list nothing is known and the selection stays. An empty list passes here and
      // clears it.
      if (!open) return
      // Read again after the wait, or a window toggled in the meantime would be lost.
      const selected = getState().selectedWindowContexts
      const live = selected.filter(({ id }) => open.some((window) => window.id === id))
      if (live.length < selected.length) setState({ selectedWindowContexts: live })
    },
    setChromeBridgeConnected(chromeBridgeConnected) {
      // From now on the user shares that browser tab by tab.
      const isKept = (window: OpenWindow) => !chromeBridgeConnected || !isChromeWindow(window)
      // When no window has to go, the array is left out of the update and stays the same object.
      // Disconnecting removes nothing.
      setState(({ selectedWindowContexts: windows }) => ({
        chromeBridgeConnected,
        ...(!windows.every(isKept) && { selectedWindowContexts: windows.filter(isKept) }),
      }))
    },
  }
}

/** Linux writes its name with a hyphen. */
export function isChromeWindow({ ownerName }: Pick<OpenWindow, 'ownerName'>): boolean {
  // The whole name must match, in any case: "Google Chrome" and "google-chrome" do, "Google Chrome
  // Beta" does not.
  return /^google[ -]chrome$/i.test(ownerName)
}
