import { useEffect, useState } from 'react'
import { Button, EmptyState, icons } from '../../kit/index.ts'
import { AddApiModal } from '../../settings/add-api/index.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { useAvailableModels, useSessionStore } from '../../stores.ts'
import { cliOfMode } from './coding-clis.ts'

/** Leads someone whose prompts nothing could answer yet to a first model. */
export function FirstModel() {
  const [hasProvider, setHasProvider] = useState(true)
  const [isAddingApi, setAddingApi] = useState(false)
  const models = useAvailableModels((state) => state.models)
  const isCliChosen = useSessionStore((state) => cliOfMode(state.chatMode) !== undefined)
  const { refreshAvailableModels } = useAvailableModels.getState()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list may come from a new provider.
  useEffect(() => {
    void answerOf(tarvio.getProviders()).then((providers) => setHasProvider(providers?.length !== 0))
  }, [models])
  return (
    <>
      {!hasProvider && !isCliChosen && (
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
