/*
 * Asks for confirmation while a removal is set, then deletes its endpoints and reloads the
 * available models.
 */
import { ConfirmDialog } from '../../kit/index.ts'
import { useAvailableModels } from '../../stores.ts'
import { type Removal, removeEndpoints } from './endpoints.ts'

type RemovalDialogProps = { removal: Removal | null; onClose: () => void }

/** Asks before keys are deleted. What cannot be removed stays in the lists. */
export function RemovalDialog({ removal, onClose }: RemovalDialogProps) {
  const remove = async (confirmed: Removal) => {
    // Closing comes first, so the dialog does not stay open during the deletion. The refresh waits
    // for the deletion, or it could still list the removed endpoints.
    onClose()
    await removeEndpoints(tarvio, confirmed)
    await useAvailableModels.getState().refreshAvailableModels()
  }
  return (
    <ConfirmDialog
      open={removal !== null}
      title={removal?.question ?? ''}
      verb="Remove"
      onConfirm={() => removal && void remove(removal)}
      onCancel={onClose}
    >
      {removal?.loss}
    </ConfirmDialog>
  )
}
