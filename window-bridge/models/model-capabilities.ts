/*
 * Tells what a model accepts and how many tokens it handles, judged by its id alone. An id is
 * first normalized, then looked up in a table of exact rows and after that in an ordered list of
 * family patterns. If the whole id finds nothing, the part after its last slash goes the same way.
 * Callers get either the capabilities, with a modest fallback for unknown ids, or just whether the
 * id was recognized.
 */
import { normalizeModelIdForLookup } from './model-ids.ts'

/**
 * The same object is handed out for every lookup that ends at the same row, so its fields are
 * read-only: a change by one caller would show up for all the others.
 */
export type ModelCapabilities = {
  readonly supportsTools: boolean
  /** Accepts image parts. */
  readonly supportsVision: boolean
  /** Accepts document parts; other models get a document's text. */
  readonly supportsDocuments: boolean
  /** In tokens. */
  readonly contextWindow: number
  /** Tokens of one answer. */
  readonly maxTokens: number
}

/**
 * Names for the flags in the rows below; a misspelt ability in a row fails the type check.
 */
type Ability = 'tools' | 'vision' | 'documents'

/**
 * Keys are compared exactly, case included, so `TARVIO-Y4` misses its row. A row also overrides
 * its family: `qwen3-vl:235b-cloud` has vision and 128,000 tokens here, while `qwen3-vl:8b` falls
 * to the `qwen` pattern with tools only and 32,768.
 */
const TABLE: Readonly<Record<string, ModelCapabilities>> = {
  'tarvio-y4': able(['tools', 'vision'], 128_000, 8_192),
  'qwen3-coder-next:cloud': able(['tools'], 262_144, 8_192),
  'qwen3-coder:480b-cloud': able(['tools'], 262_144, 8_192),
  'qwen3-next:80b-cloud': able(['tools'], 128_000, 8_192),
  'qwen3-vl:235b-cloud': able(['tools', 'vision'], 128_000, 8_192),
  'qwen3.5:cloud': able(['tools', 'vision'], 128_000, 8_192),
  'minimax-m2:cloud': able(['tools'], 200_000, 8_192),
  'minimax-m2.5:cloud': able(['tools'], 200_000, 8_192),
  'minimax-m2.7:cloud': able(['tools'], 204_800, 8_192),
  'gemma3:27b-cloud': able(['vision'], 128_000, 8_192),
  'gemma4:31b-cloud': able(['tools', 'vision'], 128_000, 8_192),
  'gemini-3-flash-preview:cloud': able(['tools', 'vision'], 1_000_000, 8_192),
  'gpt-oss:20b-cloud': able(['tools'], 128_000, 8_192),
  'gpt-oss:120b-cloud': able(['tools'], 128_000, 8_192),
  'nemotron-3-super:cloud': able(['tools'], 128_000, 8_192),
  'glm-5:cloud': able(['tools'], 200_000, 8_192),
  'glm-5.1:cloud': able(['tools'], 200_000, 8_192),
  'kimi-k2.5:cloud': able(['tools', 'vision'], 200_000, 8_192),
  'kimi-k2.6:cloud': able(['tools', 'vision'], 200_000, 8_192),
  'deepseek-v4-flash:cloud': able(['tools'], 128_000, 8_192),
  'deepseek-v4-pro:cloud': able(['tools'], 128_000, 8_192),
}

