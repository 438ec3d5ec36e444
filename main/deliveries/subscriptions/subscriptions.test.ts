import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { Result } from '../../../window-bridge/result.ts'
import type { SubscriptionMode } from '../../../window-bridge/subscriptions.ts'
import { readOrCreateDaemonControlToken } from '../../messaging/daemon-control-token.ts'
import { DeliveryStore } from '../delivery-store.ts'
import { AccountSubscriptions } from './account-subscriptions.ts'
import { buildFallbackNotification, createReviewer, unfinishedTitle } from './notification-texts.ts'
import { createNotifyTools } from './notify-tools.ts'
import { createDaemonPusher, type PushRequest } from './pushers.ts'
import { SubscriptionService } from './subscription-service.ts'
import { SubscriptionStore } from './subscription-store.ts'
import { createSubscriptionTools } from './subscription-tools.ts'

const HOUR_MS = 3_600_000
const PHONE = { connector: 'telegram' as const, accountId: 'bot', threadKey: '7' }
const news = { id: 'd1', agentId: 'ann', title: 'Week 12', body: 'All is well', content: 'Week 12\nAll is well' }
/**
 * The timestamp 0 does no harm in dispatch, which does not look at it; only the catch-up does, and
 * tests of that set their own.
 */
const delivery = (changes: Partial<DeliveryRecord> = {}) =>
  ({ ...news, sender: 'agent', timestamp: 0, ...changes }) as DeliveryRecord

function createFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-subscriptions-'))
  t.after(() => rmSync(folder, { recursive: true }))
  return folder
}

/** A phone that can be out of reach, and a model that says what it is told to. */
function openService(t: TestContext, folder = createFolder(t), startedAt = 10 * HOUR_MS) {
  // Read anew at each call, so a test can change the answer or cut off the phone between two
  // steps.
  const world = { now: startedAt, answer: 'Ann says all is well.' as string | Promise<string>, isReached: true }
  // Each reading moves the clock by a millisecond, so that whatever is stamped later has a later
  // time, without any waiting.
  const now = () => world.now++
  const sent: string[] = []
  const logged: string[] = []
  const common = { now, log: (line: string) => logged.push(line) }
  const store = new SubscriptionStore({ ...common, path: join(folder, 'subscriptions.db') })
  const push = async ({ text }: PushRequest): Promise<Result> => {
    if (!world.isReached) return { ok: false, error: 'no phone' }
    sent.push(text)
    return { ok: true }
  }
  // The real reviewer around a false model: trimming and the recognition of SKIP are tested along
  // with the service.
  const review = createReviewer(async () => world.answer)
  const getAgentName = () => 'Ann'
  const service = new SubscriptionService({ ...common, store, review, getAgentName, pusherFor: () => push })
  t.after(() => service.close())
  const subscribe = (mode: SubscriptionMode) => service.create({ ...PHONE, agentId: 'ann', userIntent: 'news', mode })
  return { world, sent, logged, store, service, subscribe }
}

/**
 * Longer than the 220 characters of a fallback text, so that it has to be cut.
 */
const LONG = 'x'.repeat(300)
/**
 * A function, so that the rejection arises within the test that handles it. A promise rejected
 * while the table is built would count as unhandled.
 */
const fail = () => Promise.reject(new Error('no key'))
/**
 * A row without text expects that nothing is sent; one without body uses the body of news.
 */
const told: [
  rule: string,
  mode: SubscriptionMode,
  answer: () => string | Promise<string>,
  text?: string,
  body?: string,
][] = [
  ['the words of the model are sent', 'always', () => ' Done! ', 'Done!'],
  ['what is not important is not told', 'when_important', () => 'Skip.'],
  ['nor is the reason for that', 'when_important', () => '**SKIP** – the price has not changed.'],
  ['a sentence may begin with that word', 'when_important', () => 'Skipping works.', 'Skipping works.'],
  ['whoever wants everything is told in any case', 'always', () => 'SKIP', 'Ann finished: All is well'],
  ['without a model its words are the agent’s', 'always', fail, `Ann finished: ${'x'.repeat(219)}…`, LONG],
  [
    'a mere notice is told as such',
    'once',
    fail,
    'Ann finished, but did not have a new update to send.',
    'no publishable summary',
  ],
  ['whether it is important, only a model can say', 'when_important', fail],
]
for (const [rule, mode, answer, text, body = news.body] of told) {
  test(rule, async (t) => {
    const { world, sent, service, subscribe, store } = openService(t)
    const { id } = subscribe(mode)
    world.answer = answer()
    await service.dispatch(delivery({ body }))
    assert.deepEqual(sent, text ? [text] : [])
    const { active, firesCount } = store.get(id)!
    // A skipped delivery touches the subscription but does not count as a fire, so firesCount
    // equals the number of texts sent. The only "once" in the table is told, and is therefore
    // inactive afterwards.
    assert.deepEqual([active, firesCount], [mode !== 'once', sent.length])
  })
}

