/*
 * Draws the two signs of where the next text goes: a pill with the agent or channel, and a bar
 * with the message being answered. Both read the composer's copy of the team's state. Their
 * buttons change the team's own store, and the composer follows it, which takes the sign away.
 */
import { Button, IconButton, icons, OneLine } from '../../kit/index.ts'
import { useComposer } from '../../stores.ts'
import { MENTION_PREFIX } from './mentions.ts'

/** Stands before the text while that does not go to the main chat. */
export function DestinationPill() {
  const { pillKind, pillName } = useComposer((state) => state.pill)
  // Read without subscribing, because the action stays the same for the life of the store.
  const { clearDestination } = useComposer.getState()
  if (!pillKind) return null
  const destination = MENTION_PREFIX[pillKind] + pillName
  return (
    <div className="composer-destination">
      <Button
        kind="accent"
        title={`Sending to ${destination} — click to clear`}
        onMouseDown={(event) => event.preventDefault()}
        onClick={clearDestination}
      >
        <OneLine>{destination}</OneLine>
        <icons.close size={10} weight="bold" />
      </Button>
    </div>
  )
}

export function ReplyBar() {
  const replyingTo = useComposer((state) => state.replyingTo)
  const { cancelReply } = useComposer.getState()
  // Null means that no message is being answered, and then the bar takes no room.
  if (!replyingTo) return null
  const { senderName, preview } = replyingTo
  return (
    <div className="composer-reply">
      <OneLine>
        Replying to <b>{senderName}</b>: {preview}
      </OneLine>
      <IconButton place="mark" icon={icons.close} label="Cancel reply" onClick={cancelReply} />
    </div>
  )
}
