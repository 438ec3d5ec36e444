import { createContext, type ReactNode, useContext, useEffect, useState } from 'react'
import { levels } from './levels.ts'
import { layerMarks } from './overlay-marks.ts'
import './popover-layer.css'

export const PopoverLayerContext = createContext<HTMLElement | null>(null)

/**
 * Draws its children and, over the whole window, the layer into which their pop-ups go: there nothing clips them.
 * A dialog has a layer of its own, so that its pop-ups lie above it.
 */
export function PopoverLayerProvider({ children }: { children: ReactNode }) {
  const [layer, setLayer] = useState<HTMLElement | null>(null)

  // A press on a pop-up concerns nothing that lies under the layer. React hears it, since it listens on the layer.
  useEffect(() => {
    const stop = (event: MouseEvent) => event.stopPropagation()
    layer?.addEventListener('mousedown', stop)
    return () => layer?.removeEventListener('mousedown', stop)
  }, [layer])

  return (
    <PopoverLayerContext value={layer}>
      {children}
      <div ref={setLayer} className="kit-popover-layer" style={{ zIndex: levels.popovers }} {...layerMarks} />
    </PopoverLayerContext>
  )
}

/** The layer, or null while it does not exist yet. */
export function usePopoverLayer(): HTMLElement | null {
  return useContext(PopoverLayerContext)
}
