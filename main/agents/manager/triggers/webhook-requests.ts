/** Turns the request of another program into a run of the agent that its address names. */
import { createHash } from 'node:crypto'
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { withoutLineBreaks } from '../../../../window-bridge/one-line.ts'
import { pageDecoder } from '../../../page-decoder.ts'
import { isLocalAgentHttpAuthorized, sendJson, sendUnauthorized } from './local-agent-server.ts'
import type { TriggerRunRequest } from './trigger-run-request.ts'

export const WEBHOOK_PORT = 8588

const HOOKS = '/hooks/'
const REQUEST_IDS = [
  'x-github-delivery',
  'x-gitlab-event-uuid',
  'x-request-id',
  'x-correlation-id',
  'idempotency-key',
  'svix-id',
  'x-hookdeck-eventid',
]
const EVENT_TYPES = ['x-github-event', 'x-gitlab-event', 'x-event-key', 'x-event-type']
/** What a request says of itself is stored and shown; what opens doors is not. */
const SECRET_HEADER = /authorization|cookie|token|secret|password|api-key/
const LOGGED_CHARACTERS = 80

type Dependencies = {
  token: string
  /** Resolves once the agents are there. */
  whenReady: () => Promise<void>
  /** Why the agent takes no requests now. */
  findRefusal: (agentId: string) => { status: number; error: string } | null
  /** Resolves when the run is stored. */
  onHook: (agentId: string, request: TriggerRunRequest) => Promise<void>
  now: () => number
  log: (message: string) => void
}

export async function answerWebhookRequest(
  request: IncomingMessage,
  response: ServerResponse,
  { token, whenReady, findRefusal, onHook, now, log }: Dependencies,
): Promise<void> {
  const { method, url = '' } = request
  const isHealthCheck = method === 'GET' && url === '/health'
  if (!isHealthCheck && !isLocalAgentHttpAuthorized(request, token)) return sendUnauthorized(response)
  if (isHealthCheck) return void response.end('ok')
  if (method !== 'POST' || !url.startsWith(HOOKS)) return void response.writeHead(404).end('Not found')

  const agentId = pathOf(url).slice(HOOKS.length)
  const body = await buffer(request).catch(() => null)
  if (!body) return // the sender has broken off
  await whenReady()
  const refusal = findRefusal(agentId)
  if (refusal) {
    log(`[WEBHOOK] refused for ${agentId}: ${refusal.error}`)
    return sendJson(response, refusal.status, { error: refusal.error })
  }
  const run = webhookToRunRequest(agentId, request, body, now())
  const start = withoutLineBreaks(run.text.slice(0, LOGGED_CHARACTERS))
  log(`[WEBHOOK] received ${agentId} dedupeKey= ${run.dedupeKey} text= ${start}`)
  await onHook(agentId, run)
  sendJson(response, 200, { ok: true, agentId })
}

function webhookToRunRequest(
  agentId: string,
  { method, url = '', headers: given }: Pick<IncomingMessage, 'method' | 'url' | 'headers'>,
  body: Buffer,
  receivedAt: number,
): TriggerRunRequest {
  const headers = readHeaders(given)
  const requestIdHeader = REQUEST_IDS.find((name) => headers[name]?.trim())
  const requestId = requestIdHeader && `${requestIdHeader}:${headers[requestIdHeader]!.trim()}`
  const bodyHash = createHash('sha1').update(body).digest('hex')
  const metadata = {
    triggerType: 'webhook',
    requestId,
    eventType: EVENT_TYPES.map((name) => headers[name]).find((value) => value !== undefined),
    method: method ?? 'POST',
    path: pathOf(url),
    bodyHash,
    bodyBytes: body.length,
    contentType: headers['content-type'],
    userAgent: headers['user-agent'],
    headers,
    receivedAt,
  }
  return {
    text: pageDecoder(body, headers['content-type'] ?? '').decode(body) || 'Webhook triggered',
    dedupeKey: `webhook:${agentId}:${requestId ?? bodyHash}`,
    metadata: Object.fromEntries(Object.entries(metadata).filter(([, value]) => value !== undefined)),
  }
}

function readHeaders(headers: IncomingHttpHeaders): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).flatMap(([name, value]) =>
      value === undefined || SECRET_HEADER.test(name) ? [] : [[name, Array.isArray(value) ? value.join(', ') : value]],
    ),
  )
}

function pathOf(url: string): string {
  return url.split('?', 1)[0]!
}
