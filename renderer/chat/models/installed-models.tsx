/*
 * Draws a menu row for each model in the local models store. Picking a row goes through
 * modelChoice, while its remove action goes to the store, and the section vanishes when the store
 * holds none.
 */
import { icons, MenuDivider } from '../../kit/index.ts'
import { localModelMark } from '../../logos/index.ts'
import { modelChoice, useLocalModels } from '../../stores.ts'
import { localModelLabel } from './model-names.ts'
import { ChatModelRow } from './model-rows.tsx'

/** The models that Ollama has on this computer. */
export function InstalledLocalModelsSection() {
  const installed = useLocalModels((state) => state.localModels)
  const { deleteLocalModel } = useLocalModels.getState()
  if (!installed.length) return null
  return (
    <>
      <MenuDivider />
      {installed.map(({ name }) => {
        const label = localModelLabel(name)
        // The label may come from the catalog, so deletion takes the name as the store has it.
        const remove = { icon: icons.remove, label: `Delete ${label}`, onChoose: () => void deleteLocalModel(name) }
        return (
          <ChatModelRow
            key={name}
            id={name}
            icon={localModelMark(name)}
            label={label}
            action={remove}
            onPick={modelChoice.pick}
          />
        )
      })}
    </>
  )
}
