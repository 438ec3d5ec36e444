import { ollamaFetch } from './ollama/ollama-fetch.ts'
import { OLLAMA_PROVIDER_ID, type OpenClient, type ProviderEntry } from './provider-entry.ts'
import { providerFetch } from './provider-fetch.ts'

type Account = Pick<ProviderEntry, 'id' | 'apiKey' | 'baseURL'>

export function chatClient({ id, apiKey, baseURL }: Account): OpenClient {
  const send = id === OLLAMA_PROVIDER_ID ? ollamaFetch : fetch
  const open = async () => {
    if (!isSendableKey(apiKey)) throw Object.assign(new Error('The API key cannot be sent'), { status: 401 })
    const { default: OpenAI } = await import('openai')
    // What is not given here, the library reads from the environment and sends to every provider.
    const nothingElse = { adminAPIKey: null, organization: null, project: null }
    return new OpenAI({
      apiKey,
      baseURL,
      ...nothingElse,
      fetch: (address, options) => providerFetch(address, options, send),
      maxRetries: 0,
    })
  }
  let client: ReturnType<OpenClient> | undefined
  const forget = (error: unknown) => {
    client = undefined // the library may load at the next call
    throw error
  }
  return () => {
    client ??= open().catch(forget)
    return client
  }
}

/** A key with other characters would fail with an error text that holds the key itself. */
export function isSendableKey(apiKey: string): boolean {
  return /^[\x20-\x7e]+$/.test(apiKey)
}
