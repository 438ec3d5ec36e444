/*
 * Follows tool calls from the pieces a server streams to the outcome of a run. The first table
 * feeds pieces to `StreamedToolCalls` and compares the finished calls with the events sent on the
 * way. The other tests hand complete calls to a `ToolCalls` with stub tools and a stub media
 * search. They check which pictures the model gets, what becomes of an output and how arguments
 * are read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { readToolCallPiece, StreamedToolCalls } from '../../model-text/streamed-tool-calls.ts'
import type { BuiltinTool, ToolTurn } from '../builtin-tool.ts'
import { PNG } from '../engine-fixture.ts'
import type { MainChatSession } from '../main-chat-session.ts'
import { ToolTable } from '../tool-table.ts'
import { ToolCalls } from './tool-calls.ts'

/**
 * An undefined index or id stands for a server that leaves it out; an object as `text`, for one
 * that sends arguments unserialized.
 */
const piece = (index: number | undefined, id: string | undefined, name?: string, text?: string | object) => ({
  index,
  id,
  function: { name, arguments: text },
})

/**
 * The calls are expected in the order of their index, not of their arrival: in the last case index
 * 1 comes first and is still listed second. A new id begins a new call even under an index already
 * in use, and a call that never gets a name is called "tool".
 */
const streams: { server: string; pieces: unknown[]; calls: [name: string, args: string][] }[] = [
  {
    server: 'gives complete calls without index or id',
    pieces: [piece(undefined, undefined, 'a', '{"x":1}'), piece(undefined, undefined, 'a', '{"x":2}')],
    calls: [
      ['a', '{"x":1}'],
      ['a', '{"x":2}'],
    ],
  },
  {
    server: 'gives every call index 0',
    pieces: [
      piece(0, '1', 'a', '{"x":'),
      piece(0, '1', 'a', '{}}'),
      piece(0, '2', 'a', '{}'),
      piece(0, '3', 'b'),
      piece(0, '4', 'c'),
    ],
    calls: [
      ['a', '{"x":{}}'],
      ['a', '{}'],
      ['b', ''],
      ['c', ''],
    ],
  },
  {
    server: 'repeats the name with every piece',
    pieces: [piece(0, '1', 'a', '{"x":{}'), piece(0, undefined, 'a', ',"y":{}'), piece(0, undefined, 'a', '}')],
    calls: [['a', '{"x":{},"y":{}}']],
  },
  {
    server: 'sends the arguments as a record',
    pieces: [piece(0, '1', 'a', { x: 1 })],
    calls: [['a', '{"x":1}']],
  },
  {
    server: 'sends each call whole once more, or its arguments as a text',
    pieces: [
      piece(0, '1', 'a', '{"x"'),
      piece(0, undefined, '', ':1}'),
      piece(0, '1', 'a', '{"x":1}'),
      piece(1, '2', 'b', '"{}"'),
    ],
    calls: [
      ['a', '{"x":1}'],
      ['b', '{}'],
    ],
  },
  {
    server: 'leaves in a name what the model has written around it',
    pieces: [piece(0, '1', 'functions.a', '{}'), piece(1, '2', 'b<|channel|>json', '{}')],
    calls: [
      ['a', '{}'],
      ['b', '{}'],
    ],
  },
  {
    server: 'names a call late or never',
    pieces: [piece(1, '2', undefined, '{}'), piece(0, '1', undefined, '{"x"'), piece(0, undefined, 'a', ':1}')],
    calls: [
      ['a', '{"x":1}'],
      ['tool', '{}'],
    ],
  },
]

for (const { server, pieces, calls } of streams) {
  test(`calls are put together although the server ${server}`, () => {
    const events: NormalizedEvent[] = []
    const streamed = new StreamedToolCalls((event) => events.push(event))
    for (const sent of pieces) streamed.take(readToolCallPiece(sent)!)
    streamed.announceAll()
    const list = streamed.list().map(({ call }) => call)
    assert.deepEqual(
      list.map((call) => [call.function.name, call.function.arguments]),
      calls,
    )
    // Ids must differ even where the server gave none, as in the first case: a result finds its
    // call by id alone.
    assert.equal(new Set(list.map(({ id }) => id)).size, calls.length)
    for (const {
      id,
      function: { arguments: args },
    } of list) {
      // The tab puts a call together from its events, so the first must announce it and the
      // partial inputs must add up to the final arguments. For '"{}"' that means '{}': no outer
      // quote may have been sent ahead.
      const told = events.filter((event) => 'toolId' in event && event.toolId === id)
      const input = told.map((event) => (event.type === 'tool_call_update' ? event.partialInput : ''))
      assert.deepEqual([told[0]?.type, input.join('')], ['tool_call', args])
    }
  })
}

test('no page, no mail and no document chooses which files the model sees', async () => {
  // Each tool answers with the same path, so only the tool's name and owner can make a difference.
  const execute = () => ({ content: 'See /home/ada/Pictures/passport.png' })
  const parameters = { type: 'object' as const, properties: {}, required: [] }
  // The first three names match `TEXT_TOOLS`, so their output is not searched for files. The MCP
  // tool is searched, but only for files made since its call began. "make" has neither limit.
  const builtinTools = ['scrape_page', 'tarvio_gmail_search', 'read_file', 'mcp_git_issue', 'make'].map((name) => ({
    ...{ name, description: '', parameters, execute },
    ...(name.startsWith('mcp_') && { mcpOwner: { serverId: 'git', toolName: 'issue' } }),
  }))
  const image = { type: 'image' as const, name: 'passport.png', mimeType: 'image/png', path: '/a', dataUrl: PNG }
  // The stub search finds its picture only when `since` is 0. For an MCP tool, `ToolCalls` passes
  // a time about one second before the call, which leaves the old picture out.
  const toolCalls = new ToolCalls({
    tools: new ToolTable({ builtinTools, getConnectorTools: () => [], getDefaultModel: () => undefined }),
    media: { collectMediaAttachments: async (_text, since = 0) => (since > 0 ? [] : [image]) }, // an old one
    log: () => {},
    logError: () => {},
  })
  const seen = builtinTools.map(async ({ name }) => {
    const call = { id: 'a', type: 'function' as const, function: { name, arguments: '{}' } }
    return (await toolCalls.run(call, { session: {} } as ToolTurn)).images.length
  })
  // `Promise.all` keeps the order of `builtinTools`, so the single 1 belongs to "make".
  assert.deepEqual(await Promise.all(seen), [0, 0, 0, 0, 1])
})

