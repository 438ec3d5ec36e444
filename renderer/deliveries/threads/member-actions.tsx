/*
 * Draws the buttons below one delivery and runs what they stand for. `MemberActions` chooses them
 * by the sender and the mode of the inbox, and binds each to an action of the inbox store or the
 * writing store. `DeliveryActionButton` then goes by what its handler returns: for a promise it
 * shows that it is busy until that settles, otherwise it stays as it is.
 */
import { useState } from 'react'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { Button, type IconDrawing, icons } from '../../kit/index.ts'
import { useInbox, useInboxStore, useWritingStore } from '../inbox-context.ts'

/** What can be done with one delivery. A message of the user can only be deleted. */
export function MemberActions({ member }: { member: DeliveryRecord }) {
  const mode = useInbox((state) => state.mode)
  // Actions are read from the store when this renders; only `mode` above is followed as state.
  const { dismiss, archive, restore, askToDelete } = useInboxStore().getState()
  const { reply, forward } = useWritingStore().getState()
  const isOfAgent = member.sender !== 'user'
  return (
    <div className="thread-member-actions">
      {isOfAgent && <DeliveryActionButton label="Reply" icon={icons.reply} onClick={() => reply(member)} />}
      {isOfAgent && <DeliveryActionButton label="Forward" icon={icons.forward} onClick={() => forward(member)} />}
      {isOfAgent && mode === 'inbox' && (
        <DeliveryActionButton label="Dismiss" icon={icons.close} onClick={() => dismiss(member)} />
      )}
      {isOfAgent &&
        (mode === 'history' ? (
          <DeliveryActionButton label="Restore" icon={icons.restore} onClick={() => restore(member.id)} />
        ) : (
          <DeliveryActionButton label="Archive" icon={icons.archive} onClick={() => archive(member.id)} />
        ))}
      <DeliveryActionButton label="Delete" icon={icons.remove} onClick={() => askToDelete(member)} danger />
    </div>
  )
}

type DeliveryActionButtonProps = {
  label: string
  icon: IconDrawing
  /**
   * Return the promise of the action here, or the button can't know that there is something to
   * wait for.
   */
  onClick: () => void | Promise<void>
  danger?: boolean
}

/** Shows that it waits for the main process. */
function DeliveryActionButton({ label, icon, onClick, danger = false }: DeliveryActionButtonProps) {
  const [busy, setBusy] = useState(false)
  const act = async () => {
    const acting = onClick()
    // Nothing was returned, so there is nothing to wait for and the busy mark never appears.
    if (!acting) return
    // While it is busy, `Button` also refuses presses, so the same action isn't started twice.
    setBusy(true)
    await acting
    setBusy(false)
  }
  return (
    <Button
      kind={danger ? 'quiet-danger' : 'quiet'}
      size="small"
      icon={icon}
      busy={busy && '…'}
      onClick={() => void act()}
    >
      {label}
    </Button>
  )
}
