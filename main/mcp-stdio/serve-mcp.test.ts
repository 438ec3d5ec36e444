import assert from 'node:assert/strict'
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { serveMcp } from './serve-mcp.ts'

/** Sends the input piece by piece, ends it, and answers everything that the server has written. */
async function talk(...pieces: (string | Buffer)[]): Promise<string> {
  const input = new PassThrough()
  const output = new PassThrough()
  const server = {
    name: 'test',
    version: '1',
    instructions: 'Echoes',
    listTools: () => [{ name: 'echo', description: '', inputSchema: { properties: { text: { type: 'string' } } } }],
    async callTool(name: string, { text }: Record<string, unknown>, signal: AbortSignal) {
      if (name === 'wait') await once(signal, 'abort')
      await nextTurn() // the input has ended by then
      if (name !== 'echo') throw new Error(`no ${name}`)
      return { text }
    },
  }
  const served = serveMcp(server, input, output)
  for (const piece of pieces) {
    input.write(piece)
    await nextTurn()
  }
  input.end()
  await served
  return output
    .end()
    .setEncoding('utf8')
    .toArray()
    .then((texts) => texts.join(''))
}

const echo = (id: unknown, text: string) =>
  JSON.stringify({ jsonrpc: '2.0', id, method: 'tools/call', params: { name: 'echo', arguments: { text } } })
const echoed = (id: unknown, text: string) => JSON.stringify({ jsonrpc: '2.0', id, result: { text } })

const framings = [
  {
    way: 'a line each, the last without an end',
    input: [`${echo(0, 'a')}\n${echo(1, 'b')}`],
    lines: [echoed(0, 'a'), echoed(1, 'b')],
  },
  {
    way: 'a batch after a blank line',
    input: ['\n', `[${echo(0, 'a')},${echo('x', 'b')}]\n`],
    lines: [echoed(0, 'a'), echoed('x', 'b')],
  },
]

for (const { way, input, lines } of framings) {
  test(`messages may come as ${way}`, async () => {
    assert.equal(await talk(...input), lines.map((line) => `${line}\n`).join(''))
  })
}

test('messages may come behind headers, and are answered so', async () => {
  const frame = (text: string) => `Content-Length: ${Buffer.byteLength(text)}\r\n\r\n${text}`
  const sent = Buffer.from(`X-Other: 1\r\n\r\n${frame(echo(0, 'é')).toLowerCase()}${frame(echo(1, '😀'))}`)
  for (const cut of [5, 40, sent.length - 3]) {
    assert.equal(await talk(sent.subarray(0, cut), sent.subarray(cut)), frame(echoed(0, 'é')) + frame(echoed(1, '😀')))
  }
})

test('a client that has seen the tools may spell an argument in its own way', async () => {
  const list = JSON.stringify({ jsonrpc: '2.0', id: 0, method: 'tools/list' })
  const answer = await talk(`${list}\n`, `${echo(1, 'a').replace('"text"', '"TEXT"')}\n`)
  assert.ok(answer.endsWith(`${echoed(1, 'a')}\n`))
})

test('failures carry a code; notifications are not answered, but may take a call back', async () => {
  const messages = [
    { id: 1, method: 'initialize', params: { protocolVersion: '2025-03-26' } },
    { id: 2, method: 'initialize' },
    { method: 'notifications/initialized' },
    { id: null, method: 'ping' },
    { id: [], method: 'ping' },
    { id: 3, method: 'resources/list' },
    { id: 4, method: 'tools/call', params: { name: 'other', arguments: [] } },
    { id: 5, method: 'tools/call', params: { name: 'wait' } },
    { method: 'notifications/cancelled', params: { requestId: 5 } },
  ]
  const answer = await talk(`${messages.map((message) => JSON.stringify(message)).join('\nno JSON\n')}\n`)
  const initialized = {
    capabilities: { tools: {} },
    serverInfo: { name: 'test', version: '1' },
    instructions: 'Echoes',
  }
  assert.deepEqual(
    answer
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
    [
      { jsonrpc: '2.0', id: 1, result: { protocolVersion: '2025-03-26', ...initialized } },
      { jsonrpc: '2.0', id: 2, result: { protocolVersion: '2024-11-05', ...initialized } },
      { jsonrpc: '2.0', id: 3, error: { code: -32601, message: 'Method not found: resources/list' } },
      { jsonrpc: '2.0', id: 4, error: { code: -32000, message: 'no other' } },
      { jsonrpc: '2.0', id: 5, error: { code: -32000, message: 'no wait' } },
    ],
  )
})
