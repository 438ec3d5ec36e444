import { useEffect, useState } from 'react'
import { Button, EmptyState, icons } from '../../kit/index.ts'
import { AddApiModal } from '../../settings/add-api/index.ts'
import { useAvailableModels, useSessionStore } from '../../stores.ts'
import { isBackendChosen } from './model-choice.ts'

/** Leads someone whose prompts nothing could answer yet to a first model. */
export function FirstModel() {
  const [isChecked, setChecked] = useState(false)
  const [isAddingApi, setAddingApi] = useState(false)
  const hasModel = useAvailableModels((state) => state.models.length > 0)
  const isChosen = useSessionStore(isBackendChosen)
  const { refreshAvailableModels } = useAvailableModels.getState()
  useEffect(() => void refreshAvailableModels().then(() => setChecked(true)), [refreshAvailableModels])
  return (
    <>
      {isChecked && !hasModel && !isChosen && (
        <EmptyState
          icon={icons.model}
          title="Connect a model to start"
          hint="Paste an API key: Tarvio finds the provider and its models."
          action={
            <Button kind="primary" onClick={() => setAddingApi(true)}>
              Add API
            </Button>
          }
        />
      )}
      <AddApiModal open={isAddingApi} onClose={() => setAddingApi(false)} onSaved={refreshAvailableModels} />
    </>
  )
}
