/*
 * Talks to the connectors server as a coding CLI does, with JSON-RPC lines over two in-memory
 * streams. `startServer` gives it fake services that write their calls into `steps`, `ask` sends
 * one request and reads its result, and `end` closes the input and waits until the server has
 * returned.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { runConnectorsMcpServer } from './connectors-mcp-server.ts'

const spec = {
  name: 'tarvio_gmail_send',
  description: 'Send',
  inputSchema: { type: 'object' as const, properties: {} },
}

function startServer(beforeListTools = async () => {}, result: unknown = {}) {
  const input = new PassThrough()
  const output = new PassThrough({ encoding: 'utf8' })
  const steps: string[] = []
  const served = runConnectorsMcpServer({
    connectorsService: {
      getConnectedToolSpecs: () => [spec],
      healthKeyOfTool: () => 'gmail',
      async callTool(name) {
        steps.push(`call ${name}`)
        return result
      },
    },
    healthDaemon: {
      async probeOnFirstUse(connectorId) {
        steps.push(`probe ${connectorId}`)
        return { connectorId, state: 'healthy', lastChecked: 1 }
      },
    },
    connectedApps: { refresh: async () => {} },
    beforeListTools,
    beforeCall() {},
    version: '1',
    input,
    output,
  })
  // Listens before it writes, so that the answer cannot be missed. The id is fixed and the next
  // chunk is taken as the whole answer, so requests must go one at a time.
  const ask = async (method: string, params = {}) => {
    const answered = once(output, 'data')
    input.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })}\n`)
    return JSON.parse((await answered)[0]).result
  }
  const end = () => {
    input.end()
    return served
  }
  return { ask, steps, end }
}

test('a listing waits five seconds for servers that are away, and then offers what is there', async (t) => {
  // Only `setTimeout` is faked; `nextTurn` runs on the real `setImmediate` and still works.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const waits = Promise.withResolvers<void>()
  const never = new Promise<void>(() => {})
  const { ask, end } = startServer(() => {
    waits.resolve()
    return never
  })
  const listed = ask('tools/list')
  // The clock may move only once the server has set its timer. A tick before that would be lost,
  // and the listing would never end.
  await waits.promise
  await nextTurn()
  t.mock.timers.tick(5_000)
  assert.deepEqual(await listed, { tools: [spec] })
  await end()
})

/**
 * Structured content has to be an object, so a list or a text is wrapped as `result`, while an
 * object stays as it is.
 */
const results = [
  { result: { sent: true }, text: '{\n  "sent": true\n}', structuredContent: { sent: true } },
  { result: [{ id: 1 }], text: '[\n  {\n    "id": 1\n  }\n]', structuredContent: { result: [{ id: 1 }] } },
  { result: 'done', text: 'done', structuredContent: { result: 'done' } },
]
for (const { result, text, structuredContent } of results) {
  test(`a tool that answers ${JSON.stringify(result)} is understood by every client`, async () => {
    const { ask, steps, end } = startServer(undefined, result)
    const answer = await ask('tools/call', { name: spec.name })
    assert.deepEqual(answer, { content: [{ type: 'text', text }], structuredContent })
    // The health probe has to come before the call.
    assert.deepEqual(steps, ['probe gmail', `call ${spec.name}`])
    await end()
  })
}

test('what an MCP server answers reaches the client as it is, pictures too', async () => {
  // Passed through because the name begins with `mcp_` and `content` is a list; other results
  // become JSON text.
  const result = { content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }] }
  const { ask, end } = startServer(undefined, result)
  assert.deepEqual(await ask('tools/call', { name: 'mcp_custom_notes_look' }), result)
  await end()
})
