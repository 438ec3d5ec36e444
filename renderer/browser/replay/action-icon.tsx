/*
 * Draws a small line icon for the name of a recorded action, looking it up in a fixed table of SVG
 * paths and falling back to a filled dot.
 */
import type { ReactNode } from 'react'
import { LineDrawing } from '../../kit/index.ts'

const DRAWINGS: Record<string, ReactNode> = {
  navigate: (
    <path d="M22 12a10 10 0 1 1-20 0 10 10 0 0 1 20 0ZM2 12h20M12 2c3.5 3 3.5 17 0 20M12 2c-3.5 3-3.5 17 0 20" />
  ),
  click: <path d="m5 3 14 8.5-6.5 1.5L9.5 19 5 3Z" />,
  type: <path d="M2 7h20v10H2ZM7 10v4M5.5 10h3M5.5 14h3" />,
  press: <path d="M5 4h14a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2ZM8 16h8" />,
  scroll: (
    <>
      <path d="m8 7 4-4 4 4M8 17l4 4 4-4" />
      <path d="M12 4v16" opacity="0.4" />
    </>
  ),
  back: <path d="m15 5-7 7 7 7" />,
  forward: <path d="m9 5 7 7-7 7" />,
  new_tab: <path d="M3 4h18v16H3ZM3 8.5h18M12 11v6M9 14h6" />,
}

/** What an agent did in its browser. Recordings may name what this version does not know. */
export function ActionIcon({ action, size = 14 }: { action: string; size?: number }) {
  // 'open' shares the drawing of 'navigate', so it needs no entry of its own. The own-property
  // check below matters because a name such as 'constructor' would otherwise be found on the
  // prototype of the table.
  const name = action === 'open' ? 'navigate' : action
  return (
    <LineDrawing size={size} stroke={1.6}>
      {Object.hasOwn(DRAWINGS, name) ? DRAWINGS[name] : <circle cx="12" cy="12" r="2.5" fill="currentColor" />}
    </LineDrawing>
  )
}