/** The first pattern that matches decides. */
const FAMILY_DEFAULTS: readonly (readonly [RegExp, ModelCapabilities])[] = [
  [/^claude-(opus|sonnet|haiku)-4/i, able(['tools', 'vision', 'documents'], 200_000, 8_192)],
  [/^claude-3(\.\d+)?-(opus|sonnet|haiku)/i, able(['tools', 'vision', 'documents'], 200_000, 8_192)],
  [/^gpt-5(\.\d+)?/i, able(['tools', 'vision'], 200_000, 8_192)],
  [/^gpt-4o/i, able(['tools', 'vision'], 128_000, 4_096)],
  [/^gpt-4-turbo/i, able(['tools', 'vision'], 128_000, 4_096)],
  [/^gpt-4-vision/i, able(['tools', 'vision'], 128_000, 4_096)],
  [/^gpt-4(\W|$)/i, able(['tools'], 32_768, 4_096)],
  [/^gpt-3\.5/i, able(['tools'], 16_384, 4_096)],
  [/^gemini-3/i, able(['tools', 'vision'], 1_000_000, 8_192)],
  [/^gemini-2\.5/i, able(['tools', 'vision'], 1_000_000, 8_192)],
  [/^gemini-2\.0/i, able(['tools', 'vision'], 1_000_000, 8_192)],
  [/^gemini-1\.5/i, able(['tools', 'vision'], 1_000_000, 8_192)],
  [/^gemini-1\.0/i, able(['tools'], 32_768, 4_096)],
  [/^llama3(\.\d+)?(-vision)/i, able(['tools', 'vision'], 131_072, 4_096)],
  [/^llama3(\.\d+)?:/i, able(['tools'], 131_072, 4_096)],
  [/^llama2:/i, able([], 4_096, 2_048)],
  [/^mistral:/i, able(['tools'], 32_768, 4_096)],
  [/^mixtral:/i, able(['tools'], 32_768, 4_096)],
  [/^gemma4(:|$)/i, able(['tools', 'vision'], 128_000, 8_192)],
  [/^gpt-oss/i, able(['tools'], 128_000, 8_192)],
  [/^phi3(\.\d+)?:/i, able([], 4_096, 2_048)],
  [/^qwen/i, able(['tools'], 32_768, 4_096)],
  [/^codellama:/i, able([], 16_384, 4_096)],
  [/^deepseek/i, able(['tools'], 32_768, 4_096)],
  [/^llava/i, able(['vision'], 8_192, 2_048)],
  [/^bakllava/i, able(['vision'], 8_192, 2_048)],
  [/^moondream/i, able(['vision'], 8_192, 2_048)],
  [/^minicpm-v/i, able(['vision'], 8_192, 2_048)],
]

/**
 * Unknown models get no abilities and small limits, so callers need no case for a missing result.
 */
const FALLBACK = able([], 8_192, 2_048)

/** The id's exact row, else that of its family. */
export function getModelCapabilities(id: string): ModelCapabilities {
  // `vendor/unheard-of` matches neither as a whole nor as `unheard-of`, and ends here with 8,192
  // and 2,048 tokens.
  return findCapabilities(id) ?? FALLBACK
}

/**
 * A family match is enough; the id needs no row of its own.
 */
export function isKnownModel(id: string): boolean {
  return findCapabilities(id) !== undefined
}

/** Services that offer the models of many companies write the company before a "/". */
function findCapabilities(id: string): ModelCapabilities | undefined {
  // Normalizing comes first because the patterns are anchored at the start: `
  // models/gemini-2.5-pro` would match none of them with its space and prefix.
  const model = normalizeModelIdForLookup(id)
  // `anthropic/claude-sonnet-4.6` fails as a whole and succeeds as `claude-sonnet-4.6`. Without a
  // slash `lastIndexOf` gives -1, so the slice starts at 0 and the second search repeats the
  // first.
  return findExactly(model) ?? findExactly(model.slice(model.lastIndexOf('/') + 1))
}

function findExactly(model: string): ModelCapabilities | undefined {
  // A plain index would also find what objects inherit: the id `constructor` would return a
  // function instead of capabilities.
  if (Object.hasOwn(TABLE, model)) return TABLE[model]
  return FAMILY_DEFAULTS.find(([pattern]) => pattern.test(model))?.[1]
}

/**
 * Has to stay a function declaration: the tables above call it while the module loads, which works
 * only because declarations are hoisted.
 */
function able(abilities: Ability[], contextWindow: number, maxTokens: number): ModelCapabilities {
  return {
    supportsTools: abilities.includes('tools'),
    supportsVision: abilities.includes('vision'),
    supportsDocuments: abilities.includes('documents'),
    contextWindow,
    maxTokens,
  }
}
