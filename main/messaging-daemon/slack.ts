/** A bot in a Slack workspace, over Slack's socket mode: the workspace's events come through a connection that we open. */
import WebSocket from 'ws'
import { webSocketAgent } from '../../desktop/user-proxy.ts'
import { errorMessage, settle } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { describeFetchFailure } from '../fetch-failure.ts'
import { outsideAddress } from '../outside-address.ts'
import { parseJson } from '../parse-json.ts'
import { BusyError, type Connector, type ConnectorHost, FinalError } from './connector.ts'
import { readSlackMessage, writeSlackText } from './slack-message.ts'

const API = 'https://slack.com/api'
const REQUEST_TIMEOUT_MS = 20_000
const HEARTBEAT_MS = 30_000
/** The user has to renew the tokens, or to allow the app again. */
const LOST_ACCESS = [
  ...['invalid_auth', 'not_authed', 'account_inactive', 'token_revoked', 'token_expired', 'no_permission'],
  ...['missing_scope', 'not_allowed_token_type', 'team_access_not_granted', 'link_disabled'],
]
/** What Slack says when it may take the same answer later. */
const NOT_NOW = [
  ...['internal_error', 'fatal_error', 'service_unavailable', 'request_timeout', 'team_added_to_org'],
  ...['ratelimited', 'rate_limited', 'message_limit_exceeded'],
]

/** Slack fetches what it shows of a link, also one in which a page has had the model put what the user keeps to themselves. */
const NO_PREVIEWS = { unfurl_links: false, unfurl_media: false }

type Dependencies = {
  botToken: string
  appToken: string
  /** Of each conversation with one person, the newest message that has arrived. */
  listLatest: () => { threadKey: string; sourceId: string }[]
  log: (message: string) => void
}

export class SlackConnector implements Connector {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async run(host: ConnectorHost, signal: AbortSignal): Promise<void> {
    const { botToken, appToken } = this.#dependencies
    const me = await this.#call('auth.test', botToken, {}, signal)
    const { url } = await this.#call('apps.connections.open', appToken, {}, signal)
    const { user_id: botId } = me
    if (!isText(botId) || !isText(url)) throw new Error('Slack gave no proper answer')
    if (signal.aborted) return
    const workspace = isText(me.team) ? me.team : null
    const connected = (name: string | null) => {
      host.connected(name)
      void this.#readMissed(botId, host, signal)
    }
    await serveSocket(outsideAddress(url), { botId, workspace, host: { ...host, connected }, signal })
  }

  /** Slack does not tell of it for longer than some minutes, and this computer may have slept all night. */
  async #readMissed(botId: string, host: ConnectorHost, signal: AbortSignal) {
    const { botToken, listLatest, log } = this.#dependencies
    for (const { threadKey: channel, sourceId: oldest } of listLatest()) {
      const query = new URLSearchParams({ channel, oldest })
      const answer = await settle(this.#call('conversations.history', botToken, query, signal))
      if (!answer.ok) {
        log(`what was written on Slack meanwhile could not be read: ${answer.error}`)
        continue // it may be a conversation with the bot that the user had before
      }
      const { messages } = answer.value
      const newestFirst = Array.isArray(messages) ? messages.filter(isRecord) : []
      for (const event of newestFirst.reverse()) {
        const message = readSlackMessage({ event: { ...event, channel, channel_type: 'im' } }, botId)
        if (message) host.receive(message)
      }
    }
  }

  async send(threadKey: string, text: string): Promise<void> {
    const [channel, thread_ts] = threadKey.split(':')
    const message = { channel, text: writeSlackText(text), ...(thread_ts && { thread_ts }), ...NO_PREVIEWS }
    await this.#call('chat.postMessage', this.#dependencies.botToken, message)
  }

  sendToPerson(personId: string, text: string): Promise<void> {
    return this.send(personId, text)
  }

