/**
 * Text fields count as focused "visibly" after a click too. Their ring shall appear only for someone who moves with
 * the keyboard, so the page's root element is marked for as long as that is so.
 */
export function markKeyboardUse(): () => void {
  const root = document.documentElement
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Tab') root.dataset['keyboard'] = ''
  }
  const onPress = () => {
    delete root.dataset['keyboard']
  }
  document.addEventListener('keydown', onKey, true)
  document.addEventListener('pointerdown', onPress, true)
  return () => {
    document.removeEventListener('keydown', onKey, true)
    document.removeEventListener('pointerdown', onPress, true)
  }
}
