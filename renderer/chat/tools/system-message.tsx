import { motion } from 'motion/react'
import { appearances } from '../../kit/index.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import './system-message.css'

type SystemMessageProps = {
  message: TabMessage
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
}

/** What the app itself says between the turns. */
export function SystemMessage({ message: { content }, skipMotion }: SystemMessageProps) {
  const isError = content.startsWith('Error:') || content.includes('unexpectedly')
  return (
    <motion.div
      className="system-message"
      data-error={isError}
      {...(skipMotion ? { initial: false } : appearances.backdrop)}
    >
      {content}
    </motion.div>
  )
}
