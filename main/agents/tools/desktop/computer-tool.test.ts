import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createComputerTool } from './computer-tool.ts'

test('of a desktop task that was cut off the agent reads how far it came', async () => {
  const outcome = { success: false, result: 'The mail is sent.', errors: ['task timed out'] }
  const desktopController = { getComputerUseDispatcher: () => ({ dispatch: async () => outcome }) }
  const { control_computer } = createComputerTool({ desktopController } as never)
  const { content, isError } = await control_computer({ task: 'Send it' }, { run: {} } as never)
  assert.deepEqual(content, [{ type: 'text', text: 'Error: task timed out\n\nThe mail is sent.' }])
  assert.equal(isError, true)
})
