/** Requests to the services that the user has connected, in the user's name. */
import { findConnector } from '../../../../window-bridge/connector-catalog.ts'
import {
  type ConnectedApps,
  fetchWithToken,
  type Pipedream,
  type TokenFetchDependencies,
} from '../../../connectors/index.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { describeFetchFailure } from '../../../fetch-failure.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import { connectorsMatch } from '../../runtime/run/tools/connector-names.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { readAnswerStart } from '../files/file-tools.ts'
import { tellingFailures } from '../telling-failures.ts'

const MAX_ANSWER_LENGTH = 5_120

type Dependencies = TokenFetchDependencies & {
  connectedApps: Pick<ConnectedApps, 'list'>
  pipedream: Pick<Pipedream, 'pipedreamProxyRequest'>
}

export function createConnectorTools({ connectedApps, pipedream, ...tokens }: Dependencies) {
  const findFault = (id: string) => {
    if (connectedApps.list().some((connected) => connectorsMatch(connected, id))) return null
    return toolErrorResult(
      `Connector "${id}" is not authenticated. Ask the user to connect it from the global Connectors page first.`,
    )
  }
  return {
    connector_api: tellingFailures(async (params, { run }) => {
      const id = textOf(params['connector']).trim()
      const fault = findFault(id)
      if (fault) return fault
      const request = readRequest(params)
      const answer = await fetchWithToken(id, request.url, { ...request, signal: run.signal }, tokens)
      if (answer) return readAnswerStart(answer.response, MAX_ANSWER_LENGTH)

      const appSlug = findConnector(withoutPrefix(id))?.pipedreamSlug ?? withoutPrefix(id)
      const { ok, status, body } = await pipedream.pipedreamProxyRequest({ ...request, appSlug })
      return ok ? body : toolErrorResult(`Connector "${id}" via Pipedream: HTTP ${status}: ${body}`)
    }, describeFetchFailure),

    pipedream_api: async (params) => {
      const app = textOf(params['app']).trim()
      const fault = findFault(app)
      if (fault) return fault
      const request = { ...readRequest(params), appSlug: withoutPrefix(app) }
      const { ok, status, body } = await pipedream.pipedreamProxyRequest(request)
      return ok ? body : toolErrorResult(`HTTP ${status}: ${body}`)
    },
  } satisfies AgentToolExecutors
}

function readRequest({ url, method, body }: Record<string, unknown>) {
  return {
    url: textOf(url),
    ...(method !== undefined && { method: textOf(method) }),
    ...(Boolean(body) && { body: textOf(body) }),
  }
}

function withoutPrefix(id: string): string {
  return id.replace(/^pd:/, '')
}
