/*
 * Checks how custom endpoints are grouped into brands, found when the picker does not offer them,
 * and removed. Both tests share four endpoints in two shapes: as they are stored, and as the
 * available models made from them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import type { AvailableModel } from '../../state/available-models.ts'
import { brandsOf, removalOfBrand, removalOfModel, removeEndpoints, unofferedBrands } from './endpoints.ts'

/**
 * The id joins name and model, so two names can serve the same model and still be told apart.
 */
const endpoint = (name: string, modelId: string, kind: CustomApi['kind'] = 'chat'): CustomApi => ({
  ...{ id: `custom-api:${name}-${modelId}`, name, modelId, kind },
  ...{ baseUrl: 'https://example.com/v1', providerType: 'openai-compatible', iconUrl: null },
})

const stored = [endpoint('Groq', 'a'), endpoint('Home', 'z'), endpoint('Groq', 'b'), endpoint('Groq', 'e', 'embedding')]
const listed = stored.map(
  ({ id: providerId, name: provider, modelId: id, kind }): AvailableModel => ({
    ...{ id, providerId, provider, kind },
    ...{ label: id.toUpperCase(), badge: '', isRefused: false },
  }),
)

test('a brand is removed with the endpoints that the picker hides, or their key would stay', async () => {
  // The embedding endpoint is filtered out here, which leaves Groq with two models of its three
  // endpoints.
  const [groq, home] = brandsOf(listed)
  assert.deepEqual([groq!.name, groq!.models.map(({ id }) => id), home!.name], ['Groq', ['b', 'a'], 'Home'])

  const removed: string[] = []
  const bridge = {
    customApiList: async () => stored,
    async customApiDelete(id: string) {
      removed.push(id)
      return { ok: true as const }
    },
  }
  await removeEndpoints(bridge, removalOfModel(home!.models[0]!))
  await removeEndpoints(bridge, removalOfBrand(groq!))
  // Groq-e goes too, because removalOfBrand matches the stored name and not the listed models. The
  // order is that of the stored list, so a comes before b.
  assert.deepEqual(removed, ['custom-api:Home-z', 'custom-api:Groq-a', 'custom-api:Groq-b', 'custom-api:Groq-e'])
  assert.match(removalOfBrand(groq!).loss, /all 2 Groq models and/)
})

test('what the picker does not list can still be found, or its key would stay as well', () => {
  const others = [endpoint('Voyage', 'e', 'embedding'), endpoint('Voyage', 'f', 'embedding'), endpoint('Twin', 'a')]
  const found = unofferedBrands([...stored, ...others], listed)
  assert.deepEqual(
    found.map(({ name, models }) => [name, models.length]),
    [
      ['Voyage', 2],
      ['Twin', 1], // its only model is offered under another name
    ],
  )
})
