/** How the pages name the models that they know, and how much of a conversation each takes. */
import { LEGACY_TARVIO_Y4_MODEL } from '../../window-bridge/models/model-ids.ts'

/** What the pages know of single models; `contextWindow` is in tokens. */
type KnownModel = { label: string; contextWindow?: number }

const KNOWN_MODELS: Readonly<Record<string, KnownModel>> = {
  [LEGACY_TARVIO_Y4_MODEL]: { label: 'Tarvio Y4 (legacy)', contextWindow: 128_000 },
  'gpt-5.4': { label: 'GPT-5.4', contextWindow: 128_000 },
  'gpt-5.4-mini': { label: 'GPT-5.4 mini', contextWindow: 128_000 },
  'gpt-5.4-mini-user': { label: 'GPT-5.4 mini' },
  'gpt-5.4-nano': { label: 'GPT-5.4 nano' },
  o3: { label: 'o3', contextWindow: 200_000 },
  'gemini-2.5-flash-lite': { label: 'Flash', contextWindow: 1_000_000 },
  'gemini-2.5-flash': { label: 'Flash', contextWindow: 1_000_000 },
  'gemini-2.5-pro': { label: 'Pro', contextWindow: 1_000_000 },
  'gemini-3-flash-preview': { label: 'Flash', contextWindow: 1_000_000 },
  'gemini-3-pro-preview': { label: 'Pro', contextWindow: 1_000_000 },
  'claude-code': { label: 'Claude', contextWindow: 200_000 },
  codex: { label: 'ChatGPT', contextWindow: 200_000 },
  'qwen3-coder-next:cloud': { label: 'Qwen 3', contextWindow: 128_000 },
  'minimax-m2.7:cloud': { label: 'MiniMax M2.7', contextWindow: 200_000 },
  'gemma4:31b-cloud': { label: 'Gemma 4', contextWindow: 128_000 },
}
const DEFAULT_CONTEXT_WINDOW = 128_000

const MODEL_LABEL_ACRONYMS = new Set([
  'gpt',
  'glm',
  'tts',
  'mt',
  'aqa',
  'mlm',
  'lstm',
  'vqa',
  'qa',
  'ocr',
  'asr',
  'rag',
  'ai',
])
const MODEL_LABEL_HIDDEN_TOKENS = new Set(['preview', 'experimental', 'exp'])

/** The sizes here are what the pages plan with; what a request may hold is a capability of the model. */
export function getModelContextWindow(id: string | null | undefined): number {
  return findModel(id)?.contextWindow ?? DEFAULT_CONTEXT_WINDOW
}

export function getModelLabel(id: string): string {
  return findModel(id)?.label ?? prettifyModelLabel(id)
}

/** Makes a label of any id: "models/gemini-2.0-flash-exp" reads "Gemini 2.0 Flash". */
export function prettifyModelLabel(rawId: string): string {
  return rawId
    .replace(/^models\//, '')
    .replace(/-preview-\d{2}-\d{4}$/i, '')
    .replace(/-\d{2}-\d{4}$/, '')
    .replace(/-\d{4}-\d{2}(-\d{2})?$/, '')
    .split('-')
    .filter((segment) => segment && !MODEL_LABEL_HIDDEN_TOKENS.has(segment.toLowerCase()))
    .map((segment) =>
      MODEL_LABEL_ACRONYMS.has(segment.toLowerCase())
        ? segment.toUpperCase()
        : segment.charAt(0).toUpperCase() + segment.slice(1),
    )
    .join(' ')
    .trim()
}

function findModel(id: string | null | undefined): KnownModel | undefined {
  return id && Object.hasOwn(KNOWN_MODELS, id) ? KNOWN_MODELS[id] : undefined
}
