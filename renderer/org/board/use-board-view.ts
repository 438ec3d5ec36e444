import { type RefObject, useEffect, useRef, useState } from 'react'
import { type BoardView, FIRST_VIEW, fitToScreen, type Point, zoomAt } from './pan-zoom.ts'

const ZOOM_IN = 1.25
const ZOOM_OUT = 0.8
const WHEEL_IN = 1.1
const WHEEL_OUT = 0.9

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
    const sizes = new ResizeObserver(() => controls.fitOnce())
    for (const element of [frame, layer]) sizes.observe(element)

    frame.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault()
        const { left, top } = frame.getBoundingClientRect()
        const point = { x: event.clientX - left, y: event.clientY - top }
        controls.show(zoomAt(view.current, event.deltaY < 0 ? WHEEL_IN : WHEEL_OUT, point))
      },
      { signal, passive: false },
    )
    // A card that gets the focus is scrolled into sight: the chart moves instead.
    frame.addEventListener(
      'scroll',
      () => {
        const { scrollLeft, scrollTop } = frame
        if (!scrollLeft && !scrollTop) return
        frame.scrollTo(0, 0)
        const { pan, zoom } = view.current
        controls.show({ zoom, pan: { x: pan.x - scrollLeft, y: pan.y - scrollTop } })
      },
      { signal },
    )
    frame.addEventListener('mousedown', (press) => startPan(press, frame, view, controls.show), { signal })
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
  let isFitted = false
  const sizeOf = (element: HTMLElement | null) => ({
    width: element?.offsetWidth ?? 0,
    height: element?.offsetHeight ?? 0,
  })
  const show = (next: BoardView) => {
    view.current = next
    const { pan, zoom } = next
    if (chart.current) chart.current.style.transform = `translate(${pan.x}px, ${pan.y}px) scale(${zoom})`
  }
  const fit = () => {
    const fitted = fitToScreen(sizeOf(viewport.current), sizeOf(chart.current))
    if (fitted) show(fitted)
    return fitted !== null
  }
  const zoomBy = (factor: number) => {
    const { width, height } = sizeOf(viewport.current)
    show(zoomAt(view.current, factor, { x: width / 2, y: height / 2 }))
  }
  return {
    show,
    fit,
    fitOnce() {
      if (!isFitted) isFitted = fit()
    },
    zoomIn: () => zoomBy(ZOOM_IN),
    zoomOut: () => zoomBy(ZOOM_OUT),
    getZoom: () => view.current.zoom,
  }
}

/** A press on a card is the card's. */
function startPan(press: MouseEvent, frame: HTMLElement, view: RefObject<BoardView>, show: (next: BoardView) => void) {
  if (press.button !== 0 || (press.target as Element).closest('[data-org-card], button, input')) return
  const start: Point = { x: press.clientX - view.current.pan.x, y: press.clientY - view.current.pan.y }
  const panning = new AbortController()
  const { signal } = panning
  const end = () => {
    panning.abort()
    frame.dataset['panning'] = 'false'
  }
  frame.dataset['panning'] = 'true'
  frame.addEventListener(
    'mousemove',
    ({ clientX, clientY }) => show({ ...view.current, pan: { x: clientX - start.x, y: clientY - start.y } }),
    { signal },
  )
  frame.addEventListener('mouseleave', end, { signal })
  addEventListener('mouseup', end, { signal })
}
