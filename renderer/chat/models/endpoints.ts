/** The models of the user's own keys and endpoints, as the picker groups them. */
import { isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import type { ModelsBridge } from '../../../window-bridge/models-bridge.ts'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { IS_MAC } from '../../is-mac.ts'
import type { AvailableModel } from '../../state/available-models.ts'
import { compareModels } from '../../state/model-order.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'

/** The endpoints that were saved under one name. Each serves one model. */
export type Brand = { name: string; models: AvailableModel[] }

/** Those of the vendors whose keys the user saved. */
export function vendorModels(available: readonly AvailableModel[]): AvailableModel[] {
  return available.filter(({ providerId }) => providerId.startsWith('user-'))
}

/** In the order in which their first models are listed. */
export function brandsOf(available: readonly AvailableModel[]): Brand[] {
  const shown = available.filter(
    ({ providerId, kind }) => providerId.startsWith('custom-api:') && isChatPickerKind(kind),
  )
  const brands = Map.groupBy(shown, ({ provider }) => provider || 'Custom')
  return Array.from(brands, ([name, models]) => ({
    name,
    models: models.toSorted((one, other) => compareModels(one.id, other.id)),
  }))
}

/** The names under which no chat model is offered, such as those of embedding models. */
export function unofferedBrands(stored: readonly CustomApi[], available: readonly AvailableModel[]) {
  const offered = new Set(brandsOf(available).map(({ name }) => name))
  const others = stored.filter(({ name }) => !offered.has(name))
  return Array.from(
    Map.groupBy(others, ({ name }) => name),
    ([name, models]) => ({ name, models }),
  )
}

export function countModels({ length }: readonly unknown[]): string {
  return `${length} ${length === 1 ? 'model' : 'models'}`
}

const KEY_STORE = IS_MAC ? 'the keychain' : 'this computer'

/** What the user is asked about before it goes. */
export type Removal = { question: string; loss: string; isRemoved: (endpoint: CustomApi) => boolean }

export function removalOfModel({ label, providerId }: AvailableModel): Removal {
  return {
    question: `Remove "${label}"?`,
    loss: `This disconnects the API and deletes its key from ${KEY_STORE}. You'll need to paste the key again to reconnect.`,
    isRemoved: ({ id }) => id === providerId,
  }
}

/** Also endpoints of that name which the picker does not show, or their key would stay for ever. */
export function removalOfBrand({ name, models }: { name: string; models: readonly unknown[] }): Removal {
  const connected = `${models.length} ${name} ${models.length === 1 ? 'model' : 'models'}`
  return {
    question: `Remove "${name}"?`,
    loss: `This disconnects all ${connected} and deletes the key from ${KEY_STORE}. You'll need to paste it again to reconnect.`,
    isRemoved: (endpoint) => endpoint.name === name,
  }
}

/** What cannot be removed stays listed. */
export async function removeEndpoints(
  bridge: Pick<ModelsBridge, 'customApiList' | 'customApiDelete'>,
  { isRemoved }: Removal,
): Promise<void> {
  const endpoints = (await answerOf(bridge.customApiList())) ?? []
  for (const { id } of endpoints.filter(isRemoved)) await answerOf(bridge.customApiDelete(id))
}
