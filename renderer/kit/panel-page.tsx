import { type ComponentPropsWithoutRef, useRef } from 'react'
import { layerMarks } from './overlay-marks.ts'
import { usePanelFocus } from './use-panel-focus.ts'
import './panel-page.css'

/** Fills a panel that is a small application of its own: a press in it never moves the window. */
export function PanelPage({ className = '', ...rest }: ComponentPropsWithoutRef<'div'>) {
  const page = useRef<HTMLDivElement>(null)
  usePanelFocus(page)
  return (
    <div ref={page} className={`kit-panel-page ${className}`} data-panel-page tabIndex={-1} {...layerMarks} {...rest} />
  )
}
