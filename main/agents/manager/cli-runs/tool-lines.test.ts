import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../../window-bridge/chat.ts'
import { listToolLines } from './tool-lines.ts'

test('each result stands beside the call that it answers, though every message of the CLI counts its calls anew', () => {
  const call = (toolName: string): NormalizedEvent[] => [
    { type: 'tool_call', toolName, toolId: toolName, index: 0 },
    { type: 'tool_call_update', toolId: toolName, partialInput: `{"of":"${toolName}"}` },
    { type: 'tool_call_complete', index: 0, result: `${toolName} is done` },
  ]
  const lines = listToolLines([...call('Read'), ...call('Bash')]).map(({ content }) => content)
  assert.deepEqual(lines, ['Read({"of":"Read"}) → Read is done', 'Bash({"of":"Bash"}) → Bash is done'])
})
