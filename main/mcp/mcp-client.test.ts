/*
 * Tests the client through its public methods, from connect over tool calls to closeAll, and
 * checks the statuses and log lines that it leaves. Some tests talk to real servers, a child
 * process or one on HTTP, to see restarts, lost answers and refused tokens. The others use a
 * scripted transport, where the test itself plays the server and often moves a mocked clock, so
 * that rests and timeouts of minutes pass at once.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { McpServerConfig } from '../../window-bridge/mcp-servers.ts'
import { McpClient } from './mcp-client.ts'
import { RateLimitedError } from './mcp-errors.ts'
import { startMcpServer } from './mcp-server-fixture.ts'
import { McpServerStatuses } from './status/mcp-server-statuses.ts'
import type { JsonRpcMessage } from './transports/json-rpc.ts'
import { createMcpTransport, type TransportHandlers } from './transports/mcp-transport.ts'

/**
 * The built program of the package, which the first test runs with the same Node that runs the
 * tests.
 */
const everything = join(import.meta.dirname, '../../node_modules/@modelcontextprotocol/server-everything/dist/index.js')

/**
 * Without an argument the client gets the real transports. Client, statuses and log belong
 * together, so each test needs a call of its own.
 */
function createClient(createTransport?: ConstructorParameters<typeof McpClient>[0]['createTransport']) {
  const logged: string[] = []
  const log = (message: string) => void logged.push(message)
  const services = { fetch, environment: process.env, log: (_tag: string, message: string) => log(message) }
  const statuses = new McpServerStatuses({ now: Date.now })
  const client = new McpClient({
    createTransport: createTransport ?? ((config, handlers) => createMcpTransport(config, handlers, services)),
    statuses,
    now: Date.now,
    log,
  })
  return { client, statuses, logged }
}

test('a program on this computer is a server, and ends with its connection', async () => {
  const { client, statuses } = createClient()
  await client.connect('local', { transport: 'stdio', command: process.execPath, args: [everything, 'stdio'] })
  const answer = await client.callTool('local', 'echo', { message: 'hello' })
  assert.deepEqual(answer, { content: [{ type: 'text', text: 'Echo: hello' }] })
  await client.closeAll()
  assert.equal(statuses.getMcpStatus('local')?.status, 'not-connected')
})

/**
 * `kind` is what the server speaks, `transport` what the config claims. In the last case they
 * differ, and the client has to find out by itself that the server speaks sse. `refusal` is the
 * HTTP status with which the restarted server turns down what it no longer knows.
 */
const connections = [
  { kind: 'streamable-http', transport: 'streamable-http', refusal: 400 },
  { kind: 'streamable-http', transport: 'streamable-http', refusal: 401 },
  { kind: 'sse', transport: 'sse', refusal: 404 },
  { kind: 'sse', transport: 'streamable-http', refusal: 404 }, // as the dialog adds every server
] as const
for (const { kind, transport, refusal } of connections) {
  test(`after a restart of a server by ${kind}, added as ${transport}, that says ${refusal}, the next call works`, async (t) => {
    const server = await startMcpServer(kind, { refusal })
    t.after(server.stop)
    const { client, logged } = createClient()
    t.after(() => client.closeAll())
    // The key in the query and the token are there for the checks at the end: the token must
    // arrive with every request, and the key must not show in the log.
    await client.connect('a', { transport, url: `${server.url}?key=secret`, authToken: 'Bearer token' })
    const echo = async (text: string) =>
      assert.partialDeepStrictEqual(await client.callTool('a', 'echo', { text }), { content: [{ text }] })
    await echo('first')
    server.restart()
    // The client must have noticed the loss before the next calls, or they would test another
    // case. Each turn lets the network events in.
    while (!logged.some((line) => /stream ended|reconnecting/.test(line))) await nextTurn()
    // Two calls at once, since both meet the lost session and both have to get through.
    await Promise.all([echo('second'), echo('third')])
    // The token was given with its Bearer prefix, which must not be doubled.
    assert.ok(server.requests.every(({ headers }) => headers.authorization === 'Bearer token'))
    // The first request goes out before a version is agreed and so names none. The last one names
    // the agreed version.
    const versions = server.requests.map(({ headers }) => headers['mcp-protocol-version'])
    assert.deepEqual([versions[0], versions.at(-1)], [undefined, '2025-11-25']) // it may know only older ones
    assert.doesNotMatch(logged.join('\n'), /secret/)
  })
}

