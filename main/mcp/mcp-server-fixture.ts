/** MCP servers for the tests: the official library's own, with a tool that answers what it is told. */
import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

/**
 * Exported so that tests can compare a discovered tool with the very object the server lists.
 */
export const ECHO = { name: 'echo', description: 'Answers its text', inputSchema: { type: 'object' as const } }

/**
 * Each session gets a server of its own, because one `Server` of the library serves one transport
 * at a time.
 */
function createEchoServer(): Server {
  const server = new Server({ name: 'echo', version: '1' }, { capabilities: { tools: { listChanged: true } } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [ECHO] }))
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
    // A truthy `fail` argument makes the library answer with a JSON-RPC error, not with a tool
    // result.
    if (params.arguments?.['fail']) throw new Error('told to fail')
    // Without a `text` argument the answer is the word "undefined".
    return { content: [{ type: 'text', text: String(params.arguments?.['text']) }] }
  })
  return server
}

type Options = {
  /** Answers whether it has dealt with the request. */
  before?: (request: IncomingMessage, response: ServerResponse) => boolean
  /** How a session is refused that the server has forgotten. */
  refusal?: number
}

/** `restart` makes the server forget every session, and breaks its streams. */
export async function startMcpServer(transport: 'streamable-http' | 'sse', { before, refusal = 400 }: Options = {}) {
  // Shared with the request handler, so that clearing it in `restart` makes earlier session ids
  // unknown there.
  const sessions = new Map<string, StreamableHTTPServerTransport | SSEServerTransport>()
  const requests: { method: string; headers: IncomingMessage['headers'] }[] = []
  const answer = transport === 'sse' ? answerSse(sessions) : answerStreamable(sessions, refusal)
  const server = createServer((request, response) => {
    response.setHeader('connection', 'close') // a connection that is kept would break in the middle of the next request
    // Recorded before `before` gets its turn, so requests which that hook deals with are in the
    // list too.
    requests.push({ method: request.method!, headers: request.headers })
    if (!before?.(request, response)) answer(request, response)
  })
  // Port 0 lets the system choose a free one, so several fixtures can run side by side.
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  // The server goes on listening at the same address, so a client can come back and begin a new
  // session.
  const restart = () => {
    sessions.clear()
    server.closeAllConnections()
  }
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    requests,
    restart,
    stop() {
      // Open streams have to be broken first, since `close` waits for the connections that remain.
      restart()
      server.close()
    },
  }
}

function answerStreamable(
  sessions: Map<string, StreamableHTTPServerTransport | SSEServerTransport>,
  refusal: number,
): RequestListener {
  return async (request, response) => {
    // Three cases: a known id goes to its transport, an unknown one gets the refusal, and a
    // request without an id may begin a session.
    const id = request.headers['mcp-session-id'] as string | undefined
    const known = id && (sessions.get(id) as StreamableHTTPServerTransport | undefined)
    if (known) return known.handleRequest(request, response)
    if (id)
      return void response.writeHead(refusal).end('{"error":{"message":"Bad Request: No valid session ID provided"}}')
    const transport: StreamableHTTPServerTransport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the transport has handled "initialize", so it cannot be stored
      // earlier.
      onsessioninitialized: (sessionId) => void sessions.set(sessionId, transport),
    })
    await createEchoServer().connect(transport)
    await transport.handleRequest(request, response)
  }
}

/** As strict as those written in Python: a session begins with "initialize". */
function answerSse(sessions: Map<string, StreamableHTTPServerTransport | SSEServerTransport>): RequestListener {
  // Ids of sessions whose "initialize" has been posted.
  const begun = new Set<unknown>()
  return async (request, response) => {
    if (request.method === 'GET') {
      const transport = new SSEServerTransport('/message', response)
      // The stream stays open for the answers, while the client posts its messages with this id in
      // the address.
      sessions.set(transport.sessionId, transport)
      return createEchoServer().connect(transport)
    }
    const id = new URL(request.url!, 'http://localhost').searchParams.get('sessionId')!
    // Reading the body here uses up the request's stream, so the parsed body is handed to
    // `handlePostMessage` below.
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString())
    // Noted before the checks, so that "initialize" itself passes.
    if (body.method === 'initialize') begun.add(id)
    const session = sessions.get(id) as SSEServerTransport | undefined
    // A client that posts "initialize" straight away, without a stream, has no `sessionId` and
    // gets this 404, one of the statuses after which `McpClient` tries 'sse'.
    if (!session) return void response.writeHead(404).end()
    if (!begun.has(id)) return void response.writeHead(400).end('initialize first')
    await session.handlePostMessage(request, response, body)
  }
}
