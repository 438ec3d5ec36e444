/**
 * Lets programs that run beside the app, such as the MCP servers of the coding CLIs, call tools in this process. They find the
 * port and the token in two files of the user's home folder.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

/** Named as programs call them. The signal fires when the caller has gone without waiting for the answer. */
export type MainProcessTools = Record<string, (args: Record<string, unknown>, signal: AbortSignal) => Promise<unknown>>

type Dependencies = {
  /** The device's, not that of an account. */
  folder: string
  log: (message: string) => void
}

export class MainProcessToolServer {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async start(tools: MainProcessTools): Promise<{ port: number; close(): Promise<void> }> {
    const { folder, log } = this.#dependencies
    const token = randomBytes(32).toString('hex')
    const server = createServer((request, response) => answer(request, response, token, tools))
    // A tool may wait for half an hour.
    server.requestTimeout = 0
    server.headersTimeout = 0
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    server.on('error', (error) => log(`[ipc] main-process tools: ${error.message}`))

    const { port } = server.address() as AddressInfo
    const files = { port: join(folder, 'main-process-port'), token: join(folder, 'main-process-token') }
    let closed: Promise<void> | undefined
    // The files go at once: at a quit nobody waits for the rest.
    const close = () => {
      if (!closed) removeOwnFiles(files, token)
      closed ??= new Promise((resolve, reject) => {
        server.close((error) => (error ? reject(error) : resolve()))
        server.closeAllConnections()
      })
      return closed
    }
    try {
      writeFileAtomically(files.port, String(port), 0o644)
      writeFileAtomically(files.token, token, 0o600)
    } catch (error) {
      await close()
      throw error
    }
    return { port, close }
  }
}

/** They may be those of another Tarvio that was started later. */
function removeOwnFiles(files: { port: string; token: string }, token: string) {
  try {
    if (readFileSync(files.token, 'utf8') !== token) return
    for (const path of Object.values(files)) rmSync(path, { force: true })
  } catch {
    // They are gone already. What can't be removed is written anew by the next start.
  }
}

async function answer(request: IncomingMessage, response: ServerResponse, token: string, tools: MainProcessTools) {
  const send = (status: number, body: object) => {
    const content = JSON.stringify(body)
    response.writeHead(status, { 'content-type': 'application/json' }).end(content)
  }
  if (request.method !== 'POST' || request.url !== '/api/mcp-tool') return send(404, { ok: false, error: 'not found' })
  if (!isSame(request.headers.authorization, `Bearer ${token}`)) return send(401, { ok: false, error: 'unauthorized' })
  const gone = new AbortController()
  response.on('close', () => {
    if (!response.writableEnded) gone.abort()
  })
  try {
    send(200, await callTool(await text(request), tools, gone.signal))
  } catch (error) {
    send(200, { ok: false, error: errorMessage(error) })
  }
}

async function callTool(body: string, tools: MainProcessTools, signal: AbortSignal): Promise<object> {
  const call = parseCall(body)
  if (!call) return { ok: false, error: 'invalid request body' }
  const { tool, args } = call
  if (!isText(tool) || !Object.hasOwn(tools, tool)) return { ok: false, error: `unknown tool: ${tool}` }
  return { ok: true, result: await tools[tool]!(isRecord(args) ? args : {}, signal) }
}

function parseCall(body: string): { tool?: unknown; args?: unknown } | null {
  try {
    return JSON.parse(body)
  } catch {
    return null
  }
}

function isSame(given = '', expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)]
  return one.length === other.length && timingSafeEqual(one, other)
}
