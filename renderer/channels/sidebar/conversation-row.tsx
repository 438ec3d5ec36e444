/*
 * Draws the row that channels and agents share, and on opening runs the caller's action before it
 * moves the focus to the composer.
 */
import type { ReactNode } from 'react'
import { ListRow, OneLine, StatusDot } from '../../kit/index.ts'
import { useComposer } from '../../stores.ts'

type ConversationRowProps = {
  picture: ReactNode
  name: string
  badge?: ReactNode
  selected: boolean
  unread: boolean
  onOpen: () => void
}

export function ConversationRow({ picture, name, badge, selected, unread, onOpen }: ConversationRowProps) {
  // The selected conversation is on screen, so it shows no mark even while its read time lags
  // behind the newest message.
  const isUnread = unread && !selected
  const open = () => {
    onOpen()
    useComposer.getState().focusField() // whoever opens a conversation and writes at once writes there
  }
  return (
    <ListRow
      picture={picture}
      title={
        <span className="conversation-name" data-unread={isUnread}>
          <OneLine>{name}</OneLine>
          {badge}
        </span>
      }
      trailing={
        isUnread && (
          <span role="img" aria-label="Unread">
            <StatusDot state="active" />
          </span>
        )
      }
      selected={selected}
      onOpen={open}
    />
  )
}
