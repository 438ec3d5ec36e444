/** The pages' requests about the user's own endpoints. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { classifyModelKind } from '../../window-bridge/models/model-kinds.ts'
import type { CustomApi, CustomApiAddResult, NewCustomApi } from '../../window-bridge/providers.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import type { PageCallRegistry } from '../app/page-calls.ts'
import { isOnPrivateHost, siteIconAddress } from '../app/site-icons.ts'
import { listCustomApiModels, readTyped, validateCustomApiProvider } from './custom-api-checks.ts'
import { type CustomApiProvider, type CustomApiStore, isCustomProviderType, isModelKind } from './custom-api-store.ts'
import type { ProviderManager } from './provider-manager.ts'
import { RecentModelList } from './recent-model-list.ts'

type Dependencies = {
  customApiStore: CustomApiStore
  providerManager: ProviderManager
  notifyCliConnectorStateChanged: () => void
  now: () => number
  log: (message: string) => void
}

type PageCalls = Pick<PageCallRegistry, 'answer' | 'answerWindow'>

export function answerCustomApiRequests({ answer, answerWindow }: PageCalls, services: Dependencies) {
  const { customApiStore, providerManager, now, log } = services
  // Discovery calls this object's `request` and adding its `recall`, so both must get the same
  // one. The test channel gets neither and falls back to requestModelList, which asks the endpoint
  // itself.
  const modelList = new RecentModelList(now)
  answer('tarvio:custom-api-test', (request) => validateCustomApiProvider(request))
  answer('tarvio:custom-api-discover-models', (request) => listCustomApiModels(request, modelList.request))
  answerWindow('tarvio:custom-api-add', (from, request) => addEndpoint(services, modelList, from, request))
  answer('tarvio:custom-api-list', () => customApiStore.list().map(toPublic))
  answer('tarvio:custom-api-delete', (id): Result => {
    try {
      if (!customApiStore.delete(id)) return { ok: false, error: 'Provider not found' }
    } catch (error) {
      return { ok: false, error: errorMessage(error) }
    }
    // Comes after the record is deleted: an unknown id or an error returns above, and the provider
    // then stays registered.
    providerManager.removeProvider(id)
    services.notifyCliConnectorStateChanged()
    log(`[custom-api] removed ${id}`)
    return { ok: true }
  })
}

/**
 * Reads the fields, tests the endpoint, and only then stores and registers it. Each step that
 * fails returns a result with an error text, which the page can show.
 */
async function addEndpoint(
  { customApiStore, providerManager, notifyCliConnectorStateChanged, log }: Dependencies,
  modelList: RecentModelList,
  from: AppWindow,
  request: NewCustomApi,
): Promise<CustomApiAddResult> {
  const endpoint = readRequest(request)
  if (!endpoint) return { ok: false, error: 'All fields are required' }
  const testResult = await validateCustomApiProvider(endpoint, modelList.recall)
  // `force` overrides a missing model and nothing else: a refused key or an unreachable address
  // still ends here. An OpenAI-compatible list without the model does not need it, as that test
  // passes with `modelConfirmed` false.
  if (!testResult.ok && !(testResult.failure === 'model_missing' && request.force)) {
    return { ok: false, error: testResult.message ?? 'The endpoint could not be tested', testResult }
  }
  if (from.gone) return { ok: false, error: 'The window is closed' } // and somebody else may be signed in
  const baseUrl = testResult.baseUrl ?? endpoint.baseUrl
  try {
    // Storing comes first, since it gives the id under which the provider is registered, and an
    // error in it leaves nothing registered.
    const provider = customApiStore.add({ ...endpoint, baseUrl, iconUrl: siteIconAddress(baseUrl) })
    providerManager.registerCustomApi(provider)
    notifyCliConnectorStateChanged()
    log(`[custom-api] added ${provider.name} (${provider.id}) kind=${provider.kind}`)
    return { ok: true, provider: toPublic(provider) }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

/**
 * Null when a field is empty after trimming or the provider type is unknown. An unknown `kind` is
 * no error: it is then derived from the model's id.
 */
function readRequest(request: unknown) {
  if (!isRecord(request)) return null
  const name = readTyped(request['name'])
  const baseUrl = readTyped(request['baseUrl']).replace(/\/+$/, '')
  const apiKey = readTyped(request['apiKey'])
  const modelId = readTyped(request['modelId'])
  const { providerType, kind } = request
  if (!name || !baseUrl || !apiKey || !modelId || !isCustomProviderType(providerType)) return null
  return { name, baseUrl, apiKey, modelId, providerType, kind: isModelKind(kind) ? kind : classifyModelKind(modelId) }
}

/** The key stays here, and so does the name of a private host, which an icon's address holds. */
function toPublic({ id, name, baseUrl, modelId, providerType, kind, iconUrl }: CustomApiProvider): CustomApi {
  // The fields are named one by one, so that `apiKey` and `addedAt` stay out, and so does a field
  // that the type gains later.
  return { id, name, baseUrl, modelId, providerType, kind, iconUrl: isOnPrivateHost(baseUrl) ? null : iconUrl }
}
