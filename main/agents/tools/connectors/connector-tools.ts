/** Requests to the services that the user has connected, in the user's name. */
import { findConnector } from '../../../../window-bridge/connector-catalog.ts'
import { connectorsMatch } from '../../../../window-bridge/connector-names.ts'
import { readAnswerStart, requireText } from '../../../answer-start.ts'
import {
  adviceFor,
  type ConnectedApps,
  fetchWithToken,
  isWordy,
  type Pipedream,
  type TokenFetchDependencies,
  WENT_WELL,
  withEncodedText,
  withReadableAnswer,
} from '../../../connectors/index.ts'
import { markCut } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { describeFetchFailure } from '../../../fetch-failure.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'

/**
 * Holds for the readable text, not for what the service sends.
 */
const MAX_ANSWER_LENGTH = 5_120
/** What Pipedream answers is given whole, as far as any tool's answer is. */
const MAX_PIPEDREAM_LENGTH = 100_000
/** Before they are made readable. */
const MAX_WORDY_LENGTH = 40_000_000

/**
 * What is left besides the two named here goes to `fetchWithToken` as `tokens`.
 */
type Dependencies = TokenFetchDependencies & {
  connectedApps: Pick<ConnectedApps, 'list' | 'listPipedreamApps'>
  pipedream: Pick<Pipedream, 'pipedreamProxyRequest'>
}

export function createConnectorTools({ connectedApps, pipedream, ...tokens }: Dependencies) {
  // Gives the name as it stands in the list of connections, which may differ from the agent's:
  // "Gmail_OAuth" finds "gmail".
  const findConnected = (id: string) => connectedApps.list().find((connected) => connectorsMatch(connected, id))

  const refuseStranger = (id: string) =>
    toolErrorResult(
      `Connector "${id}" is not authenticated. Ask the user to connect it from the global Connectors page first.`,
    )

  /** By the name under which the user has connected it there, if it has several. */
  const sendThroughPipedream = async (id: string, request: Request) => {
    const slug = findConnector(withoutPrefix(id))?.pipedreamSlug ?? withoutPrefix(id)
    const apps = connectedApps.listPipedreamApps()
    // An exact slug goes first, then an app whose name matches, as slack_v2 does for "slack". If
    // neither is listed, the slug is tried as it is.
    const appSlug = apps.includes(slug) ? slug : (apps.find((app) => connectorsMatch(app, id)) ?? slug)
    const { ok, status, body } = await pipedream.pipedreamProxyRequest({ ...request, appSlug })
    // An empty body counts as success only with a good status; otherwise it stays empty, and the
    // caller puts the status before it.
    const answer = (await withReadableAnswer(request.url, requireText(body))) || (ok ? WENT_WELL : '')
    return { ok, status, body: answer + adviceFor(status) }
  }

  /** null without an access of our own. */
  const sendDirectly = async (id: string, request: Request, length: number, { run }: ToolSetting) => {
    const response = await fetchWithToken(id, request.url, { ...request, signal: run.signal }, tokens)
    if (!response) return null
    // Wordy answers shrink a lot when made readable, so far more is read than is returned. Cutting
    // them at `length` here would leave broken JSON to convert.
    const answer = await readAnswerStart(response, isWordy(request.url) ? MAX_WORDY_LENGTH : length)
    const readable = await withReadableAnswer(request.url, answer)
    // The advice is added after the cut, so a long answer can't push it out.
    return (markCut(readable, length) || WENT_WELL) + adviceFor(response.status)
  }

  return {
    connector_api: tellingFailures(async (params, setting) => {
      const id = readName(params['connector'])
      const connected = findConnected(id)
      if (!connected) return refuseStranger(id)
      const request = readRequest(params)
      // Takes the name from the list, while Pipedream below gets the agent's, from which it finds
      // the slug. Only null leads on to Pipedream: a refusal by the service itself is an answer
      // and is returned.
      const answer = await sendDirectly(connected, request, MAX_ANSWER_LENGTH, setting)
      if (answer !== null) return answer
      const { ok, status, body } = await sendThroughPipedream(id, request)
      return ok ? body : toolErrorResult(`Connector "${id}" via Pipedream: HTTP ${status}: ${body}`)
    }, describeFetchFailure),

    /** Agents are told to reach every service with it, also one that the user has connected without Pipedream. */
    pipedream_api: tellingFailures(async (params, setting) => {
      const app = readName(params['app'])
      const connected = findConnected(app)
      if (!connected) return refuseStranger(app)
      const request = readRequest(params)
      // The order is the reverse of `connector_api`: an app connected through Pipedream goes there
      // even if there is a token too. For others the token is tried first, and Pipedream only if
      // there is none.
      const isOfPipedream = connectedApps.listPipedreamApps().some((slug) => connectorsMatch(slug, app))
      const answer = isOfPipedream ? null : await sendDirectly(connected, request, MAX_PIPEDREAM_LENGTH, setting)
      if (answer !== null) return answer
      const { ok, status, body } = await sendThroughPipedream(app, request)
      return ok ? body : toolErrorResult(`HTTP ${status}: ${body}`)
    }, describeFetchFailure),
  } satisfies AgentToolExecutors
}

type Request = { url: string; method?: string; body?: string }

/**
 * A method or body that is missing, and a body that is empty, leave no key behind, since spreading
 * false or "" adds nothing. The method is put in capitals, so "post" works too.
 */
function readRequest(params: Record<string, unknown>): Request {
  const { method } = params
  const [url, body] = [textOf(params['url']), textOf(params['body'])]
  return {
    url,
    ...(method !== undefined && { method: textOf(method).toUpperCase() }),
    ...(body && { body: withEncodedText(url, body) }),
  }
}

/** The agent's prompt lists the services with spaces in their names. */
function readName(value: unknown): string {
  // Trimmed before the spaces are replaced: " google drive " gives "google_drive", with no
  // underscores at its ends.
  return textOf(value).trim().replaceAll(' ', '_')
}

function withoutPrefix(id: string): string {
  return id.replace(/^pd:/, '')
}
