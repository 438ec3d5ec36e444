/** The rows of the narrow column beside an agent's browser. */
import { useReducedMotion } from 'motion/react'
import { useEffect, useState } from 'react'
import { ThinkingIndicator } from '../../chat/conversation/index.ts'
import { cutText } from '../../cut-text.ts'
import { Fold, icons, Markdown, repairModelText } from '../../kit/index.ts'
import type { SidePanelFeedEntry } from './feed.ts'
import { splitNarration } from './narration.ts'
import { waitingLabel } from './waiting-labels.ts'

const LETTERS_PER_FRAME = 3
const REDRAW_MS = 600
const MAX_ERROR_LENGTH = 200

/** A plain text, as the user has written it. */
export function UserBubble({ text }: { text: string }) {
  return (
    <p className="browser-side-user" dir="auto">
      {text}
    </p>
  )
}

/** `stream` lets a reply that has just come appear letter by letter. What it announces on the way is folded away. */
export function AgentReply({ text, stream }: { text: string; stream: boolean }) {
  const shown = useRevealed(text, stream)
  const [isOpen, setOpen] = useState(false)
  const split = splitNarration(shown)
  if (!split) return <SidePanelMarkdown text={shown} />
  return (
    <div className="browser-side-reply">
      <Fold title={`Thinking · ${split.narration.length} lines`} open={isOpen} onToggle={setOpen}>
        <SidePanelMarkdown muted text={split.narration.join('\n\n')} />
      </Fold>
      <SidePanelMarkdown text={split.rest.join('\n\n')} />
    </div>
  )
}

function SidePanelMarkdown({ text, muted = false }: { text: string; muted?: boolean }) {
  return <Markdown look={muted ? 'quiet' : 'compact'} text={repairModelText(text)} />
}

function useRevealed(text: string, stream: boolean): string {
  const isStill = useReducedMotion() ?? false
  const isRevealing = stream && !isStill
  const [progress, setProgress] = useState({ text: '', length: 0 })
  useEffect(() => {
    if (!isRevealing) return
    let frame = 0
    let length = 0
    const revealMore = () => {
      length += LETTERS_PER_FRAME
      setProgress({ text, length })
      if (length < text.length) frame = requestAnimationFrame(revealMore)
    }
    frame = requestAnimationFrame(revealMore)
    return () => cancelAnimationFrame(frame)
  }, [text, isRevealing])
  if (!isRevealing) return text
  return progress.text === text ? text.slice(0, progress.length) : ''
}

/** The reply is too long for the column, so it only leads to the chat. */
export function RepliedInChatCard({ preview, onOpen }: { preview: string; onOpen: () => void }) {
  return (
    <button type="button" className="browser-side-card" onClick={onOpen}>
      <span>
        <icons.chat size={14} />
        <b>Replied in chat</b>
        <i>Open ›</i>
      </span>
      {preview && <span dir="auto">{preview}</span>}
    </button>
  )
}

/** `last` is the newest entry of the feed. */
export function ProcessingIndicator({ last }: { last: SidePanelFeedEntry | undefined }) {
  const [startedAt] = useState(Date.now)
  const [now, setNow] = useState(startedAt)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), REDRAW_MS)
    return () => clearInterval(timer)
  }, [])
  return <ThinkingIndicator label={waitingLabel(last, startedAt, now)} size={14} />
}

export function ErrorLine({ text }: { text: string }) {
  return (
    <p className="browser-side-error" dir="auto">
      ! {cutText(text, MAX_ERROR_LENGTH)}
    </p>
  )
}
