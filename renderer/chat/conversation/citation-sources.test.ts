import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TabMessage } from '../../state/session-tab.ts'
import { citedSources, extractCitationSources, extractUrlsFromToolContent, isWebToolName } from './citation-sources.ts'

const a = { title: 'A', url: 'https://a.example/1' }
const b = { title: 'B', url: 'https://www.b.example/2' }

const results = [
  {
    what: 'a list of results',
    content: { results: [a, { title: { raw: '' }, name: 'B', url: b.url }, a] },
    sources: [a, b],
  },
  { what: 'nested lists', content: { data: { items: [b] } }, sources: [b] },
  {
    what: 'the answer of an MCP server',
    content: { content: [{ type: 'text', text: JSON.stringify([{ ...a, favicon: b.url }]) }] },
    sources: [a],
  },
  {
    what: 'a text of an MCP server',
    content: { content: [{ type: 'text', text: `See [A](${a.url}):\n"${a.url}"\nURL: ${b.url}\nText` }] },
    sources: [a, { title: 'b.example', url: b.url }],
  },
  { what: 'a page with a link, which names it', content: `See [A](${a.url}) or ${a.url}.`, sources: [a] },
  { what: 'a page that names one address', content: `From (${b.url}).`, sources: [{ title: 'b.example', url: b.url }] },
  { what: 'nothing', content: '', sources: [] },
]
for (const { what, content, sources } of results) {
  test(`sources are read from ${what}`, () => {
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    assert.deepEqual(extractUrlsFromToolContent(text, 'web_fetch'), sources)
  })
}

test('an answer rests on the web tools since the prompt, the latest first', () => {
  const message = (role: TabMessage['role'], content: unknown = '', toolName = 'WebSearch'): TabMessage => {
    return { id: '', role, timestamp: 0, toolName, content: JSON.stringify(content) }
  }
  const messages = [message('tool', [a]), message('user'), message('tool', [b]), message('tool', [a, b])]
  messages.push(message('tool', [{ url: 'https://c.example' }], 'read_file'), message('assistant'))
  assert.deepEqual(extractCitationSources(messages, 5), [a, b])
})

test('tools that search, fetch or scrape are web tools', () => {
  const isWeb = ['WebSearch', 'web_fetch', 'mcp__docs__search_docs', 'mcp_custom_docs-m3x1_search'].map(isWebToolName)
  const isOther = ['read_file', 'execute_command', 'mcp__search__navigate', undefined].map(isWebToolName)
  assert.deepEqual(
    [isWeb, isOther],
    [
      [true, true, true, true],
      [false, false, false, false],
    ],
  )
})

test('the sources that an answer names are shown, or all', () => {
  const sources = [a, b, { title: 'C', url: 'https://c.example' }]
  assert.deepEqual(citedSources(sources, 'See [1] and b.example'), [a, b])
  assert.deepEqual(citedSources(sources, 'See [4]'), sources)
})
