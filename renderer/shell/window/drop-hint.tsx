import { motion } from 'motion/react'
import { appearances, levels } from '../../kit/index.ts'
import './drop-hint.css'

/** Lies over everything while files are dragged across the page, and takes no part in the drag. */
export function DropHint() {
  return (
    <motion.div className="drop-hint" style={{ zIndex: levels.fileDrop }} {...appearances.fileDrop}>
      <div role="status">
        <strong>Drop files to attach</strong>
        Images and files will be added to your message
      </div>
    </motion.div>
  )
}
