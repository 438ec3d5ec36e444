/*
 * Feeds sample answers to `parseTextToolCalls` and compares the dialect, names and arguments that
 * come back. Samples that must yield a call stand in a table, and near misses in a list of their
 * own. The last test hands the parsed calls to `stripToolCallSpans`, so the cut relies on the
 * `start` and `end` that the parser has set.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseTextToolCalls, stripToolCallSpans } from './text-tool-calls.ts'

const query = { query: 'x' }
/**
 * The line breaks matter: the parser wants one right behind the tag, and one before the closing
 * backticks.
 */
const fence = (tag: string, body: string) => `\`\`\`${tag}\n${body}\n\`\`\``
const hermes = (body: string) => `<tool_call>${body}</tool_call>`

/**
 * Arguments are given as they come out after parsing: a JSON text inside the JSON is read too, and
 * `functions.` or `tools.` is gone from the name.
 */
const found: [text: string, dialect: string, name: string, args: unknown][] = [
  [
    '<|channel|>commentary to=functions.search <|constrain|>json<|message|>{"query":"x"}<|call|>',
    'harmony_channel',
    'search',
    query,
  ],
  ['<|tool|>tools.search({query: "x"})<|>', 'harmony', 'search', query],
  ['<|tool|> search {"query":"x","more":{}} <|>', 'harmony', 'search', { ...query, more: {} }],
  [hermes('{"name":"functions.search","arguments":"{\\"query\\":\\"x\\"}"}'), 'hermes', 'search', query],
  [hermes('{"name":"write","arguments":{"text":"a\nb"}}'), 'hermes', 'write', { text: 'a\nb' }],
  [hermes('{"name":"search"}'), 'hermes', 'search', {}],
  [hermes(' search({query:"x"}) '), 'hermes', 'search', query],
  [hermes('search({note: "a, b: c"})'), 'hermes', 'search', { note: 'a, b: c' }],
  [
    fence('json', '{"tool_call":{"name":"read_file","parameters":{"path":"/a"}}}'),
    'json_fence',
    'read_file',
    { path: '/a' },
  ],
  [fence('tool', '{"name":"search","arguments":null}'), 'json_fence', 'search', {}],
  ['Thought: hm\nAction: search\nAction Input: {"query":"x"}\nObservation: ...', 'react', 'search', query],
  ['Action: search\nAction Input: {"query":\n"x"}\n', 'react', 'search', query],
  ['Action: search\nAction Input:\n\n{"query":"x"}\n', 'react', 'search', query],
  ['Action: look\nAction Input:\nObservation: ...\n', 'react', 'look', {}],
  [
    '<control_browser mode="a">\nOpen it </control_browser>',
    'direct_xml_tool',
    'control_browser',
    { instruction: 'Open it' },
  ],
  ['<control_computer>Sort</control_computer>', 'direct_xml_tool', 'control_computer', { task: 'Sort' }],
]

// The sentence put in front ends with a blank and a line break, so "Action:" must also be found at
// the start of a later line.
test('a tool call is read in each form in which models write it', () => {
  for (const [text, dialect, name, args] of found) {
    const parsed = parseTextToolCalls(`First this. \n${text}`)
    assert.deepEqual([parsed.dialect, parsed.calls.length], [dialect, 1], text)
    assert.partialDeepStrictEqual(parsed.calls[0], { name, arguments: args }, text)
  }
})

test('a call behind a tag that is only mentioned is read', () => {
  const { calls } = parseTextToolCalls(`I use \`<tool_call>\`: ${hermes('{"name":"search"}')}`)
  assert.partialDeepStrictEqual(calls, [{ name: 'search' }])
})

// In a fence, `"args":null` spoils the call, while `"arguments":null` falls through `??` to the
// missing keys and gives `{}`. The "Action Input" sample fails only for want of a line break at
// its end.
test('what only looks like a call is left alone', () => {
  const texts = [
    '',
    hermes('search(query: "x")'),
    hermes("search({'query': 'x'})"),
    hermes('{"name":"search","arguments":"{"}'),
    hermes('{"name":"search","arguments":{}').replace('</tool_call>', ''),
    fence('json', '{"query":"x"}'),
    fence('json', '{"name":"search","arguments":[]}'),
    fence('json', '{"name":"search","args":null}'),
    fence('ts', '{"name":"search"}'),
    'Action: search\nAction Input: {"query":"x"}',
    'The Action: search\nAction Input: {}\n',
    '<control_computer> </control_computer>',
    hermes(`search({query: "${String.raw`\"`.repeat(200_000)}})`), // cut off
    'Write `<control_screen>` before it and `</control_screen>` behind it',
  ]
  for (const text of texts) assert.deepEqual(parseTextToolCalls(text), { calls: [], dialect: null }, text)
})

// Hermes is tried before the JSON fence, so `c` is not reported and its block stays in the text.
test('the first dialect wins, and its calls are cut out of what the user reads', () => {
  const text = `Let me look.\n\n${hermes('a({})')}\n\n${hermes('b({})')}\n\n${fence('json', '{"name":"c"}')}`
  const { calls } = parseTextToolCalls(text)
  assert.deepEqual(
    calls.map(({ name }) => name),
    ['a', 'b'],
  )
  // Cutting both calls leaves three pairs of line breaks in a row; these six shrink to two.
  assert.equal(stripToolCallSpans(text, calls), `Let me look.\n\n${fence('json', '{"name":"c"}')}`)
  assert.equal(stripToolCallSpans(' as it is ', []), ' as it is ')
})
