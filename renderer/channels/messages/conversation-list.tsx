import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { pinToEnd } from '../../chat/conversation/index.ts'
import { Button, icons, ScrollArea } from '../../kit/index.ts'

const AT_BOTTOM_PX = 20

type ConversationListProps = {
  /** Of what the list holds: when it grows while the user reads further up, they are told. */
  count: number
  children: ReactNode
}

/** Stays at its end while it grows, until the user scrolls up. */
export function ConversationList({ count, children }: ConversationListProps) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [atBottom, setAtBottom] = useState(true)
  const seen = useRef(count)
  const [newCount, setNewCount] = useState(0)
  useLayoutEffect(() => pinToEnd(list.current!, content.current!), [])
  useEffect(() => {
    const more = count - seen.current
    seen.current = count
    if (more > 0 && !atBottom) setNewCount((known) => known + more)
  }, [count, atBottom])

  const onScroll = () => {
    const { scrollTop, scrollHeight, clientHeight } = list.current!
    const isThere = isAtBottom(scrollTop, scrollHeight, clientHeight)
    setAtBottom(isThere)
    if (isThere) setNewCount(0)
  }
  const scrollToBottom = () => {
    list.current!.scrollTop = list.current!.scrollHeight
    onScroll()
  }
  return (
    <div className="conversation-frame">
      <ScrollArea ref={list} className="conversation-messages" role="log" aria-label="Messages" onScroll={onScroll}>
        <div ref={content}>{children}</div>
      </ScrollArea>
      {!atBottom && newCount > 0 && (
        <div className="new-messages">
          <Button kind="primary" size="small" icon={icons.opened} onClick={scrollToBottom}>
            {newCount === 1 ? '1 new message' : `${newCount} new messages`}
          </Button>
        </div>
      )}
    </div>
  )
}

export function isAtBottom(scrollTop: number, scrollHeight: number, clientHeight: number): boolean {
  return scrollHeight - scrollTop - clientHeight < AT_BOTTOM_PX
}
