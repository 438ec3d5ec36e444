/*
 * Joins the parts that let the overlay's page deal with the mouse, its place on the screen and
 * dropped files. One HitAreas serves both the mouse and the place, so the areas found when bounds
 * are measured are those the pointer is tested against. Effects start the listeners and end them
 * on unmount, and drags come back through dragChanged as React state, which sets body classes.
 */
import { AnimatePresence } from 'motion/react'
import { useEffect, useState } from 'react'
import { useOpenThing, usePageFrame } from '../../kit/index.ts'
import { useThemeStore } from '../../state/theme.ts'
import { useComposer, useSessionStore } from '../../stores.ts'
import { DropHint } from './drop-hint.tsx'
import { followFileDrags } from './file-drag.ts'
import { HitAreas } from './hit-areas.ts'
import { OverlayMouse } from './overlay-mouse.ts'
import { WindowPlace } from './window-place.ts'

/**
 * Makes a window usable that is mostly transparent: clicks fall through where nothing is drawn, a press on a surface
 * moves it, what it shows stays on the screen, and files can be dropped on it.
 */
export function OverlayWindow() {
  const [isDragging, setDragging] = useState(false)
  const [areFilesOver, setFilesOver] = useState(false)
  const { openThings } = usePageFrame()
  const isCapturing = useSessionStore((state) => state.pinCapturing)
  // Made in the state's initialiser, so renders keep the same objects and the effects below do not
  // start anew.
  const [{ mouse, place }] = useState(() => {
    const hitAreas = new HitAreas()
    const mouse = new OverlayMouse({
      tarvio,
      hitAreas,
      // Read from the store at each call, because this closure outlives the render and would keep
      // an old isCapturing.
      isMouseHeld: () => useSessionStore.getState().pinCapturing,
      dragChanged(isDragging) {
        setDragging(isDragging)
        // Cleared before the report below, which sends no bounds while isDragged is true. The
        // callback may name place, declared further down, since no drag starts before both exist.
        place.isDragged = isDragging
        if (!isDragging) requestAnimationFrame(place.reportBoundsToMain)
      },
    })
    const { clickThrough } = mouse
    const place = new WindowPlace({ tarvio, sessions: useSessionStore, theme: useThemeStore, hitAreas, clickThrough })
    return { mouse, place }
  })

  useEffect(() => mouse.listen(), [mouse])
  useEffect(() => place.follow(), [place])
  // Things without an element, like the drag registered below, change no layout.
  useEffect(() => openThings.onOpened((thing) => thing.element() && place.layoutChanged()), [openThings, place])
  useEffect(() => {
    return followFileDrags({
      dragged: () => mouse.clickThrough.takeMouse(),
      filesOverPage: setFilesOver,
      dropped: (files) => void useComposer.getState().attachFiles(files),
    })
  }, [mouse])
  useBodyClass('is-dragging', isDragging)
  useBodyClass('is-pin-dragging', isCapturing)
  useOpenThing(isDragging, { element: () => null, onEscape: () => mouse.stopDrag() })

  return <AnimatePresence>{areFilesOver && <DropHint />}</AnimatePresence>
}

function useBodyClass(name: string, isOn: boolean) {
  useEffect(() => {
    if (!isOn) return
    document.body.classList.add(name)
    return () => document.body.classList.remove(name)
  }, [name, isOn])
}
