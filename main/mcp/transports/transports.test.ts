import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { McpServerConfig } from '../../../window-bridge/mcp-servers.ts'
import { readSseStream, type SseEvent } from './event-stream.ts'
import { parseRetryAfter } from './http-errors.ts'
import type { JsonRpcMessage } from './json-rpc.ts'
import { createMcpTransport } from './mcp-transport.ts'

/**
 * `events` holds whole events or just their data. In the second row the blank line after `id: 1`
 * ends an event without data, hence the empty string, and `data: c` counts although the stream
 * stops before a blank line. In the third, the surplus blank lines yield nothing more.
 */
const streams = [
  {
    what: 'lines of several data fields',
    text: 'data: a\ndata:b\n\n',
    events: [{ event: 'message', data: 'a\nb', id: null }],
  },
  { what: 'every kind of line end', text: 'event: x\r\nid: 1\r\n\r\ndata: é\r\rdata: c', events: ['', 'é', 'c'] },
  { what: 'comments', text: ': hello\n\n\n\n', events: [''] },
]

for (const { what, text, events } of streams) {
  test(`an event stream may have ${what}, cut anywhere`, async () => {
    const bytes = Buffer.from(text)
    // Both ends are included, so one piece may be empty. Other cuts fall between `\r` and `\n`, or
    // between the two bytes of `é`, where a reader that decodes each piece by itself would fail.
    for (let cut = 0; cut <= bytes.length; cut++) {
      const read: SseEvent[] = []
      const body = ReadableStream.from([bytes.subarray(0, cut), bytes.subarray(cut)])
      await readSseStream(new Response(body), (event) => read.push(event))
      assert.deepEqual(typeof events[0] === 'string' ? read.map(({ data }) => data) : read, events, `cut at ${cut}`)
    }
  })
}

/**
 * Seconds may have a fraction, a date that has passed gives 0 and not a negative wait, and
 * unreadable text gives undefined.
 */
const waits = [
  { header: '120', milliseconds: 120_000 },
  { header: '1.5', milliseconds: 1_500 },
  { header: 'Wed, 21 Oct 2015 07:28:00 GMT', milliseconds: 0 },
  { header: 'soon', milliseconds: undefined },
]
for (const { header, milliseconds } of waits) {
  test(`Retry-After: ${header} means ${milliseconds} ms`, () => assert.equal(parseRetryAfter(header), milliseconds))
}

const request: JsonRpcMessage = { jsonrpc: '2.0', id: '1', method: 'initialize' }

test('a program may answer several messages on one line, in pieces, and among other output', async () => {
  // The program stays silent until the first message reaches it. Its batch breaks off inside a
  // JSON string and goes on 20 ms later, so a line must be gathered before it is parsed. The 7 in
  // the batch is no message and must not reach `onMessage`.
  const program = `process.stdin.once('data', () => {
    process.stdout.write('Starting\\n\\n[{"jsonrpc":"2.0","id":1,"result":"ü')
    setTimeout(() => process.stdout.write('"},7,{"jsonrpc":"2.0","id":2,"result":2}]\\n'), 20)
  })`
  const results: unknown[] = []
  const logged: string[] = []
  const both = Promise.withResolvers<void>()
  const handlers = {
    // `push` returns the new length, so the second result resolves `both`.
    onMessage: ({ result }: JsonRpcMessage) => results.push(result) === 2 && both.resolve(),
    onClose: () => assert.fail('closed'),
  }
  const services = { fetch, environment: process.env, log: (_tag: string, line: string) => void logged.push(line) }
  const config: McpServerConfig = { transport: 'stdio', command: process.execPath, args: ['-e', program] }
  const transport = createMcpTransport(config, handlers, services)
  await transport.send(request)
  await both.promise
  // Closing twice must be harmless, and a close that the caller asks for must not be reported
  // through `onClose`.
  await transport.close()
  await transport.close()
  assert.deepEqual(results, ['ü', 2])
  assert.match(logged[0]!, /^JSON parse failed: .* line="Starting"$/)
  await assert.rejects(transport.send(request), { message: 'StdioTransport not connected' })
})

test('a web page is no MCP server, and nobody waits for its answer', async () => {
  const page = async () => new Response('<html>', { headers: { 'content-type': 'text/html' } })
  const config: McpServerConfig = { transport: 'streamable-http', url: 'https://a.example/?key=secret' }
  const handlers = { onMessage: () => assert.fail(), onClose: () => assert.fail() }
  const transport = createMcpTransport(config, handlers, { fetch: page, environment: {}, log: assert.fail })
  // A notification has no id, so there is no answer to miss and the page is no error. The request
  // below has an id, and its error names just the origin, without the query.
  await transport.send({ jsonrpc: '2.0', method: 'notifications/initialized' })
  await assert.rejects(transport.send(request), /MCP protocol from https:\/\/a\.example, received "text\/html"$/)
})

