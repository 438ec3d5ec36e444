/*
 * Keeps the user's own endpoints as records in a JSON file, with each key passed through the
 * system's secret store on its way in and read back on its way out. Callers see complete endpoints
 * with a readable key, while the file holds the stored form and a flag that tells how to read it.
 * Every call reads the records anew, so the class holds no list that could differ from the file.
 */
import type { SystemHost } from '../../desktop/desktop-shell.ts'
import type { ModelKind } from '../../window-bridge/models/model-kinds.ts'
import type { CustomApi, CustomProviderType } from '../../window-bridge/providers.ts'
import { isBoolean, isNumber, isText, oneOf, orAbsent, orNull, recordOf } from '../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../files/json-record-file.ts'
import { freeId, slugOf } from '../files/record-ids.ts'
import { SecretRecords } from '../files/secret-records.ts'
import { storeSecret } from '../files/stored-secret.ts'

export const isCustomProviderType = oneOf<CustomProviderType>(
  'openai-compatible',
  'anthropic-compatible',
  'google-compatible',
)
export const isModelKind = oneOf<ModelKind>('chat', 'embedding', 'image', 'video', 'audio', 'other')

/** An endpoint that the user added, with its key. */
export type CustomApiProvider = CustomApi & { apiKey: string; addedAt: number }

/**
 * `kind` and `iconUrl` may be absent from a record; list() then fills in "chat" and null.
 */
type StoredCustomApi = Omit<CustomApiProvider, 'kind' | 'iconUrl'> & {
  kind?: ModelKind | undefined
  iconUrl?: string | null | undefined
  apiKeyEncrypted: boolean
}

/**
 * A record that fails one of these checks is left out of list() and is never taken for the same
 * model, but add() writes it back with the others.
 */
const isStoredCustomApi = recordOf<StoredCustomApi>({
  id: isText,
  name: isText,
  baseUrl: isText,
  modelId: isText,
  providerType: isCustomProviderType,
  kind: orAbsent(isModelKind),
  iconUrl: orAbsent(orNull(isText)),
  apiKey: isText,
  apiKeyEncrypted: isBoolean,
  addedAt: isNumber,
})

type Dependencies = {
  /** `custom-api-providers.json` of the account. */
  file: JsonRecordFile
  secrets: SystemHost['secrets']
  now: () => number
  log: (message: string) => void
}

export class CustomApiStore {
  readonly #dependencies: Dependencies
  readonly #records: SecretRecords

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#records = new SecretRecords('providers', 'custom API key', dependencies)
  }

  list(): CustomApiProvider[] {
    return this.#records
      .readAll()
      .filter(isStoredCustomApi)
      .map(({ apiKey, apiKeyEncrypted, ...endpoint }) => ({
        ...endpoint,
        kind: endpoint.kind ?? 'chat',
        iconUrl: endpoint.iconUrl ?? null,
        apiKey: this.#records.readSecret(apiKey, apiKeyEncrypted),
      }))
  }

  /** A model that is saved again with a new key keeps its id; the old key would else be tried first for ever. */
  add(endpoint: Omit<CustomApiProvider, 'id' | 'addedAt'>): CustomApiProvider {
    const records = this.#records.readAll()
    const addedAt = this.#dependencies.now()
    const place = records.findIndex((record) => isStoredCustomApi(record) && isSameModel(record, endpoint))
    // The name "My LLM!" gives "custom-api:my-llm" and a suffix; the existing records are passed
    // along so that the id can differ from theirs.
    const id =
      place < 0
        ? freeId(`custom-api:${slugOf(endpoint.name) || 'provider'}`, addedAt, records)
        : (records[place] as StoredCustomApi).id

    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, endpoint.apiKey)
    // `apiKey` must stand after the spread: `endpoint` holds the readable key, which would else be
    // written to the file.
    const record = { id, ...endpoint, apiKey: stored, apiKeyEncrypted: encrypted, addedAt }
    // A replaced record keeps its position, so the order of the list does not change.
    this.#records.write(place < 0 ? [...records, record] : records.with(place, record))
    return { id, ...endpoint, addedAt }
  }

  /** False when there is no endpoint with that id. */
  delete(id: string): boolean {
    return this.#records.delete(id)
  }
}

/**
 * The key is left out on purpose, as a new key must find the old record. Addresses are compared
 * letter by letter, so a final slash has to be removed beforehand.
 */
function isSameModel(stored: StoredCustomApi, added: Pick<CustomApi, 'name' | 'baseUrl' | 'providerType' | 'modelId'>) {
  return (
    stored.name === added.name &&
    stored.baseUrl === added.baseUrl &&
    stored.providerType === added.providerType &&
    stored.modelId === added.modelId
  )
}
