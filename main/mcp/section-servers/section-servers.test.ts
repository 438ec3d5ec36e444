/*
 * Checks the way from a section's list of servers to what an agent's model reads. The first tests
 * start servers with the fixture and reach them with the real `fetch`, while a hand-moved clock
 * stands in for the waiting time between connections. The later ones need no server: they feed
 * tool names, schemas and results straight to the functions that convert them, mostly from tables
 * of cases.
 */
import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { test } from 'node:test'
import { jsonSchemaToToolParameters } from '../../providers/completions/plain-parameters.ts'
import { ECHO, startMcpServer } from '../mcp-server-fixture.ts'
import { McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { createMcpTransport } from '../transports/mcp-transport.ts'
import { mcpToolsToAgentTools, renderMcpToolResult } from './agent-tools.ts'
import { SectionMcpTools } from './section-mcp-tools.ts'

/**
 * Statuses and sections read the same `clock`, so adding to `clock.now` moves both. `logged`
 * gathers the lines of the sections and of the transports, which lets a test search them all for a
 * key.
 */
function createSections() {
  const clock = { now: 1 }
  const logged: string[] = []
  const log = (message: string) => void logged.push(message)
  const statuses = new McpServerStatuses({ now: () => clock.now })
  const services = { fetch, environment: {}, log: (_tag: string, message: string) => log(message) }
  const sections = new SectionMcpTools({
    createTransport: (config, handlers) => createMcpTransport(config, handlers, services),
    statuses,
    now: () => clock.now,
    log,
  })
  return { sections, statuses, clock, logged }
}

/**
 * Its controller is not kept, so nothing can abort the calls that use it.
 */
const { signal } = new AbortController()

for (const transport of ['streamable-http', 'sse'] as const) {
  test(`a section's agents use a ${transport} server, also after its restart`, async (t) => {
    const server = await startMcpServer(transport, {
      before: (request, response) => {
        // In the SSE round a POST to `/mcp` gets 405, which makes the first attempt of
        // `AgentMcpClient.open` fail and sends it on to the older transport. POSTs to other paths
        // pass.
        const isRefused = transport === 'sse' && request.method === 'POST' && request.url!.startsWith('/mcp')
        if (isRefused) response.writeHead(405).end()
        return isRefused
      },
    })
    t.after(server.stop)
    const { sections, clock, logged } = createSections()
    t.after(() => sections.close())
    const docs = { name: 'Docs API', url: `${server.url}?key=secret`, headers: { 'X-Key': 'k', a: 'b' }, enabled: true }
    // The disabled server and the one with a blank address are filtered out before the fingerprint
    // is made, so only the first is connected.
    const [tool] = await sections.getAgentMcpTools('s', [docs, { ...docs, enabled: false }, { ...docs, url: ' ' }])
    assert.deepEqual([tool!.name, tool!.label], ['mcp_docs_api_echo', 'Docs API: echo'])
    // The fingerprint sorts the headers, so another order of the same ones gives the same section,
    // down to the identical tool object.
    const [same] = await sections.getAgentMcpTools('s', [{ ...docs, headers: { a: 'b', 'X-Key': 'k' } }])
    assert.equal(same, tool)

    assert.partialDeepStrictEqual(await tool!.execute('1', { text: 'one' }, signal), { content: [{ text: 'one' }] })
    server.restart()
    // The first call may still meet the connection that the restart has cut.
    const second = async () => assert.match(JSON.stringify(await tool!.execute('2', { text: 'two' }, signal)), /"two"/)
    await t.waitFor(second, { timeout: 60_000 })
    // `execute` resolves here as well: the failure stands in the content and is not thrown.
    const failure = await tool!.execute('3', { fail: true }, signal)
    assert.match(JSON.stringify(failure), /MCP tool error: .*told to fail/)
    assert.doesNotMatch(logged.join('\n'), /secret/)
    // Exactly `RECONNECT_AFTER_MS`. The section was connected at 1 and the clock now shows
    // 300,001, so the difference just meets the `>=`.
    clock.now += 300_000
    const [fresh] = await sections.getAgentMcpTools('s', [docs])
    assert.notEqual(fresh, tool) // a server that was started again may have other tools
  })
}

test('a server that was away is tried again after five minutes, and its key stays secret', async (t) => {
  const server = await startMcpServer('streamable-http')
  t.after(server.stop)
  const { sections, statuses, clock, logged } = createSections()
  t.after(() => sections.close())
  let isAway = true
  const away = await startMcpServer('streamable-http', {
    before(_request, response) {
      if (isAway) response.writeHead(401).end()
      return isAway
    },
  })
  t.after(away.stop)
  // With an empty name the server is called after its address, so this also checks that the path
  // with the key does not get into names, statuses or log lines.
  const servers = [server, away].map(({ url }) => ({ name: '', url: `${url}/secret`, enabled: true }))
  const list = async () => (await sections.getAgentMcpTools('s', servers)).length
  // The server that refuses adds an empty list and does not make the whole section fail.
  assert.equal(await list(), 1)
  const { origin } = new URL(away.url)
  // The id is built from the name, which here is the origin of the address.
  assert.equal(statuses.getMcpStatus(`agent-mcp:${origin}`)?.error?.code, 'auth-required')
  isAway = false
  // The server would answer by now, but the clock has stood still, so the outdated section is
  // still served as it was.
  assert.equal(await list(), 1)
  clock.now += 300_000
  // Now the section is due, and both servers are connected anew, not just the one that was away.
  assert.equal(await list(), 2)
  assert.doesNotMatch(JSON.stringify([logged, statuses.listMcpStatuses()]), /secret/)
})

test('names that a model service would refuse are cut, and stay apart', () => {
  const client = { callTool: async () => null }
  // With `mcp_tool_` and the last digit this makes 80 characters. The two names differ only in the
  // last one, beyond the 64 that are allowed, so a plain cut would make them equal.
  const long = 'x'.repeat(70)
  const names = mcpToolsToAgentTools([ECHO, { name: `${long}1` }, { name: `${long}2` }], client, '!').map(
    ({ name }) => name,
  )
  // The server name `!` has no letter or digit, so its part falls back to `tool`.
  assert.equal(names[0], 'mcp_tool_echo')
  assert.equal(new Set(names).size, 3)
  assert.ok(names.every((name) => name.length <= 64))
})

/**
 * Each case pairs a schema with its plain form. A `oneOf` of one entry becomes that entry, a list
 * of types becomes `anyOf`, and a missing type is found from the `enum` values or the
 * `properties`. `format` and `minItems` are dropped, as is a required name without a property.
 * References are written out in place; one that leads nowhere, or back into itself like `parent`
 * in `Task`, becomes `{}`.
 */
const schemas = [
  { schema: null, parameters: { type: 'object', properties: {} } },
  { schema: { oneOf: [{ type: 'string', format: 'uri' }] }, parameters: { type: 'string' } },
  {
    schema: { anyOf: [{ type: 'null' }, 7] },
    parameters: { anyOf: [{ type: 'null' }, {}] },
  },
  {
    schema: { type: ['string', 'null'], description: 'A name' },
    parameters: { anyOf: [{ type: 'string' }, { type: 'null' }], description: 'A name' },
  },
  { schema: { enum: ['a', 'b', null] }, parameters: { type: 'string', enum: ['a', 'b'] } },
  { schema: { enum: [4, 6] }, parameters: { type: 'number', enum: [4, 6] } },
  {
    schema: {
      properties: { list: { type: 'array', description: 'All', items: { $ref: '#/x' }, minItems: 2 }, any: 1 },
      required: ['list', 'missing'],
    },
    parameters: {
      type: 'object',
      properties: {
        list: { type: 'array', items: {}, description: 'All' },
        any: {},
      },
      required: ['list'],
    },
  },
  {
    schema: {
      $defs: {
        State: { enum: ['open', 'closed'] },
        Task: { properties: { state: { $ref: '#/$defs/State' }, parent: { $ref: '#/$defs/Task' } } },
      },
      properties: {
        state: { anyOf: [{ $ref: '#/$defs/State' }, { type: 'null' }], description: 'Its state' },
        task: { $ref: '#/$defs/Task' },
        copy: { $ref: '#/properties/state/anyOf/0' },
      },
      oneOf: [{ required: ['state'] }, { required: ['task'] }],
    },
    parameters: {
      type: 'object',
      properties: {
        state: { anyOf: [{ type: 'string', enum: ['open', 'closed'] }, { type: 'null' }], description: 'Its state' },
        task: { type: 'object', properties: { state: { type: 'string', enum: ['open', 'closed'] }, parent: {} } },
        copy: { type: 'string', enum: ['open', 'closed'] },
      },
    },
  },
]
for (const { schema, parameters } of schemas) {
  test(`${JSON.stringify(schema)} becomes parameters that every service reads`, () =>
    assert.deepEqual(jsonSchemaToToolParameters(schema), parameters))
}

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const texts = (...all: string[]) => all.map((text) => ({ type: 'text', text }))
/**
 * More than 10,000 characters as JSON, twice what is shown, so the case that uses them has to
 * shorten each row to reach the one with id 19.
 */
const rows = Array.from({ length: 20 }, (_, id) => ({ id, body: 'x'.repeat(500) }))
/**
 * `read` is matched against the first entry of the content. The cases show that parts are joined
 * by a blank line, and that structured data is added only where the text does not already say it.
 */
const results = [
  { about: 'plain text', result: 'plain', read: /^plain$/ },
  {
    about: 'a file and a link',
    result: {
      content: [
        ...texts(' Here it is '),
        { type: 'resource', resource: { text: 'the file' } },
        { type: 'resource_link', uri: 'https://a.example/b' },
      ],
    },
    read: /^Here it is\n\nthe file\n\n.*"https:\/\/a\.example\/b"/,
  },
  {
    about: 'a file that is no text',
    result: { content: [{ type: 'resource', resource: { uri: 'repo://a.pdf', blob: 'AAAA' } }] },
    read: /^{"uri":"repo:\/\/a\.pdf","savedAs":"\S+\.pdf"}$/,
  },
  { about: 'data alone', result: { content: [], structuredContent: { a: 1 } }, read: /^{"a":1}$/ },
  {
    about: 'data that says more than the text',
    result: { content: texts('One note'), structuredContent: { id: 7 } },
    read: /^One note\n\n{"id":7}$/,
  },
  {
    about: 'data that the text repeats',
    result: { content: texts('{ "id": 7 }', '{ "id": 8 }'), structuredContent: { result: [{ id: 7 }, { id: 8 }] } },
    read: /^{ "id": 7 }\n\n{ "id": 8 }$/,
  },
  {
    about: 'something of each entry of a long list',
    result: { content: texts(JSON.stringify(rows)) },
    read: /^\[{"id":0,.*\[truncated\].*{"id":19,.*\nOnly the beginning is shown\. Read on in \S+ with execute_command/s,
  },
  { about: 'how to read on', result: 'x'.repeat(6_000), read: /^x{5000}\n\[truncated\]\n.*Read on in / },
]
for (const { about, result, read } of results) {
  test(`an agent's model reads of an answer: ${about}`, async () => {
    const [first] = await renderMcpToolResult(result)
    const text = first?.type === 'text' ? first.text : ''
    assert.match(text, read)
    // Removes the files that the answer names. `rmSync` throws on a missing path, so this also
    // proves that each named file was written.
    for (const [path] of text.matchAll(/[^\s"]+\/tarvio-[^\s"]+/g)) rmSync(path)
  })
}

test("an agent's model sees the pictures that a tool answers", async () => {
  const image = { type: 'image', data: PIXEL, mimeType: 'image/png' }
  const types = (await renderMcpToolResult({ content: [...texts('a'), image, { ...image, data: 'AAAA' }] })).map(
    ({ type }) => type,
  )
  // The text comes first, then the pictures in the order sent. `AAAA` cannot be read as a picture,
  // so a text takes its place.
  assert.deepEqual(types, ['text', 'image', 'text'])
})
