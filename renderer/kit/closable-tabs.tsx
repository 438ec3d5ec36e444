import { AnimatePresence, motion } from 'motion/react'
import type { ReactNode } from 'react'
import * as icons from './icons.ts'
import { tab as appearance, TRANSITION } from './motion.ts'
import { moveFocus, tabKeys } from './move-focus.ts'
import { OneLine } from './one-line.tsx'
import './closable-tabs.css'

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
}

/** A strip of tabs that the user opens and closes, such as the chats. The last one stays. */
export function ClosableTabs({ label, tabs, activeId, onSelect, onClose }: ClosableTabsProps) {
  return (
    <div
      className="kit-closable-tabs"
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => moveFocus(event, '[role="tab"]', tabKeys)}
    >
      <AnimatePresence initial={false} mode="popLayout">
        {tabs.map(({ id, title, glyph, unread }) => (
          <motion.div
            key={id}
            className="kit-closable-tab"
            role="presentation"
            layout="position"
            {...appearance}
            transition={{ ...appearance.transition, layout: TRANSITION }}
          >
            <button
              type="button"
              role="tab"
              aria-selected={id === activeId}
              tabIndex={id === activeId ? 0 : -1}
              data-unread={unread}
              onClick={() => onSelect(id)}
            >
              {glyph}
              <OneLine>{title}</OneLine>
            </button>
            {tabs.length > 1 && (
              <button
                type="button"
                className="kit-closable-tab-close"
                aria-label={`Close ${title}`}
                title={`Close ${title}`}
                onClick={() => onClose(id)}
              >
                <icons.close size={10} weight="bold" />
              </button>
            )}
          </motion.div>
        ))}
      </AnimatePresence>
    </div>
  )
}
