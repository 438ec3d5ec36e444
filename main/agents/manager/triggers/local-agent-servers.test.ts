import assert from 'node:assert/strict'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { listUnreadInbox } from '../../runtime/tasks/inbox.ts'
import { createTestManager } from '../manager-fixture.ts'
import { A2aRequests } from './a2a-requests.ts'
import { createLocalAgentToken } from './local-agent-server.ts'
import type { TriggerRunRequest } from './trigger-run-request.ts'
import { answerWebhookRequest } from './webhook-requests.ts'

const token = 'a token of more than 32 characters, known to both'
const shared = { token, now: Date.now, whenReady: async () => {}, log() {} }

async function serve(t: TestContext, answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>) {
  const answers: Promise<void>[] = []
  const server = createServer((request, response) => void answers.push(answer(request, response)))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => {
    server.close()
    server.closeAllConnections()
  })
  const { port } = server.address() as AddressInfo
  const ask = async (path: string, options: RequestInit = {}) => {
    const headers = { authorization: `Bearer ${token}`, ...options.headers }
    const response = await fetch(`http://127.0.0.1:${port}${path}`, { ...options, headers })
    return { status: response.status, body: await response.text() }
  }
  const post = (path: string, body: string | Uint8Array<ArrayBuffer>, headers = {}) =>
    ask(path, { method: 'POST', body, headers })
  return { port, answers, ask, post }
}

test('a token that is too short is not taken', () => {
  const tokenOf = (value: string) => createLocalAgentToken({ TARVIO_LOCAL_AGENT_HTTP_TOKEN: value })
  assert.equal(tokenOf(` ${token} `), token)
  assert.match(tokenOf('twenty characters ..'), /^[0-9a-f]{64}$/)
})

test('a webhook hands its body to the agent, and none of its secrets', async (t) => {
  const hooks: [agentId: string, request: TriggerRunRequest][] = []
  const onHook = async (...hook: (typeof hooks)[number]) => void hooks.push(hook)
  const findRefusal = (id: string) => (id === 'eve' ? { status: 503, error: 'Agent is paused.' } : null)
  const { port, answers, ask, post } = await serve(t, (...exchange) =>
    answerWebhookRequest(...exchange, { ...shared, findRefusal, onHook }),
  )
  const stranger = { authorization: 'Bearer nobody' }
  assert.deepEqual(await ask('/health', { headers: stranger }), { status: 200, body: 'ok' })
  assert.equal((await ask('/health?x=1', { headers: stranger })).status, 401)
  assert.deepEqual(await post('/hooks/ann', 'x', stranger), { status: 401, body: '{"error":"unauthorized"}' })
  assert.equal((await ask('/hooks/ann')).status, 404)
  assert.deepEqual(await post('/hooks/eve', 'x'), { status: 503, body: '{"error":"Agent is paused."}' })

  const secrets = { cookie: 'a=b', 'x-gitlab-token': 's', 'X-Api-Key': 's', 'x-client-secret': 's' }
  const github = { 'x-github-delivery': ' 7 ', 'x-github-event': 'push' }
  assert.deepEqual(await post('/hooks/ann?from=x', 'Ünï', { ...secrets, ...github }), {
    status: 200,
    body: '{"ok":true,"agentId":"ann"}',
  })
  await post('/hooks/bob', '')
  await post('/hooks/bob', Buffer.from('Grüße', 'latin1'), { 'content-type': 'text/plain; charset=iso-8859-1' })
  const [[agentId, first], [, second], [, third]] = hooks as [(typeof hooks)[0], (typeof hooks)[0], (typeof hooks)[0]]
  assert.partialDeepStrictEqual(
    { agentId, ...first },
    {
      agentId: 'ann',
      text: 'Ünï',
      dedupeKey: 'webhook:ann:x-github-delivery:7',
      metadata: { requestId: 'x-github-delivery:7', eventType: 'push', path: '/hooks/ann', bodyBytes: 5 },
    },
  )
  const headers = Object.keys(first.metadata.headers as object)
  assert.deepEqual(
    headers.filter((name) => ['authorization', ...Object.keys(secrets)].includes(name)),
    [],
  )
  assert.deepEqual([second.text, third.text], ['Webhook triggered', 'Grüße'])
  assert.equal(second.dedupeKey, 'webhook:bob:da39a3ee5e6b4b0d3255bfef95601890afd80709')

  // A sender that breaks off has asked for nothing.
  const socket = connect(port, '127.0.0.1')
  socket.write(`POST /hooks/ann HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${token}\r\nContent-Length: 9\r\n\r\nhalf`)
  const { length } = answers
  while (answers.length === length) await turn()
  socket.destroy()
  await answers.at(-1)
  assert.equal(hooks.length, 3)
})

test('an agent of another program hands over a task, which is noted and done once', async (t) => {
  let finish = () => {}
  const office = createTestManager(t, () => new Promise((resolve) => (finish = () => resolve({ output: 'Done' }))))
  office.store({ id: 'ann', role: 'Gardener' })
  office.store({ id: 'bob', status: 'stopped' })
  const { manager } = office
  await manager.loadAll()
  const requests = new A2aRequests({
    ...shared,
    agents: manager.agents,
    runTask: (id, task, options) => void manager.executeAgent(id, task, { source: 'a2a', ...options }),
  })
  const { ask, post } = await serve(t, (...exchange) => requests.answer(...exchange))
  const { agents } = JSON.parse((await ask('/.well-known/agent.json')).body)
  assert.partialDeepStrictEqual(agents, [
    { name: 'ann', description: 'Gardener', url: 'http://localhost:8589/agents/ann' },
  ])
  assert.equal((await ask('/agents/bob')).status, 200)
  assert.equal((await ask('/agents/eve')).body, '{"error":"Agent not found"}')
  assert.equal((await post('/agents/ann/tasks', '{"sender":"Eve"}')).status, 400)
  assert.equal((await post('/agents/ann/tasks', 'no JSON')).status, 500)

  const parts = [{ type: 'text', text: 'Dig' }, { type: 'image' }, { type: 'text', text: 'deep' }]
  const task = JSON.stringify({ id: 't1', message: { parts }, sender: 'user' })
  for (const _again of [1, 2]) {
    const { body } = await post('/agents/ann/tasks', task)
    assert.partialDeepStrictEqual(JSON.parse(body), { id: 't1', status: 'submitted' })
  }
  const { agentDir, queue } = manager.agents.require('ann')
  const inbox = () => listUnreadInbox(agentDir).length
  assert.deepEqual([office.runs.map((run) => run.task), inbox()], [['Dig\ndeep'], 1])
  await Promise.all([post('/agents/ann/tasks', '{"task":"Water"}'), post('/agents/ann/tasks', '{"task":"Water"}')])
  assert.equal(inbox(), 3)
  const waiting = queue.listOpen().slice(1)
  assert.deepEqual(
    waiting.map(({ metadata }) => queue.hasRunToCome(String(metadata?.taskId))),
    [true, true],
  )
  // Whoever calls itself "user" does not wake an agent that the user has stopped.
  await post('/agents/bob/tasks', task)
  assert.equal(manager.getAgentConfig('bob')?.status, 'stopped')
  finish()
})
