import type { PointerEvent, ReactNode } from 'react'
import './one-line.css'

/** A text that is cut where its place ends, which for some languages is on the left. Only then does its tooltip tell the whole. */
export function OneLine({ children }: { children: ReactNode }) {
  return (
    <span className="kit-one-line" dir="auto" onPointerEnter={tellWholeText}>
      {children}
    </span>
  )
}

function tellWholeText({ currentTarget: line }: PointerEvent<HTMLElement>) {
  line.title = line.scrollWidth > line.clientWidth ? line.textContent : ''
}
