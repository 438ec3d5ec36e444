/**
 * Lets programs beside the app work in an agent's browser, such as the MCP server of the coding CLIs. They find the port and the
 * token in two files of the user's home folder.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { MAIN_CHAT_BROWSER_AGENT_ID } from '../../../window-bridge/browser.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { fail } from './action-result.ts'
import type { EmbeddedBrowserManager } from './embedded-browser-manager.ts'

export const PORT_FILE = 'embedded-browser-port'
export const TOKEN_FILE = 'embedded-browser-token'
/** They open the agent's browser first, if it has none. */
const OPENING = 'open navigate new_tab click type press scroll back forward batch eval network_log console_log'.split(
  ' ',
)

const IN_USE = fail('internal_error', {
  error: 'Another chat of the user is working in this browser. Wait until it is done, or tell the user.',
  retryable: true,
  suggested_recovery: ['wait_and_retry'],
})

type Dependencies = {
  folder: string
  browsers: Pick<EmbeddedBrowserManager, 'createBrowser' | 'executeToolAction' | 'getSession'>
  /** Whether a coding CLI is answering in this tab of the main chat. */
  isCliAtWork: (chatTabId: string) => boolean
  log: (message: string) => void
}
type Answer = [status: number, body: object]

export class ToolService {
  readonly #dependencies: Dependencies
  #server: Server | null = null
  #starting: Promise<{ port: number }> | null = null
  /** Empty while the service is closed; an empty one never passes. */
  #token = ''
  /** The main chat has one browser for all its tabs. This one works there, or did so last; for messages from outside, none. */
  #chatTabId = ''

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  start(): Promise<{ port: number }> {
    this.#starting ??= this.#listen().catch((error) => {
      this.close()
      throw error
    })
    return this.#starting
  }

  async #listen() {
    const { folder, log } = this.#dependencies
    const server = createServer((request, response) => void this.#answer(request, response))
    this.#server = server
    server.requestTimeout = 0 // a batch of steps may take minutes
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    server.on('error', (error) => log(`HTTP service: ${error.message}`))
    const { port } = server.address() as AddressInfo
    this.#token = randomBytes(32).toString('hex')
    writeFileAtomically(join(folder, PORT_FILE), String(port))
    writeFileAtomically(join(folder, TOKEN_FILE), this.#token, 0o600)
    log(`HTTP service started on 127.0.0.1:${port}`)
    return { port }
  }

  close(): void {
    if (this.#token) this.#removeFiles()
    this.#token = ''
    this.#starting = null
    this.#server?.close()
    this.#server?.closeAllConnections()
    this.#server = null
  }

  /** They may be those of another Tarvio that was started later. */
  #removeFiles() {
    const { folder } = this.#dependencies
    try {
      if (readFileSync(join(folder, TOKEN_FILE), 'utf8') !== this.#token) return
      for (const name of [PORT_FILE, TOKEN_FILE]) rmSync(join(folder, name), { force: true })
    } catch {
      // They are gone already. What can't be removed is written anew by the next start.
    }
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const [status, body] = await this.#handle(request).catch((error): Answer => [500, { error: errorMessage(error) }])
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  }

  async #handle(request: IncomingMessage): Promise<Answer> {
    const path = request.url?.split('?')[0]
    if (request.method === 'GET' && path === '/health') return [200, { ok: true }]
    if (request.method !== 'POST' || path !== '/tool') return [404, { error: 'Not found' }]
    if (!this.#isAuthorized(request.headers.authorization)) return [401, { error: 'The request is not authorized' }]

    const call: unknown = JSON.parse(await text(request))
    const { agentId, agentName, action, params, chatTabId = '' } = isRecord(call) ? call : {}
    if (!agentId || !action) return [400, { error: 'Missing agentId or action' }]
    if (typeof agentId !== 'string' || !isFileName(agentId)) return [400, { error: `Invalid agent id: ${agentId}` }]
    const name = typeof agentName === 'string' && agentName ? agentName : agentId
    const { browsers } = this.#dependencies
    if (agentId === MAIN_CHAT_BROWSER_AGENT_ID && !this.#handOver(String(chatTabId))) return [200, IN_USE]
    if (OPENING.includes(String(action))) await browsers.createBrowser(agentId, name)
    return [200, await browsers.executeToolAction(agentId, name, String(action), isRecord(params) ? params : {})]
  }

  /** False while another chat is at work there: each would act in the page of the other. */
  #handOver(chatTabId: string): boolean {
    if (chatTabId === this.#chatTabId) return true
    const { browsers, isCliAtWork } = this.#dependencies
    if (isCliAtWork(this.#chatTabId)) return false
    this.#chatTabId = chatTabId
    const session = browsers.getSession(MAIN_CHAT_BROWSER_AGENT_ID)
    session?.switchTab(session.activeTabId) // what this chat knows of elements is of an earlier page
    return true
  }

  #isAuthorized(given = ''): boolean {
    const [one, other] = [Buffer.from(given), Buffer.from(`Bearer ${this.#token}`)]
    return this.#token !== '' && one.length === other.length && timingSafeEqual(one, other)
  }
}
