import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { chat } from '../../../../test/fakes/outside.ts'
import { createTestRuntime } from '../../runtime/run/runtime-fixture.ts'
import { AgentToolList } from '../agent-tool-list.ts'
import { createTestSetting } from '../tool-fixture.ts'
import { createCodeTools } from './code-tools.ts'
import { AgentCustomTools } from './custom-tools.ts'
import { NodeProcesses } from './node-process.ts'

function createTools() {
  const processes = new NodeProcesses((script, args, flags) => ({
    command: process.execPath,
    args: [...flags, script, ...args],
    env: {},
  }))
  const customTools = new AgentCustomTools(processes)
  return { customTools, executors: createCodeTools({ processes, customTools }) }
}

const codes: [code: string, answer: string | RegExp, timeout?: number][] = [
  ['return 42', '42'],
  ['return Promise.resolve({ sold: [3, { today: null }] })', '{ sold: [ 3, { today: null } ] }'],
  ['console.log("a", 1); console.warn("b")', 'a 1\n[WARN] b\n(no return value)'],
  ['console.log("a"); throw new Error("oh")', 'Error: a\nError: oh'],
  ['return require("crypto").createHash("md5").update("a").digest("hex").length', '32'],
  ['require("fs")', 'Error: Error: Module "fs" is not allowed'],
  ['return }', /^Error: Error: Unexpected token/],
  ['return 1', 'Error: Code execution timed out', -1],
  ['for (;;);', 'Error: Code execution timed out', 500],
  ['process.exit(3)', 'Error: Worker exited with code 3'],
  ['setTimeout(() => { throw new Error("late") }); return new Promise(() => {})', 'Error: Worker error: late'],
  ['const all = []; for (;;) all.push(new Array(100_000).fill(1))', /^Error: Worker error: .*heap/],
  // What it could do harm with is not there.
  ['return process.env.OPENAI_API_KEY', '(no return value)'],
  ['return process.getBuiltinModule("fs").readFileSync("/etc/hosts")', /^Error: Error: Access .* restricted/],
  ['return process.getBuiltinModule("child_process").execSync("ls")', /^Error: Error: Access .* restricted/],
  ['return process.getBuiltinModule("node:sqlite")', '(no return value)'],
  ['return process.getBuiltinModule("net").connect("/run/user/1000/bus")', /^Error: Error: Access .* restricted/],
  [
    'new process.stdout._handle.constructor(0).connect({}, "/run/user/1000/bus")',
    /^Error: Error: Access .* restricted/,
  ],
  ['process.kill(process.ppid, 0)', /^Error: Error: .*not a function/],
]

test('code runs apart from the app, from its files and from its keys', async (t) => {
  process.env['OPENAI_API_KEY'] = 'key'
  t.after(() => delete process.env['OPENAI_API_KEY'])
  const { setting, textOf } = createTestSetting(t)
  const { execute_code } = createTools().executors
  const runs = codes.map(async ([code, answer, timeout]) => {
    const text = textOf(await execute_code({ code, timeout }, setting))
    if (typeof answer === 'string') assert.equal(text, answer, code)
    else assert.match(text, answer, code)
  })
  await Promise.all(runs)
})

test('code reaches the web through the proxy of the user, but is told no password for it', async (t) => {
  t.after(() => delete process.env['HTTPS_PROXY'])
  const { setting, textOf } = createTestSetting(t)
  const { execute_code } = createTools().executors
  const code = 'return globalThis.process.env.HTTPS_PROXY ?? "none"'
  for (const [proxy, seen] of [
    ['http://proxy:8080', 'http://proxy:8080'],
    ['http://ada:secret@proxy:8080', 'none'],
  ]) {
    process.env['HTTPS_PROXY'] = proxy
    assert.equal(textOf(await execute_code({ code }, setting)), seen)
  }
})

