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
  line.title = isCut(line) ? line.textContent : ''
}

/** For a button that covers the lines beside it, so that the pointer never gets to them. */
export function tellCoveredTexts({ currentTarget: cover }: PointerEvent<HTMLElement>) {
  const lines = [...cover.parentElement!.querySelectorAll<HTMLElement>('.kit-one-line')]
  cover.title = lines
    .filter(isCut)
    .map((line) => line.textContent)
    .join('\n')
}

const isCut = (line: HTMLElement) => line.scrollWidth > line.clientWidth
