/*
 * Carries a request to a connector's service under the user's token and settles what a 401 means.
 * The token is fetched first, then the address is checked against the provider's hosts. Each
 * attempt passes withTrueStatus, so a Slack refusal already counts as 401 when the status is
 * compared here. A 401 that remains at the end makes the health daemon check the connector again.
 */
import { findConnector } from '../../window-bridge/connector-catalog.ts'
import { outsideAddress } from '../outside-address.ts'
import { tellingDoubt } from '../unanswered-act.ts'
import type { ConnectorHealthDaemon } from './connector-health-daemon.ts'
import type { ConnectorManager } from './connector-manager.ts'
import { CONNECTOR_PROVIDERS, headersFor, parseAddress } from './connector-providers.ts'
import { withTrueStatus } from './slack-refusal.ts'
import { againWhenLimited } from './when-limited.ts'

export type TokenFetchDependencies = {
  connectorManager: Pick<ConnectorManager, 'ensureFreshAccessToken' | 'refreshAccessToken'>
  healthDaemon: Pick<ConnectorHealthDaemon, 'forceRecheck'>
  getCurrentAccountId: () => string
  fetch: typeof globalThis.fetch
}

type Request = { method?: string | undefined; body?: string | undefined; signal?: AbortSignal }

/**
 * Sends a request with the user's own access to a service, and once more when that had to be renewed. null without such an
 * access. The address may come from a model that obeys a stranger's mail, so the token goes to the service's provider only.
 */
export async function fetchWithToken(
  connectorId: string,
  url: string,
  { method, body, signal }: Request,
  { connectorManager, healthDaemon, getCurrentAccountId, fetch }: TokenFetchDependencies,
): Promise<Response | null> {
  // Noted before the first await. The user may switch accounts during a token fetch, a pause or a
  // renewal, and sendOnce then throws instead of sending this account's token.
  const account = getCurrentAccountId()
  const token = await connectorManager.ensureFreshAccessToken(connectorId)
  if (!token) return null
  const address = requireProviderAddress(connectorId, url)

  const sendOnce = (accessToken: string) => {
    if (account !== getCurrentAccountId()) throw new Error(`${connectorName(connectorId)} is not connected in Tarvio.`)
    const request = {
      ...(method && { method }),
      ...(body && { body }),
      headers: { authorization: `Bearer ${accessToken}`, ...headersFor(address, body) },
    }
    return tellingDoubt(
      async (signal) => withTrueStatus(address, await fetch(outsideAddress(address), { ...request, signal })),
      { service: connectorName(connectorId), method, signal },
    )
  }
  // Up to four requests, with pauses of 0.5, 1.5 and 4 seconds between them; with a renewed token
  // there can be eight in all.
  const send = (accessToken: string) => againWhenLimited(() => sendOnce(accessToken), signal)
  const response = await send(token)
  // Null, or the same token again, counts as not renewed: the first 401 is then the answer, with
  // its body still unread.
  const newToken = response.status === 401 ? await connectorManager.refreshAccessToken(connectorId, token) : null
  const isRenewed = newToken !== null && newToken !== token
  // Nobody reads this body any more, and an unread one can hold its connection.
  if (isRenewed) await response.body?.cancel()
  const last = isRenewed ? await send(newToken) : response
  if (last.status === 401) healthDaemon.forceRecheck(connectorId) // the user is offered to connect it anew
  return last
}

export function connectorName(connectorId: string): string {
  return findConnector(connectorId)?.name ?? connectorId
}

function requireProviderAddress(connectorId: string, url: string): string {
  const provider = findConnector(connectorId)?.provider
  const hosts = provider ? CONNECTOR_PROVIDERS[provider].apiHosts : []
  const address = parseAddress(url)
  // A host '*.b.c' is compared as the ending '.b.c': 'x.b.c' passes, while 'b.c' and 'xb.c' do
  // not. An unknown connector has no hosts, so it is refused.
  const isAllowed = hosts.some((host) =>
    host.startsWith('*') ? address?.hostname.endsWith(host.slice(1)) : address?.hostname === host,
  )
  if (address?.protocol === 'https:' && isAllowed) return address.href
  const name = connectorName(connectorId)
  throw new Error(`The access to ${name} may only be used with https addresses of ${hosts.join(', ')}`)
}
