/*
 * Lists the models behind the user's own keys and endpoints, from one store list that is split in
 * two: vendor models get plain rows, and custom brands get a row with a flyout of their models.
 * Picks go straight to `modelChoice`. Removing takes two steps: a row's action puts a `Removal`
 * into the section's state, and the dialog at the end takes it from there.
 */
import { useState } from 'react'
import { Flyout, icons, MenuDivider } from '../../kit/index.ts'
import { apiProviderMark, brandMark } from '../../logos/index.ts'
import { modelChoice, useAvailableModels } from '../../stores.ts'
import {
  type Brand,
  brandsOf,
  countModels,
  type Removal,
  removalOfBrand,
  removalOfModel,
  vendorModels,
} from './endpoints.ts'
import { ChatModelRow, useChosenModel } from './model-rows.tsx'
import { RemovalDialog } from './removal-dialog.tsx'

/** What the user's own keys and endpoints serve. */
export function ApiModelsSection() {
  const available = useAvailableModels((state) => state.models)
  // One dialog serves the rows of all brands. Null means that nothing is to be removed, and
  // closing the dialog sets it back to null.
  const [removal, setRemoval] = useState<Removal | null>(null)
  // Both lists are derived at each render, so after a refresh of the store the rows follow without
  // a state of their own.
  const ofVendors = vendorModels(available)
  const brands = brandsOf(available)
  return (
    <>
      {ofVendors.length + brands.length > 0 && <MenuDivider />}
      {ofVendors.map(({ id, label, providerId }) => (
        <ChatModelRow key={id} id={id} icon={apiProviderMark(providerId)} label={label} onPick={modelChoice.pick} />
      ))}
      {brands.map((brand) => (
        <CustomBrandRow key={brand.name} brand={brand} onRemove={setRemoval} />
      ))}
      <RemovalDialog removal={removal} onClose={() => setRemoval(null)} />
    </>
  )
}

/**
 * `onRemove` asks for a removal and does not carry it out; it receives a whole brand or a single
 * model in the same form.
 */
type CustomBrandRowProps = { brand: Brand; onRemove: (removal: Removal) => void }

function CustomBrandRow({ brand, onRemove }: CustomBrandRowProps) {
  const { name, models } = brand
  const chosenModel = useChosenModel()
  // Choosing the brand's own row takes its first model. The `!` relies on a brand having at least
  // one; with an empty list the click would throw.
  const chooseFirst = () => modelChoice.pick({ chatMode: 'chat', modelId: models[0]!.id })
  return (
    <Flyout
      icon={brandMark(name)}
      label={name}
      hint={countModels(models)}
      checked={models.some(({ id }) => id === chosenModel)}
      action={{
        icon: icons.close,
        label: `Remove ${name}`,
        title: `Remove all ${name} models`,
        // Covers the brand with its models, unlike the action on the rows inside the flyout.
        onChoose: () => onRemove(removalOfBrand(brand)),
      }}
      onChoose={chooseFirst}
      heading={`${name} models`}
      width={320}
      maxHeight={360}
    >
      {models.map((model) => (
        <ChatModelRow
          key={model.id}
          id={model.id}
          label={model.label}
          action={{
            icon: icons.close,
            label: 'Remove this model',
            title: 'Remove just this model',
            // Concerns this one model; the others of the brand are not part of the removal.
            onChoose: () => onRemove(removalOfModel(model)),
          }}
          onPick={modelChoice.pick}
        />
      ))}
    </Flyout>
  )
}
