import { letterOfKey } from '../../letter-of-key.ts'
import type { useSessionStore } from '../../stores.ts'

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>

/** In a window with tabs, the key that closes windows closes the shown tab. Left to the browser, it would end the whole app. */
export function followCloseKey(sessions: typeof useSessionStore, onMac: boolean): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (!isCloseKey(event, onMac)) return
    event.preventDefault()
    const { tabs, activeTabId, closeTab } = sessions.getState()
    const isInDialog = (event.target as Element).closest('[aria-modal="true"]') !== null
    if (tabs.length > 1 && !event.repeat && !isInDialog) closeTab(activeTabId)
  }
  document.addEventListener('keydown', onKeyDown)
  return () => document.removeEventListener('keydown', onKeyDown)
}

export function isCloseKey(press: KeyPress, onMac: boolean): boolean {
  const { key, ctrlKey, metaKey, shiftKey, altKey } = press
  if (!(onMac ? metaKey : ctrlKey) || shiftKey || altKey) return false
  return letterOfKey(press) === 'w' || (key === 'F4' && !onMac)
}
