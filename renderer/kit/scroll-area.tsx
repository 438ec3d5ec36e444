import type { ComponentPropsWithRef, WheelEvent } from 'react'
import { stillMark } from './overlay-marks.ts'
import './scroll-area.css'

type ScrollAreaProps = ComponentPropsWithRef<'div'> & {
  axis?: 'vertical' | 'horizontal'
  /** For a single row, such as tabs. */
  hideBar?: boolean
}

/** Fades at the edges beyond which there is more. A press in it never moves the window. */
export function ScrollArea({ axis = 'vertical', hideBar, className = '', ...rest }: ScrollAreaProps) {
  return (
    <div
      className={`kit-scroll-area ${className}`}
      data-axis={axis}
      data-bar={!hideBar}
      onWheel={hideBar ? scrollSideways : undefined}
      {...stillMark}
      {...rest}
    />
  )
}

/** Most mice have one wheel, and without a bar nothing else would lead them to the end of the row. */
function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>) {
  if (!deltaX) currentTarget.scrollBy({ left: deltaY })
}
