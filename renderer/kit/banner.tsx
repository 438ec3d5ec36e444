import { motion, useReducedMotion } from 'motion/react'
import type { ReactNode } from 'react'
import { banner as appearance, backdrop as fade } from './motion.ts'
import { OneLine } from './one-line.tsx'
import './banner.css'

type BannerProps = {
  tone: 'neutral' | 'warning' | 'error'
  /** An icon or a dot. */
  mark?: ReactNode
  title: ReactNode
  detail?: ReactNode
  action?: ReactNode
}

/** Slides in over the content that it concerns; a page that removes it wraps it in `AnimatePresence`. */
export function Banner({ tone, mark, title, detail, action }: BannerProps) {
  const isStill = useReducedMotion()
  return (
    <motion.div className="kit-banner" data-tone={tone} role="status" {...(isStill ? fade : appearance)}>
      <div className="kit-banner-content">
        {mark}
        <div className="kit-banner-text">
          <OneLine>{title}</OneLine>
          {detail && <OneLine>{detail}</OneLine>}
        </div>
        {action}
      </div>
    </motion.div>
  )
}
