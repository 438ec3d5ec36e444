/*
 * Keeps pan and zoom in a ref and writes them straight to the chart's style, so React does not
 * render while it moves. Wheel, dragging, buttons, scrolling and focus all end in `show`, which
 * alone changes the view. The first placement waits until viewport and chart have a size.
 */
import { type RefObject, useEffect, useRef, useState } from 'react'
import { type BoardView, FIRST_VIEW, fitToScreen, type Point, placeAtFirst, wayIntoSight, zoomAt } from './pan-zoom.ts'

const ZOOM_IN = 1.25
const ZOOM_OUT = 0.8
const WHEEL_IN = 1.1
const WHEEL_OUT = 0.9
/**
 * Every `show` starts this time anew, so the chart counts as moving until nothing has changed for
 * 400 ms.
 */
const RESTS_AFTER_MS = 400

export type BoardControls = { zoomIn(): void; zoomOut(): void; fit(): void; getZoom(): number }

/** Pans and zooms the chart. It is moved as a whole: no card is drawn anew for it. */
export function useBoardView(
  viewport: RefObject<HTMLElement | null>,
  chart: RefObject<HTMLElement | null>,
): BoardControls {
  const view = useRef(FIRST_VIEW)
  const [controls] = useState(() => createControls(view, viewport, chart))
  useEffect(() => {
    const frame = viewport.current
    const layer = chart.current
    if (!frame || !layer) return
    const listening = new AbortController()
    const { signal } = listening
    // The observer also reports once when it begins to observe, which gives the first placement
    // its chance without a resize.
    const sizes = new ResizeObserver(() => controls.showFirst())
    for (const element of [frame, layer]) sizes.observe(element)

    frame.addEventListener(
      'wheel',
      (event) => {
        // Takes effect only because the listener is registered with `passive: false`.
        event.preventDefault()
        const { left, top } = frame.getBoundingClientRect()
        const point = { x: event.clientX - left, y: event.clientY - top }
        // The point is measured from the frame's corner, as the pan is. At zoom 1 and pan 0, a
        // step in at x = 200 gives zoom 1.1 and pan -20, so what lay at 200 stays there.
        controls.show(zoomAt(view.current, event.deltaY < 0 ? WHEEL_IN : WHEEL_OUT, point))
      },
      { signal, passive: false },
    )
    // Only the chart moves, also where the browser would scroll to what has got the focus.
    const takeScroll = () => {
      // Read before the reset, which would lose them. A scroll of 30 to the right becomes a pan of
      // -30. The reset fires another scroll event, but that one finds zeros and `panBy` ignores
      // them.
      const { scrollLeft, scrollTop } = frame
      if (scrollLeft || scrollTop) frame.scrollTo(0, 0)
      return { x: -scrollLeft, y: -scrollTop }
    }
    frame.addEventListener('scroll', () => controls.panBy(takeScroll()), { signal })
    frame.addEventListener(
      'focusin',
      ({ target }) => {
        if (!(target as Element).matches(':focus-visible')) return // what is pressed stays under the pointer
        controls.panBy(takeScroll())
        // Measured only after the scroll has become a pan, since that moves the element. One that
        // begins 10 px inside the left edge is then moved 38 px to the right, up to the margin of
        // 48.
        controls.panBy(wayIntoSight((target as Element).getBoundingClientRect(), frame.getBoundingClientRect()))
      },
      { signal },
    )
    frame.addEventListener('pointerdown', (press) => startPan(press, frame, view, controls.show), { signal })
    // A pan in progress has its own listeners, which its own end removes.
    return () => {
      listening.abort()
      sizes.disconnect()
    }
  }, [viewport, chart, controls])
  return controls
}

function createControls(
  view: RefObject<BoardView>,
  viewport: RefObject<HTMLElement | null>,
  chart: RefObject<HTMLElement | null>,
) {
  let wasShown = false
  // `offsetWidth` and `offsetHeight` leave the transform out: a chart 1700 wide still measures
  // 1700 at zoom 0.5. The fitting calculates with this unscaled size.
  const sizeOf = (element: HTMLElement | null) => ({
    width: element?.offsetWidth ?? 0,
    height: element?.offsetHeight ?? 0,
  })
  let movement: Animation | undefined
  const show = (next: BoardView) => {
    view.current = next
    const layer = chart.current
    if (!layer) return
    const { pan, zoom } = next
    const transform = `translate(${pan.x}px, ${pan.y}px) scale(${zoom})`
    // The style holds the place after the animation has ended; without it the chart would jump
    // back.
    layer.style.transform = transform
    // The browser moves as a picture what is animated. After each mere change of the style, it would sort a thousand cards into
    // layers again. At rest the chart is drawn sharp.
    movement?.cancel()
    movement = layer.animate({ transform: [transform, transform] }, RESTS_AFTER_MS)
  }
  // Tells whether there was a size to work with; without one, the view stays as it is.
  const showAs = (place: typeof fitToScreen) => {
    const placed = place(sizeOf(viewport.current), sizeOf(chart.current))
    if (placed) show(placed)
    return placed !== null
  }
  const zoomBy = (factor: number) => {
    const { width, height } = sizeOf(viewport.current)
    show(zoomAt(view.current, factor, { x: width / 2, y: height / 2 }))
  }
  return {
    show,
    panBy({ x, y }: Point) {
      const { zoom, pan } = view.current
      if (x || y) show({ zoom, pan: { x: pan.x + x, y: pan.y + y } })
    },
    fit: () => void showAs(fitToScreen),
    // Tried at each change of size until it succeeds once. After that, a resize no longer
    // overrides where the user has moved the chart.
    showFirst() {
      if (!wasShown) wasShown = showAs(placeAtFirst)
    },
    zoomIn: () => zoomBy(ZOOM_IN),
    zoomOut: () => zoomBy(ZOOM_OUT),
    getZoom: () => view.current.zoom,
  }
}

/** A press on a card is the card's. */
function startPan(
  press: PointerEvent,
  frame: HTMLElement,
  view: RefObject<BoardView>,
  show: (next: BoardView) => void,
) {
  if (press.button !== 0 || !press.isPrimary || (press.target as Element).closest('[data-org-card], input')) return
  // The distance between pointer and pan stays constant during the drag. Pressed at 300 with a pan
  // of 100, it is 200; at 350 the pan becomes 150.
  const start: Point = { x: press.clientX - view.current.pan.x, y: press.clientY - view.current.pan.y }
  const panning = new AbortController()
  const { signal } = panning
  // One abort removes all listeners of this pan, whichever event ended it.
  const end = () => {
    panning.abort()
    frame.dataset['panning'] = 'false'
  }
  frame.dataset['panning'] = 'true'
  const move = ({ isPrimary, clientX, clientY }: PointerEvent) => {
    if (isPrimary) show({ ...view.current, pan: { x: clientX - start.x, y: clientY - start.y } }) // no second finger
  }
  frame.addEventListener('pointermove', move, { signal })
  for (const ending of ['pointerleave', 'pointercancel']) frame.addEventListener(ending, end, { signal })
  addEventListener('pointerup', end, { signal })
}
