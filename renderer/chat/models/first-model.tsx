import { useEffect, useState } from 'react'
import { classifyModelKind, isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import { Button, EmptyState, icons } from '../../kit/index.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { useAvailableModels, useSessionStore } from '../../stores.ts'
import { AddModels } from './add-models.tsx'
import { cliOfMode } from './coding-clis.ts'

/** Leads someone whose prompts nothing could answer yet to a first model, and opens the card so that they see it. */
export function FirstModel() {
  const [hasChatModel, setHasChatModel] = useState(true)
  const [isAddingApi, setAddingApi] = useState(false)
  const models = useAvailableModels((state) => state.models)
  const isCliChosen = useSessionStore((state) => cliOfMode(state.chatMode) !== undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list may come from a new provider.
  useEffect(() => {
    void answerOf(tarvio.getAvailableModels()).then((served) => {
      setHasChatModel(served?.some(({ model }) => isChatPickerKind(classifyModelKind(model))) ?? true)
    })
  }, [models])
  const isMissing = !hasChatModel && !isCliChosen
  useEffect(() => {
    const { isExpanded, toggleExpanded } = useSessionStore.getState()
    if (isMissing && !isExpanded) toggleExpanded()
  }, [isMissing])
  return (
    <>
      {isMissing && (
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
      <AddModels open={isAddingApi} onClose={() => setAddingApi(false)} />
    </>
  )
}
