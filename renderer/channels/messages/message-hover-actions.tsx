/*
 * Offers the actions for a message: a quick thumbs-up, a palette of further emojis, reply and
 * copy. It holds no reactions itself: the chosen emoji goes to onReact, and whether the thumb is
 * filled comes back through userHasThumbsUp.
 */
import { CopyButton, IconButton, icons, Popover, usePopUp } from '../../kit/index.ts'

/** How the user is named among those who reacted. */
export const CURRENT_REACTOR = 'You'
/**
 * Also the key under which the message group looks up whether the user has reacted, so the button
 * and the lookup must share it.
 */
export const QUICK_REACTION = '👍'
/**
 * Each string is sent on as the reaction's key and must be unique here. The heart carries a
 * variation selector; without it, it would count as another emoji.
 */
const EMOJI_PALETTE = [QUICK_REACTION, '\u2764\uFE0F', '😂', '🎉', '😮', '😢', '🔥', '👀']

type MessageHoverActionsProps = {
  /** Of the message that is copied. */
  text: string
  userHasThumbsUp: boolean
  onReact: (emoji: string) => void
  onReply: () => void
}

/** Floats over a group of messages that is pointed at or has the focus. */
export function MessageHoverActions({ text, userHasThumbsUp, onReact, onReply }: MessageHoverActionsProps) {
  const { trigger, popUp } = usePopUp('dialog')
  // For the palette, which has to close after a choice; the thumbs-up button calls onReact
  // directly.
  const choose = (emoji: string) => {
    onReact(emoji)
    popUp.onClose()
  }
  return (
    <div className="message-actions" data-open={popUp.open}>
      <IconButton
        place="row"
        icon={icons.good}
        label="React with thumbs up"
        weight={userHasThumbsUp ? 'fill' : 'regular'}
        aria-pressed={userHasThumbsUp}
        onClick={() => onReact(QUICK_REACTION)}
      />
      <IconButton place="row" icon={icons.react} label="Add reaction" {...trigger} />
      <Popover {...popUp} label="Reactions" place={{ side: 'below', align: 'end', gap: 4 }}>
        <div className="reaction-palette">
          {EMOJI_PALETTE.map((emoji) => (
            <button key={emoji} type="button" aria-label={`React with ${emoji}`} onClick={() => choose(emoji)}>
              {emoji}
            </button>
          ))}
        </div>
      </Popover>
      <IconButton place="row" icon={icons.reply} label="Reply" onClick={onReply} />
      <CopyButton text={text} name="Copy message" place="row" />
      <IconButton place="row" icon={icons.more} label="More" disabled />
    </div>
  )
}
