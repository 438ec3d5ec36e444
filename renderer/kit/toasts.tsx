import { AnimatePresence } from 'motion/react'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { levels } from './levels.ts'
import { usePageFrame } from './page-frame.ts'
import './toasts.css'

export type ToastCorner = 'bottom-right' | 'top-right' | 'bottom-center'

type ToastsProps = {
  at: ToastCorner
  /** Of what is done in dialogs, `notice` tells above them. */
  level?: 'toast' | 'notice'
  children: ReactNode
}

/** Where `Toast`s and `BriefToast`s of a page appear; it stays in the page while they come and go, each with its key. */
export function Toasts({ at, level = 'toast', children }: ToastsProps) {
  const { dialogs } = usePageFrame()
  if (!dialogs) return null
  return createPortal(
    <div className="kit-toasts" data-at={at} style={{ zIndex: levels[level] }}>
      <AnimatePresence mode="popLayout">{children}</AnimatePresence>
    </div>,
    dialogs,
  )
}
