import type { OpenClient, ProviderEntry } from './provider-entry.ts'
import { providerFetch } from './provider-fetch.ts'

export function chatClient({ apiKey, baseURL }: Pick<ProviderEntry, 'apiKey' | 'baseURL'>): OpenClient {
  const open = async () => {
    if (!isSendableKey(apiKey)) throw Object.assign(new Error('The API key cannot be sent'), { status: 401 })
    const { default: OpenAI } = await import('openai')
    // What is not given here, the library reads from the environment and sends to every provider.
    const nothingElse = { adminAPIKey: null, organization: null, project: null }
    return new OpenAI({ apiKey, baseURL, ...nothingElse, fetch: providerFetch, maxRetries: 0 })
  }
  let client: ReturnType<OpenClient> | undefined
  return () => {
    client ??= open()
    return client
  }
}

/** A key with other characters would fail with an error text that holds the key itself. */
export function isSendableKey(apiKey: string): boolean {
  return /^[\x20-\x7e]+$/.test(apiKey)
}
