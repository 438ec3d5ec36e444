import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { MainProcessToolServer } from './main-process-tool-server.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-tools-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

let callerHasGone: PromiseWithResolvers<void>
const start = () =>
  new MainProcessToolServer({ folder, log: assert.fail }).start({
    echo: async (args) => args,
    fail: async () => {
      throw new Error('It broke')
    },
    count: async () => 1n,
    wait: async (_args, signal) => {
      await once(signal, 'abort')
      callerHasGone.resolve()
    },
  })
const read = (name: string) => readFileSync(join(folder, `main-process-${name}`), 'utf8')

function ask(
  body: string,
  { path = '/api/mcp-tool', method = 'POST', authorization = `Bearer ${read('token')}` } = {},
) {
  const init = method === 'GET' ? {} : { body }
  return fetch(`http://127.0.0.1:${read('port')}${path}`, { method, headers: { authorization }, ...init })
}

const calls = [
  { body: '{"tool":"echo","args":{"a":1}}', reply: { ok: true, result: { a: 1 } } },
  { body: '{"tool":"echo"}', reply: { ok: true, result: {} } },
  { body: '{"tool":"fail"}', reply: { ok: false, error: 'It broke' } },
  { body: '{"tool":"constructor"}', reply: { ok: false, error: 'unknown tool: constructor' } },
  { body: '{"tool":"count"}', reply: { ok: false, error: 'Do not know how to serialize a BigInt' } },
  { body: 'null', reply: { ok: false, error: 'invalid request body' } },
  { body: '{"tool":', reply: { ok: false, error: 'invalid request body' } },
]
const refusals = [
  { ask: { method: 'GET' }, status: 404 },
  { ask: { path: '/api/mcp-tool?x=1' }, status: 404 },
  { ask: { authorization: '' }, status: 401 },
  { ask: { authorization: `Bearer ${'0'.repeat(64)}` }, status: 401 },
]

test('programs that know the token call tools, and no others', async () => {
  writeFileSync(join(folder, 'main-process-token'), 'of an app that was killed', { mode: 0o644 })
  const endpoint = await start()
  assert.equal(statSync(join(folder, 'main-process-token')).mode & 0o777, 0o600)
  for (const { body, reply } of calls) assert.deepEqual(await (await ask(body)).json(), reply)
  for (const { ask: how, status } of refusals) assert.equal((await ask('{"tool":"echo"}', how)).status, status)
  await endpoint.close()
})

test('closing waits for no tool but tells it, and leaves the files of another Tarvio alone', async () => {
  const first = await start()
  callerHasGone = Promise.withResolvers()
  const waiting = assert.rejects(ask('{"tool":"wait"}'))
  await ask('{"tool":"echo"}')
  const second = await start()
  await first.close()
  await waiting
  await callerHasGone.promise
  assert.deepEqual(await (await ask('{"tool":"echo"}')).json(), { ok: true, result: {} })
  await Promise.all([second.close(), second.close()])
  assert.ok(!existsSync(join(folder, 'main-process-token')) && !existsSync(join(folder, 'main-process-port')))
})

test('a folder that cannot be written is an error, and nothing goes on listening', async () => {
  writeFileSync(join(folder, 'file'), '')
  const server = new MainProcessToolServer({ folder: join(folder, 'file'), log: assert.fail })
  await assert.rejects(server.start({}))
})
