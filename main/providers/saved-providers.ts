/*
 * Reads and writes the provider records and the chosen model in a shared preferences file. Nothing
 * is cached here: each call reads the file's record again, and an update hands over only the field
 * that changes. Reading skips malformed records, while saving works on the raw list and so keeps
 * them. Keys pass through as given, since encrypting and decrypting are left to the caller.
 */
import type { ProviderType } from '../../window-bridge/providers.ts'
import { isBoolean, isRecord, isText, listOf, orAbsent, recordOf } from '../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../files/json-record-file.ts'

type SavedProvider = {
  id: string
  type: ProviderType
  models: readonly string[]
  /** In base64 when `encrypted`. */
  apiKey: string
  encrypted: boolean
}
type ReadableProvider = Pick<SavedProvider, 'id' | 'apiKey' | 'encrypted'> & { models?: string[] }

const isReadable = recordOf<ReadableProvider>({
  id: isText,
  apiKey: isText,
  encrypted: isBoolean,
  models: orAbsent(listOf(isText)),
})

/** The keys and the model choice in the account's preferences, which other services write too. */
export class SavedProviders {
  readonly #preferences: JsonRecordFile

  constructor(preferences: JsonRecordFile) {
    this.#preferences = preferences
  }

  list(): ReadableProvider[] {
    return this.#records().filter(isReadable)
  }

  save(provider: SavedProvider): void {
    const records = this.#records()
    // A known id keeps its place: with a, b and c saved, a new b replaces index 1. An unknown id
    // gives -1 and goes to the end.
    const place = records.findIndex((record) => isFor(provider.id, record))
    this.#preferences.update({
      providers: place < 0 ? [...records, provider] : records.with(place, provider),
    })
  }

  remove(id: string): void {
    // Drops every record with this id, also one that `list` would skip as malformed.
    this.#preferences.update({ providers: this.#records().filter((record) => !isFor(id, record)) })
  }

  get selectedModel(): string | null {
    const { selectedModel } = this.#preferences.read()
    return typeof selectedModel === 'string' ? selectedModel : null
  }

  set selectedModel(model: string) {
    this.#preferences.update({ selectedModel: model })
  }

  /**
   * A missing or malformed `providers` field counts as an empty list, so the next save starts a
   * new one.
   */
  #records(): unknown[] {
    const { providers } = this.#preferences.read()
    return Array.isArray(providers) ? providers : []
  }
}

function isFor(id: string, record: unknown): boolean {
  return isRecord(record) && record['id'] === id
}
