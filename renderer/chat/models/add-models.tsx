import { AddApiModal } from '../../settings/add-api/index.ts'
import { useAvailableModels } from '../../stores.ts'
import { UnofferedEndpoints } from './unoffered-endpoints.tsx'

type AddModelsProps = { open: boolean; onClose: () => void }

/** The way to models that the pickers do not offer yet. */
export function AddModels({ open, onClose }: AddModelsProps) {
  const { refreshAvailableModels } = useAvailableModels.getState()
  return (
    <AddApiModal open={open} onClose={onClose} onSaved={refreshAvailableModels}>
      <UnofferedEndpoints />
    </AddApiModal>
  )
}