test('after a sleep of the computer, a server by sse gets a new stream: in the one before nothing might arrive', async (t) => {
  const server = await startMcpServer('sse')
  t.after(server.stop)
  const { client } = createClient()
  t.after(() => client.closeAll())
  await client.connect('a', { transport: 'sse', url: server.url })
  // The real function is taken out first: a mock that called Date.now() would call itself.
  const { now } = Date
  // A jump of ten minutes. The client already holds the real Date.now from createClient, so the
  // jump reaches only code that looks up Date.now from here on.
  t.mock.method(Date, 'now', () => now() + 600_000)
  for (const text of ['first', 'second']) {
    assert.partialDeepStrictEqual(await client.callTool('a', 'echo', { text }), { content: [{ text }] })
  }
  // One stream from the connect and one after the jump. The second call finds the new stream in
  // use and opens no third.
  assert.equal(server.requests.filter(({ method }) => method === 'GET').length, 2)
})

for (const loss of ['before its answer', 'within its answer', 'at a gateway']) {
  test(`a call that is lost ${loss} is told as perhaps done`, async (t) => {
    // Off during the connect, so that only the tool call is lost.
    let isLosing = false
    const server = await startMcpServer('streamable-http', {
      before({ method, socket }, response) {
        // False leaves the request to the server. Requests other than POST pass, so a stream that
        // is opened by GET is not disturbed.
        if (!isLosing || method !== 'POST') return false
        // The three losses: a gateway answers in place of the server, the socket closes without a
        // byte, or it closes after the first character of the JSON. The last waits for the write
        // to finish, so that the answer has really begun.
        if (loss === 'at a gateway') response.writeHead(504).end('Gateway Timeout')
        else if (loss === 'before its answer') socket.destroy()
        else response.writeHead(200).write('{', () => socket.destroy())
        return true
      },
    })
    t.after(server.stop)
    const { client } = createClient()
    t.after(() => client.closeAll())
    await client.connect('a', { transport: 'streamable-http', url: server.url })
    isLosing = true
    // The call resolves with a warning and does not reject. Whoever reads it can then think twice
    // before repeating an order that may have gone through.
    assert.match(JSON.stringify(await client.callTool('a', 'echo', { text: 'order' })), /may have been done/)
  })
}

for (const transport of ['streamable-http', 'sse'] as const) {
  test(`a server by ${transport} that no longer takes its token is offered to be connected again`, async (t) => {
    let isTokenOver = false
    const server = await startMcpServer(transport, {
      before(_request, response) {
        if (isTokenOver) response.writeHead(401).end('invalid_token')
        return isTokenOver
      },
    })
    t.after(server.stop)
    const { client, statuses } = createClient()
    t.after(() => client.closeAll())
    await client.connect('a', { transport, url: server.url, authToken: 'token' })
    isTokenOver = true
    assert.partialDeepStrictEqual(await client.callTool('a', 'echo', {}), { isError: true })
    // The disconnect may come a little after the failed answer, so it is waited for.
    await t.waitFor(() => assert.equal(client.getConnectionState('a'), 'disconnected'))
    assert.equal(statuses.getMcpStatus('a')?.error?.code, 'auth-required')
  })
}

/** A server whose answers the test gives; without an answer a call fails. */
function scriptedServer(answers: Record<string, (message: JsonRpcMessage) => unknown>) {
  // Messages are noted before they are answered, so failed attempts count too.
  const sent: JsonRpcMessage[] = []
  // Set anew by each connect, which is why it is handed out as a function: a copy taken earlier
  // would be undefined or belong to an old connection.
  let handlers: TransportHandlers
  const createTransport = (_config: McpServerConfig, given: TransportHandlers) => {
    handlers = given
    return {
      async send(message: JsonRpcMessage) {
        sent.push(message)
        const { id, method } = message
        // A notification has no id and gets no answer.
        if (id === undefined) return
        const answer = answers[method!]
        if (!answer) throw new Error('fetch failed')
        const result = answer(message)
        // The answer arrives before send() has resolved, so the client must already be waiting for
        // it. An empty result sends nothing: the call stays silent, or the script has answered
        // through the handlers itself.
        if (result) handlers.onMessage({ jsonrpc: '2.0', id, result })
      },
      close: async () => {},
    }
  }
  return { sent, createTransport, handlers: () => handlers }
}

