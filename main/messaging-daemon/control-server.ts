/** Takes the app's orders. Only whoever knows the token, which stands in the account's folder, is heard. */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { changeProxyTo } from '../../desktop/user-proxy.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { hasBearerToken } from '../messaging/bearer-token.ts'
import { readRequestBody } from '../messaging/read-request-body.ts'
import { parseJson } from '../parse-json.ts'
import type { Accounts } from './accounts.ts'
import type { BridgeClient } from './bridge-client.ts'
import type { Conversations } from './conversations.ts'
import type { Peers } from './peers.ts'

type Dependencies = {
  token: string
  /** Of the code that runs, which an update may have replaced on the disk. */
  version: string
  accounts: Accounts
  peers: Peers
  conversations: Conversations
  bridge: BridgeClient
  log: (message: string) => void
}

/**
 * Holds the port from listen on, but answers 503 until serve hands over what the orders work on.
 * From then on a request passes the token check, is read as JSON and goes to carryOut, whose
 * result becomes the answer.
 */
export class ControlServer {
  /** The account's files are opened once the port is ours: until then there may be another daemon at work. */
  #dependencies: Dependencies | null = null
  readonly #server: Server = createServer((request, response) => void this.#answer(request, response))

  /** Rejects when the port is taken. */
  async listen(port: number): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      // Bound to the loopback address, so other computers cannot connect. A taken port shows up as
      // an error event, not as an exception, which is why the event is turned into the rejection.
      this.#server.once('error', reject).listen(port, '127.0.0.1', resolve)
    })
  }

  serve(dependencies: Dependencies): void {
    this.#dependencies = dependencies
  }

  close(): void {
    this.#server.close()
    // close only stops new connections and would leave those with a request under way open. This
    // ends them as well.
    this.#server.closeAllConnections()
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const send = (body: unknown, status = 200) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(body))
    }
    const dependencies = this.#dependencies
    // Comes before the token check because the token itself is one of the dependencies.
    if (!dependencies) return send({ error: 'starting' }, 503)
    if (!hasBearerToken(request, dependencies.token)) return send({ error: 'unauthorized' }, 401)
    try {
      const body = parseJson(await readRequestBody(request))
      // A body that is empty or no object counts as {}, so each order checks its own fields. The
      // address is compared as a whole, including any query.
      const answer = await carryOut(`${request.method} ${request.url}`, isRecord(body) ? body : {}, dependencies)
      // undefined means that no order has this name. A refusal that carryOut returns as a value
      // goes out with status 200, and only a thrown one becomes a 500.
      if (answer === undefined) send({ error: 'not-found' }, 404)
      else send(answer)
    } catch (error) {
      dependencies.log(`[control] ${request.url}: ${errorMessage(error)}`)
      send({ ok: false, error: errorMessage(error) }, 500)
    }
  }
}

async function carryOut(route: string, body: Record<string, unknown>, dependencies: Dependencies): Promise<unknown> {
  const { version, accounts, peers, conversations, bridge } = dependencies
  switch (route) {
    case 'GET /capabilities':
      return { pushToThread: true, version }
    case 'GET /status':
      return { daemon: 'ok', accounts: accounts.list() }
    case 'POST /connectors/reconnect-all':
      await accounts.connectAll()
      return { ok: true, results: accounts.list().map(({ id, status }) => ({ id, status })) }
    case 'POST /proxy':
      // What is connected through the one before would wait for answers that never come.
      if (changeProxyTo(body as NodeJS.ProcessEnv, process.env)) await accounts.connectAll()
      return { ok: true }
    case 'GET /bridge/status':
    case 'POST /bridge/respawn':
      return { alive: await bridge.isAlive() }
    case 'GET /pairing/pending':
      return peers.list().filter(({ pairingState }) => pairingState === 'pending')
    case 'GET /peers':
      return peers.list()
    case 'GET /whatsapp/qr':
      return { qr: accounts.pairingCodeOf('whatsapp:default') }
    case 'POST /push-to-thread': {
      const { connector, accountId, threadKey, text } = body
      // All four are checked here, which the casts below rely on.
      if (![connector, accountId, threadKey, text].every(isText)) return { ok: false, error: 'invalid' }
      return conversations.push(`${connector}:${accountId}`, threadKey as string, text as string)
    }
  }
  // "POST /pairing/telegram%3Adefault%3Aada/verify" becomes the change "pairing verify" for the id
  // "telegram:default:ada". Without a match the change is "undefined undefined", which changeOne
  // does not know, so the answer is 404.
  const [, subject, id = '', action] = /^POST \/(connectors|pairing|peers)\/([^/]+)\/(\w+)$/.exec(route) ?? []
  return changeOne(`${subject} ${action}`, decodeURIComponent(id), body, dependencies)
}

async function changeOne(
  change: string,
  id: string,
  body: Record<string, unknown>,
  { accounts, peers, conversations }: Dependencies,
): Promise<unknown> {
  switch (change) {
    case 'connectors start':
    case 'connectors reconnect':
      return requireOk(await accounts.connect(id, true))
    case 'connectors stop':
      return requireOk(await accounts.stop(id))
    case 'pairing verify':
      // A code that is no text is passed on as an empty one. The refusal is returned, not thrown,
      // so the app finds it in the body.
      return peers.verify(id, isText(body.code) ? body.code : '')
    case 'pairing approve':
      peers.unblock(id)
      return { ok: true }
    case 'pairing block':
      // The block has to be stored first, since stopForbidden goes by who is allowed at that
      // moment.
      peers.block(id)
      conversations.stopForbidden()
      return { ok: true }
    case 'peers forget':
      peers.forget(id)
      conversations.stopForbidden()
      return { ok: true }
  }
  return undefined
}

/** The app reads a refusal from the status. */
function requireOk(result: Result): Result {
  if (!result.ok) throw new Error(result.error)
  return result
}
