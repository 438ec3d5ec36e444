/*
 * Checks that `defineTools` orders tools by its table and fills in a schema where a definition has
 * none.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defineTools } from './define-tools.ts'

test('only tools that something carries out are offered, in the order of the table', () => {
  const execute = () => ({})
  // Given in exactly the reverse of the expected order, so keeping the order of the executors
  // would fail.
  const tools = defineTools({
    moderate_content: execute,
    list_org_board: execute,
    memory_read: execute,
    open_url: execute,
  })
  assert.deepEqual(
    tools.map(({ name }) => name),
    ['open_url', 'memory_read', 'list_org_board', 'moderate_content'],
  )
  // `list_org_board` defines no parameters, yet it gets a complete, empty schema.
  assert.deepEqual(tools[2]?.parameters, { type: 'object', properties: {}, required: [] })
})
