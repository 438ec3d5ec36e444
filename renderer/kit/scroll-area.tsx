import type { ComponentPropsWithRef, PointerEvent, WheelEvent } from 'react'
import { stillMark } from './overlay-marks.ts'
import './scroll-area.css'

type ScrollAreaProps = ComponentPropsWithRef<'div'> & {
  axis?: 'vertical' | 'horizontal'
  /** For a single row, such as tabs. */
  hideBar?: boolean
}

/**
 * For a text in a `ScrollArea`: where it is larger than the area, the keyboard leads there too, or nobody could read its end
 * without a mouse.
 */
export function scrollByKeyboard(area: HTMLElement | null) {
  if (!area) return
  const look = () => {
    const isLarger = area.scrollWidth > area.clientWidth || area.scrollHeight > area.clientHeight
    if (isLarger) area.tabIndex = 0
    else area.removeAttribute('tabindex')
  }
  const sizes = new ResizeObserver(look)
  for (const element of [area, ...area.children]) sizes.observe(element)
  return () => sizes.disconnect()
}

/** Fades at the edges beyond which there is more. A press in it never moves the window. */
export function ScrollArea({ axis = 'vertical', hideBar, className = '', ...rest }: ScrollAreaProps) {
  return (
    <div
      className={`kit-scroll-area ${className}`}
      data-axis={axis}
      data-bar={!hideBar}
      onWheel={hideBar ? scrollSideways : undefined}
      onPointerUp={hideBar ? showNeighbour : undefined}
      {...stillMark}
      {...rest}
    />
  )
}

/** Most mice have one wheel, and without a bar nothing else would lead them to the end of the row. */
function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>) {
  if (!deltaX) currentTarget.scrollBy({ left: deltaY })
}

/** Some mice have no wheel: a press on what is half hidden shows it, and a part of the next one. */
function showNeighbour({ currentTarget, target }: PointerEvent<HTMLElement>) {
  const pressed = [...currentTarget.children].find((child) => child.contains(target as Node))
  pressed?.scrollIntoView({ behavior: 'smooth', block: 'nearest', inline: 'nearest' })
}
