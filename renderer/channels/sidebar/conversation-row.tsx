import type { ReactNode } from 'react'
import { ListRow, StatusDot } from '../../kit/index.ts'

type ConversationRowProps = {
  picture: ReactNode
  name: string
  badge?: ReactNode
  selected: boolean
  unread: boolean
  onOpen: () => void
}

export function ConversationRow({ picture, name, badge, selected, unread, onOpen }: ConversationRowProps) {
  const isUnread = unread && !selected
  return (
    <ListRow
      picture={picture}
      title={
        <span data-unread={isUnread}>
          {name}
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
      onOpen={onOpen}
    />
  )
}
