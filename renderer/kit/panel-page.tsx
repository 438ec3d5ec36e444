import { type ReactNode, useRef } from 'react'
import { layerMarks } from './overlay-marks.ts'
import { usePanelFocus } from './use-panel-focus.ts'
import './panel-page.css'

type PanelPageProps = {
  /** The accessible name, which is read out when the keyboard is led in. */
  label: string
  className?: string
  children: ReactNode
}

/** Fills a panel that is a small application of its own: a press in it never moves the window. */
export function PanelPage({ label, className = '', children }: PanelPageProps) {
  const page = useRef<HTMLElement>(null)
  usePanelFocus(page)
  return (
    <section
      ref={page}
      className={`kit-panel-page ${className}`}
      aria-label={label}
      data-panel-page
      tabIndex={-1}
      {...layerMarks}
    >
      {children}
    </section>
  )
}
