import type { ComponentPropsWithRef } from 'react'
import { stillMark } from './overlay-marks.ts'

/** An area of a `Surface` in which a press never moves the window: text to select, lists, sliders, canvases. */
export function Still(props: ComponentPropsWithRef<'div'>) {
  return <div {...stillMark} {...props} />
}
