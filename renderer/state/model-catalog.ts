/** The models that the pickers offer by themselves, in the order in which they show them. */
export type CatalogModel = {
  /**
   * Also the key by which `model-labels.ts` finds a context size. An id without an entry there
   * counts as 128,000 tokens, so a model of another size has to be added in both places.
   */
  id: string
  /**
   * Written by hand and not read by `getModelLabel`, which has its own table and otherwise derives
   * a name: `qwen3-coder:480b-cloud` becomes "Qwen3 Coder:480b Cloud" there.
   */
  label: string
  /** A word or two beside the label. */
  desc: string
  /** Ollama serves it only to its subscribers. */
  requiresSubscription?: boolean
}

/**
 * `sizeLabel` is finished text with its unit, not a number to calculate with.
 */
export type RecommendedLocalModel = { id: string; label: string; sizeLabel: string }

/**
 * Each id ends in `cloud`, after a colon or a hyphen, which sets it apart from a local model of
 * the same name: `gpt-oss:20b-cloud` here, `gpt-oss:20b` below. The models that need a
 * subscription stand together at the end; for the others the flag is simply absent.
 */
export const TARVIO_CLOUD_MODELS: readonly CatalogModel[] = [
  { id: 'qwen3-coder-next:cloud', label: 'Qwen 3 Coder Next', desc: 'Code' },
  { id: 'qwen3-coder:480b-cloud', label: 'Qwen 3 Coder 480B', desc: 'Code (large)' },
  { id: 'qwen3-next:80b-cloud', label: 'Qwen 3 Next 80B', desc: 'General' },
  { id: 'qwen3-vl:235b-cloud', label: 'Qwen 3 VL 235B', desc: 'Vision' },
  { id: 'qwen3.5:cloud', label: 'Qwen 3.5', desc: 'Latest' },
  { id: 'minimax-m2:cloud', label: 'MiniMax M2', desc: 'General' },
  { id: 'minimax-m2.5:cloud', label: 'MiniMax M2.5', desc: 'General' },
  { id: 'minimax-m2.7:cloud', label: 'MiniMax M2.7', desc: 'Reasoning' },
  { id: 'gemma3:27b-cloud', label: 'Gemma 3 27B', desc: 'Vision' },
  { id: 'gemma4:31b-cloud', label: 'Gemma 4 31B', desc: 'Vision + tools' },
  { id: 'gemini-3-flash-preview:cloud', label: 'Gemini 3 Flash', desc: 'Multimodal' },
  { id: 'gpt-oss:20b-cloud', label: 'GPT-OSS 20B', desc: 'Reasoning' },
  { id: 'gpt-oss:120b-cloud', label: 'GPT-OSS 120B', desc: 'Reasoning (large)' },
  { id: 'nemotron-3-super:cloud', label: 'Nemotron 3 Super', desc: 'Reasoning' },
  { id: 'glm-5.1:cloud', label: 'GLM 5.1', desc: 'Reasoning', requiresSubscription: true },
  { id: 'glm-5:cloud', label: 'GLM 5', desc: 'Reasoning', requiresSubscription: true },
  { id: 'kimi-k2.6:cloud', label: 'Kimi K2.6', desc: 'Reasoning', requiresSubscription: true },
  { id: 'kimi-k2.5:cloud', label: 'Kimi K2.5', desc: 'Reasoning', requiresSubscription: true },
  { id: 'deepseek-v4-pro:cloud', label: 'DeepSeek V4 Pro', desc: 'Reasoning', requiresSubscription: true },
  { id: 'deepseek-v4-flash:cloud', label: 'DeepSeek V4 Flash', desc: 'Fast', requiresSubscription: true },
]

/**
 * A model added here should also count as able to use tools in `getModelCapabilities`. The store
 * of local models leaves out those that do not, so one could be downloaded and still not appear
 * among the installed ones.
 */
