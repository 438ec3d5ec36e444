/*
 * Checks which drawing key `toolDrawingKey` finds for sample tool names, grouped by the rule they
 * show. Each group becomes one test, named after its rule.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toolDrawingKey } from './tool-drawing-key.ts'

/**
 * `names` maps a tool's name to the key expected for it, or to undefined where none fits.
 */
const cases = [
  { rule: 'a name with a drawing of its own gets it', names: { TodoWrite: 'TodoWrite', list_agents: 'list_agents' } },
  { rule: 'letter case does not matter', names: { READ_FILE: 'read_file', Task_create: 'TaskCreate' } },
  {
    rule: 'neither does who offers the tool',
    names: { mcp__disk__read_file: 'read_file', 'Tarvio.memory_write': 'memory_write', 'see screen': 'see_screen' },
  },
  {
    rule: 'else the words in it decide, the more telling ones first',
    names: {
      web_search: 'search',
      notify_user: 'bell',
      see_window: 'see_screen',
      focus_window: 'read_window',
      file_permission: 'file',
      compose_design: 'generate',
      monitor_agent: 'Agent',
      mcp__slack__ping: 'thread',
    },
  },
  { rule: 'a name that tells nothing has no drawing', names: { Tool: undefined, browse_web: undefined } },
]

for (const { rule, names } of cases) {
  test(rule, () => {
    const drawn = Object.keys(names).map((name) => [name, toolDrawingKey(name)])
    // Strict comparison tells a key that holds undefined from a missing one, so `Tool: undefined`
    // is really checked.
    assert.deepEqual(Object.fromEntries(drawn), names)
  })
}
