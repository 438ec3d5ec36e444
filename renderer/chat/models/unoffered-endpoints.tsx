/*
 * Lists the stored endpoints whose models are missing from the available ones, grouped by brand,
 * each with a button to remove it. The button only sets the removal, which opens the dialog; the
 * deletion happens there. The dialog then refreshes the available models, and that new list makes
 * the effect here read the stored endpoints again.
 */
import { useEffect, useState } from 'react'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { Button, SectionHeading, SettingsRow } from '../../kit/index.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { useAvailableModels } from '../../stores.ts'
import { countModels, type Removal, removalOfBrand, unofferedBrands } from './endpoints.ts'
import { RemovalDialog } from './removal-dialog.tsx'

/** The endpoints that have no row in the model picker. Without this list, nobody could remove their keys. */
export function UnofferedEndpoints() {
  const available = useAvailableModels((state) => state.models)
  const [stored, setStored] = useState<CustomApi[]>([])
  const [removal, setRemoval] = useState<Removal | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list of models is new after every removal.
  useEffect(() => {
    // A failed read gives nothing to store, so the last known endpoints stay. An empty list is
    // still an array, passes the check and clears the section.
    void answerOf(tarvio.customApiList()).then((endpoints) => endpoints && setStored(endpoints))
  }, [available])
  // With no brand left over, the section and its heading are not rendered, but the dialog stays
  // mounted.
  const brands = unofferedBrands(stored, available)
  return (
    <>
      {brands.length > 0 && (
        <section>
          <SectionHeading title="Also connected" description="The model picker has no models of these." />
          {brands.map((brand) => (
            <SettingsRow
              key={brand.name}
              label={brand.name}
              description={countModels(brand.models)}
              control={
                <Button
                  kind="danger"
                  size="small"
                  aria-label={`Remove ${brand.name}`}
                  onClick={() => setRemoval(removalOfBrand(brand))}
                >
                  Remove
                </Button>
              }
            />
          ))}
        </section>
      )}
      <RemovalDialog removal={removal} onClose={() => setRemoval(null)} />
    </>
  )
}
