import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toolTextResult } from '../runtime/run/tools/agent-tool.ts'
import { keepSendableTools } from './tool-limits.ts'

const tool = (name: string) => ({
  name,
  description: name,
  parameters: { type: 'object' },
  execute: async (_id: string, args: object) => toolTextResult(name + JSON.stringify(args)),
})
const { signal } = new AbortController()

test('an agent reaches all tools of its MCP servers and those of the user, the last ones through one more', async () => {
  const ofServers = Array.from({ length: 200 }, (_, index) => tool(`mcp_a_${index}`))
  const offered = keepSendableTools(
    [tool('execute_command'), tool('bad name'), ...ofServers],
    [tool('mcp_b')],
    () => {},
  )
  // "bad name" is dropped for its space. Of 128 places, one goes to `execute_command` and one to
  // `use_mcp_tool`, which leaves 126 for `mcp_a_0` to `mcp_a_125`.
  assert.deepEqual([offered.length, offered[0]!.name, offered.at(-1)!.name], [128, 'execute_command', 'use_mcp_tool'])
  const call = { name: 'mcp_a_199', arguments: '{"a":1}' }
  assert.deepEqual(await offered.at(-1)!.execute('1', call, signal), toolTextResult('mcp_a_199{"a":1}'))
  assert.deepEqual(
    await offered.at(-1)!.execute('2', { name: 'mcp_b', arguments: '{}' }, signal),
    toolTextResult('mcp_b{}'),
  )
  // With nothing left over, no extra tool is added.
  assert.equal(keepSendableTools([tool('mcp_a')], [], () => {}).length, 1)
  const [further] = keepSendableTools([], [tool('mcp_b'), tool('mcp_b')], () => {})
  assert.match(JSON.stringify(further!.parameters), /"enum":\["mcp_b"\]/, 'some services refuse a repeated one')
})
