import type { CustomProviderType } from '../../../window-bridge/providers.ts'

export type DetectedProvider = { providerType: CustomProviderType; baseUrl: string; brand: string }

/**
 * How the keys of each company begin, and where it answers in OpenAI's form. The first that fits decides, so the plain
 * prefix of OpenAI's keys, with which others begin too, stands last.
 */
const KEY_FORMS: readonly [beginning: string, brand: string, baseUrl: string][] = [
  ['sk-ant-', 'Anthropic', 'https://api.anthropic.com/v1/'],
  ['sk-proj-', 'OpenAI', 'https://api.openai.com/v1'],
  ['sk-svcacct-', 'OpenAI', 'https://api.openai.com/v1'],
  ['sess-', 'OpenAI', 'https://api.openai.com/v1'],
  ['sk-or-', 'OpenRouter', 'https://openrouter.ai/api/v1'],
  ['AIza', 'Google', 'https://generativelanguage.googleapis.com/v1beta/openai/'],
  ['gsk_', 'Groq', 'https://api.groq.com/openai/v1'],
  ['xai-', 'xAI', 'https://api.x.ai/v1'],
  ['fw_', 'Fireworks', 'https://api.fireworks.ai/inference/v1'],
  ['csk-', 'Cerebras', 'https://api.cerebras.ai/v1'],
  ['pplx-', 'Perplexity', 'https://api.perplexity.ai'],
  ['nvapi-', 'NVIDIA', 'https://integrate.api.nvidia.com/v1'],
  ['r8_', 'Replicate', 'https://openai-proxy.replicate.com/v1'],
  ['hf_', 'HuggingFace', 'https://router.huggingface.co/v1'],
  ['esecret_', 'Anyscale', 'https://api.endpoints.anyscale.com/v1'],
  ['tgp_', 'Together AI', 'https://api.together.xyz/v1'],
  ['pa-', 'Voyage AI', 'https://api.voyageai.com/v1'],
  ['sk-', 'OpenAI', 'https://api.openai.com/v1'],
]

/** Keys are often copied from a settings file or a command, with their name before them and quotes around. */
export function plainKey(typed: string): string {
  const value = typed.trim().replace(/^(export\s+)?\w+_(KEY|TOKEN)\s*=\s*/, '')
  return value.replace(/^(["'`])(.*)\1$/, '$2').trim()
}

export function detectFromKey(typed: string): DetectedProvider | null {
  const apiKey = plainKey(typed)
  const form = KEY_FORMS.find(([beginning]) => apiKey.startsWith(beginning))
  if (!form) return null
  const [, brand, baseUrl] = form
  return { providerType: 'openai-compatible', baseUrl, brand }
}
