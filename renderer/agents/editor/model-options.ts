/** The models that an agent can be given. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { classifyModelKind, isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import type { CustomApi, LocalModel } from '../../../window-bridge/providers.ts'
import type { CliAccount, CliProvider } from '../../onboarding/cli-accounts.ts'
import {
  CLAUDE_CLI_MODELS,
  CODEX_CLI_MODELS,
  GEMINI_CLI_MODELS,
  RECOMMENDED_LOCAL_MODELS,
  TARVIO_CLOUD_MODELS,
} from '../../state/model-catalog.ts'
import { prettifyModelLabel } from '../../state/model-labels.ts'
import { compareModels } from '../../state/model-order.ts'
import { brandModel } from '../provider/agent-provider.ts'

type ModelOption = { id: string; label: string }
type Runner = Pick<AgentStatusRow, 'adapterType' | 'model'>
type ModelGroup = { label: string; models: readonly ModelOption[] }

/** What an agent without a model shows. It is stored only when the user chooses it. */
export const SHOWN_WITHOUT_MODEL = 'gemini-2.5-flash'

/** These go before the user's keys where both have a model. */
const PLANS = [
  { label: 'Gemini (free via your Google account)', models: GEMINI_CLI_MODELS, account: 'gemini' },
  { label: 'Claude (your Claude plan)', models: CLAUDE_CLI_MODELS, account: 'claude' },
  { label: 'ChatGPT (your ChatGPT plan)', models: CODEX_CLI_MODELS, account: 'codex' },
] as const

/**
 * Leaves out what runs on an account that the user is known not to have. Each model stands where it runs, and once: of two
 * entries for it, the first would always seem to be the chosen one.
 */
export function groupModels(
  localModels: readonly LocalModel[],
  customApis: readonly CustomApi[],
  accounts: Record<CliProvider, Pick<CliAccount, 'authenticated'>>,
): ModelGroup[] {
  const local = localModels.map(({ name }) => ({ id: name, label: localLabel(name) ?? name }))
  const ofPlans = PLANS.filter(({ account }) => accounts[account].authenticated).flatMap(({ models }) => models)
  const endpoints = customApis.filter(
    ({ modelId }) => isChatPickerKind(classifyModelKind(modelId)) && !ofPlans.some(({ id }) => id === modelId),
  )
  const custom = [...Map.groupBy(endpoints, ({ modelId }) => modelId)]
    .map(([id, serving]) => ({
      id,
      label: `${serving.map(({ name }) => name).join(', ')} — ${prettifyModelLabel(id)}`,
    }))
    .sort((one, other) => compareModels(one.id, other.id))
  const groups: (ModelGroup & { account?: CliProvider })[] = [
    { label: 'Cloud (free with Tarvio)', models: TARVIO_CLOUD_MODELS, account: 'ollama' },
    { label: 'Local (installed via Ollama)', models: local },
    { label: 'Custom (your API keys)', models: custom },
    ...PLANS,
  ]
  return groups.filter(
    ({ models, account }) => models.length > 0 && (!account || accounts[account].authenticated !== false),
  )
}

/** The list would show the agent on a plan that the user has got since, while it still runs with their key. */
export function runsOnKey({ adapterType, model }: Runner, groups: ModelGroup[]): boolean {
  const group = groups.find(({ models }) => models.some(({ id }) => id === model))
  return adapterType === 'openai_inprocess' && PLANS.some(({ label }) => label === group?.label)
}

export const isOfPlan = (modelId: string) => PLANS.some(({ models }) => models.some(({ id }) => id === modelId))

/** The agent's own model, where no group has it, also while another is chosen: a list that lacked it would show another one. */
export function findUnlisted(groups: ModelGroup[], modelIds: string[]): ModelOption[] {
  const listed = new Set(groups.flatMap(({ models }) => models.map(({ id }) => id)))
  return [...new Set(modelIds)]
    .filter((id) => !listed.has(id))
    .map((id) => ({ id, label: localLabel(id) ?? brandModel(id) }))
}

const localLabel = (modelId: string) => RECOMMENDED_LOCAL_MODELS.find(({ id }) => id === modelId)?.label

/** Which coding CLI runs the model; undefined leaves the agent with the one that it has. */
export function adapterOf(modelId: string): string | undefined {
  const id = modelId.toLowerCase()
  if (id.startsWith('claude')) return 'claude_local'
  if (id.startsWith('gemini-')) return 'gemini_local'
  return /^(gpt-|o\d)/.test(id) ? 'codex_local' : undefined
}