export const RECOMMENDED_LOCAL_MODELS: readonly RecommendedLocalModel[] = [
  { id: 'gpt-oss:20b', label: 'GPT-OSS 20B', sizeLabel: '14 GB' },
  { id: 'gemma4:e2b', label: 'Gemma 4 E2B', sizeLabel: '1.6 GB' },
  { id: 'gemma4:e4b', label: 'Gemma 4 E4B', sizeLabel: '3 GB' },
  { id: 'gemma4:26b', label: 'Gemma 4 26B', sizeLabel: '16 GB' },
  { id: 'gemma4:31b', label: 'Gemma 4 31B', sizeLabel: '19 GB' },
  { id: 'qwen3.5:4b', label: 'Qwen 3.5 4B', sizeLabel: '2.5 GB' },
  { id: 'qwen3.5:9b', label: 'Qwen 3.5 9B', sizeLabel: '5.5 GB' },
  { id: 'qwen3.5:27b', label: 'Qwen 3.5 27B', sizeLabel: '16 GB' },
  { id: 'qwen3-vl:4b', label: 'Qwen3-VL 4B', sizeLabel: '2.5 GB' },
  { id: 'qwen3-vl:8b', label: 'Qwen3-VL 8B', sizeLabel: '5 GB' },
  { id: 'qwen3-vl:30b', label: 'Qwen3-VL 30B', sizeLabel: '18 GB' },
  { id: 'qwen3-coder:30b', label: 'Qwen3 Coder 30B', sizeLabel: '18 GB' },
  { id: 'deepseek-r1:8b', label: 'DeepSeek R1 8B', sizeLabel: '5 GB' },
  { id: 'llama3.1:8b', label: 'Llama 3.1 8B', sizeLabel: '4.7 GB' },
  { id: 'mistral:7b', label: 'Mistral 7B', sizeLabel: '4.1 GB' },
]

/** Claude Code's own names for the newest model of each size. */
export const CLAUDE_MODELS: readonly CatalogModel[] = [
  { id: 'opus', label: 'Opus 4.7', desc: 'Most capable' },
  { id: 'sonnet', label: 'Sonnet 4.6', desc: 'Fast & smart' },
  { id: 'haiku', label: 'Haiku 4.5', desc: 'Fastest' },
]

/**
 * These ids carry no provider. `gpt-5.4` may also come from the user's OpenAI key, but
 * `available-models.ts` leaves that entry out, so it is not offered twice.
 */
export const CODEX_CLI_MODELS: readonly CatalogModel[] = [
  { id: 'gpt-5.5', label: 'GPT-5.5', desc: 'Latest' },
  { id: 'gpt-5.4', label: 'GPT-5.4', desc: 'Most capable' },
  { id: 'gpt-5.3-codex', label: 'GPT-5.3 Codex', desc: 'Coding' },
  { id: 'gpt-5.2', label: 'GPT-5.2', desc: 'Legacy' },
]

/**
 * These ids name a fixed version, unlike `opus` or `sonnet` above, which move on to newer models
 * while their labels keep the number written there. A new version therefore means a new id here,
 * but only a new label above.
 */
export const CLAUDE_CLI_MODELS: readonly CatalogModel[] = [
  { id: 'claude-opus-4-7', label: 'Claude Opus 4.7', desc: 'Most capable' },
  { id: 'claude-sonnet-4-6', label: 'Claude Sonnet 4.6', desc: 'Fast & smart' },
  { id: 'claude-haiku-4-5', label: 'Claude Haiku 4.5', desc: 'Fastest' },
]

/**
 * The full labels keep apart what the short ones in `model-labels.ts` do not: there
 * `gemini-3-flash-preview`, `gemini-2.5-flash` and `gemini-2.5-flash-lite` are all called "Flash".
 */
export const GEMINI_CLI_MODELS: readonly CatalogModel[] = [
  { id: 'gemini-3.1-pro-preview', label: 'Gemini 3.1 Pro', desc: 'Most capable' },
  { id: 'gemini-3-flash-preview', label: 'Gemini 3 Flash', desc: 'Latest' },
  { id: 'gemini-3.1-flash-lite-preview', label: 'Gemini 3.1 Flash Lite', desc: 'Latest cheap' },
  { id: 'gemini-2.5-pro', label: 'Gemini 2.5 Pro', desc: 'Stable pro' },
  { id: 'gemini-2.5-flash', label: 'Gemini 2.5 Flash', desc: 'Stable fast' },
  { id: 'gemini-2.5-flash-lite', label: 'Gemini 2.5 Flash Lite', desc: 'Fastest' },
]
