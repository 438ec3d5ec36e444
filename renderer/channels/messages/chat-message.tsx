import { memo, type ReactNode, useMemo, useState } from 'react'
import { parseAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import {
  AttachmentPreviews,
  InlineWidget,
  MentioningText,
  stripMentionsTrailer,
  TextWithMentions,
} from '../../chat/conversation/index.ts'
import { Fold, repairModelText } from '../../kit/index.ts'
import { useChatStore } from '../../stores.ts'
import type { ChatPageMessage, MessageBlock } from '../transcript-messages.ts'
import { stripAttachMarkers } from '../transcript-messages.ts'
import { classifyParagraphs } from './classify-paragraphs.ts'
import { keepLineBreaks } from './own-line-breaks.ts'

/** Fewer lines about the work are worth no fold. */
const MIN_FOLDED_LINES = 3
/** Who sends more has pasted a log or a table, which would take seconds to format. */
const MAX_FORMATTED_LENGTH = 20_000

/** The words of a message. What an agent says of its own work is folded away from the answer. */
export const ChatMessage = memo(function ChatMessage({ message }: { message: ChatPageMessage }) {
  const { narration, lines, answer, attachments } = useMemo(() => readMessage(message), [message])
  return (
    <div className="chat-message" data-own={message.isUser}>
      {lines > 0 && <Narration text={narration} lines={lines} />}
      {answer}
      <AttachmentPreviews attachments={attachments} />
    </div>
  )
})

function Narration({ text, lines }: { text: string; lines: number }) {
  const [open, setOpen] = useState(false)
  return (
    <Fold title={`Thinking · ${lines} ${lines === 1 ? 'line' : 'lines'}`} open={open} onToggle={setOpen}>
      <MentioningText text={text} look="quiet" />
    </Fold>
  )
}

function readMessage({ isUser, content, blocks = [], narrationContent = '' }: ChatPageMessage) {
  const spoken = blocks.map(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : '')).join('')
  const { cleanText, attachments: own } = parseAttachmentMarkers(stripMentionsTrailer(spoken || content))
  const known = new Set<string>()
  const attachments = [...own, ...parseAttachmentMarkers(narrationContent).attachments].filter(
    ({ path }) => !known.has(path) && known.add(path),
  )
  if (isUser) return { attachments, narration: '', lines: 0, answer: <OwnText text={cleanText} /> }

  const text = repair(cleanText)
  const narration = repair(stripAttachMarkers(narrationContent))
  const whole = blocks.length > 0 ? renderBlockNodes(blocks) : text && <MentioningText text={text} />
  if (narration) {
    const lines = narration.split(/\n{2,}/).filter((paragraph) => paragraph.trim()).length
    return { attachments, narration, lines, answer: whole }
  }
  const paragraphs = blocks.length > 0 ? [] : classifyParagraphs(text)
  const of = (kind: 'narration' | 'content') => paragraphs.filter((paragraph) => paragraph.kind === kind)
  const join = (kind: 'narration' | 'content') =>
    of(kind)
      .map((paragraph) => paragraph.text)
      .join('\n\n')
  const lines = of('narration').length
  if (lines < MIN_FOLDED_LINES || of('content').length === 0) return { attachments, narration, lines: 0, answer: whole }
  return { attachments, narration: join('narration'), lines, answer: <MentioningText text={join('content')} /> }
}

/** What a person wrote is neither mended nor folded. */
function OwnText({ text }: { text: string }) {
  if (!text) return null
  if (text.length <= MAX_FORMATTED_LENGTH) return <MentioningText text={keepLineBreaks(text)} />
  return (
    <p>
      <TextWithMentions text={text} />
    </p>
  )
}

const repair = (text: string) => repairModelText(text, { formulas: false })

/** Text and widgets in their order; what else a block may be is no part of the chat. */
function renderBlockNodes(blocks: MessageBlock[]): ReactNode[] {
  const nodes: ReactNode[] = []
  let text = ''
  const flush = () => {
    const repaired = repair(stripAttachMarkers(text))
    if (repaired.trim()) nodes.push(<MentioningText key={nodes.length} text={repaired} />)
    text = ''
  }
  for (const { type, text: more, widgetCode, widgetTitle } of blocks) {
    if (type === 'text' && typeof more === 'string') text += more
    if (type !== 'widget') continue
    flush()
    if (typeof widgetCode !== 'string' || !widgetCode) continue
    const title = typeof widgetTitle === 'string' && widgetTitle ? widgetTitle : 'widget'
    nodes.push(<InlineWidget key={nodes.length} code={widgetCode} title={title} onPrompt={answerWidget} />)
  }
  flush()
  return nodes
}

/** To the agent whose chat is open. In a channel nobody is asked. */
const answerWidget = (text: string) => void useChatStore.getState().sendAgentMessage(text)