const queries: [sql: string, answer: string | RegExp][] = [
  ['CREATE TABLE roses (name TEXT, cut INTEGER)', '{"changes":0,"lastInsertRowid":"0"}'],
  [" insert into roses values ('a;b', 9007199254740993); -- done", '{"changes":1,"lastInsertRowid":"1"}'],
  ['select * from roses', '[\n  {\n    "name": "a;b",\n    "cut": 9007199254740993\n  }\n]'],
  ['INSERT INTO roses VALUES (1, 1); DROP TABLE roses', 'Error: Only one statement at a time can be run'],
  ['-- all of them\nSELECT count(*) AS n FROM roses', '[\n  {\n    "n": 1\n  }\n]'],
  ['SELECT count(*) AS n FROM roses', '[\n  {\n    "n": 1\n  }\n]'],
  ['WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM n', /^\[\n {2}\{\n[^$]{5000,}$/],
  ["ATTACH 'chats.db' AS chats", 'Error: not authorized'],
  ["ATTACH 'chats' || '.db' AS chats", 'Error: not authorized'],
  ["VACUUM INTO 'copy.db'", 'Error: authorization denied'],
  ['SELEC', /^Error: near "SELEC"/],
  ['', /^Error: .*no statements/],
]

test('an agent has a database of its own, and reaches no other', async (t) => {
  const { folder, setting, stop, textOf } = createTestSetting(t)
  const { db_query } = createTools().executors
  for (const [sql, answer] of queries) {
    const text = textOf(await db_query({ sql }, setting))
    if (typeof answer === 'string') assert.equal(text, answer, sql)
    else assert.match(text, answer, sql)
  }
  assert.deepEqual([existsSync(join(folder, 'chats.db')), existsSync(join(folder, 'copy.db'))], [false, false])
  const sql = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n'
  const endless = db_query({ sql }, setting)
  stop()
  assert.match(textOf(await endless), /^Error: The run was ended/)
})

test('a tool that an agent writes is there from the next turn on, and one that does not work harms nothing', async (t) => {
  const { agent, answers, tools } = await createToolWriter(t, {
    'loops.js': 'module.exports = async () => {}}\nfor (;;);',
    'loads-for-ever.js': 'for (;;);',
    'ends.js': 'process.exit(0)',
    'recall.js': 'module.exports = () => "mine"',
    'a--b.js': 'module.exports = () => [1, 2]',
  })
  const params = '{"a": {"type": "number"}, "b": {"type": "number"}, "c": {"type": "of my own"}}'
  const tool = { name: 'Add-Up!', description: 'Adds\nup', params }
  agent.modelAnswers(
    chat([{ name: 'create_tool', args: { ...tool, code: 'return String(args.a + args.b) // done' } }]),
    chat([{ name: 'dd-p', args: { a: 1, b: 2 } }]),
    chat([{ name: 'create_tool', args: { ...tool, code: 'return }' } }]),
    chat([{ name: 'refine_tool', args: { name: 'dd-p', code: 'console.log(1); throw new Error("no")' } }]),
    chat([{ name: 'dd-p', args: {} }]),
    chat([{ name: 'a--b', args: {} }]),
    chat([{ name: 'refine_tool', args: { name: 'none', code: '' } }]),
    chat([{ name: 'create_tool', args: { ...tool, name: 'A_', code: '' } }]),
    chat([{ name: 'create_tool', args: { ...tool, name: 'reflect', code: '' } }]),
    chat(['Done.']),
  )
  await agent.runtime.run('Write a tool', { source: 'agent_message', requestedBy: 'user' })
  assert.deepEqual(answers(), [
    'Tool "dd-p" created at tools/dd-p.js and available now.',
    '3',
    "Error: Tool code has a syntax error: Unexpected token '}'",
    'Tool "dd-p" refined and available now.',
    'Error: Custom tool error: no',
    '[1,2]',
    'Error: Tool "none" not found. Use create_tool first.',
    'Error: Tool name must be at least 2 characters and only contain a-z, 0-9, hyphens',
    'Error: Tool "reflect" is saved at tools/reflect.js but not available: another tool has its name, or you have too many tools.',
  ])
  const offered = agent.requests().map(({ tools: list = [] }) => list.map(({ function: { name } }) => name))
  assert.deepEqual([offered[0]!.includes('dd-p'), offered[1]!.includes('dd-p')], [false, true])
  assert.deepEqual(
    offered[0]!.filter((name) => !name.includes('_')),
    ['a--b'],
  )
  assert.match(
    readFileSync(join(tools, 'dd-p.js'), 'utf8'),
    /^\/\/ Auto-generated tool: dd-p\n\/\/ Adds up\n\/\/ params: {"a": /,
  )
  const { function: told } = agent.requests()[1]!.tools!.find((one) => one.function.name === 'dd-p')!
  const properties = { a: { type: 'number' }, b: { type: 'number' } }
  assert.partialDeepStrictEqual(told, { parameters: { type: 'object', properties } })
  assert.ok(!JSON.stringify(told).includes('of my own'), 'a service would refuse the whole request')
})

test('a tool goes on working when a change of it does not', async (t) => {
  const { agent, answers } = await createToolWriter(t, { 'count.js': 'module.exports = () => "12 roses"' })
  agent.modelAnswers(
    chat([{ name: 'refine_tool', args: { name: 'count', code: 'return }' } }]),
    chat([{ name: 'count', args: {} }]),
    chat(['Done.']),
  )
  await agent.runtime.run('Count better')
  assert.deepEqual(answers(), ["Error: Updated code has a syntax error: Unexpected token '}'", '12 roses'])
})

/** An agent with these files among its tools. */
async function createToolWriter(t: TestContext, files: Record<string, string>) {
  const { customTools, executors } = createTools()
  const agent = await createTestRuntime(t, { services: { agentTools: new AgentToolList({ executors, customTools }) } })
  const tools = join(agent.agentDir, 'workspace', 'tools')
  mkdirSync(tools, { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(tools, name), text)
  const answers = () =>
    agent
      .requests()
      .at(-1)!
      .messages.flatMap(({ role, content }) => (role === 'tool' ? [content] : []))
  return { agent, answers, tools }
}
