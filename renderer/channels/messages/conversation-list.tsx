import {
  createContext,
  memo,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { NearItem, NearItems, pinToEnd } from '../../chat/conversation/index.ts'
import { Button, icons, ScrollArea } from '../../kit/index.ts'
import { useChatStore } from '../../stores.ts'
import { MessageGroup, type MessageGroupProps } from './message-group.tsx'

const AT_BOTTOM_PX = 20
/** As many groups at the end fill the view. */
const FIRST_GROUPS = 12
/** Of one that was never drawn. */
const EXPECTED_HEIGHT = 90
const PART_LENGTH = 50

type Place = { list: RefObject<HTMLDivElement | null>; nearItems: NearItems }
const ListContext = createContext<Place | null>(null)

type ConversationListProps = {
  /** Of what the list holds: when it grows while the user reads further up, they are told. */
  count: number
  /** Whose live run stands in it. */
  agentId?: string
  children: ReactNode
}

/** Stays at its end while it grows, until the user scrolls up. */
export function ConversationList({ count: held, agentId, children }: ConversationListProps) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [place] = useState(() => ({ list, nearItems: new NearItems() }))
  // Read here, so that a busy agent doesn't have the whole conversation drawn anew.
  const steps = useChatStore(({ liveRun }) => (liveRun && liveRun.agentId === agentId ? liveRun.events.length : 0))
  const count = held + steps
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
        <ListContext value={place}>
          <div ref={content}>{children}</div>
        </ListContext>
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

type ListedGroupProps = MessageGroupProps & {
  /** How many groups follow. */
  following: number
}

/**
 * Long conversations hold thousands of groups. Only those near the view are drawn, and with a new message, which makes the list
 * anew, only its own.
 */
export const ListedGroup = memo(function ListedGroup({ following, ...group }: ListedGroupProps) {
  return (
    <NearItem {...useContext(ListContext)!} height={EXPECTED_HEIGHT} isInView={following < FIRST_GROUPS}>
      {() => <MessageGroup {...group} />}
    </NearItem>
  )
}, isSameGroup)

function isSameGroup(before: MessageGroupProps, now: MessageGroupProps): boolean {
  return (
    before.agentId === now.agentId &&
    before.agentName === now.agentName &&
    before.messages.length === now.messages.length &&
    before.messages.every((message, index) => message === now.messages[index])
  )
}

/** Where one thing grows, the browser places all that stand beside it anew. */
export function inParts(items: ReactNode[]): ReactNode[] {
  const starts = items.flatMap((_, index) => (index % PART_LENGTH === 0 ? [index] : []))
  return starts.map((start) => (
    <div key={start} className="conversation-part">
      {items.slice(start, start + PART_LENGTH)}
    </div>
  ))
}

export function isAtBottom(scrollTop: number, scrollHeight: number, clientHeight: number): boolean {
  return scrollHeight - scrollTop - clientHeight < AT_BOTTOM_PX
}
