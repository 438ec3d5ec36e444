import type { ComponentPropsWithRef } from 'react'
import { layerMarks } from './overlay-marks.ts'

/** Fills a panel that is a small application of its own: a press in it never moves the window. */
export function PanelPage(props: ComponentPropsWithRef<'div'>) {
  return <div {...layerMarks} {...props} />
}
