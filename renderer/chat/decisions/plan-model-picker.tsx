/*
 * Lists the models that can take over a plan: cloud models, installed local ones, the coding CLIs
 * and the models of the user's own keys. Rows are drawn from what the stores hold at the moment,
 * and opening the picker starts a refresh whose results appear when they arrive. Nothing is chosen
 * in here: each row hands its pick to `onPick`, and the caller decides what follows.
 */
import { useEffect } from 'react'
import { MenuDivider } from '../../kit/index.ts'
import {
  apiProviderMark,
  ClaudeLogoMark,
  GeminiLogoMark,
  GemmaLogoMark,
  LocalModelFallbackIcon,
  localModelMark,
  MiniMaxLogoMark,
  OpenAILogoMark,
  QwenLogoMark,
} from '../../logos/index.ts'
import { type CatalogModel, TARVIO_CLOUD_MODELS } from '../../state/model-catalog.ts'
import { useAvailableModels, useCliAccounts, useLocalModels } from '../../stores.ts'
import { CODING_CLIS } from '../models/coding-clis.ts'
import { localModelLabel } from '../models/model-names.ts'
import { ChatModelRow, CliModelsRow, type OnPick } from '../models/model-rows.tsx'

/**
 * The keys must equal the ids in `TARVIO_CLOUD_MODELS` to the letter; a model without an entry
 * here still gets a row, with the fallback icon.
 */
const PLAN_PICKER_CLOUD_MODEL_LOGOS = new Map([
  ['qwen3-coder-next:cloud', QwenLogoMark],
  ['minimax-m2.7:cloud', MiniMaxLogoMark],
  ['gemma4:31b-cloud', GemmaLogoMark],
])
/**
 * Built once when the module loads, since neither the catalogue nor the logos depend on a render.
 */
const PLAN_PICKER_CLOUD_MODELS = TARVIO_CLOUD_MODELS.map((model) => ({
  ...model,
  Logo: PLAN_PICKER_CLOUD_MODEL_LOGOS.get(model.id) ?? LocalModelFallbackIcon,
}))
/**
 * Given to the Gemini row as its `models`, so changes to `GEMINI_CLI_MODELS` do not reach this
 * picker.
 */
const PLAN_PICKER_GEMINI_MODELS: readonly CatalogModel[] = [
  { id: 'gemini-2.5-flash-lite', label: 'Flash', desc: 'Fast' },
  { id: 'gemini-2.5-pro', label: 'Pro', desc: 'Capable' },
]

/**
 * Taken by position, so the order of `CODING_CLIS` matters: if its entries were swapped, a CLI
 * would stand beside another one's logo and models.
 */
const [claudeCode, codex, geminiCli] = CODING_CLIS

/** The rows of a menu: everything that could carry a plan out. */
export function PlanModelPicker({ onPick }: OnPick) {
  // Runs once per mount. `getState` reads the stores without subscribing, so their changes do not
  // start the effect again.
  useEffect(() => {
    const { checked, check } = useCliAccounts.getState()
    // Accounts are checked if that has not been done yet, whereas the available models are asked
    // for anew at each opening. Neither is awaited, so the menu is there at once.
    if (!checked) void check()
    void useAvailableModels.getState().refreshAvailableModels()
  }, [])
  return (
    <>
      {PLAN_PICKER_CLOUD_MODELS.map(({ id, label, desc, Logo }) => (
        <ChatModelRow key={id} id={id} icon={Logo} label={label} trailing={desc} onPick={onPick} />
      ))}
      <InstalledLocalModelsSection onPick={onPick} />
      <MenuDivider />
      <CliModelsRow startsWork cli={claudeCode} icon={ClaudeLogoMark} modelIcon={ClaudeLogoMark} onPick={onPick} />
      <CliModelsRow
        startsWork
        cli={geminiCli}
        icon={GeminiLogoMark}
        models={PLAN_PICKER_GEMINI_MODELS}
        modelIcon={GeminiLogoMark}
        onPick={onPick}
      />
      <CliModelsRow startsWork cli={codex} icon={OpenAILogoMark} onPick={onPick} />
      <ApiModelsSection onPick={onPick} />
    </>
  )
}

function InstalledLocalModelsSection({ onPick }: OnPick) {
  const installed = useLocalModels((state) => state.localModels)
  // The divider belongs to the section, so with no models installed the whole section goes and no
  // two dividers meet.
  if (!installed.length) return null
  return (
    <>
      <MenuDivider />
      {installed.map(({ name }) => (
        <ChatModelRow key={name} id={name} icon={localModelMark(name)} label={localModelLabel(name)} onPick={onPick} />
      ))}
    </>
  )
}

/** The models of the user's own keys and endpoints. */
function ApiModelsSection({ onPick }: OnPick) {
  const models = useAvailableModels((state) => state.models)
  // Models of the provider `tarvio-ollama` are dropped before the emptiness test, so a list of
  // nothing else leaves no lone divider.
  const ofTheUser = models.filter(({ providerId }) => providerId !== 'tarvio-ollama')
  if (!ofTheUser.length) return null
  return (
    <>
      <MenuDivider />
      {ofTheUser.map(({ id, providerId, label }) => (
        <ChatModelRow key={id} id={id} icon={apiProviderMark(providerId)} label={label} onPick={onPick} />
      ))}
    </>
  )
}
