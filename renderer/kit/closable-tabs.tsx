import { AnimatePresence, motion } from 'motion/react'
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { tab as appearance, TRANSITION } from './motion.ts'
import { moveFocus, tabKeys } from './move-focus.ts'
import { OneLine } from './one-line.tsx'
import { RoleOwner } from './role-owner.tsx'
import { ScrollArea } from './scroll-area.tsx'
import { useTabOrder } from './use-tab-order.ts'
import './closable-tabs.css'

const Strip = motion.create(ScrollArea)

type ClosableTab = {
  id: string
  title: string
  /** Before the title, such as a sign that something runs. */
  glyph?: ReactNode
  unread?: boolean
}
type ClosableTabsProps = {
  label: string
  tabs: ClosableTab[]
  activeId: string
  /** Also for the tab that is active already. */
  onSelect: (id: string) => void
  onClose: (id: string) => void
  /** The last one can be closed, too: what it shows is only emptied. */
  closesLast?: boolean
  /** Where there are many, they narrow down before the strip scrolls. */
  narrows?: boolean
  /** Lets the user drag them to other places. */
  onReorder?: (ids: string[]) => void
}

/**
 * A strip of tabs that the user opens and closes, such as the chats. The last one stays. For the keyboard the strip is one
 * tab with its close button, whichever the arrows lead to.
 */
export function ClosableTabs({
  label,
  tabs,
  activeId,
  onSelect,
  onClose,
  closesLast = false,
  narrows = false,
  onReorder,
}: ClosableTabsProps) {
  const strip = useRef<HTMLDivElement>(null)
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const reachableId = tabs.some(({ id }) => id === focusedId) ? focusedId : activeId
  const activeTitle = tabs.find(({ id }) => id === activeId)?.title
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab, or a longer title, may stand out of sight.
  useEffect(() => {
    const active = strip.current?.querySelector('[aria-selected="true"]')
    const observer = new ResizeObserver(() => active?.scrollIntoView({ inline: 'nearest', block: 'nearest' }))
    observer.observe(strip.current!) // which calls it at once
    return () => observer.disconnect()
  }, [activeId, activeTitle])
  const { order, dragging } = useTabOrder(
    tabs.map(({ id }) => id),
    onReorder,
  )
  const ordered = order.flatMap((id) => tabs.find((tab) => tab.id === id) ?? [])
  const canClose = closesLast || tabs.length > 1
  const close = (id: string) => {
    const index = tabs.findIndex((tab) => tab.id === id)
    const buttons = strip.current?.querySelectorAll<HTMLElement>('[role="tab"]')
    if (strip.current?.contains(document.activeElement)) {
      buttons?.[index + 1 < tabs.length ? index + 1 : index - 1]?.focus()
    }
    onClose(id)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Delete' && focusedId && canClose) close(focusedId)
    else moveFocus(event, '[role="tab"]', tabKeys)
  }
  return (
    <Strip
      ref={strip}
      layoutScroll
      axis="horizontal"
      hideBar
      className="kit-closable-tabs"
      data-narrows={narrows}
      onKeyDown={onKeyDown}
      onBlur={() => setFocusedId(null)}
    >
      <RoleOwner role="tablist" label={label} owns='[role="tab"]' />
      <AnimatePresence initial={false} mode="popLayout">
        {ordered.map(({ id, title, glyph, unread }) => (
          <motion.div
            key={id}
            className="kit-closable-tab"
            layout="position"
            layoutDependency={order.join(' ')} // when the whole strip moves, the tabs must not lag behind
            onFocus={() => setFocusedId(id)}
            {...dragging(id)}
            {...appearance}
            transition={{ ...appearance.transition, layout: TRANSITION }}
          >
            <button
              type="button"
              role="tab"
              aria-selected={id === activeId}
              tabIndex={id === reachableId ? 0 : -1}
              data-unread={unread}
              aria-description={unread ? 'Unread' : undefined}
              onClick={() => onSelect(id)}
            >
              {glyph}
              <OneLine>{title}</OneLine>
            </button>
            {canClose && (
              <IconButton
                place="mark"
                icon={icons.close}
                label={`Close ${title}`}
                tabIndex={id === reachableId ? 0 : -1}
                onMouseDown={leaveFocusInMessage}
                onClick={() => close(id)}
              />
            )}
          </motion.div>
        ))}
      </AnimatePresence>
    </Strip>
  )
}

/** Or the next Delete, meant for a letter, would close another tab. */
function leaveFocusInMessage(press: MouseEvent) {
  if (document.activeElement instanceof HTMLTextAreaElement) press.preventDefault()
}
