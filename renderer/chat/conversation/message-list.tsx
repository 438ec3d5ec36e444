import { type RefObject, useDeferredValue, useLayoutEffect, useMemo, useRef, useState, useTransition } from 'react'
import { Button } from '../../kit/index.ts'
import { isBusy, type SessionTab, type TabMessage } from '../../state/session-tab.ts'
import { SystemMessage } from '../tools/index.ts'
import { AssistantTurn } from './assistant-turn.tsx'
import { CitationReader } from './citation-sources.ts'
import { type DisplayItem, groupMessages } from './display-items.ts'
import { messageWindow } from './message-window.ts'
import { UserMessage } from './user-message.tsx'

/** As many messages of the end appear with movement; the others were there before. */
const MOVING_MESSAGES = 20
/** They fill the view, and are drawn before the others. */
const FIRST_ITEMS = 8

type MessageListProps = Pick<SessionTab, 'messages' | 'status'> & { list: RefObject<HTMLElement | null> }

/** The newest messages of a tab, and a way to the older ones. */
export function MessageList({ messages, status, list }: MessageListProps) {
  const [pages, setPages] = useState(0)
  const { hidden, next } = messageWindow(messages.length, pages)
  const items = useMemo(() => groupMessages(messages.slice(hidden)), [messages, hidden])
  const showsAll = useDeferredValue(true, false)
  const [citations] = useState(() => new CitationReader())
  const older = useOlderMessages(list, () => setPages(pages + 1), pages)

  const latestAt = items.findLastIndex(({ kind }) => kind !== 'system')
  let at = hidden
  return (
    <>
      {hidden > 0 && showsAll && (
        <Button kind="text" busy={older.isLoading && 'Loading…'} onClick={older.load}>
          Load {next} older messages ({hidden} hidden)
        </Button>
      )}
      {items.map((item, index) => {
        const first = at
        at += item.kind === 'assistant-turn' ? item.messages.length : 1
        if (!showsAll && index < items.length - FIRST_ITEMS) return null
        const skipMotion = first < messages.length - MOVING_MESSAGES
        return (
          <div key={keyOf(item, messages, first)} className="conversation-item" data-kind={item.kind}>
            {item.kind === 'assistant-turn' ? (
              <AssistantTurn
                segments={item.segments}
                skipMotion={skipMotion}
                citations={citations.sourcesOf(messages, first, at)}
                isLast={index === items.length - 1 && !isBusy({ status })}
                isLive={index === latestAt && isBusy({ status })}
              />
            ) : item.kind === 'user' ? (
              <UserMessage message={item.message} skipMotion={skipMotion} />
            ) : (
              <SystemMessage message={item.message} skipMotion={skipMotion} />
            )}
          </div>
        )
      })}
    </>
  )
}

/** A turn keeps its key when the window cuts off its beginning, or it would be drawn anew with each event. */
function keyOf(item: DisplayItem, messages: readonly TabMessage[], first: number): string {
  if (item.kind !== 'assistant-turn') return item.message.id
  let start = first
  while (start > 0 && ['assistant', 'tool'].includes(messages[start - 1]!.role)) start--
  return `turn-${messages[start]!.id}`
}

/** Draws a further page in the background, and then leaves what the user reads where it is. */
function useOlderMessages(list: RefObject<HTMLElement | null>, showMore: () => void, pages: number) {
  const [isLoading, startTransition] = useTransition()
  const before = useRef<{ item: HTMLElement; end: number } | null>(null)
  const endOf = (item: HTMLElement) => item.offsetTop + item.offsetHeight
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each page.
  useLayoutEffect(() => {
    if (!before.current || !list.current) return
    const { item, end } = before.current
    list.current.scrollTop += endOf(item) - end
    before.current = null
  }, [pages])
  return {
    isLoading,
    load() {
      const item = list.current?.querySelector<HTMLElement>('.conversation-item')
      before.current = item ? { item, end: endOf(item) } : null
      startTransition(showMore)
    },
  }
}