test('without a model, a failure is no finished work either', () => {
  const title = unfinishedTitle('Ann')
  const failure = delivery({ title, body: 'No credit.', content: `${title}\nNo credit.` })
  // The title is known as that of a failure, so the content is used without "finished", its line
  // break turned into a space.
  assert.equal(buildFallbackNotification(failure, 'Ann'), 'Ann could not finish its work. No credit.')
  assert.match(buildFallbackNotification(delivery({ reviewState: 'rejected' }), 'Ann'), /^A reviewer has sent back/)
})

test('who waits for finished work hears of it also after a reviewer has sent it back', async (t) => {
  const { sent, service, subscribe } = openService(t)
  subscribe('once')
  // The rejected work is told but leaves the "once" active, the first approval is told and ends
  // it, and the second finds nobody: two texts for three deliveries.
  for (const reviewState of ['rejected', 'approved', 'approved'] as const) {
    await service.dispatch(delivery({ reviewState }))
  }
  assert.equal(sent.length, 2)
})

test('a wish that was repeated is told once for each piece of work, also after a restart', async (t) => {
  const folder = createFolder(t)
  const { sent, service, subscribe, world } = openService(t, folder)
  for (const mode of ['once', 'once', 'always', 'always'] as const) subscribe(mode)
  const counts: number[] = []
  // Later than the creation of all four wishes and within six hours of the restart, so that only
  // lastFiredAt can keep it from being told again.
  const work = delivery({ timestamp: world.now })
  for (let piece = 1; piece <= 3; piece++) {
    await service.dispatch(work)
    counts.push(sent.length, service.list().length)
  }
  // Pairs of texts sent and wishes left. Piece 1 is told through the older "once", which ends: 1
  // and 3. Piece 2 uses up the other "once": 2 and 2. Piece 3 is told through the older "always",
  // and both of these stay: 3 and 2. The wishes passed over are only touched.
  assert.deepEqual(counts, [1, 3, 2, 2, 3, 2])
  const restarted = openService(t, folder, 11 * HOUR_MS)
  // The "always" that was passed over was touched as well; without that it would find this work
  // missed and tell it now.
  assert.equal(
    restarted.service.replayMissedDeliveries(() => [work]),
    0,
  )
})

test('who cannot be reached is told later, once, and not after the wish has ended', async (t) => {
  // Only setTimeout is replaced, so the setImmediate behind nextTurn still runs.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { world, sent, service, subscribe, store } = openService(t)
  const wait = async (ms: number) => {
    t.mock.timers.tick(ms)
    // The timer only starts the push; this turn lets it finish and plan the next attempt before
    // the test looks.
    await nextTurn()
  }
  // Another thread, because a second wish for the same one would merely be touched and would have
  // no retry of its own to cancel.
  const elsewhere = { ...PHONE, threadKey: 'elsewhere', agentId: 'ann', userIntent: 'news' }
  const [first, second] = [subscribe('once'), service.create({ ...elsewhere, mode: 'always' })]
  world.isReached = false
  await service.dispatch(delivery())
  // The first retry, due after 5 s, fails too, so the next one is planned 30 s later.
  await wait(5_000)
  assert.partialDeepStrictEqual(store.get(first.id), { active: true, lastError: 'no phone' })
  // Its retry is still planned, but finds the subscription inactive when it runs and sends
  // nothing.
  service.cancel(second.id)
  world.isReached = true
  // One millisecond short of the 30 s: the phone is back, but nothing is sent before the retry is
  // due.
  await wait(29_999)
  assert.deepEqual(sent, [])
  await wait(1)
  // Longer than the longest delay of five minutes, so a retry left over by mistake would show up
  // as a second text.
  await wait(HOUR_MS)
  assert.equal(sent.length, 1)
  assert.partialDeepStrictEqual(store.get(first.id), { active: false, firesCount: 1 })
  assert.equal(store.get(first.id)!.lastError, undefined)
})

