import { motion } from 'motion/react'
import type { ReactNode, Ref } from 'react'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { toast as appearance } from './motion.ts'
import { OneLine } from './one-line.tsx'
import { floatingMarks } from './overlay-marks.ts'
import './toasts.css'

type ToastProps = {
  ref?: Ref<HTMLDivElement>
  /** The accessible name; the title when left out. */
  label?: string
  icon?: ReactNode
  title: string
  /** How it went, in a word or two. It stays readable beside a long title. */
  outcome?: string
  children?: ReactNode
  actions?: ReactNode
  onClose?: () => void
}

/** Stands in `Toasts`. */
export function Toast({ ref, label, icon, title, outcome, children, actions, onClose }: ToastProps) {
  return (
    <motion.div
      ref={ref}
      layout="position"
      className="kit-toast"
      role={actions ? 'alertdialog' : 'status'} // the first is read out although it does not take the focus
      aria-label={label ?? [title, outcome].filter(Boolean).join(' · ')}
      {...appearance}
      {...floatingMarks}
    >
      {icon}
      <div className="kit-toast-text">
        <div className="kit-toast-title">
          <OneLine>{title}</OneLine>
          {outcome && (
            <>
              <span>&nbsp;·&nbsp;</span>
              <OneLine>{outcome}</OneLine>
            </>
          )}
        </div>
        {children && (
          <div className="kit-toast-message" dir="auto">
            {children}
          </div>
        )}
        {actions && <div className="kit-toast-actions">{actions}</div>}
      </div>
      {onClose && <IconButton place="header" icon={icons.close} label="Close" onClick={onClose} />}
    </motion.div>
  )
}
