import { motion } from 'motion/react'
import type { ReactNode, Ref } from 'react'
import { briefToast as appearance } from './motion.ts'
import './toasts.css'

type BriefToastProps = { ref?: Ref<HTMLDivElement>; tone?: 'done' | 'error'; children: ReactNode }

/** Confirms something in a few words, or tells that it failed, and takes no clicks. Stands in `Toasts`. */
export function BriefToast({ ref, tone = 'done', children }: BriefToastProps) {
  return (
    <motion.div ref={ref} className="kit-brief-toast" data-tone={tone} role="status" {...appearance}>
      {children}
    </motion.div>
  )
}
