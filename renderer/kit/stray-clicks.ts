/** Keeps clicks away from what the user did not mean to press. */
export function ignoreStrayClicks(): () => void {
  const ends = [ignoreSecondClicks(), ignoreBlindTaps()]
  return () => {
    for (const end of ends) end()
  }
}

/**
 * A click may take away what it was on, or open a dialog above it. The second click of a double click would then be for
 * whatever has come to that place: it closed the next tab too, or the dialog that had just opened. Buttons that remain and then
 * mean something else, or undo what they did, are marked with `data-once`.
 */
function ignoreSecondClicks(): () => void {
  let begunOn: Element | null = null
  let isStray = false
  const press = ({ target, detail: clicks }: MouseEvent) => {
    const pressed = (target as Element).closest('button') ?? (target as Element)
    isStray = pressed.matches('[data-once]') ? clicks > 1 : clicks === 2 && pressed !== begunOn
    begunOn = pressed
  }
  const click = (event: MouseEvent) => {
    if (isStray && event.detail > 1) swallow(event)
  }
  addEventListener('mousedown', press, true)
  addEventListener('click', click, true)
  return () => {
    removeEventListener('mousedown', press, true)
    removeEventListener('click', click, true)
  }
}

/** Some buttons show only while the pointer is near. A finger that comes down there shows them, and presses them the next time. */
function ignoreBlindTaps(): () => void {
  let seen: Element | null = null
  const press = ({ target }: PointerEvent) => {
    const button = (target as Element).closest('button')
    seen = button?.checkVisibility({ opacityProperty: true }) ? button : null
  }
  const click = (event: PointerEvent) => {
    const button = (event.target as Element).closest('button')
    if (event.pointerType === 'touch' && button && button !== seen) swallow(event)
  }
  addEventListener('pointerdown', press, true)
  addEventListener('click', click, true)
  return () => {
    removeEventListener('pointerdown', press, true)
    removeEventListener('click', click, true)
  }
}

function swallow(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}
