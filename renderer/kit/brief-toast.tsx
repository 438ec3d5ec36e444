import { motion } from 'motion/react'
import type { ReactNode, Ref } from 'react'
import { briefToast as appearance } from './motion.ts'
import './toasts.css'

/** Confirms something in a few words and takes no clicks. Stands in `Toasts`. */
export function BriefToast({ ref, children }: { ref?: Ref<HTMLDivElement>; children: ReactNode }) {
  return (
    <motion.div ref={ref} className="kit-brief-toast" role="status" {...appearance}>
      {children}
    </motion.div>
  )
}
