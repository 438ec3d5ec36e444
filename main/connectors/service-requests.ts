/*
 * Sends JSON requests to one connected service and gives back the parsed answer, or throws an
 * error that can be read as a sentence. The account is remembered when the sender is made and
 * compared at every request. The user's own token is tried first; Pipedream gets the request only
 * when that way yields no response at all, not when the service refuses.
 */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { parseJson } from '../parse-json.ts'
import type { ConnectedApps } from './connected-apps.ts'
import type { ServiceRequest } from './google/tool-arguments.ts'
import type { Pipedream } from './pipedream.ts'
import { pipedreamSlugOf } from './pipedream-slugs.ts'
import { connectorName, fetchWithToken, type TokenFetchDependencies } from './token-fetch.ts'

const MAX_ERROR_LENGTH = 200

export type ServiceRequestsDependencies = TokenFetchDependencies & {
  pipedream: Pick<Pipedream, 'isPipedreamConfigured' | 'pipedreamProxyRequest'>
  connectedApps: Pick<ConnectedApps, 'listPipedreamApps'>
}

type Init = Parameters<ServiceRequest>[1]

/**
 * Requests to one service with the user's own access, or through Pipedream where that has it. They are the user's who was
 * signed in at this moment: once another one is, they fail.
 */
export function fetchJsonWithConnector(
  connectorId: string,
  dependencies: ServiceRequestsDependencies,
  signal?: AbortSignal,
): ServiceRequest {
  const { pipedream, connectedApps, getCurrentAccountId } = dependencies
  const name = connectorName(connectorId)
  const account = getCurrentAccountId()
  // Without an argument this checks the account alone. The second call, after the wait for the
  // token, adds whether Pipedream can help and notices a user who has changed meanwhile.
  const assertConnected = (isConnected = true) => {
    if (!isConnected || account !== getCurrentAccountId()) throw new Error(`${name} is not connected in Tarvio.`)
  }

  const sendThroughPipedream = async (appSlug: string, url: string, init: Init) => {
    const answer = await pipedream.pipedreamProxyRequest({
      appSlug,
      url,
      method: init?.method ?? 'GET',
      ...(init && { body: JSON.stringify(init.body) }),
    })
    if (!answer.ok) {
      const reason = cutText(answer.body, MAX_ERROR_LENGTH)
      throw new Error(`Pipedream proxy error (${appSlug}): ${answer.status} — ${reason}`)
    }
    return parseJson(answer.body) ?? answer.body
  }

  return async (url, init) => {
    assertConnected()
    const request = { ...(init && { method: init.method, body: JSON.stringify(init.body) }), ...(signal && { signal }) }
    const response = await fetchWithToken(connectorId, url, request, dependencies)
    if (!response) {
      const slug = pipedreamSlugOf(connectorId)
      const hasApp = slug !== undefined && connectedApps.listPipedreamApps().includes(slug)
      assertConnected(hasApp && pipedream.isPipedreamConfigured())
      // The slug is known here: without one `hasApp` is false, and the line above has thrown.
      return sendThroughPipedream(slug!, url, init)
    }
    if (response.status === 401) {
      throw new Error(`${name} API error (401). Ask the user to reconnect ${name} in the Connectors panel.`)
    }
    const body = parseJson(await response.text())
    if (!response.ok) throw new Error(`${name} API error (${response.status})${describeError(body)}`)
    // An empty answer, or one that is not JSON, becomes null here, while the way through Pipedream
    // hands such text on.
    return body ?? null
  }
}

function describeError(body: unknown): string {
  const { error, error_description } = isRecord(body) ? body : {}
  // From the most telling to the least: { error: 'denied', error_description: 'Expired' } gives ':
  // Expired', and { error: { message: 'Bad' } } gives ': Bad'.
  const message = (isRecord(error) && error.message) || error_description || error
  return isText(message) && message ? `: ${message}` : ''
}
