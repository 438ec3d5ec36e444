import { memo, useDeferredValue, useMemo } from 'react'
import { messageText } from '../../state/session-selectors.ts'
import { useSessionStore } from '../../stores.ts'
import { GeneratedMediaGrid, generatedMedia, ToolGroup } from '../tools/index.ts'
import { TurnMedia } from './answer-picture.tsx'
import { drawWidget } from './answer-text.tsx'
import { AssistantMessage } from './assistant-message.tsx'
import type { CitationSource } from './citation-sources.ts'
import { areSameSegments, type TurnSegment } from './display-items.ts'
import { withoutNamedMedia } from './named-media.ts'
import { ThoughtBlock } from './thought-block.tsx'
import { joinPieces, layOutTurn, WIDGET_LANGUAGE, widgetOf } from './turn-layout.ts'
import './assistant-turn.css'

type AssistantTurnProps = {
  segments: readonly TurnSegment[]
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
  citations: readonly CitationSource[]
  /** The conversation ends with it, and nothing more is coming. */
  isLast: boolean
  /** More of it may come. */
  isLive: boolean
}

/** All that the assistant said and did between two messages of others. */
export const AssistantTurn = memo((props: AssistantTurnProps) => {
  const { segments, isLast, isLive, ...others } = props
  const { thought, shown } = layOutTurn(joinPieces(useLiveSegments(segments)))
  const isWorking = segments.some(
    (segment) => segment.type === 'tools' && segment.messages.some(({ toolStatus }) => toolStatus === 'running'),
  )
  const media = thought.flatMap((segment) => (segment.type === 'tools' ? segment.messages.flatMap(generatedMedia) : []))
  const answerAt = shown.findLastIndex(({ type }) => type === 'text')
  const answer = shown[answerAt]
  const mediaAbove = answer?.type === 'text' ? withoutNamedMedia(media, answer.message.content) : media
  return (
    <div className="turn">
      {thought.length > 0 && <ThoughtBlock segments={thought} isStreaming={isWorking} />}
      {mediaAbove.length > 0 && <GeneratedMediaGrid attachments={mediaAbove} />}
      <TurnMedia value={media}>
        {shown.map((segment, index) => {
          if (segment.type === 'tools') {
            return (
              <ToolGroup
                key={`tg-${segment.messages[0]!.id}`}
                tools={segment.messages}
                skipMotion={others.skipMotion}
              />
            )
          }
          const { message } = segment
          const widget = widgetOf(message.content)
          if (widget !== undefined)
            return <div key={message.id}>{drawWidget({ language: WIDGET_LANGUAGE, code: widget })}</div>
          const isAnswer = index === answerAt
          return (
            <AssistantMessage
              key={message.id}
              message={message}
              isLast={isLast && isAnswer}
              isLive={isLive && isAnswer}
              {...others}
            />
          )
        })}
      </TurnMedia>
    </div>
  )
}, isSameTurn)

/** With what the last text says now; the others are complete. Typing in the composer goes before a new piece of it. */
function useLiveSegments(segments: readonly TurnSegment[]): readonly TurnSegment[] {
  const at = segments.findLastIndex(({ type }) => type === 'text')
  const last = segments[at]
  const message = last?.type === 'text' ? last.message : { id: '', content: '' }
  const written = useSessionStore(messageText(message))
  const drawn = useDeferredValue(written)
  const content = useDeferredValue(message.id) === message.id ? drawn : written // or a new text would begin as the one before it
  return useMemo(() => {
    if (last?.type !== 'text' || last.message.content === content) return segments
    return segments.with(at, { type: 'text', message: { ...last.message, content } })
  }, [segments, at, last, content])
}

function isSameTurn(before: AssistantTurnProps, now: AssistantTurnProps): boolean {
  return (
    before.skipMotion === now.skipMotion &&
    before.isLast === now.isLast &&
    before.isLive === now.isLive &&
    before.citations.length === now.citations.length &&
    areSameSegments(before.segments, now.segments)
  )
}
