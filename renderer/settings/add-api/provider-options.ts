import type { CustomProviderType } from '../../../window-bridge/providers.ts'

type ProviderOption = { value: CustomProviderType; label: string; placeholder: string; hint: string }

/** How an endpoint may speak, for those whose key tells nothing. */
export const PROVIDER_OPTIONS: readonly ProviderOption[] = [
  {
    value: 'openai-compatible',
    label: 'OpenAI-compatible',
    placeholder: 'https://api.example.com/v1',
    hint: 'Uses /models and /chat/completions in OpenAI format.',
  },
  {
    value: 'anthropic-compatible',
    label: 'Anthropic-compatible',
    placeholder: 'https://api.example.com',
    hint: 'Uses /v1/messages in Anthropic format.',
  },
  {
    value: 'google-compatible',
    label: 'Google-compatible',
    placeholder: 'https://generativelanguage.googleapis.com/v1beta/openai',
    hint: 'Uses Gemini OpenAI-compat endpoint.',
  },
]
