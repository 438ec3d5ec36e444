import { Button, Checkbox, ScrollArea } from '../../kit/index.ts'
import { type AddApiStore, nonChatCount, visibleModels } from './add-api.ts'
import { NameField } from './connect-fields.tsx'

export function ModelChoice({ useAddApi }: { useAddApi: AddApiStore }) {
  const state = useAddApi()
  const { name, asksForBrand, selectedModels, showAllModels, edit, selectModels, toggleModel, showModels } = state
  const others = nonChatCount(state)
  const visible = visibleModels(state)
  const selected = new Set(selectedModels)
  return (
    <>
      <div className="add-api-selection">
        <Button kind="text" onClick={() => selectModels(visible)}>
          Select all
        </Button>
        <Button kind="text" onClick={() => selectModels([])}>
          Select none
        </Button>
        {others > 0 && (
          <Button kind="text" onClick={() => showModels(!showAllModels)}>
            {showAllModels ? 'Hide non-chat models' : `Show ${others} more (embeddings, TTS, etc.)`}
          </Button>
        )}
      </div>
      <ScrollArea className="add-api-models">
        {visible.map((id) => (
          <Checkbox key={id} checked={selected.has(id)} onChange={() => toggleModel(id)} label={id} />
        ))}
      </ScrollArea>
      {asksForBrand && <NameField label="Brand name" name={name} onChange={(typed) => edit({ name: typed })} />}
    </>
  )
}
