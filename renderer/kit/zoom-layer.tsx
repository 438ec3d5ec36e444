/*
 * Shows one picture over the page, drawn into the `dialogs` element of the page frame. `picture`
 * alone decides whether the layer is open: a press or Escape merely calls `onClose`, and the owner
 * has to answer by setting `picture` to null. While it is open it holds the focus, which goes back
 * when it closes.
 */
import { AnimatePresence, motion } from 'motion/react'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { returnFocus } from './focus.ts'
import { levels } from './levels.ts'
import { backdrop as fade } from './motion.ts'
import { floatingMarks, hitArea } from './overlay-marks.ts'
import { useOpenThing, usePageFrame } from './page-frame.ts'
import './zoom-layer.css'

type ZoomLayerProps = {
  /** The address of the picture; null while none is shown. */
  picture: string | null
  name: string
  onClose: () => void
}

/** A picture as large as the window lets it be. A press anywhere, or Escape, puts it away. */
export function ZoomLayer({ picture, name, onClose }: ZoomLayerProps) {
  const { dialogs, openThings } = usePageFrame()
  const layer = useRef<HTMLButtonElement>(null)
  const isOpen = picture !== null
  useOpenThing(isOpen, { element: () => layer.current, onEscape: onClose })
  // Depends on `isOpen`, not on `picture`, so changing one picture for another leaves the focus
  // alone.
  useEffect(() => {
    const opened = layer.current
    if (!isOpen || !opened) return
    // Has to be read before the focus moves: afterwards the active element would be the layer
    // itself.
    const placesForFocus = openThings.waysBack(document.activeElement)
    opened.focus()
    return () => returnFocus(opened, placesForFocus)
  }, [isOpen, openThings])

  if (!dialogs) return null
  return createPortal(
    <AnimatePresence>
      {isOpen && (
        <motion.button
          ref={layer}
          type="button"
          className="kit-zoom"
          style={{ zIndex: levels.zoom }}
          aria-label={`Close ${name}`}
          onClick={onClose}
          {...fade}
          {...floatingMarks}
        >
          <img src={picture} alt={name} {...hitArea} />
        </motion.button>
      )}
    </AnimatePresence>,
    dialogs,
  )
}
