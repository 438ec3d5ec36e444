/*
 * Draws a prompt of the user, which can be edited in place and sent again, and arrows between its
 * versions. UserMessage switches between text and editor; the editor reports back through onCancel
 * and onResent. Unsent text lives in a map outside the components, so an editor that was unmounted
 * opens again with it. Changes to the conversation go through the session store, and are held back
 * while the active tab is busy.
 */
import { motion } from 'motion/react'
import { type KeyboardEvent, memo, useRef, useState } from 'react'
import { appearances, Button, IconButton, icons, useOpenThing } from '../../kit/index.ts'
import { isActiveTabBusy } from '../../state/session-selectors.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { useSessionStore } from '../../stores.ts'
import { hasRightToLeft } from '../right-to-left.ts'
import { TextWithMentions } from './mention.tsx'
import { stripMentionsTrailer } from './mentions.ts'
import { versionsOf } from './message-versions.ts'
import { SentContexts } from './sent-contexts.tsx'
import './user-message.css'

/** By message. A changed text stays here while its tab is left, or the message far out of view. */
const unsentEdits = new Map<string, string>()

type UserMessageProps = {
  message: TabMessage
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
}

export const UserMessage = memo(({ message, skipMotion }: UserMessageProps) => {
  // How editing began or ended decides the focus: "begun" puts it into the field, "cancelled"
  // gives it back to the edit button. "goes-on" is an edit found again on mounting, which must not
  // pull the focus away from where the user is now.
  const [editing, setEditing] = useState<'no' | 'begun' | 'cancelled' | 'goes-on'>(() =>
    unsentEdits.has(message.id) ? 'goes-on' : 'no',
  )
  const isEditing = editing === 'begun' || editing === 'goes-on'
  const text = stripMentionsTrailer(message.content)
  return (
    <motion.div className="sent" {...appearances.message} initial={skipMotion ? false : appearances.message.initial}>
      <div className="sent-row">
        {!isEditing && (
          <IconButton
            place="header"
            icon={icons.edit}
            label="Edit message"
            autoFocus={editing === 'cancelled'}
            onClick={() => setEditing('begun')}
          />
        )}
        <div className="sent-bubble" data-editing={isEditing}>
          <SentContexts message={message} />
          {isEditing ? (
            <MessageEditor
              message={message}
              takesFocus={editing === 'begun'}
              onCancel={() => setEditing('cancelled')}
              onResent={() => setEditing('no')}
            />
          ) : (
            text && <SentText text={text} />
          )}
        </div>
      </div>
      {!isEditing && <VersionArrows message={message} />}
    </motion.div>
  )
})

function SentText({ text }: { text: string }) {
  return (
    <p dir="auto" data-right-to-left={hasRightToLeft(text)}>
      <TextWithMentions text={text} />
    </p>
  )
}

type MessageEditorProps = {
  message: TabMessage
  takesFocus: boolean
  onCancel: () => void
  onResent: () => void
}

function MessageEditor({ message, takesFocus, onCancel, onResent }: MessageEditorProps) {
  // An emptied draft is kept as well, since ?? passes over only a missing entry, not an empty
  // text.
  const [text, setText] = useState(unsentEdits.get(message.id) ?? message.content)
  const isTabBusy = useSessionStore(isActiveTabBusy)
  const editor = useRef<HTMLDivElement>(null)
  const cancel = () => {
    unsentEdits.delete(message.id)
    onCancel()
  }
  // Escape counts when it comes from within the editor; before the element is mounted, from
  // nowhere.
  const hearsEscapeFrom = (target: Element) => editor.current?.contains(target) ?? false
  useOpenThing(true, { element: () => editor.current, onEscape: cancel, hearsEscapeFrom })

  const write = (written: string) => {
    setText(written)
    // The state draws the field, but is lost on unmounting; the map is what a later mount reads.
    unsentEdits.set(message.id, written)
  }
  const save = () => {
    // Enter gets here even while the button is disabled. The draft stays, to be sent later.
    if (isTabBusy) return
    const edited = text.trim()
    // A blank or unchanged text would start a new answer for nothing, so it closes the editor like
    // Cancel.
    if (!edited || edited === message.content) return cancel()
    // A draft left in the map would open the editor again the next time this message is mounted.
    unsentEdits.delete(message.id)
    useSessionStore.getState().editAndResend(message.id, edited)
    onResent()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // With Shift, Enter makes a new line; during composition it confirms the characters of an
    // input method. Neither may send.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    save()
  }
  return (
    <div className="sent-editor" ref={editor}>
      <textarea
        ref={takesFocus ? writeOn : undefined}
        aria-label="Edit message"
        rows={1}
        value={text}
        onChange={(event) => write(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div>
        <Button size="small" onClick={cancel}>
          Cancel
        </Button>
        <Button size="small" kind="primary" disabled={isTabBusy} onClick={save}>
          Save & Resend
        </Button>
      </div>
    </div>
  )
}

/** The user has just asked to write there. */
function writeOn(field: HTMLTextAreaElement | null) {
  // As a ref this is called with the field on mounting and with null on unmounting. It must stay
  // outside the component: a function made anew on each render would be called again each time,
  // and throw the cursor to the end while the user writes.
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}

function VersionArrows({ message }: { message: TabMessage }) {
  // shown counts from zero: the second of three versions is 1, reads "2/3" and leaves both arrows
  // enabled.
  const { shown, count } = versionsOf(message)
  const isTabBusy = useSessionStore(isActiveTabBusy)
  // A message that was never changed has nothing to switch between.
  if (count < 2) return null
  const show = (index: number) => useSessionStore.getState().switchBranch(message.id, index)
  return (
    <div className="sent-versions">
      <IconButton
        place="header"
        icon={icons.back}
        label="Previous version"
        disabled={isTabBusy || shown === 0}
        onClick={() => show(shown - 1)}
      />
      {shown + 1}/{count}
      <IconButton
        place="header"
        icon={icons.closed}
        label="Next version"
        disabled={isTabBusy || shown === count - 1}
        onClick={() => show(shown + 1)}
      />
    </div>
  )
}

/** A prompt that waits until the running one has ended. */
export function QueuedMessage({ content }: { content: string }) {
  // Neither edit button nor arrows here: a waiting prompt is given as text alone, without a
  // message whose id they would need.
  return (
    <motion.div className="sent-row" {...appearances.queuedMessage}>
      <div className="sent-bubble" data-queued="true">
        <SentText text={stripMentionsTrailer(content)} />
      </div>
    </motion.div>
  )
}
