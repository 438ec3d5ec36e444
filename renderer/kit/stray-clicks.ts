/**
 * A click may take away what it was on, or open a dialog above it. The second click of a double click would then be for
 * whatever has come to that place: it closed the next tab too, or the dialog that had just opened.
 */
export function ignoreStrayClicks(): () => void {
  let begunOn: Element | null = null
  let isStray = false
  const press = ({ target, detail: clicks }: MouseEvent) => {
    const pressed = (target as Element).closest('button') ?? (target as Element)
    isStray = clicks === 2 && pressed !== begunOn
    begunOn = pressed
  }
  const click = (event: MouseEvent) => {
    if (!isStray || event.detail !== 2) return
    event.preventDefault()
    event.stopPropagation()
  }
  addEventListener('mousedown', press, true)
  addEventListener('click', click, true)
  return () => {
    removeEventListener('mousedown', press, true)
    removeEventListener('click', click, true)
  }
}