const config: McpServerConfig = { transport: 'streamable-http', url: 'https://a.example' }
const tools = [{ name: 'search' }]

test('three failures in a row rest a server for five minutes, and then it is connected again', async (t) => {
  // Mocked before the client is made, because createClient hands over Date.now as it is at that
  // moment.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1 })
  // Kept in a variable, since the test changes the script while the client is connected.
  const answers: Parameters<typeof scriptedServer>[0] = { initialize: () => ({}), 'tools/list': () => ({ tools }) }
  const server = scriptedServer(answers)
  const { client, statuses } = createClient(server.createTransport)
  // How many tools there are in all, at each change.
  const heard: number[] = []
  client.onToolsChanged((all) => heard.push(all.length))
  await client.connect('a', config)
  const call = async () => (await client.callTool('a', 'search', {}))['code']

  const error = { code: -32602, message: 'Invalid arguments' }
  // An error that the server itself sends is an answer, so three of them do not count as failures
  // of the server.
  answers['tools/call'] = ({ id }) => server.handlers().onMessage({ jsonrpc: '2.0', id: id!, error })
  for (const _mistake of [1, 2, 3]) assert.equal(await call(), 'JSONRPC_ERROR') // the server works
  answers['tools/call'] = () => {
    throw new RateLimitedError(429, 'HTTP 429', undefined)
  }
  // Being told to slow down does not count either: the server stays in use after three refusals.
  for (const _haste of [1, 2, 3]) assert.equal(await call(), 'JSONRPC_ERROR')
  delete answers['tools/call']

  // Without a script for the call the transport throws, which does count. Two such failures and
  // then a success bring the count back to zero, so it takes three more below until the fourth
  // call is refused.
  await call()
  await call()
  answers['tools/call'] = () => ({ content: [] })
  assert.equal(await call(), undefined)
  delete answers['tools/call']
  assert.deepEqual(
    [await call(), await call(), await call(), await call()],
    ['JSONRPC_ERROR', 'JSONRPC_ERROR', 'JSONRPC_ERROR', 'CIRCUIT_OPEN'],
  )
  // During the rest a connect is refused as well, not only calls.
  await assert.rejects(client.connect('a', config), { name: 'CircuitOpenError' })
  assert.equal(statuses.getMcpStatus('a')?.error?.code, 'circuit-open')
  // One tool after the connect, none once the rest begins.
  assert.deepEqual(heard, [1, 0])

  // Just at five minutes the server still rests. Within the next second it is connected again.
  t.mock.timers.tick(300_000)
  assert.equal(client.getConnectionState('a'), 'disconnected')
  t.mock.timers.tick(1_000)
  // Only setTimeout and Date are mocked, so this turn is real and lets the pending promises
  // finish.
  await nextTurn()
  assert.equal(client.getConnectionState('a'), 'connected')
  assert.deepEqual(heard, [1, 0, 1])
})

