/*
 * Runs the MCP server of a coding CLI against a test office and checks what comes out at the far
 * end: stored deliveries, agents, channels and subscriptions. `openOffice` hires a worker and its
 * boss and starts the local tool server; `openCli` then plays one CLI over a pair of streams, and
 * `call` sends a single tool call through a fresh one. The identity of a caller comes from the
 * environment of its server, and several tests put a false one into the arguments to show that it
 * has no effect. The id `mcp-agent` stands for the main chat, which speaks for the user.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { type TestContext, test } from 'node:test'
import type { ApprovalRequest } from '../../window-bridge/agents.ts'
import type { Channel } from '../../window-bridge/channels.ts'
import { openTestOffice } from '../agents/tools/office-fixture.ts'
import { createMainProcessTools } from '../app/main-process-tools.ts'
import { EXTERNAL_BRIDGE_CONTEXT_FILE, ExternalBridgeContext } from '../cli/external-bridge-context.ts'
import { runTarvioCuaMcpServer } from './cua-mcp-server.ts'

/**
 * One shape for both requests used here: `tools/list` fills `tools`, and `tools/call` fills
 * `content` and, on failure, `isError`.
 */
type Reply = { tools?: { name: string }[]; content: { text: string }[]; isError?: true }

/** A manager and its worker, whose coding CLIs reach the app through servers of their own. */
async function openOffice(t: TestContext) {
  const office = await openTestOffice(t)
  const { mainProcessToolServer, orgFiles, managerSeats, accounts } = office
  const { id: sectionId } = orgFiles.readOrgDepartments().find(({ name }) => name === 'Promotion')!
  const [worker, boss] = [await office.hire('Worker', { sectionId }), await office.hire('Boss', { sectionId })]
  // Makes the boss the reviewer of what the worker delivers; without this seat the first test
  // would find no pending review.
  managerSeats.assignManager('department', sectionId, boss.id)
  const app = await mainProcessToolServer.start(createMainProcessTools(office))
  t.after(() => app.close())

  const openCli = (agentId?: string, environment: NodeJS.ProcessEnv = {}) => {
    // With an encoding set, `data` hands over strings, which `JSON.parse` can take directly.
    const [input, output] = [new PassThrough(), new PassThrough().setEncoding('utf8')]
    t.after(() => input.end())
    void runTarvioCuaMcpServer({
      folder: accounts.getTarvioHome(),
      environment: { TARVIO_AGENT_ID: agentId, ...environment },
      serverVersion: '1',
      readSignedInUserId: () => null,
      createDesktopTools: () => Promise.reject(new Error('no desktop')),
      log() {},
      input,
      output,
    })
    return async (method: string, params: object = {}): Promise<Reply> => {
      // The listener has to be in place before the request is written, or a quick answer could be
      // missed. Every request has the id 1 and takes the next chunk as its answer, so requests to
      // one CLI must follow each other; two at once would both resolve with the first answer.
      const answer = new Promise<string>((resolve) => output.once('data', resolve))
      input.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })}\n`)
      return JSON.parse(await answer).result
    }
  }
  const call = async (agentId: string, name: string, args: object = {}) => {
    // A new server for each call lets calls overlap, as the deletion that waits for consent does.
    // The tool's result is JSON inside the first text, and `isError` is added to it so that tests
    // can check both in one object.
    const { content, isError = false } = await openCli(agentId)('tools/call', { name, arguments: args })
    return { ...JSON.parse(content[0]!.text), isError }
  }
  return { ...office, worker, boss, app, openCli, call }
}

test('work is handed in and judged by those for whom the CLIs work, whatever their models say', async (t) => {
  const { worker, boss, call, openCli, deliveryStore, agentManager } = await openOffice(t)
  // Without an agent id the server offers desktop tools alone.
  assert.ok((await openCli()('tools/list')).tools?.every(({ name }) => name.startsWith('cua_')))
  // Maps each name to whether it belongs to the browser tools, then counts both kinds: 43 others
  // and 19 with `eb_`. Adding or removing a tool that agents are offered changes these numbers.
  const offered = (await openCli(worker.id)('tools/list')).tools?.map(({ name }) => name.startsWith('eb_'))
  assert.deepEqual(
    [false, true].map((isOfBrowser) => offered?.filter((own) => own === isOfBrowser).length),
    [43, 19],
  )

  // The worker claims to be the boss. The stored delivery must still carry the worker's id, since
  // the server sets `agent_id` itself.
  const report = { title: 'Week 12', summary: 'Sales: 12', agent_id: boss.id }
  const { id: deliveryId } = await call(worker.id, 'tarvio_publish_delivery', report)
  const stored = () => deliveryStore.getById(deliveryId)
  assert.partialDeepStrictEqual(stored(), {
    agentId: worker.id,
    reviewState: 'pending',
    currentReviewerAgentId: boss.id,
  })
  // Both spellings that `review_delivery` accepts name the boss, so the worker's attempt fails
  // only if neither gets through from the arguments.
  const approval = { deliveryId, decision: 'approve', actorAgentId: boss.id, actor_agent_id: boss.id }
  assert.match((await call(worker.id, 'tarvio_review_delivery', approval)).error, /currently routed to/)
  assert.equal((await call(boss.id, 'tarvio_review_delivery', approval)).finalized, true)
  assert.equal(stored()?.reviewState, 'approved')

  const { threadId } = stored()!
  const { queue } = agentManager.agents.require(worker.id)
  const metadata = { replyToDelivery: { id: deliveryId, threadId } }
  // Only a running job counts as the active run from which `publish_delivery` reads
  // `replyToDelivery`. Queued alone, it would leave the second report without a parent.
  queue.markRunning(queue.enqueue('And week 13?', { source: 'agent_message', metadata }).job.id)
  const reply = await call(worker.id, 'tarvio_publish_delivery', { title: 'Week 13', summary: 'Sales: 13' })
  assert.partialDeepStrictEqual(deliveryStore.getById(reply.id), { threadId, parentDeliveryId: deliveryId })
})

test('agents are made and changed from outside, and deleted only by who may or with the consent of the user', async (t) => {
  const { worker, boss, call, agentManager, pushed, until, app, orgChartOperations, hire } = await openOffice(t)
  const made = await call('mcp-agent', 'tarvio_spawn_agent', { name: 'Eve', role: 'Writes', department: 'Promotion' })
  assert.partialDeepStrictEqual(made, { success: true, department: 'Promotion', schedule: 'one-time' })
  // "eve" in lower case finds Eve, and `changed` lists only the two fields that were given.
  const changed = await call(boss.id, 'tarvio_update_agent', { agent_name: 'eve', goal: 'Sell', schedule: 'hourly' })
  assert.deepEqual(changed.changed, ['goal', 'schedule'])
  assert.equal((await call(boss.id, 'tarvio_list_agents')).count, 3)

  const askedOf = () => pushed<ApprovalRequest>('tarvio:agent-approval-request').at(-1)
  // The false `caller_agent_id` would spare the worker the question to the user if it counted. A
  // request for approval shows that it does not.
  const deletion = call(worker.id, 'tarvio_delete_agent', { agent_name: 'Eve', caller_agent_id: 'mcp-agent' })
  const { approvalId } = await until(askedOf)
  agentManager.resolveApproval(approvalId, false)
  assert.equal((await deletion).error, 'Deletion of "Eve" denied by user.')
  const late = call(worker.id, 'tarvio_delete_agent', { agent_name: 'Eve' })
  // The refused request is still the newest one pushed until the second arrives, so its id has to
  // be ruled out; otherwise the test would answer the old question again.
  const next = await until(() => (askedOf()?.approvalId === approvalId ? undefined : askedOf()))
  // The worker is stopped before the user agrees, and a consent that comes after that no longer
  // deletes Eve.
  agentManager.stopAgent(worker.id)
  agentManager.resolveApproval(next.approvalId, true)
  assert.match(`${(await late).error}`, /^Deletion of "Eve" not approved/)
  // An unknown id falls back to the name, and the main chat needs no approval. Worker and Boss
  // remain, hence 2.
  assert.equal((await call('mcp-agent', 'tarvio_delete_agent', { agent_id: 'gone', agent_name: 'Eve' })).success, true)
  assert.equal(agentManager.agents.size, 2)
  // Being called CEO brings no right to delete agents.
  const { permissions } = await call(worker.id, 'tarvio_spawn_agent', { name: 'CEO', role: 'Leads' })
  assert.equal(permissions.canDeleteAgents, false)

  const { id: orgId } = orgChartOperations.createOrg('Second')
  const far = await hire('Far', { orgId })
  // Bears the same name as the worker of the first organisation, so the calls below show that
  // names are looked up within the caller's own: Far counts 2 agents, the boss cannot reach Far,
  // and the "worker" that stops is the new one.
  const { agentId } = await call(far.id, 'tarvio_spawn_agent', { name: 'Worker', role: 'Helps' })
  assert.equal(agentManager.getAgentConfig(agentId)?.orgId, orgId)
  assert.equal((await call(far.id, 'tarvio_list_agents')).count, 2)
  assert.match((await call(boss.id, 'tarvio_delete_agent', { agent_name: 'Far' })).error, /^Nobody was deleted/)
  await call(far.id, 'tarvio_stop_agent', { agent_name: 'worker' })
  assert.equal(agentManager.getAgentConfig(agentId)?.status, 'stopped')

  await app.close()
  await assert.rejects(call(worker.id, 'list_my_channels'))
})

test('whoever stands far below may pass work on, but the children of children do theirs', async (t) => {
  const { boss, call } = await openOffice(t)
  // Everybody made here is called Digger, so the steps rely on ids. Without a superior,
  // `parentAgentId` is undefined and `JSON.stringify` drops it.
  const make = (maker: string, superior?: string) =>
    call(maker, 'tarvio_spawn_agent', { name: 'Digger', role: 'Digs', parentAgentId: superior })
  // Lead and worker are made by the main chat, so the worker may still make a child although it
  // stands two levels below the boss. The limit follows who made whom: worker makes child, child
  // makes grandchild, and the grandchild is refused.
  const lead = await make('mcp-agent', boss.id)
  const worker = await make('mcp-agent', lead.agentId)
  const child = await make(worker.agentId)
  const grandchild = await make(child.agentId)
  assert.match((await make(grandchild.agentId)).error, /^You were made by a child agent yourself/)
  // Once the user places the grandchild directly under the boss, it no longer counts as the child
  // of a child.
  await call('mcp-agent', 'tarvio_update_agent', { agent_id: grandchild.agentId, parentAgentId: boss.id })
  assert.equal((await make(grandchild.agentId)).success, true)
})

test('agents that answer the answers of each other come to an end', async (t) => {
  const { worker, boss, call, agentManager } = await openOffice(t)
  const write = () => call(worker.id, 'tarvio_message_teammate', { agent_name: boss.name, message: 'And you?' })
  const { queue } = agentManager.agents.require(worker.id)
  // The worker is in the middle of answering a message at depth 3, so its next message is refused
  // as one more link in that chain. When the job is completed, the same message starts a new chain
  // and passes.
  const { job } = queue.enqueue('Fine, thanks', { source: 'peer_message', messageChainDepth: 3 })
  queue.markRunning(job.id)
  assert.match((await write()).reply, /^Message chain too deep/)
  queue.markCompleted(job.id, { output: '', tokensUsed: 0 })
  assert.doesNotMatch((await write()).reply, /too deep/)
  const lost = await call(worker.id, 'tarvio_message_teammate', { agent_name: 'Nobody', message: 'And you?' })
  assert.partialDeepStrictEqual(lost, { error: 'The message was not delivered.', isError: true })
})

test('the main chat in a coding CLI writes to agents for the user, and has no place in their channels', async (t) => {
  const { worker, call, openCli, script, requests } = await openOffice(t)
  script('How is the garden?', ['All is green.'])
  const question = { agent_name: worker.name, message: 'How is the garden?' }
  assert.equal((await call('mcp-agent', 'tarvio_message_teammate', question)).reply, 'All is green.')
  // The agent has to learn that the user is speaking, not a teammate, although the words came
  // through the CLI.
  assert.match(JSON.stringify(requests.at(-1)), /Chat message from the user/)
  const names = (await openCli('mcp-agent')('tools/list')).tools?.map(({ name }) => name)
  assert.deepEqual(
    ['tarvio_message_teammate', 'post_to_channel'].map((name) => names?.includes(name)),
    [true, false],
  )
})

test('a chat that a coding CLI answers works where the user asked, wherever they look meanwhile', async (t) => {
  const { openCli, tarvioEngine, orgChartOperations, hire, agentManager, deliveryStore, channelStore } =
    await openOffice(t)
  const orgs = ['Bakery', 'Garage'].map((name) => orgChartOperations.createOrg(name).id)
  const [baker, mechanic] = [await hire('Bob', { orgId: orgs[0]! }), await hire('Bob', { orgId: orgs[1]! })]
  // Each tab is noted while its own organisation is the active one. After the loop Garage is
  // active, so whatever lands in Bakery below owes it to the note for `tab 0`.
  for (const [at, orgId] of orgs.entries()) {
    tarvioEngine.setActiveOrgIdHint(orgId)
    tarvioEngine.noteCliPrompt(`tab ${at}`)
  }
  const inBakery = openCli('mcp-agent', { TARVIO_CHAT_TAB_ID: 'tab 0' })
  const call = async (name: string, args: object = {}) =>
    JSON.parse((await inBakery('tools/call', { name, arguments: args })).content[0]!.text)
  for (const orgId of orgs) channelStore.createChannel({ name: 'main', orgId, createdBy: 'user' })
  const { channels } = await call('list_my_channels')
  assert.deepEqual([...new Set(channels.map(({ id }: Channel) => channelStore.getChannel(id)?.orgId))], [orgs[0]])
  const { id } = await call('tarvio_publish_delivery', { title: 'Bread', summary: 'Rye: 12 loaves' })
  assert.equal(deliveryStore.getById(id)?.orgId, orgs[0])
  // The argument names the other tab, yet the Bob of the Bakery goes and the one of the Garage
  // stays: the tab comes from the environment.
  await call('tarvio_delete_agent', { agent_name: 'Bob', chat_tab_id: 'tab 1' })
  assert.deepEqual(
    [baker, mechanic].map((agent) => agentManager.getAgentConfig(agent.id)?.name),
    [undefined, 'Bob'],
  )
})

test('the user who wants to hear when an agent is done does so where nobody waits for its reply', async (t) => {
  const { worker, call, localMethods, accountSubscriptions, script, until } = await openOffice(t)
  accountSubscriptions.initSubscriptionService('test')
  t.after(() => accountSubscriptions.close())
  const wish = { agentName: worker.name, userIntent: 'When it is done', mode: 'once' }
  const order = { agent_id: 'mcp-agent', agent_name: worker.name, message: 'Plan the beds' }
  // Two ways in which nobody waits: the caller declines the reply, or its signal is already
  // aborted when the call begins. The local method is invoked directly because the signal is
  // passed to it as a third argument.
  for (const [more, gone] of [[{ wait_for_reply: false }], [{}, AbortSignal.abort()]] as const) {
    script('Plan the beds', ['Tulips on the left, asters on the right.'])
    await call('mcp-agent', 'subscription_create', wish)
    await localMethods.invokeLocalMethod('agent_message_teammate', { ...order, ...more }, gone)
    // A wish with mode `once` leaves the list when it has been met, so each round creates a new
    // one, and an empty list shows that the news went out.
    await until(() => accountSubscriptions.list().length === 0)
  }
})

test('who asks from a phone gets the news there, and who asks at the desktop here; each works where they asked', async (t) => {
  const { worker, openCli, accountSubscriptions, accounts, ...office } = await openOffice(t)
  const { tarvioEngine, orgChartOperations, deliveryStore } = office
  accountSubscriptions.initSubscriptionService('test')
  t.after(() => accountSubscriptions.close())
  const phone = { connector: 'telegram', accountId: 'default', threadKey: '7' } as const
  const root = accounts.getAccountTarvioRoot()
  const locateFile = () => join(root, EXTERNAL_BRIDGE_CONTEXT_FILE)
  new ExternalBridgeContext({ locateFile, now: Date.now }).writeExternalBridgeContext(phone)

  const orgs = ['Bakery', 'Garage'].map((name) => orgChartOperations.createOrg(name).id)
  // The prompt from the phone arrives while Bakery is active; then the desktop moves on to Garage.
  // The two callers must therefore end up in different organisations.
  tarvioEngine.setActiveOrgIdHint(orgs[0]!)
  tarvioEngine.noteCliPrompt('external:telegram:default:7')
  tarvioEngine.setActiveOrgIdHint(orgs[1]!)

  const wish = { agentName: worker.name, userIntent: 'When it is done', mode: 'once', threadKey: 'of somebody else' }
  // Round 0 answers outside and has to deliver to Bakery, round 1 answers at the desktop and has
  // to deliver to Garage, so `at` also picks the expected organisation.
  for (const [at, outside] of ['1', undefined].entries()) {
    const environment = { TARVIO_ANSWERS_OUTSIDE: outside, TARVIO_TARVIO_ROOT: root }
    const request = openCli('mcp-agent', environment)
    await request('tools/call', { name: 'subscription_create', arguments: wish })
    const delivery = { title: `Report ${at}`, summary: 'Rye: 12 loaves' }
    const { content } = await request('tools/call', { name: 'tarvio_publish_delivery', arguments: delivery })
    assert.equal(deliveryStore.getById(JSON.parse(content[0]!.text).id)?.orgId, orgs[at])
  }
  // The `threadKey` in the arguments is replaced in both rounds: by "7", the thread of the phone,
  // and by "main-chat" at the desktop.
  const threads = accountSubscriptions.list().map(({ threadKey }) => threadKey)
  assert.deepEqual(threads.sort(), ['7', 'main-chat'])
})
