/** Asks the running app for an answer. */
import { request } from 'node:http'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { ExternalMessageEnvelope } from '../messaging/daemon-contract.ts'
import { requireOwnPort } from '../own-port.ts'
import { parseJson } from '../parse-json.ts'
import { pause } from './pause.ts'

/** An app that starts or changes accounts is back by then. */
const START_TIMEOUT_MS = 10_000
const RETRY_MS = 500
const STATUS_TIMEOUT_MS = 2_000

export type BridgeAnswer =
  | { ok: true; text: string; model: string | null }
  /** `interrupted`: the app may have begun with it. */
  | { ok: false; reason: 'interrupted' | 'failed'; error: string }

type Dependencies = { port: number; token: string }
type Reply = { status: number; text: string }

export class BridgeClient {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Whether the app takes this token. */
  async isAlive(timeoutMs = STATUS_TIMEOUT_MS): Promise<boolean> {
    try {
      return (await this.#send('GET', '/alive', { timeoutMs })).status === 404
    } catch {
      return false
    }
  }

  /** Answers whether there is an app to hand a message to. */
  async waitUntilAlive(): Promise<boolean> {
    const deadline = performance.now() + START_TIMEOUT_MS
    while (!(await this.isAlive(START_TIMEOUT_MS))) {
      if (performance.now() > deadline) return false
      await pause(RETRY_MS)
    }
    return true
  }

  /** With the signal, the app ends its work on the message, too. */
  async ask(envelope: ExternalMessageEnvelope, signal?: AbortSignal): Promise<BridgeAnswer> {
    try {
      const body = JSON.stringify({ envelope })
      const { status, text } = await this.#send('POST', '/process-external', { body, signal })
      const answer = parseJson(text)
      if (isRecord(answer) && answer.ok === true && isText(answer.text)) {
        return { ok: true, text: answer.text, model: isText(answer.modelUsed) ? answer.modelUsed : null }
      }
      const error = isRecord(answer) && isText(answer.error) ? answer.error : `status ${status}`
      return { ok: false, reason: 'failed', error }
    } catch (error) {
      return { ok: false, reason: 'interrupted', error: errorMessage(error) }
    }
  }

  /** Node's `fetch` gives up after five minutes, and an answer may take longer. */
  async #send(
    method: string,
    path: string,
    { body, timeoutMs, signal }: { body?: string; timeoutMs?: number; signal?: AbortSignal | undefined },
  ): Promise<Reply> {
    const { port, token } = this.#dependencies
    await requireOwnPort(port)
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    return new Promise((resolve, reject) => {
      const call = request({ host: '127.0.0.1', port, method, path, headers, agent: false, signal }, (response) => {
        let text = ''
        response.setEncoding('utf8')
        response.on('data', (piece) => {
          text += piece
        })
        response.on('end', () => resolve({ status: response.statusCode ?? 0, text }))
        response.on('error', reject)
      })
      call.on('error', reject)
      if (timeoutMs) call.setTimeout(timeoutMs, () => call.destroy(new Error('timed out')))
      call.end(body)
    })
  }
}
