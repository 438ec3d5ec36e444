/** The small controls that the cards of skills and of agents share. */
import { type MouseEventHandler, useState } from 'react'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import { Button, type ButtonProps, IconButton, icons, Spinner } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { formatCount } from './plugin-texts.ts'

/** Says what is done, and under the pointer or the focus what a press would do. */
export function DoneButton(
  props: { done: string; next: string; title?: string; onClick: MouseEventHandler } & ButtonProps,
) {
  // `kind` is taken out because it applies only while the next action is shown. The rest is spread
  // last, so a handler for pointer or focus passed by the caller would replace the one here.
  const { done, next, kind, ...rest } = props
  const [isPointedAt, setPointedAt] = useState(false)
  const [isFocused, setFocused] = useState(false)
  // Two flags, since the pointer can leave while the keyboard's focus stays, and the other way
  // round.
  const isNext = isPointedAt || isFocused
  // A press with the mouse gives focus too; asking for `:focus-visible` keeps the button from
  // showing the next action after the pointer has gone.
  return (
    <Button
      size="small"
      kind={isNext ? kind : 'secondary'}
      onPointerEnter={() => setPointedAt(true)}
      onPointerLeave={() => setPointedAt(false)}
      onFocus={({ currentTarget }) => setFocused(currentTarget.matches(':focus-visible'))}
      onBlur={() => setFocused(false)}
      {...rest}
    >
      {isNext ? next : done}
    </Button>
  )
}

export function Working({ children }: { children: string }) {
  return (
    <span className="catalog-working" role="status">
      <Spinner size={12} />
      {children}
    </span>
  )
}

/** Skills and agents are liked alike, each by its id. */
export function LikeButton({ itemId }: { itemId: string }) {
  // An item without an entry counts as not liked, with 0 likes. The fallback stands outside the
  // selector, which would otherwise return a new object each time and seem changed.
  const { liked, count } = useSessionStore((state) => state.likes[itemId]) ?? { liked: false, count: 0 }
  // Read without subscribing: only this item's likes need to draw the button again.
  const { toggleLike } = useSessionStore.getState()
  return (
    <Button
      kind="quiet"
      size="small"
      title={`${liked ? 'Unlike' : 'Like'} (Tarvio community)`}
      aria-label={`${formatCount(count)} likes`}
      aria-pressed={liked}
      onClick={() => void toggleLike(itemId)}
    >
      <icons.like size={13} weight={liked ? 'fill' : 'regular'} />
      {formatCount(count)}
    </Button>
  )
}

export function SourceButton({ address }: { address: string }) {
  return (
    <IconButton
      place="row"
      icon={icons.gitHub}
      label="View source on GitHub"
      onClick={() => withoutWaiting(tarvio.openExternal(address))}
    />
  )
}
