import { motion } from 'motion/react'
import { memo, useMemo } from 'react'
import { parseAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import { appearances } from '../../kit/index.ts'
import { AnswerActions } from './answer-actions.tsx'
import { AnswerText } from './answer-text.tsx'
import { AttachmentPreviews } from './attachment-previews.tsx'
import type { CitationSource } from './citation-sources.ts'
import { stripMentionsTrailer } from './mentions.ts'
import { closeLastLine, withoutOpenMark } from './open-mark.ts'
import { parseThinking } from './parse-thinking.ts'
import { SourcesRow } from './sources-row.tsx'
import { SuggestionList } from './suggestion-list.tsx'
import { ThinkingBlock } from './thinking-block.tsx'
import './assistant-message.css'

type AssistantMessageProps = {
  message: { id: string; content: string }
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
  citations?: readonly CitationSource[]
  /** The conversation ends with it, and nothing more is coming. */
  isLast?: boolean
  /** More of it may come. */
  isLive?: boolean
}

const NO_SOURCES: readonly CitationSource[] = []

export function AssistantMessage2(props: AssistantMessageProps) {
  const { message, skipMotion, citations = NO_SOURCES, isLast = false, isLive = false } = props
  const { thinking, thinkingInProgress, openThought, suggestions, text, writtenText, attachments } = useMemo(
    () => readAnswer(isLive ? closeLastLine(withoutOpenMark(message.content)) : message.content),
    [message.content, isLive],
  )
  return (
    <motion.div className="answer" {...appearances.message} initial={skipMotion ? false : appearances.message.initial}>
      {thinking.map((thought, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: thoughts only come after the others.
        <ThinkingBlock key={index} content={thought} />
      ))}
      {thinkingInProgress && <ThinkingBlock key={thinking.length} content={openThought} isStreaming={isLive} />}
      {text && <AnswerText text={text} citations={citations} />}
      <AttachmentPreviews attachments={attachments} />
      {citations.length > 0 && <SourcesRow sources={citations} answer={text} />}
      {text && <AnswerActions messageId={message.id} text={writtenText} canRegenerate={isLast} />}
      {isLast && suggestions.length > 0 && <SuggestionList suggestions={suggestions} />}
    </motion.div>
  )
}

/** Drawn anew only when something changed that shows. */
export const AssistantMessage = memo(
  AssistantMessage2,
  (before, now) =>
    before.message.content === now.message.content &&
    before.skipMotion === now.skipMotion &&
    before.isLast === now.isLast &&
    before.isLive === now.isLive &&
    before.citations?.length === now.citations?.length,
)

function readAnswer(content: string) {
  const { visible, written, ...others } = parseThinking(stripMentionsTrailer(content))
  const { cleanText, attachments } = parseAttachmentMarkers(visible)
  return { ...others, text: cleanText, writtenText: parseAttachmentMarkers(written).cleanText, attachments }
}
