import { useIsPresent } from 'motion/react'
import { type RefObject, useEffect, useState } from 'react'
import { returnFocus, takeFocus } from './focus.ts'
import { usePageFrame } from './page-frame.ts'

/**
 * For what opens beside the rest of a page. Who uses the mouse may be writing elsewhere and goes on with that; the keyboard
 * would need many steps to get there, so it is led in, and back to where it was.
 */
export function usePanelFocus(panel: RefObject<HTMLElement | null>) {
  const { openThings } = usePageFrame()
  const [focusedBefore] = useState(() => openThings.waysBack(document.activeElement))
  const isPresent = useIsPresent()
  useEffect(() => {
    const opened = panel.current
    if (!isPresent) return // it only fades away
    if ('keyboard' in document.documentElement.dataset) takeFocus(opened, false)
    return () => returnFocus(opened, focusedBefore)
  }, [panel, focusedBefore, isPresent])
}
