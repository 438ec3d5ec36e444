/** Whether and how this page can use the hosted sign-in service: the cloud worker knows the key of its account there. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { SignInBridge } from '../../window-bridge/sign-in-bridge.ts'

/** Some networks accept a connection and never answer. */
const MAX_WAIT_MS = 5_000

export type SignInKey = {
  publishableKey: string
  /** Where the service is reached, when not at the address that the key names. */
  proxyUrl: string | undefined
}

type Dependencies = { auth: Pick<SignInBridge['auth'], 'getConfig'>; fetch: typeof globalThis.fetch }

/** Null when there is none; nobody can sign in then. */
export async function loadSignInKey({ auth, fetch }: Dependencies): Promise<SignInKey | null> {
  const { workerBaseUrl } = await auth.getConfig()
  try {
    const signal = AbortSignal.timeout(MAX_WAIT_MS)
    const response = await fetch(`${workerBaseUrl}/public/config`, { credentials: 'omit', signal })
    const config: unknown = response.ok ? await response.json() : null
    if (!isRecord(config) || !isText(config.clerkPublishableKey)) return null
    const publishableKey = config.clerkPublishableKey.trim()
    const proxyUrl = isText(config.clerkProxyUrl) ? config.clerkProxyUrl : undefined
    return publishableKey ? { publishableKey, proxyUrl } : null
  } catch {
    return null
  }
}
