/** How the picker names what answers the next prompts. */
import { isY4Model } from '../../../window-bridge/models/model-ids.ts'
import type { LocalModel } from '../../../window-bridge/providers.ts'
import type { AvailableModel } from '../../state/available-models.ts'
import { RECOMMENDED_LOCAL_MODELS, TARVIO_CLOUD_MODELS } from '../../state/model-catalog.ts'
import { getModelLabel } from '../../state/model-labels.ts'
import type { SessionState } from '../../state/session-store-types.ts'
import { CODING_CLIS, type CodingCli, cliOfMode } from './coding-clis.ts'
import { type CliAccountsState, isReady, pickFallbackChatModel } from './model-choice.ts'

type KnownModels = { models: readonly AvailableModel[]; localModels: readonly Pick<LocalModel, 'name'>[] }

type Situation = KnownModels & {
  unlistedModel: string | null
  session: Pick<SessionState, 'chatMode' | 'preferredModel' | 'claudeCodeModel' | 'codexModel' | 'geminiModel'>
  cliAccounts: Pick<CliAccountsState, 'accounts' | 'checked'>
}

/**
 * A coding CLI sets cli, a chat model sets modelId, and neither is set when there is nothing to
 * name.
 */
export type ShownBackend = { label: string; cli?: CodingCli; modelId?: string }

/**
 * A CLI mode comes first, then the preferred model, then the default that is to be expected: a CLI
 * before a chat model. Code mode with 'haiku' gives 'Claude · Haiku 4.5'.
 */
export function describeBackend(situation: Situation): ShownBackend {
  const { session, cliAccounts, models, unlistedModel } = situation
  const { chatMode, preferredModel } = session
  const cli = cliOfMode(chatMode) ?? (preferredModel === null ? expectedCli(cliAccounts) : undefined)
  if (cli) return { label: `${cli.name} · ${cliModelLabel(cli, session[cli.chosenIn])}`, cli }
  const modelId = preferredModel ?? pickFallbackChatModel(null, models)
  // An id that no list knows is shown as it is.
  if (modelId) return { label: resolveModelLabel(modelId, situation) ?? modelId, modelId }
  return unlistedModel ? { label: getModelLabel(unlistedModel), modelId: unlistedModel } : { label: 'Choose a model' }
}

/** The one that will be chosen by default. Until they were looked for, that is the first. */
function expectedCli(cliAccounts: Situation['cliAccounts']): CodingCli | undefined {
  const { accounts, checked } = cliAccounts
  const isUnknown = ({ account }: CodingCli) => !checked && accounts[account].installed === undefined
  // A ready CLI goes before one not yet looked for. Once the check is done and none is ready, this
  // is undefined, and describeBackend goes on to the chat models.
  return CODING_CLIS.find((cli) => isReady(cli, cliAccounts)) ?? CODING_CLIS.find(isUnknown)
}

/**
 * An id that the CLI's own list lacks is shown as otherModel.
 */
function cliModelLabel({ models, otherModel }: CodingCli, modelId: string): string {
  return models.find(({ id }) => id === modelId)?.label ?? otherModel
}

/** Null for a model that no list has, such as one of an endpoint that was removed. */
export function resolveModelLabel(modelId: string, { models, localModels }: KnownModels): string | null {
  if (isY4Model(modelId)) return getModelLabel(modelId)
  // The catalogs go before the available models, so a model in both has the catalog's label.
  const known = [...TARVIO_CLOUD_MODELS, ...RECOMMENDED_LOCAL_MODELS].find(({ id }) => id === modelId)
  if (known) return known.label
  // An installed model outside the catalogs goes by its plain name, even if the available models
  // have a label for it.
  if (localModels.some(({ name }) => name === modelId)) return modelId
  return models.find(({ id }) => id === modelId)?.label ?? null
}

/**
 * Falls back to the name, so unlike resolveModelLabel it has a text for each model.
 */
export function localModelLabel(name: string): string {
  return RECOMMENDED_LOCAL_MODELS.find(({ id }) => id === name)?.label ?? name
}
