/*
 * Wraps the dialog for adding an API, puts the endpoints that are not offered yet inside it, and
 * brings the model list up to date after a save.
 */
import { AddApiModal } from '../../settings/add-api/index.ts'
import { useAvailableModels } from '../../stores.ts'
import { UnofferedEndpoints } from './unoffered-endpoints.tsx'

type AddModelsProps = { open: boolean; onClose: () => void; onAdded?: () => void }

/** The way to models that the pickers do not offer yet. */
export function AddModels({ open, onClose, onAdded }: AddModelsProps) {
  // The refresh is awaited first, so `onAdded` runs when the store has been asked anew; if the
  // refresh fails, `onAdded` is not called.
  const showAdded = async () => {
    await useAvailableModels.getState().refreshAvailableModels()
    onAdded?.()
  }
  return (
    <AddApiModal open={open} onClose={onClose} onSaved={showAdded}>
      <UnofferedEndpoints />
    </AddApiModal>
  )
}