test('when the account changes, what waits for a model is told to nobody', async (t) => {
  const { world, sent, service, subscribe } = openService(t)
  subscribe('always')
  // Replaced at once by the resolve function, as the body of a Promise runs immediately.
  let answer = (_text: string) => {}
  world.answer = new Promise<string>((resolve) => {
    answer = resolve
  })
  const dispatched = service.dispatch(delivery())
  // Closes while the dispatch waits for the model. Only then does the answer come, and the service
  // has to drop it.
  service.close()
  answer('Too late')
  await dispatched
  assert.deepEqual(sent, [])
})

/**
 * Seen from a start at hour 20 with a window of six hours: hour 18 is inside, 13 is before 14 and
 * too old, and 21 is after the start, where dispatch is in charge. The wish dates from hour 10, so
 * its creation rules out none of these.
 */
const missed: [rule: string, record: Partial<DeliveryRecord>, count: 0 | 1][] = [
  ['work of the last hours is told after a start', { timestamp: 18 * HOUR_MS }, 1],
  ['older work is not', { timestamp: 13 * HOUR_MS }, 0],
  ['nor is what the user has written', { timestamp: 18 * HOUR_MS, sender: 'user' }, 0],
  ['nor what waits for review', { timestamp: 18 * HOUR_MS, reviewState: 'pending' }, 0],
  ['nor what is told while the app is running', { timestamp: 21 * HOUR_MS }, 0],
  ['nor what the app has told of other work', { timestamp: 18 * HOUR_MS, isNotice: true }, 0],
  [
    'reviewed work counts from its last review',
    { timestamp: 13 * HOUR_MS, reviewChain: [{ ts: 18 * HOUR_MS } as never], reviewState: 'approved' },
    1,
  ],
]
for (const [rule, record, count] of missed) {
  test(rule, async (t) => {
    const folder = createFolder(t)
    // An earlier run of the app that leaves its subscription in the shared folder.
    openService(t, folder).subscribe('always')
    const { sent, service } = openService(t, folder, 20 * HOUR_MS)
    const replay = () => service.replayMissedDeliveries(() => [delivery(record)])
    assert.equal(replay(), count)
    // The replay answers with its count before anything is sent, so the sending needs a turn to
    // finish.
    await nextTurn()
    // The second replay finds nothing: telling the work has moved lastFiredAt past it.
    assert.deepEqual([sent.length, replay()], [count, 0])
  })
}

