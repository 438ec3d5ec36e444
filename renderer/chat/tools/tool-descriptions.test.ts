/*
 * Pins the wording that getToolDescription and toolSummary give. One table holds a tool's name,
 * its input and the expected line, and a loop turns each row into a test of its own, so a new case
 * needs only a new row. The last test covers the summary of several calls.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getToolDescription, type ToolInput, toolSummary } from './tool-descriptions.ts'

/**
 * An `undefined` input stands for a call whose arguments are not known yet and takes another path
 * than `{}`. The rows with 55 and 56 letters sit on both sides of the cut: 55 stay whole, 56
 * become 52 and three dots. The row "constructor" guards against finding what every object
 * inherits when a table is asked for a name.
 */
const calls: [name: string, input: ToolInput | undefined, description: string][] = [
  ['Bash', { command: 'python3 run.py' }, 'python3 run.py'],
  ['Bash', { command: '/usr/bin/git status' }, 'Running git'],
  ['Bash', { command: 'ls', description: 'd'.repeat(55) }, 'd'.repeat(55)],
  ['Bash', { command: 'ls', description: 'd'.repeat(56) }, `${'d'.repeat(52)}...`],
  ['execute_command', { command: 'ls -la' }, 'Running: ls -la'],
  ['Read', { file_path: '/tmp/shot.PNG' }, 'Looking at image'],
  ['Read', { file_path: '/tmp/dir/' }, 'Reading a file'],
  ['file_write', { files: ['/shop/cart.ts', '/shop/new.ts'] }, 'Changing cart.ts, new.ts'],
  ['shell', { command: '/bin/bash -lc make' }, 'make'],
  ['write_file', { path: '/srv/app/main.rs' }, 'Writing main.rs'],
  ['WebSearch', { search_query: 'tea' }, 'Searching the web for "tea"'],
  ['WebFetch', { url: 'https://example.com/a' }, 'Fetching example.com'],
  ['WebFetch', { url: 'example' }, 'Fetching a page'],
  ['image_generate', { prompt: 'p'.repeat(41) }, `Generating image: "${'p'.repeat(40)}…"`],
  ['mcp__browser__take_screenshot', {}, 'Take screenshot'],
  ['mcp__browser__take_screenshot', undefined, 'Take screenshot'],
  ['mcp__tarvio_cua__eb_navigate', { url: 'https://a.example' }, 'Navigate to https://a.example'],
  ['mcp__tarvio_cua__browser_click', {}, 'Click'],
  ['eb_get_state', {}, 'Read page'],
  ['mcp__tarvio_connectors__tarvio_gmail_search', {}, 'Gmail search'],
  ['mcp__browser__find', { query: 'Log in' }, 'Find: "Log in"'],
  ['mcp__files__list_pages', {}, 'List pages'],
  ['mcp_custom_docs-m3x1_get-structured_content', {}, 'Get structured content'],
  ['mcp_custom_docs-m3x1_take-screenshot', {}, 'Take screenshot'],
  ['use_mcp_tool', { name: 'mcp_custom_docs-m3x1_list_pages' }, 'List pages'],
  ['tarvio_memory_read', undefined, 'Recalling from memory'],
  ['Tarvio action', undefined, 'Action'],
  ['orb_todo_add_item', {}, 'Orb: add item'],
  ['orb_todo', {}, 'Using an orb'],
  ['NotebookRead', undefined, 'Notebook read'],
  ['control_browser', undefined, 'Control browser'],
  ['constructor', {}, 'Constructor'],
  ['Edit', { file_path: { not: 'text' } }, 'Editing a file'],
]

// JSON.stringify gives undefined for an undefined input, hence the `?.` before the title is
// shortened.
for (const [name, input, description] of calls) {
  test(`${name} ${JSON.stringify(input)?.slice(0, 60)} reads "${description}"`, () => {
    assert.equal(getToolDescription(name, input), description)
  })
}

test('several calls are told by the first and the number of the others', () => {
  // Read finds no `file_path` here and falls back to `path`; the ending counts in capitals, too.
  const call = {
    id: '',
    role: 'tool' as const,
    content: '',
    timestamp: 0,
    toolName: 'Read',
    toolInput: { path: 'a.PNG' },
  }
  // Three calls are the first and two others, so the number is 2, not 3.
  assert.equal(toolSummary([call, call, call]), 'Looking at image + 2 more')
})
