import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { Button } from '../../kit/index.ts'
import { isBusy, type SessionTab, type TabMessage } from '../../state/session-tab.ts'
import { SystemMessage } from '../tools/index.ts'
import { AssistantTurn } from './assistant-turn.tsx'
import { CitationReader } from './citation-sources.ts'
import { type DisplayItem, groupMessages } from './display-items.ts'
import { ListItem } from './list-item.tsx'
import { messageWindow } from './message-window.ts'
import { NearItems } from './near-items.ts'
import { UserMessage } from './user-message.tsx'

/** As many messages at the end appear with movement; the others were there before. */
const MOVING_MESSAGES = 20
/** As many items at the end fill the view. */
const FIRST_ITEMS = 6

type MessageListProps = Pick<SessionTab, 'messages' | 'status'> & { list: RefObject<HTMLElement | null> }

/** The newest messages of a tab, and a way to the older ones. */
export function MessageList({ messages, status, list }: MessageListProps) {
  const [pages, setPages] = useState(0)
  const { hidden, next } = messageWindow(messages.length, pages)
  const items = useMemo(() => groupMessages(messages.slice(hidden)), [messages, hidden])
  const [citations] = useState(() => new CitationReader())
  const [nearItems] = useState(() => new NearItems())
  const holdPlace = useHeldPlace(list, pages)

  // What comes right above the items that were there is seen at once too.
  const firstBefore = messageWindow(messages.length, pages - 1).hidden
  const latestAt = items.findLastIndex(({ kind }) => kind !== 'system')
  let end = hidden
  return (
    <>
      {hidden > 0 && (
        <Button
          kind="text"
          onClick={() => {
            holdPlace()
            setPages(pages + 1)
          }}
        >
          Load {next} older messages ({hidden} hidden)
        </Button>
      )}
      {items.map((item, index) => {
        const start = end
        end += item.kind === 'assistant-turn' ? item.messages.length : 1
        const isHistorical = start < messages.length - MOVING_MESSAGES
        const sources = item.kind === 'assistant-turn' ? citations.sourcesOf(messages, start, end) : []
        return (
          <ListItem
            key={keyOf(item, messages, start)}
            kind={item.kind}
            list={list}
            nearItems={nearItems}
            isInView={index >= items.length - FIRST_ITEMS || end > firstBefore - FIRST_ITEMS}
          >
            {(isReturning) => {
              const skipMotion = isHistorical || isReturning
              if (item.kind !== 'assistant-turn') {
                const Message = item.kind === 'user' ? UserMessage : SystemMessage
                return <Message message={item.message} skipMotion={skipMotion} />
              }
              return (
                <AssistantTurn
                  segments={item.segments}
                  skipMotion={skipMotion}
                  citations={sources}
                  isLast={index === items.length - 1 && !isBusy({ status })}
                  isLive={index === latestAt && isBusy({ status })}
                />
              )
            }}
          </ListItem>
        )
      })}
    </>
  )
}

/** A turn keeps its key when the window cuts off its beginning, or each event would draw it anew. */
function keyOf(item: DisplayItem, messages: readonly TabMessage[], start: number): string {
  if (item.kind !== 'assistant-turn') return item.message.id
  let first = start
  while (first > 0 && ['assistant', 'tool'].includes(messages[first - 1]!.role)) first--
  return `turn-${messages[first]!.id}`
}

/**
 * What the user reads stays where it is when older messages come above it. The browser sees to that everywhere but at the
 * very top of a list, where the button for them is.
 */
function useHeldPlace(list: RefObject<HTMLElement | null>, pages: number): () => void {
  const held = useRef<{ item: HTMLElement; end: number } | null>(null)
  const endOf = (item: HTMLElement) => item.offsetTop + item.offsetHeight
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each page.
  useLayoutEffect(() => {
    if (!held.current || !list.current) return
    const { item, end } = held.current
    list.current.scrollTop += endOf(item) - end
    held.current = null
  }, [pages])
  return () => {
    const item = list.current?.querySelector<HTMLElement>('.conversation-item')
    held.current = item ? { item, end: endOf(item) } : null
  }
}
