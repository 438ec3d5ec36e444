/** What all media services work with: who serves a kind, how it is asked and where files go. */
import { normalizeModelIdForLookup } from '../../window-bridge/models/model-ids.ts'
import { classifyModelKind } from '../../window-bridge/models/model-kinds.ts'
import { isText } from '../../window-bridge/shapes.ts'
import { isCustomEndpoint } from '../providers/provider-entry.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'
import type { MediaFiles } from './media-files.ts'
import { GOOGLE_MODELS, type MediaKind, OPENAI_MODELS, pickMediaModel } from './media-models.ts'
import { findMediaProvider, type MediaOrder, type MediaProviderSelection } from './media-providers.ts'
import { type CallFailure, type MediaCalls, recordsIn, SHORT_TIMEOUT_MS } from './media-request.ts'
import type { MediaFailure, MediaResult } from './media-result.ts'

/** What is made is paid for, also when it can't be saved. */
const MADE_AS_FILES: MediaKind[] = ['image', 'edit', 'speech', 'video']
const NO_ROOM = 'The disk is full, so nothing was ordered.'

const draws = (id: string) => classifyModelKind(id) === 'image'
/** Where none of the known families is left. */
const NEWER_MODELS: Partial<Record<MediaKind, (id: string) => boolean>> = {
  image: draws,
  edit: draws,
  transcription: (id) => /^gemini-[\d.]+-flash(-preview)?$/.test(id),
}

type Dependencies = {
  providerManager: Pick<ProviderManager, 'listProviders'>
  calls: MediaCalls
  files: MediaFiles
  userDataRoot: () => string
  clock: MediaClock
}

/** Some services work for minutes, and are asked now and then. */
export type MediaClock = { now(): number; wait(milliseconds: number): Promise<unknown> }

type Job<Success> = {
  kind: MediaKind
  /** The model that somebody has named. */
  model?: string | undefined
  /** For a user without a fitting key. */
  nobody: string
  run: (selection: MediaOrder) => Promise<Success | CallFailure>
}

export class MediaWork {
  readonly #dependencies: Dependencies
  readonly calls: MediaCalls
  readonly files: MediaFiles
  readonly clock: MediaClock

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.calls = dependencies.calls
    this.files = dependencies.files
    this.clock = dependencies.clock
  }

  /** Else nobody waits for the order any more. */
  isOfThisAccount({ userDataRoot }: MediaOrder): boolean {
    return userDataRoot === this.#dependencies.userDataRoot()
  }

  find(kind: MediaKind, model?: string): MediaProviderSelection | null {
    return findMediaProvider(kind, this.#dependencies.providerManager.listProviders(), model)
  }

  /**
   * Services give up their models, also those that are asked when nobody has named one. Then the service's own list says what
   * it has instead.
   */
  async run<Success extends object>({ kind, model, nobody, run }: Job<Success>): Promise<MediaResult<Success>> {
    const found = this.find(kind, model)
    if (!found) return { error: nobody, code: 'no_provider' }
    const selection = { ...found, userDataRoot: this.#dependencies.userDataRoot() }
    if (MADE_AS_FILES.includes(kind) && !(await this.files.hasRoom(selection))) return { error: NO_ROOM, code: 'other' }
    const result = await run(selection)
    if (!isUnknownModel(result) || model?.trim() || this.#isChosen(selection) || kind === 'embedding') {
      return withoutMark(result)
    }
    const current = await this.#findCurrentModel(kind, selection)
    return withoutMark(current ? await run({ ...selection, model: current }) : result)
  }

  /** Whether the user has added this very model, and not only a key that opens it. */
  #isChosen({ providerId, model }: MediaProviderSelection): boolean {
    const provider = this.#dependencies.providerManager.listProviders().find(({ id }) => id === providerId)
    return isCustomEndpoint(providerId) && !!provider?.models.some((id) => normalizeModelIdForLookup(id) === model)
  }

  async #findCurrentModel(kind: MediaKind, selection: MediaProviderSelection): Promise<string | null> {
    const { strategy, model } = selection
    const isGoogle = strategy === 'google'
    const request = { path: isGoogle ? '/models?pageSize=1000' : '/models', timeoutMs: SHORT_TIMEOUT_MS }
    const wording = { unreachable: '', rejected: '', limited: '', failed: () => '' }
    const answer = await this.calls.ask(selection, request, wording)
    if ('error' in answer) return null
    const ids = recordsIn(isGoogle ? answer.body.models : answer.body.data)
      .map(({ id, name }) => (isGoogle ? name : id))
      .filter(isText)
      .map((id) => (isGoogle ? id.replace(/^models\//, '') : id))
      .filter((id) => id !== model)
    const choices: Partial<Record<MediaKind, { test: (id: string) => boolean }>> = isGoogle
      ? GOOGLE_MODELS
      : OPENAI_MODELS
    const { test = () => false } = choices[kind] ?? {}
    const isAble = NEWER_MODELS[kind] ?? (() => false)
    return pickMediaModel(undefined, ids, test, pickMediaModel(undefined, ids, isAble, '')) || null
  }
}

export function isUnknownModel(result: object): result is CallFailure {
  return 'isUnknownModel' in result && result.isUnknownModel === true
}

function withoutMark<Success extends object>(result: Success | CallFailure): Success | MediaFailure {
  if (!('isUnknownModel' in result)) return result
  const { isUnknownModel: _, ...failure } = result
  return failure as MediaFailure
}
