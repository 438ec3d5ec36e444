import { type HTMLMotionProps, motion } from 'motion/react'
import { type Level, levels } from './levels.ts'
import { surfaceMarks } from './overlay-marks.ts'
import './surface.css'

type SurfaceProps = HTMLMotionProps<'div'> & {
  /**
   * What it is in its window: the chat card, open or collapsed, a panel above it, the composer's pill, a tab that sticks
   * out above one of them, or a bare area such as a row of round buttons, which only takes the mouse.
   */
  look: 'card' | 'collapsed-card' | 'panel' | 'pill' | 'tab' | 'bare'
  level?: Level
  /** A slow ring while something runs in the card. */
  busy?: boolean
  /** Striped, because screen captures do not show the window. */
  ghost?: boolean
}

/**
 * A visible part of a window. The overlay takes the mouse over its whole rectangle, and a press on its empty parts
 * moves the window, so it never has invisible margins inside.
 */
export function Surface({ look, level = 'content', busy, ghost, className = '', style, ...rest }: SurfaceProps) {
  return (
    <motion.div
      className={`kit-surface ${className}`}
      data-look={look}
      data-busy={busy}
      data-ghost={ghost}
      style={{ zIndex: levels[level], ...style }}
      {...surfaceMarks}
      {...rest}
    />
  )
}
