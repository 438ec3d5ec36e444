/*
 * Checks which tools a model is offered, how those left out are still called, and how the tools
 * are written into the prompt. The first two tests build a ToolTable from made-up tools and a
 * session that has nothing but a model. The third hands its tools straight to
 * buildApiToolingPrimer. The expected numbers follow from the limit of 128 tools and from the
 * order in which the tools are passed in.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BuiltinTool, ToolTurn } from './builtin-tool.ts'
import type { MainChatSession } from './main-chat-session.ts'
import { buildApiToolingPrimer } from './prompt/tooling-primer.ts'
import { ToolTable } from './tool-table.ts'

/**
 * The line break in the description is there for the primer test, which expects it to become a
 * single space.
 */
const tool = (name: string, parameters = {}): BuiltinTool => ({
  ...{ name, description: `Does\n ${name}`, execute: () => ({}) },
  parameters: { type: 'object', properties: {}, required: [], ...parameters },
})

test('a tab is offered connected apps first, each name once, nothing that its model cannot see, and never too much', () => {
  const offer = (model: string | null, apps: BuiltinTool[], defaultModel?: string) => {
    const builtinTools = [tool('see_screen'), tool('read')]
    const table = new ToolTable({ builtinTools, getConnectorTools: () => apps, getDefaultModel: () => defaultModel })
    return table.getToolsForSession({ model } as MainChatSession).map(({ name }) => name)
  }
  assert.deepEqual(offer('gpt-5.4', [tool('mail'), tool('mail')]), ['mail', 'see_screen', 'read'])
  // The tab's own model decides, even where the default one could see.
  assert.deepEqual(offer('gpt-3.5', [], 'gpt-5.4'), ['read'])
  assert.deepEqual(offer(null, []), ['read'])
  assert.deepEqual(offer(null, [], 'gpt-5.4'), ['see_screen', 'read'])
  const ofServer = (serverId: string, length: number) =>
    Array.from({ length }, (_, index) => ({
      ...tool(`${serverId}_${index}`),
      mcpOwner: { serverId, toolName: `${index}` },
    }))
  // Two built-in tools leave room for 126, and one of those places goes to use_mcp_tool. Of the
  // other 125, mail and the two small ones take three, so the large server keeps 122 of its 300.
  const many = offer('gpt-5.4', [...ofServer('large', 300), ...ofServer('small', 2), tool('mail')])
  assert.deepEqual([many.length, many[0]], [128, 'large_0'])
  assert.deepEqual(many.slice(-6), ['small_0', 'small_1', 'mail', 'use_mcp_tool', 'see_screen', 'read'])
})

test('tools of MCP servers for which there is no room are read and called through one', async () => {
  const session = { model: 'gpt-5.4' } as MainChatSession
  const tools = Array.from({ length: 200 }, (_, index) => ({
    ...tool(`find_${index}`, { properties: { id: { type: 'number' } } }),
    mcpOwner: { serverId: 'a', toolName: `${index}` },
    execute: (args: object) => ({ index, args }),
  }))
  const table = new ToolTable({ builtinTools: [], getConnectorTools: () => tools, getDefaultModel: () => undefined })
  const further = table.findTool('use_mcp_tool', session)!
  const { enum: names } = further.parameters.properties['name'] as { enum: string[] }
  // Here 127 tools are offered directly, find_0 to find_126, which leaves 73 of the 200 to be
  // named in the enum.
  assert.deepEqual([names.length, names[0], names.at(-1)], [73, 'find_127', 'find_199'])
  const call = async (args: object) => further.execute({ name: 'find_199', ...args }, {} as ToolTurn)
  // Without arguments the answer is the tool's parameters, so the model can read them before it
  // calls. Arguments that are broken JSON get the same answer. In the good call, "7" becomes the
  // number that the schema asks for.
  assert.partialDeepStrictEqual(await call({}), { parameters: { properties: { id: { type: 'number' } } } })
  assert.deepEqual(await call({ arguments: '{"id":"7"}' }), { index: 199, args: { id: 7 } })
  assert.partialDeepStrictEqual(await call({ arguments: '{"id' }), { parameters: {} })
  assert.match(JSON.stringify(await call({ name: 'other' })), /There is no tool/)
})

test('the model reads about sixty tools, the most useful first', () => {
  const path = { properties: { path: {}, limit: {} }, required: ['path'] }
  const others = Array.from({ length: 68 }, (_, index) => tool(`other_${index}`))
  const lines = buildApiToolingPrimer([tool('read', path), ...others, tool('run_agent')]).split('\n')
  const listed = lines.slice(lines.indexOf('<available_tools>') + 1, lines.indexOf('</available_tools>'))
  assert.deepEqual(listed.slice(0, 2), ['- run_agent({}): Does run_agent', '- read({path, limit?}): Does read'])
  // Of 70 tools 60 are listed, and one line counts the other 10.
  assert.equal(listed[60], '- ... 10 additional tools are available through the native tool schema.')
  assert.equal(listed.length, 61)
})
