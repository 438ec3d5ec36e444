/** What keys do in the composer's field. */
import { letterOfKey } from '../../letter-of-key.ts'
import { cliRouteOf } from '../../state/session/cli-routes.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { isBusy } from '../../state/session-tab.ts'
import type { ComposerAccess, ComposerDependencies } from './composer.ts'
import { highlightedRow } from './typeahead.ts'

type KeyPress = Pick<
  KeyboardEvent,
  'key' | 'code' | 'keyCode' | 'repeat' | 'isComposing' | 'shiftKey' | 'ctrlKey' | 'metaKey'
>

export type KeyActions = {
  /** Answers whether the key has done its work here. The field does the rest with it otherwise. */
  pressKey(press: KeyPress): boolean
}

/** Some browsers report the key that ends a composition as one after it, but with this code. */
const OF_INPUT_METHOD = 229

export function createKeyActions(
  { getState }: ComposerAccess,
  { tarvio, sessions, whenBackendChosen, turnPage }: ComposerDependencies,
): KeyActions {
  /** Others than Claude would not plan, and Claude would do so unasked when it is chosen later. */
  async function togglePlanMode() {
    const tab = activeTab(sessions.getState())
    if (!tab || isBusy(tab)) return
    await whenBackendChosen()
    const { togglePlanMode, ...state } = sessions.getState()
    if (cliRouteOf(state) === 'claude') togglePlanMode(tab.id)
  }

  return {
    pressKey({ key, code, keyCode, repeat, isComposing, shiftKey, ctrlKey, metaKey }) {
      if (isComposing || keyCode === OF_INPUT_METHOD) return false
      const { typeahead, highlight, choose, closeTypeahead, replyingTo, cancelReply, send } = getState()
      const open = activeTab(sessions.getState())?.status === 'connecting' ? null : typeahead

      if (open && (key === 'ArrowDown' || key === 'ArrowUp')) {
        highlight(key === 'ArrowDown' ? 1 : -1)
      } else if (open && key === 'Tab' && !shiftKey) {
        const row = highlightedRow(open)
        if (row) choose(row)
        else return open.kind === 'commands'
      } else if ((ctrlKey || metaKey) && shiftKey && letterOfKey({ key, code }) === 'p') {
        void togglePlanMode()
      } else if (key === 'Enter' && !shiftKey) {
        if (!repeat) void send() // or a key held down on a button that is gone would send what stands here
      } else if (key === 'Escape') {
        if (open) closeTypeahead()
        else if (replyingTo) cancelReply()
        else tarvio.hideWindow()
      } else if ((key === 'PageUp' || key === 'PageDown') && !shiftKey && !ctrlKey && !metaKey) {
        return turnPage(key === 'PageUp' ? -1 : 1)
      } else return false
      return true
    },
  }
}