test('the daemon has to say that it has taken a notification', async (t) => {
  // In the order of the requests: the server picks its answer by how many have come so far. A
  // redirect that was followed would use up an answer and shift the rest.
  const answers: [error: string | null, answer: (response: ServerResponse) => void][] = [
    [null, (response) => response.end('{"ok":true}')],
    ['http_401', (response) => response.writeHead(401).end()],
    ['http_302', (response) => response.writeHead(302, { location: '/elsewhere' }).end()],
    ['unknown', (response) => response.end('<html>')],
    ['unknown', (response) => response.end('{"ok":"yes"}')],
    ['no such thread', (response) => response.end('{"ok":false,"error":"no such thread"}')],
    ['fetch failed', (response) => response.destroy()],
  ]
  const keys: unknown[] = []
  const server = createServer((request, response) => {
    keys.push(request.headers.authorization)
    answers[keys.length - 1]![1](response)
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  t.after(() => server.close())
  const folder = createFolder(t)
  const token = readOrCreateDaemonControlToken(join(folder, 'account'))
  assert.match(token, /^[0-9a-f]{64}$/)
  assert.equal(readOrCreateDaemonControlToken(join(folder, 'account')), token)
  assert.equal(statSync(join(folder, 'account', 'daemon-control-token')).mode & 0o777, 0o600)

  const push = createDaemonPusher({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, token })
  // One after another, as requests running side by side could take each other's answers.
  for (const [error] of answers) {
    const answer = await push({ ...PHONE, text: 'x', agentId: 'ann', agentName: 'Ann' })
    assert.deepEqual(answer, error ? { ok: false, error } : { ok: true })
  }
  // A set, so it holds a single entry only if each request carried the same header.
  assert.deepEqual(new Set(keys), new Set([`Bearer ${token}`]))
})

test('the user asks for news by the name of an agent, and gets them where the wish was spoken', async (t) => {
  // Two agents share a name but not an orgId, and the one from 'second' comes first, so taking the
  // first match would pick the wrong one.
  const { subscriptions, folder, pushed } = openAccount(t, [
    { id: 'far', name: 'Research', orgId: 'second' },
    { id: 'near', name: 'Research', orgId: 'default-org' },
    { id: 'lab', name: 'Research Lab', orgId: 'default-org' },
  ])
  const chat = createNotifyTools(subscriptions)
  const tools = createSubscriptionTools({ accountSubscriptions: subscriptions, getExternalContext: () => null })
  const ask = (args: object, externalContext: object | null = null) =>
    chat.notify_me_when_agent_finishes({ ...args }, { externalContext } as never)
  const wish = { userIntent: 'news', mode: 'once' }
  // Asked before initSubscriptionService on purpose: the answer is an error that the chat can pass
  // on, not an exception.
  assert.deepEqual(await ask(wish), { ok: false, error: 'Subscription service is not ready.' })
  subscriptions.initSubscriptionService('test')
  t.after(() => subscriptions.close())

  const refusals: [args: object, error: string][] = [
    [{ agentName: ' ' }, 'agentName is required.'],
    [{ agentName: 'lab', mode: 'once' }, 'userIntent is required.'],
    [{ ...wish, agentName: 'lab', mode: 'Once' }, 'mode must be one of: once, always, when_important.'],
    [{ ...wish, agentName: 'Res' }, 'Multiple agents match "Res": Research, Research Lab, Research. Be more specific.'],
    [{ ...wish, agentName: 'Bob' }, 'No agent found matching "Bob".'],
  ]
  for (const [args, error] of refusals) assert.deepEqual(await ask(args), { ok: false, error })

  // The full name in another case is enough: neither "Research Lab" nor the namesake in 'second'
  // makes it ambiguous. That 'near' was chosen is checked below.
  assert.partialDeepStrictEqual(await ask({ ...wish, agentName: 'research' }, PHONE), { agentName: 'Research' })
  assert.partialDeepStrictEqual(tools.subscriptionCreateTool({ agent_name: 'lab', user_intent: 'x', mode: 'always' }), {
    ok: true,
    agentName: 'Research Lab',
  })
  // The newest comes first, so the lab, asked for last, leads even if both were made in the same
  // millisecond.
  const [lab, research] = subscriptions.list()
  assert.partialDeepStrictEqual(research, { ...PHONE, agentId: 'near' })
  assert.partialDeepStrictEqual(lab, { agentId: 'lab', connector: 'desktop', threadKey: 'main-chat' })
  // A name that fits no agent gives an empty list, not the list of all.
  assert.deepEqual((await chat.list_subscriptions({ agentName: 'Bob' })).subscriptions, [])

  await subscriptions.service!.dispatch(delivery({ agentId: 'lab' }))
  assert.deepEqual(pushed, ['tarvio:agent-activity', 'tarvio:main-chat-system-message'])
  // The pusher hands over no title, so the one in the file stems from the content. Both parts are
  // matched within one line, that is, in one record.
  assert.match(readFileSync(join(folder, 'deliveries.jsonl'), 'utf8'), /"title":"News from the lab".*"isNotice":true/)

  assert.deepEqual(tools.subscriptionCancelTool(lab!.id), { ok: true, cancelledCount: 1 })
  // The second cancel changes no row any more and therefore reports a count of 0.
  assert.deepEqual(tools.subscriptionCancelTool(lab!.id), { ok: false, cancelledCount: 0 })
  assert.partialDeepStrictEqual(tools.subscriptionCancelTool({ agent_name: 'Bob' }), {
    error: 'No agent matching "Bob".',
  })
  assert.partialDeepStrictEqual(await chat.cancel_subscription({}), { error: 'Provide subscriptionId or agentName.' })
  assert.partialDeepStrictEqual(await chat.cancel_subscription({ agentName: 'Research' }), { cancelledCount: 1 })
  assert.deepEqual(subscriptions.list(), [])
})

test('who asks from a phone waits two minutes for an agent, and is told later of what takes longer', async (t) => {
  const { subscriptions } = openAccount(t, [])
  subscriptions.initSubscriptionService('test')
  t.after(() => subscriptions.close())
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const wait = (answer: Promise<string>, externalContext?: typeof PHONE) =>
    subscriptions.waitForAgent(answer, {
      agentId: 'ann',
      task: 'Write to Leo',
      ...(externalContext && { externalContext }),
    })
  const { promise, resolve } = Promise.withResolvers<string>()
  // All three start before the clock moves: one is finished already, one comes from a phone and
  // stays open, and one stays open without a phone.
  const answers = [wait(Promise.resolve('Done'), PHONE), wait(promise, PHONE), wait(promise)]
  t.mock.timers.tick(120_000)
  // The third is left out because it has no limit of two minutes; awaiting it here would hang
  // until resolve is called below.
  assert.deepEqual(await Promise.all(answers.slice(0, 2)), ['Done', null])
  // Exactly one wish may exist, that of the phone which waited in vain; its intent is the task
  // itself.
  const [news, ...others] = subscriptions.list()
  assert.partialDeepStrictEqual([news, others], [{ ...PHONE, agentId: 'ann', userIntent: 'Write to Leo' }, []])
  resolve('Late')
  assert.equal(await answers[2], 'Late')
})

test('a file from before failures were recorded keeps its subscriptions', (t) => {
  const folder = createFolder(t)
  // Builds the table without last_error and last_error_at, and closes the file before the store
  // opens it.
  const db = new DatabaseSync(join(folder, 'subscriptions.db'))
  db.exec(`CREATE TABLE subscriptions (id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, user_intent TEXT NOT NULL,
    mode TEXT NOT NULL, connector TEXT NOT NULL, account_id TEXT NOT NULL, thread_key TEXT NOT NULL,
    source_message_id TEXT, created_at INTEGER NOT NULL, fires_count INTEGER NOT NULL DEFAULT 0,
    last_fired_at INTEGER, active INTEGER NOT NULL DEFAULT 1);
    INSERT INTO subscriptions (id, agent_id, user_intent, mode, connector, account_id, thread_key, created_at)
    VALUES ('s', 'ann', 'news', 'always', 'slack', 'a', 't', 1)`)
  db.close()
  const { store } = openService(t, folder)
  store.recordFailure('s', 'y'.repeat(600))
  // Shows that the row has survived, that the added column can be written, and that 600 characters
  // are cut to 500.
  assert.equal(store.listActive()[0]?.lastError?.length, 500)
})

function openAccount(t: TestContext, agents: { id: string; name: string; orgId: string }[]) {
  const folder = createFolder(t)
  const pushed: string[] = []
  const common = { now: Date.now, log: () => {} }
  const subscriptions = new AccountSubscriptions({
    ...common,
    deliveryStore: new DeliveryStore({
      ...common,
      locateFile: () => join(folder, 'deliveries.jsonl'),
      locateWork: () => null,
    }),
    locateUserData: (...segments) => join(folder, ...segments),
    agentManager: () => ({
      ownsRuns: true,
      whenLoaded: async () => {},
      listAgentsLite: () => agents,
      // The listed agent itself serves as its config, so name and orgId are there but no colour.
      getAgentConfig: (id) => agents.find((agent) => agent.id === id) as never,
    }),
    askModel: async () => 'News from the lab',
    // No organisation is active here; with that, the tests expect the agent of 'default-org' to be
    // preferred.
    getActiveOrgId: () => null,
    broadcastToWindows: ((channel: string) => void pushed.push(channel)) as PushToPages,
  })
  return { subscriptions, folder, pushed }
}