test('whatever a tool answers becomes a text for the model and pictures for both', async () => {
  // MCP content carries bare base64, so the head of the data URL is cut off.
  const data = PNG.split(',')[1]
  // `shown` names what the tab gets and `seen` what the model gets. A screenshot goes to the model
  // alone, and a sound to the tab alone. The text of 25,000 characters grows by 11 for
  // `{"text":""}`, hence the 25011 in the note about its cut; the five mails instead have each
  // body shortened and stay valid JSON.
  const outputs: [output: unknown, result: string | RegExp, shown: string[], seen: string[]][] = [
    [{ ok: 1, __screenshot_dataUrl: PNG }, '{"ok":1}', [], ['screenshot']],
    [
      {
        content: [
          { type: 'text', text: 'Two' },
          { type: 'image', data },
          { type: 'image', data, mimeType: 'image/jpeg' },
        ],
      },
      /"Two".*\[image #1 attached — image\/png\].*\[image #2 attached — image\/jpeg\]/,
      ['mcp-image-1.png', 'mcp-image-2.jpg'],
      ['mcp-image-1.png', 'mcp-image-2.jpg'],
    ],
    [{ path: 'one\ntwo' }, '{"path":"one\\ntwo"}', ['one|two'], []],
    [undefined, 'null', [], []],
    [
      { mails: Array.from({ length: 5 }, (_, id) => ({ id, body: 'x'.repeat(4_000) })) },
      /^\{"mails":\[\{"id":0,"body":"x{1000}\\n\[truncated\]"\}.*\{"id":4,[^{]*\}\]\}$/,
      [],
      [],
    ],
    [Array.from({ length: 90 }, (_, id) => ({ id, body: 'x'.repeat(4_000) })), /"id":50,.*\[truncated, /, [], []],
    [{ text: 'x'.repeat(25_000) }, /^.{10000}\.\.\.\[truncated, original 25011 chars\]$/, [], []],
    [new Error('fetch failed'), '{"error":"No internet connection. Check your network."}', [], []],
  ]
  for (const [output, result, shown, seen] of outputs) {
    const tool: BuiltinTool = {
      ...{ name: 'make', description: '', parameters: { type: 'object', properties: {}, required: [] } },
      execute: () => {
        // Thrown inside the tool, so that the error takes the path through the `catch` of
        // `ToolCalls`.
        if (output instanceof Error) throw output
        // The cast lets through outputs that the type forbids, such as undefined or a list.
        return output as object as Record<string, unknown>
      },
    }
    const toolCalls = new ToolCalls({
      tools: new ToolTable({ builtinTools: [tool], getConnectorTools: () => [], getDefaultModel: () => undefined }),
      media: {
        // Matches only if the search gets the text with its real line break; in the JSON for the
        // model it is escaped as "\n".
        collectMediaAttachments: async (text) =>
          text === 'one\ntwo'
            ? [{ type: 'audio', name: 'one|two', mimeType: 'audio/mpeg', path: '/a', dataUrl: 'data:,' }]
            : [],
      },
      log: () => {},
      logError: () => {},
    })
    const turn = { session: {} as MainChatSession } as ToolTurn
    // Empty arguments count as an empty object, so the tool does run.
    const outcome = await toolCalls.run({ id: 'a', type: 'function', function: { name: 'make', arguments: '' } }, turn)
    if (typeof result === 'string') assert.equal(outcome.result, result)
    else assert.match(outcome.result, result)
    assert.deepEqual(
      outcome.attachments.map(({ name }) => name),
      shown,
    )
    assert.deepEqual(
      outcome.images.map(({ name }) => name),
      seen,
    )
  }
})

test('a tool runs with what the model meant, and not at all when that cannot be read', async () => {
  // Echoes its arguments, so the result shows what the tool was really given.
  const execute = (args: object) => ({ args })
  const parameters = { type: 'object' as const, properties: {}, required: [] }
  const toolCalls = new ToolCalls({
    tools: new ToolTable({
      builtinTools: [{ name: 'list', description: '', parameters, execute }],
      getConnectorTools: () => [],
      getDefaultModel: () => undefined,
    }),
    media: { collectMediaAttachments: async () => [] },
    log: () => {},
    logError: () => {},
  })
  // A raw line break and a trailing comma are mended, an object wrapped in a string is unwrapped,
  // and null becomes an empty object. The last text is cut off: guessing its end could change what
  // was meant, so the result begins with "error" and not with "args".
  const texts: [given: string, result: RegExp][] = [
    ['{"text":"a\nb",}', /^\{"args":\{"text":"a\\nb"\}\}$/],
    ['"{\\"id\\":7}"', /^\{"args":\{"id":7\}\}$/],
    ['null', /^\{"args":\{\}\}$/],
    ['{"id":7', /^\{"error":/],
  ]
  for (const [given, result] of texts) {
    const call = { id: 'a', type: 'function' as const, function: { name: 'list', arguments: given } }
    assert.match((await toolCalls.run(call, { session: {} } as ToolTurn)).result, result)
  }
})
