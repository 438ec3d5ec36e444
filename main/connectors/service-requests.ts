import { findConnector } from '../../window-bridge/connector-catalog.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { outsideAddress } from '../outside-address.ts'
import { parseJson } from '../parse-json.ts'
import type { ConnectedApps } from './connected-apps.ts'
import type { ConnectorManager } from './connector-manager.ts'
import type { ServiceRequest } from './google/tool-arguments.ts'
import type { Pipedream } from './pipedream.ts'
import { pipedreamSlugOf } from './pipedream-slugs.ts'

const REQUEST_TIMEOUT_MS = 15_000
const MAX_ERROR_LENGTH = 200

export type ServiceRequestsDependencies = {
  connectorManager: Pick<ConnectorManager, 'ensureFreshAccessToken' | 'refreshAccessToken'>
  pipedream: Pick<Pipedream, 'isPipedreamConfigured' | 'pipedreamProxyRequest'>
  connectedApps: Pick<ConnectedApps, 'listPipedreamApps'>
  getCurrentAccountId: () => string
  fetch: typeof globalThis.fetch
}

type Init = Parameters<ServiceRequest>[1]

/**
 * Requests to one service with the user's own access, or through Pipedream where that has it. They are the user's who was
 * signed in at this moment: once another one is, they fail.
 */
export function fetchJsonWithConnector(connectorId: string, dependencies: ServiceRequestsDependencies): ServiceRequest {
  const { connectorManager, pipedream, connectedApps, getCurrentAccountId, fetch } = dependencies
  const name = findConnector(connectorId)?.name ?? connectorId
  const account = getCurrentAccountId()
  const assertConnected = (isConnected: boolean) => {
    if (!isConnected || account !== getCurrentAccountId()) throw new Error(`${name} is not connected in Tarvio.`)
  }

  const send = (token: string, url: string, init: Init) => {
    assertConnected(true)
    return fetch(outsideAddress(url), {
      ...(init && { method: init.method, body: JSON.stringify(init.body) }),
      headers: { authorization: `Bearer ${token}`, ...(init && { 'content-type': 'application/json' }) },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
  }

  const sendThroughPipedream = async (appSlug: string, url: string, init: Init) => {
    const answer = await pipedream.pipedreamProxyRequest({
      appSlug,
      url,
      method: init?.method ?? 'GET',
      ...(init && { body: JSON.stringify(init.body), headers: { 'content-type': 'application/json' } }),
    })
    if (!answer.ok) {
      const reason = cutText(answer.body, MAX_ERROR_LENGTH)
      throw new Error(`Pipedream proxy error (${appSlug}): ${answer.status} — ${reason}`)
    }
    return parseJson(answer.body) ?? answer.body
  }

  return async (url, init) => {
    assertConnected(true)
    const token = await connectorManager.ensureFreshAccessToken(connectorId)
    if (!token) {
      const slug = pipedreamSlugOf(connectorId)
      const hasApp = slug !== undefined && connectedApps.listPipedreamApps().includes(slug)
      assertConnected(hasApp && pipedream.isPipedreamConfigured())
      return sendThroughPipedream(slug!, url, init)
    }
    let response = await send(token, url, init)
    if (response.status === 401) {
      const newToken = await connectorManager.refreshAccessToken(connectorId)
      if (!newToken || newToken === token) throw new Error(`${name} API error (401)`)
      response = await send(newToken, url, init)
    }
    const body = parseJson(await response.text())
    if (!response.ok) throw new Error(`${name} API error (${response.status})${describeError(body)}`)
    return body ?? null
  }
}

function describeError(body: unknown): string {
  const { error, error_description } = isRecord(body) ? body : {}
  const message = (isRecord(error) && error.message) || error_description || error
  return isText(message) && message ? `: ${message}` : ''
}
