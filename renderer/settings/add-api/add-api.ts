/** The way from a pasted key to models that chats can use. */
import { create } from 'zustand'
import { classifyModelKind, isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import type { ModelsBridge } from '../../../window-bridge/models-bridge.ts'
import type {
  CustomApi,
  CustomApiAddResult,
  CustomApiDiscovery,
  CustomApiTestResult,
} from '../../../window-bridge/providers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { compareModels } from '../../state/model-order.ts'
import { detectFromKey, plainKey } from './detect-from-key.ts'

/** What the user types and sets. */
export type ApiFields = CustomApiDiscovery & {
  name: string
  /** The address and the style are the user's own, whatever the key tells. */
  isAdvanced: boolean
}

type AddApiState = ApiFields & {
  stage: 'connect' | 'pick'
  busy: 'idle' | 'connecting' | 'saving'
  error: ApiError | null
  /** Where the listed models are. The fields may have changed since then. */
  connection: (CustomApiDiscovery & { brand: string }) | null
  /** Nothing tells a name for what was connected, so the user is asked for one. */
  asksForBrand: boolean
  discovered: string[]
  /** In the order in which they were chosen. */
  selectedModels: string[]
  showAllModels: boolean
}

type ApiError = {
  message: string
  /** What the user can do now. */
  advice?: string | undefined
}

type AddApi = AddApiState & {
  edit(fields: Partial<ApiFields>): void
  connect(): Promise<void>
  goBack(): void
  toggleModel(id: string): void
  selectModels(ids: string[]): void
  showModels(all: boolean): void
  /** Answers the last provider saved, and whether all were. What could not be saved stays selected. */
  save(): Promise<{ provider?: CustomApi | undefined; isComplete: boolean }>
}

type Bridge = Pick<ModelsBridge, 'customApiDiscoverModels' | 'customApiAdd'>

export type AddApiStore = ReturnType<typeof createAddApi>

/** Each opening of the dialog has one of its own: a late answer then reaches no later one, and no key stays behind. */
export function createAddApi(bridge: Bridge) {
  return create<AddApi>((set, get) => ({
    providerType: 'openai-compatible',
    name: '',
    baseUrl: '',
    apiKey: '',
    isAdvanced: false,
    stage: 'connect',
    busy: 'idle',
    error: null,
    connection: null,
    asksForBrand: false,
    discovered: [],
    selectedModels: [],
    showAllModels: false,

    edit: (fields) => set({ ...fields, error: null }),
    async connect() {
      if (!canConnect(get())) return
      const endpoint = effectiveEndpoint(get())
      const brand = detectFromKey(endpoint.apiKey)?.brand ?? ''
      set({ busy: 'connecting', error: null })
      const answer = await bridge.customApiDiscoverModels(endpoint).catch(notReached)
      const discovered = answer.models ?? []
      if (!answer.ok) {
        const message = answer.message || `Couldn't reach ${endpoint.baseUrl}.`
        set({ busy: 'idle', error: { message, advice: adviceAfter(answer.failure, get()) } })
      } else if (!discovered.length) {
        set({ busy: 'idle', error: { message: 'Connected, but the endpoint returned no models.' } })
      } else {
        set({
          busy: 'idle',
          stage: 'pick',
          connection: { ...endpoint, baseUrl: answer.baseUrl ?? endpoint.baseUrl, brand },
          asksForBrand: !brand && !get().name.trim(),
          discovered,
          selectedModels: pickedAtFirst(discovered),
          showAllModels: false,
        })
      }
    },
    goBack: () => set({ stage: 'connect', error: null }),
    toggleModel(id) {
      const { selectedModels } = get()
      const others = selectedModels.filter((selected) => selected !== id)
      set({ selectedModels: others.length < selectedModels.length ? others : [...others, id] })
    },
    selectModels: (selectedModels) => set({ selectedModels }),
    showModels: (showAllModels) => set({ showAllModels }),
    async save() {
      const { connection, selectedModels } = get()
      if (!connection || !canSave(get())) return { isComplete: false }
      set({ busy: 'saving', error: null })
      // The first one saved answers where nobody has chosen a model.
      const models = selectedModels.toSorted(compareModels)
      const { provider, left, failed } = await addModels(bridge, connection, effectiveName(get()), models)
      const error = failed && {
        message: `Could not save: ${failed.error}`,
        advice: adviceAfter(failed.testResult?.failure, get()),
      }
      set({ busy: 'idle', selectedModels: left, error })
      return { provider, isComplete: !failed }
    },
  }))
}

const notReached = (reason: unknown): CustomApiTestResult => ({ ok: false, message: errorMessage(reason) })

type Addition = {
  /** The last one saved. */
  provider?: CustomApi
  /** The models that are not saved. */
  left: string[]
  /** The first failure. */
  failed: Extract<CustomApiAddResult, { ok: false }> | null
}

async function addModels(
  bridge: Bridge,
  { baseUrl, apiKey, providerType }: CustomApiDiscovery,
  name: string,
  models: string[],
): Promise<Addition> {
  const outcome: Addition = { left: [], failed: null }
  for (const [place, modelId] of models.entries()) {
    const model = { modelId, kind: classifyModelKind(modelId), force: true }
    const added = await bridge.customApiAdd({ name, baseUrl, apiKey, providerType, ...model }).catch(notAdded)
    if (added.ok) {
      outcome.provider = added.provider
      continue
    }
    outcome.failed ??= added
    outcome.left.push(modelId)
    const failure = added.testResult?.failure
    if (failure === 'network' || failure === 'auth') {
      outcome.left.push(...models.slice(place + 1)) // each would only wait for the same failure
      break
    }
  }
  return outcome
}

const notAdded = (reason: unknown): CustomApiAddResult => ({ ok: false, error: errorMessage(reason) })

// ---- what follows from the fields

function effectiveEndpoint({ apiKey: typed, baseUrl, providerType, isAdvanced }: ApiFields): CustomApiDiscovery {
  const apiKey = plainKey(typed)
  const detected = isAdvanced ? null : detectFromKey(apiKey)
  if (detected) return { apiKey, baseUrl: detected.baseUrl, providerType: detected.providerType }
  return { apiKey, baseUrl: baseUrl.trim(), providerType }
}

/** Empty when neither the user nor the key tells one. */
export function effectiveName({ name, connection }: Pick<AddApiState, 'name' | 'connection'>): string {
  return name.trim() || connection?.brand || ''
}

export function isKeyUnknown({ apiKey, isAdvanced }: Pick<ApiFields, 'apiKey' | 'isAdvanced'>): boolean {
  return !isAdvanced && apiKey.trim() !== '' && !detectFromKey(apiKey)
}

export function canConnect(state: ApiFields & Pick<AddApiState, 'busy'>): boolean {
  return state.busy === 'idle' && state.apiKey.trim() !== '' && effectiveEndpoint(state).baseUrl !== ''
}

export function canSave(state: AddApiState): boolean {
  const { stage, busy, selectedModels } = state
  return stage === 'pick' && busy !== 'saving' && selectedModels.length > 0 && effectiveName(state) !== ''
}

// ---- what the endpoint lists

function isLikelyChatModel(id: string): boolean {
  return isChatPickerKind(classifyModelKind(id))
}

/** Models for other purposes stay out of sight while there are chat models. */
export function visibleModels({ discovered, showAllModels }: Pick<AddApiState, 'discovered' | 'showAllModels'>) {
  return showAllModels ? discovered : pickedAtFirst(discovered)
}

export function nonChatCount({ discovered }: Pick<AddApiState, 'discovered'>): number {
  return discovered.length - pickedAtFirst(discovered).length
}

function pickedAtFirst(discovered: string[]): string[] {
  const chatModels = discovered.filter(isLikelyChatModel)
  return chatModels.length ? chatModels : discovered
}

/** Keys of several companies begin alike, so a refused one may have gone to the wrong address. */
function adviceAfter(failure: CustomApiTestResult['failure'], { isAdvanced }: ApiFields): string | undefined {
  switch (failure) {
    case 'auth':
      return isAdvanced
        ? 'Copy the key again, and check that it belongs to this address.'
        : 'Copy the key again. If another provider gave it to you, open Advanced and enter its address.'
    case 'network':
      return isAdvanced
        ? 'Check the address and your internet connection.'
        : 'Check your internet connection and try again.'
    case 'other':
      return 'Try again in a moment.'
    default:
      return undefined
  }
}
