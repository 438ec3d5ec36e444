import assert from 'node:assert/strict'
import { readFileSync, rmSync } from 'node:fs'
import { test } from 'node:test'
import type { ToolTurn } from '../engine/index.ts'
import { mcpToolsToChatTools } from './chat-tools.ts'

test('of a long answer the chat reads something of each entry, and where the whole of it is', async () => {
  const notes = Array.from({ length: 30 }, (_, id) => ({ id, body: 'x'.repeat(500) }))
  const text = JSON.stringify(notes)
  const [tool] = mcpToolsToChatTools({
    getAllDiscoveredTools: () => [{ serverId: 'custom:notes', tool: { name: 'list' } }],
    callTool: async () => ({ content: [{ type: 'text', text }], structuredContent: { result: notes } }),
  })
  const answer = await tool!.execute({}, { signal: new AbortController().signal } as ToolTurn)
  const { note, content } = answer as { note: string; content: object[] }
  const [path = ''] = /\/\S+\.txt/.exec(note) ?? []
  assert.ok(readFileSync(path, 'utf8').startsWith(text))
  rmSync(path)
  assert.deepEqual(content, [{ type: 'text', text: notes }])
})
