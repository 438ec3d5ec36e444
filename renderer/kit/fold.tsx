/*
 * Shows and hides content with an animation, either under a button of its own or as a bare body.
 * The caller holds the open state: a press only reports the opposite value through onToggle, and
 * nothing moves until the new value comes back in.
 */
import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import { type ReactNode, useId } from 'react'
import * as icons from './icons.ts'
import { fold as appearance, backdrop as fade } from './motion.ts'
import { OneLine } from './one-line.tsx'
import './fold.css'

type FoldProps = {
  title: ReactNode
  /** A section of a panel goes from edge to edge. */
  look?: 'plain' | 'section'
  icon?: icons.IconDrawing
  /** At the right end: a count. */
  trailing?: ReactNode
  open: boolean
  onToggle: (open: boolean) => void
  children: ReactNode
}

export function Fold({ title, look = 'plain', icon: Icon, trailing, open, onToggle, children }: FoldProps) {
  // Sits on the wrapper, which stays mounted while the body comes and goes, so aria-controls keeps
  // its target.
  const bodyId = useId()
  return (
    <div className="kit-fold" data-look={look}>
      <button type="button" aria-expanded={open} aria-controls={bodyId} onClick={() => onToggle(!open)}>
        <icons.closed size={12} />
        {Icon && <Icon size={14} />}
        <OneLine>{title}</OneLine>
        {trailing !== undefined && <span className="kit-fold-trailing">{trailing}</span>}
      </button>
      <div id={bodyId}>
        <FoldBody open={open}>{children}</FoldBody>
      </div>
    </div>
  )
}

/** For what has a button of its own to open it. */
export function FoldBody({ open, children }: Pick<FoldProps, 'open' | 'children'>) {
  // Reduced motion swaps the folding for a fade.
  const isStill = useReducedMotion()
  return (
    <AnimatePresence initial={false}>
      {open && (
        <motion.div className="kit-fold-body" {...(isStill ? fade : appearance)}>
          <div>{children}</div>
        </motion.div>
      )}
    </AnimatePresence>
  )
}
