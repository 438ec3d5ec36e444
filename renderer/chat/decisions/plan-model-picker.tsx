import { useEffect } from 'react'
import { Flyout, type IconDrawing, icons, MenuDivider, MenuRow } from '../../kit/index.ts'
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
import {
  type CatalogModel,
  CLAUDE_MODELS,
  CODEX_CLI_MODELS,
  RECOMMENDED_LOCAL_MODELS,
  TARVIO_CLOUD_MODELS,
} from '../../state/model-catalog.ts'
import type { ChatMode } from '../../state/session-tab.ts'
import { useAvailableModels, useCliAccounts, useLocalModels, useSessionStore } from '../../stores.ts'

export type PlanModelPick = { chatMode: ChatMode; modelId: string }
type OnPick = { onPick: (pick: PlanModelPick) => void }

const PLAN_PICKER_CLOUD_MODEL_LOGOS: Readonly<Record<string, IconDrawing>> = {
  'qwen3-coder-next:cloud': QwenLogoMark,
  'minimax-m2.7:cloud': MiniMaxLogoMark,
  'gemma4:31b-cloud': GemmaLogoMark,
}
const PLAN_PICKER_GEMINI_MODELS: readonly CatalogModel[] = [
  { id: 'gemini-2.5-flash-lite', label: 'Flash', desc: 'Fast' },
  { id: 'gemini-2.5-pro', label: 'Pro', desc: 'Capable' },
]

const CLIS = [
  {
    chatMode: 'code',
    account: 'claude',
    label: 'Claude',
    icon: ClaudeLogoMark,
    chosenIn: 'claudeCodeModel',
    models: CLAUDE_MODELS,
    modelIcon: ClaudeLogoMark,
    wayToConnect: 'Connect Claude in Settings > Account.',
  },
  {
    chatMode: 'gemini',
    account: 'gemini',
    label: 'Gemini',
    icon: GeminiLogoMark,
    chosenIn: 'geminiModel',
    models: PLAN_PICKER_GEMINI_MODELS,
    modelIcon: GeminiLogoMark,
    wayToConnect: 'Sign in with Google in Settings > Account.',
  },
  {
    chatMode: 'codex',
    account: 'codex',
    label: 'ChatGPT',
    icon: OpenAILogoMark,
    chosenIn: 'codexModel',
    models: CODEX_CLI_MODELS,
    modelIcon: undefined,
    wayToConnect: 'Sign in with ChatGPT in Settings > Account.',
  },
] as const

/** The rows of a menu: everything that could carry a plan out. */
export function PlanModelPicker({ onPick }: OnPick) {
  useEffect(() => {
    const { checked, check } = useCliAccounts.getState()
    if (!checked) void check()
    void useAvailableModels.getState().refreshAvailableModels()
  }, [])
  return (
    <>
      <CloudModelsSection onPick={onPick} />
      <InstalledLocalModelsSection onPick={onPick} />
      <MenuDivider />
      {CLIS.map((cli) => (
        <CliModelSection key={cli.chatMode} cli={cli} onPick={onPick} />
      ))}
      <ApiModelsSection onPick={onPick} />
    </>
  )
}

function CloudModelsSection({ onPick }: OnPick) {
  return TARVIO_CLOUD_MODELS.map(({ id, label, desc }) => (
    <ChatModelRow
      key={id}
      id={id}
      icon={PLAN_PICKER_CLOUD_MODEL_LOGOS[id] ?? LocalModelFallbackIcon}
      label={label}
      trailing={desc}
      onPick={onPick}
    />
  ))
}

function InstalledLocalModelsSection({ onPick }: OnPick) {
  const installed = useLocalModels((state) => state.localModels)
  if (!installed.length) return null
  return (
    <>
      <MenuDivider />
      {installed.map(({ name }) => {
        const label = RECOMMENDED_LOCAL_MODELS.find(({ id }) => id === name)?.label ?? name
        return <ChatModelRow key={name} id={name} icon={localModelMark(name)} label={label} onPick={onPick} />
      })}
    </>
  )
}

/** The models of the user's own keys and endpoints. */
function ApiModelsSection({ onPick }: OnPick) {
  const models = useAvailableModels((state) => state.models)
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

type ChatModelRowProps = OnPick & { id: string; icon: IconDrawing; label: string; trailing?: string }

function ChatModelRow({ id, onPick, ...row }: ChatModelRowProps) {
  const isChosen = useSessionStore(
    ({ chatMode, preferredModel }) => preferredModel === id && !CLIS.some((cli) => cli.chatMode === chatMode),
  )
  return <MenuRow {...row} checked={isChosen} onChoose={() => onPick({ chatMode: 'chat', modelId: id })} />
}

/** The row takes the model that the CLI would run anyway; its flyout offers the others. */
function CliModelSection({ cli, onPick }: OnPick & { cli: (typeof CLIS)[number] }) {
  const { chatMode, account, label, icon, chosenIn, models, modelIcon, wayToConnect } = cli
  const isCurrent = useSessionStore((state) => state.chatMode === chatMode)
  const chosenModel = useSessionStore((state) => state[chosenIn])
  const isReady = useCliAccounts(
    ({
      accounts: {
        [account]: { installed, authenticated },
      },
    }) => installed && authenticated,
  )
  return (
    <Flyout
      label={label}
      icon={icon}
      trailing={isCurrent && <icons.check size={14} />}
      disabledBecause={isReady ? undefined : wayToConnect}
      onChoose={() => onPick({ chatMode, modelId: chosenModel })}
      heading="Model"
      width={220}
    >
      {models.map(({ id, label, desc }) => (
        <MenuRow
          key={id}
          icon={modelIcon}
          label={label}
          trailing={desc}
          checked={chosenModel === id}
          onChoose={() => onPick({ chatMode, modelId: id })}
        />
      ))}
    </Flyout>
  )
}