  /** The bot may not read files: its users need not grant that. */
  async download(): Promise<Uint8Array> {
    throw new Error('Slack does not hand out files to this bot')
  }

  /** Nor does it send any, for the same reason. */
  async sendFile(): Promise<void> {
    throw new FinalError('Slack takes no files from this bot')
  }

  async #call(method: string, token: string, body: object, stop?: AbortSignal): Promise<Record<string, unknown>> {
    const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    const isForm = body instanceof URLSearchParams // what reads takes nothing else
    const response = await fetch(outsideAddress(`${API}/${method}`), {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token}`,
        ...(!isForm && { 'content-type': 'application/json; charset=utf-8' }),
      },
      body: isForm ? body : JSON.stringify(body),
      redirect: 'error',
      signal: stop ? AbortSignal.any([stop, timeout]) : timeout,
    }).catch((error) => {
      throw new Error(`Slack can't be reached: ${describeFetchFailure(error)}`)
    })
    if (response.status === 429) {
      throw new BusyError('Slack is busy', (Number(response.headers.get('retry-after')) || 1) * 1_000)
    }
    const answer = parseJson(await response.text())
    if (isRecord(answer) && answer.ok === true) return answer
    if (!isRecord(answer) || !isText(answer.error)) throw new Error(`Slack refused: status ${response.status}`)
    throw failureOf(method, answer.error)
  }
}

function failureOf(method: string, reason: string): Error {
  const isSending = method === 'chat.postMessage'
  if (LOST_ACCESS.includes(reason)) {
    // An answer waits until the user has renewed the tokens.
    return new (isSending ? Error : FinalError)(`Slack does not accept the bot's tokens: ${reason}`)
  }
  // The conversation is gone, say. Tried on and on, the answer would hold up all that follow.
  const isRefused = isSending && !NOT_NOW.includes(reason)
  return new (isRefused ? FinalError : Error)(`Slack refused: ${reason}`)
}

type Socket = { botId: string; workspace: string | null; host: ConnectorHost; signal: AbortSignal }

/** Returns when Slack wants to be connected anew, which it does every few hours. */
async function serveSocket(address: string, { botId, workspace, host, signal }: Socket): Promise<void> {
  const socket = new WebSocket(address, { handshakeTimeout: REQUEST_TIMEOUT_MS, agent: webSocketAgent(address) })
  const ended = Promise.withResolvers<void>()
  let isAnswering = true
  const heartbeat = setInterval(() => {
    if (!isAnswering) return ended.reject(new Error('Slack no longer answers'))
    isAnswering = false
    if (socket.readyState === WebSocket.OPEN) socket.ping()
  }, HEARTBEAT_MS)
  const stop = () => ended.resolve()
  signal.addEventListener('abort', stop)
  socket.on('pong', () => {
    isAnswering = true
    host.succeeded()
  })
  socket.on('error', (error) => ended.reject(new Error(`Slack can't be reached: ${error.message}`)))
  socket.on('close', () => ended.reject(new Error('Slack has closed the connection')))
  socket.on('message', (data) => {
    try {
      const event = parseJson(String(data))
      if (!isRecord(event)) return
      if (event.type === 'hello') host.connected(workspace)
      if (event.type === 'disconnect' && event.reason === 'link_disabled') {
        throw new FinalError('Socket Mode is turned off in the Slack app.')
      }
      if (event.type === 'disconnect' && event.reason !== 'warning') ended.resolve()
      const message = event.type === 'events_api' ? readSlackMessage(event.payload, botId) : null
      if (message) host.receive(message)
      if (isText(event.envelope_id)) socket.send(JSON.stringify({ envelope_id: event.envelope_id }))
    } catch (error) {
      // Not confirmed, the event comes again.
      ended.reject(error instanceof FinalError ? error : new Error(errorMessage(error)))
    }
  })
  try {
    await ended.promise
  } finally {
    clearInterval(heartbeat)
    signal.removeEventListener('abort', stop)
    socket.terminate()
  }
}
