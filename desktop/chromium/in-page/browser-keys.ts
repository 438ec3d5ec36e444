/**
 * The browser has keys of its own, which reload, print or save the page or show its source. In an app they do harm at worst
 * and nothing useful at best. The page still hears them first and may use them.
 */

/** Beside the arrows and digits: editing, finding, closing the window. */
const KEPT = 'acfgqvwxyz'
const KEPT_WITH_SHIFT = 'gvz'
/** Hide and minimise, which macOS leaves to the program. */
const KEPT_ON_MACOS = 'hm'
/** Help, reload, caret browsing, developer tools. */
const FUNCTION_KEYS = ['F1', 'F5', 'F7', 'F12', 'BrowserRefresh']

export function keepBrowserKeysAway(platform: string) {
  addEventListener('keydown', (event) => {
    if (isBrowserKey(event, platform === 'darwin')) event.preventDefault()
  })
}

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>

export function isBrowserKey({ key, code, ctrlKey, metaKey, shiftKey, altKey }: Key, onMac: boolean): boolean {
  if (FUNCTION_KEYS.includes(key)) return true
  if (key === 'Escape') return shiftKey // the browser's own task manager
  if (!(onMac ? metaKey : ctrlKey) || (altKey && !onMac)) return false // with Alt it types a character on some keyboards
  if (key === 'Delete') return shiftKey // clears the browsing data

  // Where the keyboard types another script, the browser goes by the place of the key.
  const letter = /^[a-z]$/i.test(key) ? key.toLowerCase() : /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()
  if (!letter) return false
  if (altKey) return true
  return !(shiftKey ? KEPT_WITH_SHIFT : KEPT + (onMac ? KEPT_ON_MACOS : '')).includes(letter)
}
