/**
 * Where the messaging daemon hands over what people write in outside channels. Each message is answered by the first partner that
 * can: the coding CLIs of this computer, then the models of the main chat.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { CliDispatcher } from '../../app/cli-dispatcher.ts'
import {
  type ExternalContext,
  externalTabId,
  type FactExtraction,
  type TarvioEngine,
  type UserFacts,
} from '../../engine/index.ts'
import { parseJson } from '../../parse-json.ts'
import { hasBearerToken } from '../bearer-token.ts'
import {
  EXTERNAL_BRIDGE_PORT,
  type ExternalMediaItem,
  type ExternalMessageEnvelope,
  readEnvelope,
} from '../daemon-contract.ts'
import { readRequestBody } from '../read-request-body.ts'
import { askCandidates, type BridgeReply } from './candidates.ts'
import { ConversationNotes } from './conversation-notes.ts'
import type { PreparedExternalMedia } from './external-media.ts'
import type { MainChatThreads } from './main-chat-threads.ts'

/** The keyring may ask for a password, and whoever writes from a phone does not sit there. */
const MAX_WAIT_FOR_MODELS_MS = 60_000

export type ExternalBridgeDependencies = {
  /** Of the account that is mounted now: the daemon has no other. */
  getToken: () => string
  engine: Pick<TarvioEngine, 'sendMessage' | 'abort' | 'getTabModel' | 'getFirstTabId' | 'noteCliPrompt'>
  cliDispatcher: Pick<CliDispatcher, 'isCliModel' | 'send' | 'abort'>
  userFacts: Pick<UserFacts, 'getUserMemoryCliPrefix'>
  factExtraction: Pick<FactExtraction, 'extractUserMemoryFromText'>
  findFirstUsableApiModel: () => string | null
  prepareMedia: (media: ExternalMediaItem[]) => Promise<PreparedExternalMedia>
  readMachineToken: () => string | null
  threads: Pick<MainChatThreads, 'resume' | 'keep'>
  port?: number
  /** In place of the usual limits. */
  candidateTimeoutMs?: number
  log: (message: string) => void
}

export class BridgePortInUseError extends Error {
  readonly code = 'BRIDGE_PORT_IN_USE'
  readonly port: number

  constructor(port: number) {
    super(`bridge port ${port} is already bound (another Tarvio is already serving the bridge)`)
    this.port = port
  }
}

export class ExternalBridgeServer {
  readonly #dependencies: ExternalBridgeDependencies
  readonly #mayAnswer = Promise.withResolvers<void>()
  /** By the conversation's tab. */
  readonly #notes = new Map<string, ConversationNotes>()
  #server: Server | null = null

  constructor(dependencies: ExternalBridgeDependencies) {
    this.#dependencies = dependencies
  }

  /** Answers the port. Once it serves, it goes on serving. */
  async start(): Promise<number> {
    const { port = EXTERNAL_BRIDGE_PORT } = this.#dependencies
    if (!this.#server) {
      const server = createServer((request, response) => void this.#answer(request, response))
      await new Promise<void>((resolve, reject) => {
        server.once('error', (error: NodeJS.ErrnoException) =>
          reject(error.code === 'EADDRINUSE' ? new BridgePortInUseError(port) : error),
        )
        server.listen(port, '127.0.0.1', resolve)
      })
      this.#server = server
    }
    return (this.#server.address() as AddressInfo).port
  }

  /** Until then the messages wait: no model could answer those that come first after a start. */
  answerAfter(modelsReachable: Promise<unknown>): void {
    const late = delay(MAX_WAIT_FOR_MODELS_MS, undefined, { ref: false })
    void Promise.race([modelsReachable, late]).finally(this.#mayAnswer.resolve)
  }

  /** Whoever signs in next may have a conversation of the same name. */
  leaveAccount(): void {
    this.#notes.clear()
  }

  close(): void {
    this.#server?.close()
    this.#server?.closeAllConnections()
    this.#server = null
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const send = ({ status, ...body }: BridgeReply) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(body))
    }
    try {
      send(await this.#route(request, response))
    } catch (error) {
      send({ status: 500, ok: false, error: errorMessage(error) })
    }
  }

  async #route(request: IncomingMessage, response: ServerResponse): Promise<BridgeReply> {
    const route = `${request.method} ${request.url?.split('?', 1)[0]}`
    if (route === 'GET /health') return { status: 200, ok: true, port: request.socket.localPort }
    if (!hasBearerToken(request, this.#dependencies.getToken())) return { status: 401, error: 'unauthorized' }
    if (route === 'GET /auth/machine-token') return this.#machineToken()
    if (route !== 'POST /process-external') return { status: 404, error: 'not-found' }

    const body = parseJson(await readRequestBody(request))
    if (body === undefined) return { status: 400, ok: false, error: 'invalid-json' }
    const envelope = readEnvelope(body)
    if (!envelope) return { status: 400, ok: false, error: 'missing-envelope' }
    // A daemon that has gone asks the writer to send the message again, so nobody may still be at work on it.
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    return this.#process(envelope, gone.signal)
  }

  #machineToken(): BridgeReply {
    try {
      const machineToken = this.#dependencies.readMachineToken()
      return machineToken ? { status: 200, machineToken } : { status: 404, error: 'no_token_persisted' }
    } catch (error) {
      const message = errorMessage(error).replace(/[\w-]{40,}/g, '<redacted>')
      return { status: 500, error: 'machine_token_read_failed', message }
    }
  }

  async #process(envelope: ExternalMessageEnvelope, gone: AbortSignal): Promise<BridgeReply> {
    const { connector, accountId, threadKey, sourceMessageId } = envelope
    const externalContext: ExternalContext = {
      connector,
      accountId,
      threadKey,
      ...(sourceMessageId !== undefined && { sourceMessageId }),
    }
    await this.#mayAnswer.promise
    const prepared = await this.#dependencies.prepareMedia(envelope.media ?? [])
    const tabId = externalTabId(externalContext)
    const { engine, threads } = this.#dependencies
    engine.noteCliPrompt(tabId)
    const notes = this.#notes.get(tabId) ?? new ConversationNotes()
    this.#notes.set(tabId, notes)
    threads.resume(tabId)
    try {
      return await askCandidates({ envelope, prepared, externalContext, tabId, notes, gone }, this.#dependencies)
    } finally {
      threads.keep(tabId)
    }
  }
}
