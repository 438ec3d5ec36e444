/** What answers the next prompts: what is taken while the user has chosen nothing, and how the choice changes. */
import { isY4Model } from '../../../window-bridge/models/model-ids.ts'
import { isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import type { ModelsBridge } from '../../../window-bridge/models-bridge.ts'
import type { CliProvider, createCliAccounts } from '../../onboarding/cli-accounts.ts'
import type { AvailableModel, AvailableModelsStore } from '../../state/available-models.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import type { SessionStore } from '../../state/session-store.ts'
import type { SessionState } from '../../state/session-store-types.ts'
import type { ChatMode } from '../../state/session-tab.ts'
import { CODING_CLIS, cliOfMode } from './coding-clis.ts'

export type ModelPick = { chatMode: ChatMode; modelId: string }

type CliAccountsStore = ReturnType<typeof createCliAccounts>

type Dependencies = {
  bridge: Pick<ModelsBridge, 'getSavedModel'>
  sessions: SessionStore
  models: AvailableModelsStore
  cliAccounts: CliAccountsStore
  /** What the app chooses for the user here must not follow them to other computers. */
  withoutPushing: (run: () => void) => void
}

export function createModelChoice({ bridge, sessions, models, cliAccounts, withoutPushing }: Dependencies) {
  let choosing: Promise<void> | undefined

  function pick({ chatMode, modelId }: ModelPick) {
    const { chatMode: current, setPreferredModel, setChatMode } = sessions.getState()
    const cli = cliOfMode(chatMode)
    if (cli) {
      sessions.setState({ [cli.chosenIn]: modelId }) // first, since the CLI starts with the mode
      setPreferredModel(null)
      setChatMode(cli.chatMode)
    } else {
      setPreferredModel(modelId)
      if (cliOfMode(current)) setChatMode('chat')
    }
  }

  return {
    pick,
    /** Takes the default where nobody serves the chosen model, or with a refused key alone: no prompt could be answered. */
    dropUnserved() {
      const { preferredModel, setPreferredModel } = sessions.getState()
      const { models: available } = models.getState()
      const isServed = available.some(({ id, isRefused }) => id === preferredModel && !isRefused)
      if (preferredModel === null || isServed) return
      withoutPushing(() => setPreferredModel(pickFallbackChatModel(null, available)))
    },
    chooseDefault(signal: AbortSignal): Promise<void> {
      const choice = findDefault(signal).finally(() => {
        if (choosing === choice) choosing = undefined
      })
      choosing = choice
      return choice
    },
    /** Undefined unless the default is just being looked for. */
    whenChosen: () => choosing,
  }

  /** Gives way to whatever the user or a synced setting chooses meanwhile. */
  async function findDefault(signal: AbortSignal) {
    const isSettled = () => signal.aborted || isBackendChosen(sessions.getState())
    if (!cliAccounts.getState().checked) await cliAccounts.getState().check()
    if (isSettled()) return
    const cli = CODING_CLIS.find((cli) => isReady(cli, cliAccounts.getState()))
    if (cli) {
      const modelId = sessions.getState()[cli.chosenIn]
      return withoutPushing(() => pick({ chatMode: cli.chatMode, modelId }))
    }

    await models.getState().refreshAvailableModels()
    const savedModel = await answerOf(bridge.getSavedModel())
    const modelId = pickFallbackChatModel(savedModel ?? null, models.getState().models)
    if (isSettled() || !modelId) return
    const { chatMode, setPreferredModel, setChatMode } = sessions.getState()
    withoutPushing(() => {
      setPreferredModel(modelId)
      setChatMode(chatMode)
    })
  }
}

/** Orbs are designed by a model of their own, and a coding CLI in its place would end their mode. */
export function isBackendChosen({ chatMode, preferredModel }: Pick<SessionState, 'chatMode' | 'preferredModel'>) {
  return preferredModel !== null || cliOfMode(chatMode) !== undefined || chatMode === 'build'
}

export function isReady(
  { account }: { account: CliProvider },
  { accounts }: Pick<CliAccountsState, 'accounts'>,
): boolean {
  const { installed, authenticated } = accounts[account]
  return Boolean(installed && authenticated)
}

export type CliAccountsState = ReturnType<CliAccountsStore['getState']>

const OLLAMA_DEFAULT_MODEL_PRIORITY = [
  'qwen3.5:cloud',
  'gemma4:31b-cloud',
  'qwen3-next:80b-cloud',
  'minimax-m2.7:cloud',
]

export function pickFallbackChatModel(savedModel: string | null, available: readonly AvailableModel[]): string | null {
  const selectable = available.filter(({ id, kind }) => isChatPickerKind(kind) && isSelectableDefaultModel(id))
  const ofOllama = selectable.filter(({ providerId }) => providerId === 'tarvio-ollama')
  const preferred = OLLAMA_DEFAULT_MODEL_PRIORITY.find((id) => ofOllama.some((model) => model.id === id))
  const saved = selectable.find(({ id }) => id === savedModel)
  return saved?.id ?? preferred ?? ofOllama[0]?.id ?? selectable[0]?.id ?? null
}

/** Two that old versions chose by themselves. */
function isSelectableDefaultModel(id: string): boolean {
  return id !== '' && !isY4Model(id) && id !== 'gpt-5.4-mini'
}
