/*
 * Describes the providers that the app knows by itself, and finds one of them by its id. The list
 * is put together at each lookup, because the outside addresses pass through outsideAddress at
 * that moment; a list kept from the start would hold on to old ones.
 */
import { LEGACY_TARVIO_Y4_MODEL } from '../../window-bridge/models/model-ids.ts'
import { outsideAddress } from '../outside-address.ts'
import { OLLAMA_PROVIDER_ID, type ProviderEntry } from './provider-entry.ts'

type ProviderTemplate = Pick<ProviderEntry, 'id' | 'name' | 'type' | 'priority' | 'baseURL'> & {
  models: readonly string[]
}

/** The daemon asks for no key, but the client library for one. */
export const OLLAMA_PLACEHOLDER_KEY = 'ollama'
/**
 * Without the path of the protocol, which the provider below adds as "/v1".
 */
export const OLLAMA_ADDRESS = 'http://127.0.0.1:11434'

const OPENAI_ADDRESS = 'https://api.openai.com/v1'
const GOOGLE_ADDRESS = 'https://generativelanguage.googleapis.com/v1beta/openai/'
/** Anthropic's own surface in OpenAI's form. */
const ANTHROPIC_ADDRESS = 'https://api.anthropic.com/v1/'

const OLLAMA_MODELS: readonly string[] = [
  LEGACY_TARVIO_Y4_MODEL,
  'qwen3-coder-next:cloud',
  'qwen3-coder:480b-cloud',
  'qwen3-next:80b-cloud',
  'qwen3-vl:235b-cloud',
  'qwen3.5:cloud',
  'minimax-m2:cloud',
  'minimax-m2.5:cloud',
  'minimax-m2.7:cloud',
  'gemma3:27b-cloud',
  'gemma4:31b-cloud',
  'gemini-3-flash-preview:cloud',
  'gpt-oss:20b-cloud',
  'gpt-oss:120b-cloud',
  'nemotron-3-super:cloud',
  'glm-5:cloud',
  'glm-5.1:cloud',
  'kimi-k2.5:cloud',
  'kimi-k2.6:cloud',
  'deepseek-v4-flash:cloud',
  'deepseek-v4-pro:cloud',
]

/** Answers the provider with its addresses as they are now. */
export function findBuiltinProvider(id: string): ProviderTemplate | undefined {
  // Agent-models.ts reads baseURL from the result unchecked, so "user-openai", "user-google" and
  // Ollama's id have to stay in the list.
  return builtinProviders().find((provider) => provider.id === id)
}

function builtinProviders(): ProviderTemplate[] {
  // Shared by the user's entry and the built-in one. The type has to begin with the vendor's name,
  // since pickDefaultModel compares by that prefix.
  const openai = { type: 'openai-key', baseURL: outsideAddress(OPENAI_ADDRESS) } as const
  const google = { type: 'google-key', baseURL: outsideAddress(GOOGLE_ADDRESS) } as const
  const anthropic = { type: 'anthropic-key', baseURL: outsideAddress(ANTHROPIC_ADDRESS) } as const
  // On this machine, so it does not pass through outsideAddress.
  const ollama = { type: 'ollama', baseURL: `${OLLAMA_ADDRESS}/v1` } as const
  // The lower priority is asked first: the user's own OpenAI key (12) comes long before the
  // built-in entry (100).
  return [
    {
      ...anthropic,
      id: 'user-anthropic',
      name: 'Anthropic',
      priority: 10,
      models: ['claude-sonnet-4-6', 'claude-haiku-4-5'],
    },
    { ...openai, id: 'user-openai', name: 'OpenAI', priority: 12, models: ['gpt-5.4', 'gpt-5.4-nano'] },
    {
      ...google,
      id: 'user-google',
      name: 'Google Gemini',
      priority: 15,
      models: ['gemini-2.5-flash', 'gemini-2.5-pro'],
    },
    { ...ollama, id: OLLAMA_PROVIDER_ID, name: 'Tarvio Y4 (free)', priority: 50, models: OLLAMA_MODELS },
    { ...google, id: 'tarvio-google', name: 'Tarvio Gemini (fallback)', priority: 90, models: ['gemini-2.5-flash'] },
    { ...openai, id: 'tarvio-openai', name: 'Tarvio (built-in)', priority: 100, models: ['gpt-5.4'] },
  ]
}
