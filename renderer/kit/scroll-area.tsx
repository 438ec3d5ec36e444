import type { ComponentPropsWithRef } from 'react'
import { stillMark } from './overlay-marks.ts'
import './scroll-area.css'

type ScrollAreaProps = ComponentPropsWithRef<'div'> & { axis?: 'vertical' | 'horizontal' }

/** Fades at the edges beyond which there is more. A press in it never moves the window. */
export function ScrollArea({ axis = 'vertical', className = '', ...rest }: ScrollAreaProps) {
  return <div className={`kit-scroll-area ${className}`} data-axis={axis} {...stillMark} {...rest} />
}
