import { useState } from 'react'
import { Fold, Spinner } from '../../kit/index.ts'
import './thinking-block.css'

type ThinkingBlockProps = {
  content?: string
  /** The model is still at it. */
  isStreaming?: boolean
}

/** What a model told of its reasoning, folded away. */
export function ThinkingBlock({ content = '', isStreaming = false }: ThinkingBlockProps) {
  const [isOpen, setOpen] = useState(false)
  if (isStreaming) {
    return (
      <p className="thinking-label" role="status">
        <Spinner size={12} /> Thinking...
      </p>
    )
  }
  return (
    <Fold title={<em>Thought for a moment</em>} open={isOpen} onToggle={setOpen}>
      {content && (
        <p className="thinking-content" dir="auto">
          {content}
        </p>
      )}
    </Fold>
  )
}