test('tools are listed page by page, also anew when the server says so, and never without end', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  // Damaged on purpose: the first page holds an entry that is no tool, and the last has no list
  // and points back to x, which would go round for ever.
  const pages: Record<string, object> = {
    start: { tools: [{ name: 'a' }, 'no tool'], nextCursor: 'x' },
    x: { tools: [{ name: 'b' }], nextCursor: 'y' },
    y: { tools: 'none', nextCursor: 'x' },
  }
  const server = scriptedServer({
    initialize: () => ({ protocolVersion: '2025-06-18' }),
    'tools/list': ({ params }) => pages[(params as { cursor?: string }).cursor ?? 'start'],
  })
  const { client } = createClient(server.createTransport)
  await client.connect('a', config)
  assert.deepEqual(
    client.getAllDiscoveredTools().map(({ tool }) => tool.name),
    ['a', 'b'],
  )

  pages['start'] = { tools }
  const changed = { jsonrpc: '2.0', method: 'notifications/tools/list_changed' } as const
  // Told twice at once, the client waits a moment and lists only once.
  server.handlers().onMessage(changed)
  server.handlers().onMessage(changed)
  t.mock.timers.tick(200)
  await nextTurn()
  assert.deepEqual(client.getAllDiscoveredTools(), [{ serverId: 'a', tool: tools[0] }])
  // Three pages at the connect, where the known cursor x ends the listing, and one page after the
  // two notices.
  assert.equal(server.sent.filter(({ method }) => method === 'tools/list').length, 4)
})

test('a connect that waits for its next attempt ends with its account', async () => {
  const server = scriptedServer({})
  const { client, statuses } = createClient(server.createTransport)
  // The check is attached before closeAll() makes the promise reject, so the rejection never goes
  // unhandled.
  const connecting = assert.rejects(client.connect('a', config), { name: 'AbortedError' })
  // The first attempt has failed once a time for the next one is set.
  while (statuses.getMcpStatus('a')?.nextRetryAt === undefined) await nextTurn()
  await client.closeAll()
  await connecting
  // Only the first attempt was sent: closing has cancelled the one that was waiting.
  assert.deepEqual([server.sent.length, statuses.getMcpStatus('a')?.status], [1, 'not-connected'])
})

test('two connects of a server that went away open one session', async () => {
  const { createTransport, handlers } = scriptedServer({ initialize: () => ({}), 'tools/list': () => ({ tools }) })
  let opened = 0
  const { client } = createClient((config, given) => {
    opened++
    return createTransport(config, given)
  })
  await client.connect('a', config)
  handlers().onClose()
  // The first of the two gives way to the second and rejects. Together they open one transport,
  // which with that of the first connect makes two.
  await Promise.all([assert.rejects(client.connect('a', config)), client.connect('a', config)])
  assert.deepEqual([client.getConnectionState('a'), opened], ['connected', 2])
})

test('a silent server fails after five minutes; one that went away says so, and is connected again after five minutes', async (t) => {
  // Null leaves the tool call without any answer.
  const server = scriptedServer({ initialize: () => ({}), 'tools/list': () => ({ tools }), 'tools/call': () => null })
  const { client, statuses } = createClient(server.createTransport)
  await client.connect('a', config)
  // Mocked only after the connect, which runs on real timers.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const call = client.callTool('a', 'search', {})
  // The request must be on its way, with its timer set, before the clock moves.
  await nextTurn()
  t.mock.timers.tick(300_000)
  assert.deepEqual(await call, { isError: true, code: 'TIMEOUT', message: 'request timeout' })
  // The close starts a new wait of five minutes, which the second tick below runs through.
  server.handlers().onClose()
  assert.deepEqual(client.getAllDiscoveredTools(), [])
  assert.equal(statuses.getMcpStatus('a')?.error?.code, 'transport-closed')
  assert.equal((await client.callTool('a', 'search', {}))['code'], 'NOT_CONNECTED')
  t.mock.timers.tick(300_000)
  await nextTurn()
  assert.equal(client.getConnectionState('a'), 'connected')
})

test('a server that asks something back is told that it gets no answer', async () => {
  const server = scriptedServer({ initialize: () => ({}), 'tools/list': () => ({ tools }) })
  const { client } = createClient(server.createTransport)
  await client.connect('a', config)
  // The id 0 is falsy, yet this is a request and needs a reply. -32601 is the JSON-RPC code for an
  // unknown method, while a ping gets an empty result.
  server.handlers().onMessage({ jsonrpc: '2.0', id: 0, method: 'elicitation/create' })
  server.handlers().onMessage({ jsonrpc: '2.0', id: 1, method: 'ping' })
  assert.partialDeepStrictEqual(server.sent.slice(-2), [
    { id: 0, error: { code: -32601 } },
    { id: 1, result: {} },
  ])
})