const keys = [
  { key: 'headers', sent: { headers: { Authorization: 'Bearer secret' } } },
  { key: 'token', sent: { authToken: 'secret' } },
]
for (const { key, sent } of keys) {
  test(`the ${key} that the user has given go to the server itself, and to none to which it leads`, async () => {
    const asked: [string, string | null][] = []
    const fakeFetch: typeof fetch = async (address, options) => {
      asked.push([String(address), new Headers(options?.headers).get('authorization')])
      // The first address leads to plain http on the same host, and whatever is asked next leads
      // to another host.
      const location = { 'https://a.example/mcp': 'http://a.example/mcp/' }[String(address)] ?? 'https://b.example/mcp'
      return new Response(null, { status: 307, headers: { location } })
    }
    const config: McpServerConfig = { transport: 'streamable-http', url: 'https://a.example/mcp', ...sent }
    const handlers = { onMessage: () => assert.fail(), onClose: () => assert.fail() }
    const transport = createMcpTransport(config, handlers, { fetch: fakeFetch, environment: {}, log: assert.fail })
    await assert.rejects(transport.send(request), /leads to https:\/\/b\.example/)
    // The second entry shows https although the redirect said http. The other host is missing from
    // the list: the redirect to it was refused before it was asked.
    assert.deepEqual(asked, [
      ['https://a.example/mcp', 'Bearer secret'],
      ['https://a.example/mcp/', 'Bearer secret'],
    ])
  })
}

test('a message arrives whole where its server has moved', async () => {
  const places = ['http://a.example/mcp', 'https://a.example/mcp', 'https://b.example/mcp']
  const fakeFetch: typeof fetch = async (address, { method, body } = {}) => {
    // Each place leads to the next, and the last finds undefined and answers. It echoes method and
    // body, because an ordinary `fetch` turns a POST into a GET without a body after a 301.
    const location = places[places.indexOf(String(address)) + 1]
    if (location) return new Response(null, { status: 301, headers: { location } })
    return Response.json({ jsonrpc: '2.0', id: '1', result: [method, JSON.parse(String(body))] })
  }
  const results: unknown[] = []
  const handlers = { onMessage: ({ result }: JsonRpcMessage) => results.push(result), onClose: () => assert.fail() }
  const config: McpServerConfig = { transport: 'streamable-http', url: places[0]! }
  await createMcpTransport(config, handlers, { fetch: fakeFetch, environment: {}, log: assert.fail }).send(request)
  assert.deepEqual(results, [['POST', request]])
})

test('a key that a server repeats in its refusal goes no further', async () => {
  const refuse = async () => new Response('No my-secret, no key-in-address', { status: 403 })
  const config = { url: 'https://a.example/mcp?key=key-in-address', headers: { Authorization: 'Bearer my-secret' } }
  const handlers = { onMessage: () => assert.fail(), onClose: () => assert.fail() }
  const services = { fetch: refuse, environment: {}, log: assert.fail }
  // Both the value in the query and the one in the header, even without its word `Bearer`, have to
  // be replaced in the error.
  for (const transport of ['streamable-http', 'sse'] as const) {
    const sending = createMcpTransport({ ...config, transport }, handlers, services).send(request)
    await assert.rejects(sending, /: No <redacted>, no <redacted>$/)
  }
})

test('a stream that stays away is tried five times, while messages open it at once', async (t) => {
  // `setImmediate` stays real, so `nextTurn` still lets pending promises run while the reconnect
  // delays stand still.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let stream: ReadableStreamDefaultController<Uint8Array> | undefined
  let isAway = false
  const posted: string[] = []
  const fakeFetch: typeof fetch = async (address, options) => {
    if (isAway) return new Response(null, { status: 503 })
    if (options?.method === 'POST') {
      posted.push(String(address))
      return new Response(null, { status: 202 })
    }
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        // Kept so that the test can end the stream from the server's side. A reopened stream
        // replaces it.
        stream = controller
        controller.enqueue(Buffer.from('event: endpoint\ndata: /messages?id=1\n\n'))
      },
    })
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  }
  const logged: string[] = []
  let ends = 0
  const handlers = { onMessage: () => {}, onClose: () => void ends++ }
  const services = { fetch: fakeFetch, environment: {}, log: (_tag: string, line: string) => void logged.push(line) }
  const transport = createMcpTransport({ transport: 'sse', url: 'https://a.example/sse' }, handlers, services)
  const logs = async (text: string) => {
    while (!logged.some((line) => line.includes(text))) await nextTurn()
  }
  await transport.send(request)
  assert.deepEqual(posted, ['https://a.example/messages?id=1'])
  stream!.close()
  await logs('reconnecting in 1000ms (attempt 1)')
  // No timer has been moved on, so this send itself has to reopen the stream. It still fails, as
  // the session it belonged to is gone.
  await assert.rejects(transport.send({ ...request, method: 'tools/list' }), { name: 'SessionExpiredError' })

  isAway = true
  // Otherwise the first wait below would find the line of the earlier attempt 1 and move the clock
  // too soon.
  logged.length = 0
  stream!.close()
  for (const [index, delay] of [1_000, 2_000, 4_000, 8_000, 30_000].entries()) {
    await logs(`reconnecting in ${delay}ms (attempt ${index + 1})`)
    t.mock.timers.tick(delay)
  }
  await logs('reconnect exhausted')
  assert.equal(ends, 1)
  await transport.close()
})
