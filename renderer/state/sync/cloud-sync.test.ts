/*
 * Drives the real sync classes together, over real `fetch` calls to a local service that plays the
 * cloud worker. `createComputer` holds what survives a restart, and each `open` builds a new page
 * on top of it, so a test plays a restart by opening again. Changes made before `start` count as
 * made offline. The tests then compare three places: what the worker holds for a user, what was
 * asked of the main process, and what the computer has kept. `worker.disturb` and `service.on`
 * make the cloud fail in chosen spots.
 */
import assert from 'node:assert/strict'
import { after, afterEach, before, beforeEach, type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { CloudWorker } from '../../../test/fakes/cloud-worker.ts'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import type { AgentSyncRow, SyncMigrationState } from '../../../window-bridge/sync.ts'
import { createChannelStore } from '../../channels/channel-store.ts'
import { sessionJwt } from '../../sign-in/test-kit.ts'
import { openOverlay } from '../session/session-fixture.ts'
import { createThemeStore } from '../theme-store.ts'
import { CloudClient } from './cloud-client.ts'
import { CloudPull } from './cloud-pull.ts'
import { CloudRequests } from './cloud-requests.ts'
import { CloudSync } from './cloud-sync.ts'
import { FirstUpload } from './first-upload.ts'
import { ScheduledRuns } from './scheduled-runs.ts'
import { SettingsSync } from './settings-sync.ts'
import { WAITING_KEY } from './waiting-changes.ts'

/**
 * Expires in 2096, so the clock does not count as ahead unless a test passes its own `exp` to
 * `open`.
 */
const TOKEN = { exp: 4_000_000_000 }
let service: Awaited<ReturnType<typeof startOutside>>
let worker: CloudWorker

before(async () => {
  service = await startOutside()
})
after(() => service.stop())
// Only `setInterval` is held still, so nothing periodic mixes with the requests a test counts.
// `setTimeout` stays real, and a push that meets a 503 really waits between its tries.
beforeEach((t) => {
  ;(t as TestContext).mock.timers.enable({ apis: ['setInterval'] })
  ;(t as TestContext).mock.method(console, 'warn', () => {})
  // A new worker for each test, so no account carries rows over, while the service behind it is
  // started once for all.
  worker = new CloudWorker(service)
  service.calls.length = 0
})
afterEach(() => assert.deepEqual(service.unexpected, []))

/**
 * By default a row counts as changed just now. Tests that need an older one pass a small
 * `updated_at`.
 */
const agent = (id: string, changes: Partial<AgentSyncRow> = {}): AgentSyncRow => ({
  agent_id: id,
  name: id,
  role: null,
  system_prompt: null,
  model: null,
  permissions: null,
  config: null,
  created_at: 1,
  updated_at: Date.now(),
  deleted_at: null,
  ...changes,
})
const sent = (route: string) => service.calls.filter((call) => call.route === route)
const itemsSent = (route: string) => sent(route).map(({ body }) => (body as { items: object[] }).items.length)

/** What lies on its disk outlives its pages. */
function createComputer(userId = 'ada', deviceId = 'computer') {
  // Shared by all pages of this computer, including two that are open together. It stands apart
  // from the pages' own state, which is gone with them.
  const storage = new Map<string, string>()
  const lastSeen: Record<string, number> = {}
  // The number of messages per chat. The answers below make up that many, with ids such as
  // `long-0` to `long-198` for 199.
  const messages: Record<string, number> = {}
  const computer = {
    storage,
    lastSeen,
    messages,
    agents: [] as AgentSyncRow[],
    migration: null as SyncMigrationState | null,
    /** Starts its page; the sign-in comes with `start`. */
    open(claims: object = {}) {
      // The answer holds no `agent`, so the pull takes the combined row as the one that was
      // stored, unless a test answers differently.
      const overlay = openOverlay({ 'tarvio:set-ghost-mode': false, 'sync:apply-agent': { ok: true } })
      const { link, tarvio, store: sessions } = overlay
      // What the main process would answer. Writes go to `computer`, not to the page, so the next
      // page reads them.
      const answers: Record<string, (...args: never[]) => unknown> = {
        'sync:user-id': () => userId,
        'sync:device-id-get': () => ({ id: deviceId }),
        'sync:app-version': () => '1.0.0',
        'sync:migration-state-get': () => computer.migration,
        'sync:migration-state-set': (state: SyncMigrationState) => {
          computer.migration = state
          return { ok: true }
        },
        'sync:state-get-all-last-seen': () => lastSeen,
        'sync:state-set-last-seen': (kind: string, time: number) => {
          lastSeen[kind] = time
          return { ok: true }
        },
        'sync:get-all-agents-for-migration': () => computer.agents,
        'dori:list-agents': () => computer.agents.map(({ agent_id: id, name }) => ({ id, name })),
        'tarvio:chat-list-conversations': () =>
          Object.keys(messages).map((id) => ({ id, title: id, model: null, createdAt: 1, updatedAt: 1 })),
        'tarvio:chat-get-messages': (chat: string) =>
          Array.from({ length: messages[chat]! }, (_, at) => ({ id: `${chat}-${at}`, role: 'user', timestamp: 1 })),
      }
      for (const [channel, answer] of Object.entries(answers)) link.answer(channel, answer as never)

      let tokens = 0
      const openStorage = () => ({
        getItem: (key: string) => storage.get(key) ?? null,
        setItem: (key: string, value: string) => void storage.set(key, value),
      })
      const root = { classList: { toggle() {} }, style: { setProperty() {} } }
      const theme = createThemeStore({ storage: openStorage, root })
      // The slash at the end of the base address is deliberate: `CloudRequests` has to strip it,
      // or the paths would begin with two.
      const requests = new CloudRequests({
        getConfig: async () => ({ workerBaseUrl: `${service.base}/` }),
        getToken: async (sub) => {
          tokens++
          // `claims` come after the default and can replace `exp`. `sub` comes last, so the token
          // is always for the user who was asked for.
          return sessionJwt({ ...TOKEN, ...claims, sub })
        },
        fetch,
      })
      const client = new CloudClient(requests, openStorage)
      const channels = createChannelStore({ bridge: tarvio, cloud: client })
      // One client and one storage serve all parts, so a change from any store ends up in the same
      // waiting list.
      const common = { bridge: tarvio, client, requests, storage: openStorage, theme, sessions, channels }
      const settings = new SettingsSync(common)
      const pull = new CloudPull({ ...common, settings, agentsChanged() {} })
      const scheduledRuns = new ScheduledRuns({ ...common, pull })
      const sync = new CloudSync({ ...common, settings, pull, firstUpload: new FirstUpload(common), scheduledRuns })
      // Called when the page opens and not at `start`, because the offline tests rely on changes
      // being caught before anyone signs in.
      sync.follow()
      return { ...overlay, theme, client, channels, sync, tokens: () => tokens, start: () => sync.start(userId) }
    },
  }
  return computer
}

/**
 * The push has no answer to wait for, so one turn gives its listeners time to note the change.
 */
const pushed = async (page: ReturnType<ReturnType<typeof createComputer>['open']>, row: AgentSyncRow) => {
  page.link.push('sync:push-agent', { op: 'update', agent: row })
  await turn()
}

test('what was changed offline reaches the cloud after the next start, and is sent no more', async () => {
  const computer = createComputer()
  // Gets the first upload out of the way, so that what follows is sent because it waited and for
  // no other reason.
  await computer.open().start()
  const offline = computer.open() // without a session, as the sign-in service is out of reach
  await pushed(offline, agent('bob', { name: 'Bob' }))
  // Arrives later but carries an older time, so it must not replace Bob.
  await pushed(offline, agent('bob', { name: 'Older', updated_at: 1 }))
  offline.theme.getState().setThemeMode('light')
  await offline.client.flushAll()
  assert.equal(worker.of('ada').agents.size, 0)

  await computer.open().start()
  assert.equal(worker.of('ada').agents.get('bob')?.name, 'Bob')
  assert.equal(JSON.parse(worker.of('ada').settings!.settings).themeMode, 'light')
  service.calls.length = 0
  await computer.open().start()
  // A start with nothing waiting makes exactly one request per resource and a heartbeat. Any
  // further POST would mean that a change was sent twice.
  const resources = ['agents', 'chats', 'memories', 'settings', 'skills'].map((resource) => `GET sync/${resource}`)
  const routes = service.calls.map(({ route }) => route).sort()
  assert.deepEqual(routes, [...resources, 'POST sync/devices/heartbeat'])
})

test('an agent that the cloud refuses for good does not wait; one that it cannot take now does', async () => {
  const computer = createComputer()
  const page = computer.open()
  await page.start()
  // Read from the disk and not from the page, since this is what the next start would find.
  const waiting = () => JSON.parse(computer.storage.get(`${WAITING_KEY}:ada`)!).agents.length
  // 429 and 401 count as `failed`, so the agent stays in the list. 400 counts as `refused`, and it
  // is dropped. It is the same agent each time, hence 1 and not 2 after the second round.
  for (const [status, left] of [
    [429, 1],
    [401, 1],
    [400, 0],
  ]) {
    service.on('POST sync/agents', (_call, response) => void response.writeHead(status!).end())
    await pushed(page, agent('bob'))
    await page.client.flushAll()
    assert.equal(waiting(), left, `${status}`)
  }
})

test('many agents that have waited leave in parts, and one that the cloud refuses keeps no other away', async () => {
  const page = createComputer().open()
  for (let at = 0; at < 150; at++) page.link.push('sync:push-agent', { op: 'update', agent: agent(`${at}`) })
  // The closing quote keeps 70 to 79 out of it. The 400 hits the whole request that holds agent 7,
  // so the others in it have to get through without it: 149 arrive. None waits afterwards, as 400
  // is for good.
  worker.disturb = ({ body }) => (JSON.stringify(body ?? '').includes('"agent_id":"7"') ? 400 : undefined)
  await page.start()
  assert.deepEqual([worker.of('ada').agents.size, page.client.user?.waiting.agents.length], [149, 0])
})

test('where the page can store nothing, changes wait as long as it lives', async () => {
  const computer = createComputer()
  // Broken JSON, so the page has to begin with an empty list instead of failing.
  computer.storage.set(`${WAITING_KEY}:ada`, '{')
  const page = computer.open()
  await turn()
  // Replaced only after the page has read its storage. From here on the change lives in memory
  // alone and still has to reach the cloud.
  computer.storage.set = () => {
    throw new Error('full')
  }
  await pushed(page, agent('bob'))
  await page.start()
  assert.equal(worker.of('ada').agents.size, 1)
})

test("one user's data never leaves with the session of another", async () => {
  const computer = createComputer('ada')
  const page = computer.open()
  await pushed(page, agent('of-ada'))
  page.client.pushMessage({ id: '1', chatId: 'dm:x', senderKind: 'user', senderId: 'user', content: '', createdAt: 1 })
  // Ben signs in while an agent and a message of Ada's have not been sent.
  await page.sync.start('ben')
  await page.client.flushAll()
  // Even a direct call in Ada's name is turned down once Ben is signed in, so a late caller cannot
  // use his session.
  assert.equal(await page.client.sendRows('ada', 'agents', [agent('late')]), 'failed')
  assert.deepEqual([worker.of('ben').agents.size, worker.of('ben').messages.size], [0, 0])
})

test('a first upload that was cut short is completed by the next start, each message once', async () => {
  const computer = createComputer()
  // 250 messages in all, with a chat border at 199, which is no multiple of 100.
  Object.assign(computer.messages, { long: 199, short: 51 })
  computer.agents.push(agent('bob'))
  // Breaks off the part that holds message 150 with a status that may pass later.
  worker.disturb = ({ body }) => (JSON.stringify(body).includes('long-150') ? 429 : undefined)
  const page = computer.open()
  page.client.pushChat({ id: 'dm:bob', kind: 'dm' }) // in the first seconds
  await page.start()
  // The agents have not been uploaded after the messages failed, and the stored state says that
  // the upload is not finished.
  assert.deepEqual([worker.of('ada').agents.size, computer.migration?.migrated], [0, false])

  worker.disturb = () => undefined
  service.calls.length = 0
  await computer.open().start()
  const { messages, chats, agents } = worker.of('ada')
  // All 250 leave in this start. Parts run across the chat border, or they would be 100, 99 and
  // 51. The plain `sort` compares as text, which puts 100 before 50.
  assert.deepEqual(itemsSent('POST sync/messages').sort(), [100, 100, 50])
  assert.deepEqual([messages.size, chats.has('short'), agents.size, computer.migration?.migrated], [250, true, 1, true])
})

test('nothing is uploaded while nobody knows whether the cloud is empty', async () => {
  const computer = createComputer()
  computer.messages.long = 1
  // Without the list of chats nobody can tell an empty cloud from a full one. Uploading anyway
  // could mix old local data into an account in use.
  worker.disturb = ({ route }) => (route === 'GET sync/chats' ? 503 : undefined)
  const page = computer.open()
  page.client.pushChat({ id: 'dm:bob', kind: 'dm' })
  await page.start()
  await page.client.flushAll()
  assert.deepEqual([worker.of('ada').chats.size, computer.migration], [0, null])

  worker.disturb = () => undefined
  await createComputer().open().start() // has nothing
  // Now the cloud is known to hold something. The first computer then marks its upload as done
  // without sending its one message.
  worker.of('ada').chats.set('x', { chat_id: 'x', updated_at: 1 })
  await computer.open().start()
  assert.deepEqual([worker.of('ada').messages.size, computer.migration?.migrated], [0, true])
})

test('a large account is pulled to its end; what is no row is left out, and a page that fails is asked for again', async () => {
  const computer = createComputer()
  const { agents, skills, chats } = worker.of('ada')
  for (let at = 1; at <= 250; at++) agents.set(`${at}`, agent(`${at}`, { updated_at: at }) as never)
  // A number as the name fails the row check, so 249 of the 250 agents are usable.
  agents.set('7', { ...agents.get('7')!, name: 5 })
  const skill = { name: '', enabled: 1, updated_at: 5, deleted_at: null }
  skills.set('a', { ...skill, skill_id: 'a' }).set('b', { ...skill, skill_id: 'b', enabled: 0 })
  const channel = { chat_id: 'channel:1', title: 'News', created_at: 1, updated_at: 2, deleted_at: null }
  // `other` has neither prefix and reaches no store, yet its time 3 becomes the mark for chats.
  chats.set('1', channel).set('2', { ...channel, chat_id: 'other', updated_at: 3 })
  worker.disturb = ({ url }) => (url.includes('cursor=200') ? 503 : undefined)
  const page = computer.open()
  await page.start()
  // The first 200 agents came before the failure, less number 7: 199. They were applied, but
  // agents have no mark, as the pull did not reach its end.
  assert.deepEqual([page.sentOn('sync:apply-agent').length, computer.lastSeen], [199, { chats: 3, skills: 5 }])
  assert.deepEqual(page.store.getState().marketplaceInstalledNames, ['a'])
  assert.deepEqual(
    page.channels.getState().channels.map(({ name }) => name),
    ['News'],
  )

  worker.disturb = () => undefined
  const next = computer.open()
  await next.start()
  // The second start asks from 0 again and gets all 249 usable rows, not just the missing ones.
  // Only now does the mark become 250.
  assert.deepEqual([next.sentOn('sync:apply-agent').length, computer.lastSeen.agents], [249, 250])
  assert.ok(next.tokens() >= 7, 'a token for each request')
})

test('an agent that cannot be stored keeps no other away, and is asked for again', async () => {
  const computer = createComputer()
  for (const id of ['bob', 'eve']) worker.of('ada').agents.set(id, agent(id) as never)
  const page = computer.open()
  page.link.answer('sync:apply-agent', ((row: AgentSyncRow) => {
    if (row.agent_id === 'bob') throw new Error('The disk is full')
    return { ok: true }
  }) as never)
  await page.start()
  // Both were tried, although the first one failed. The mark stays unset even though Eve was
  // stored, so both come again at the next start.
  assert.deepEqual([page.sentOn('sync:apply-agent').length, computer.lastSeen], [2, {}])
})

test('an answer that is none ends the pull of its resource alone', async () => {
  worker.of('ada').skills.set('a', { skill_id: 'a', enabled: 1, updated_at: 5 })
  // Four ways to give no usable answer. The first is not JSON, the second is a redirect, which
  // `fetch` is told to reject, and the third has an object where the list should be. The fourth is
  // a proper page whose items hold no numeric time, so there is nothing to move the mark to.
  for (const [status, body] of [
    [200, '<html>'],
    [302, ''],
    [200, '{"ok":true,"items":{"0":{"updated_at":9}}}'],
    [200, '{"ok":true,"items":[null,{"updated_at":"9"}]}'],
  ] as const) {
    service.on('GET sync/agents', (_call, response) => {
      response.writeHead(status, { location: '/elsewhere' }).end(body)
    })
    const computer = createComputer()
    await computer.open().start()
    assert.deepEqual(computer.lastSeen, { skills: 5 }, body)
  }
})

test('what this computer has sent itself only brings its new time, and a deletion that waits is not undone', async () => {
  const computer = createComputer()
  const page = computer.open()
  await page.start()
  await pushed(page, agent('bob'))
  await pushed(page, agent('eve'))
  await page.client.flushAll()
  // Only the name differs while the time stays as sent. The row must still count as somebody
  // else's change, so the time alone does not decide.
  worker.of('ada').agents.set('eve', { ...worker.of('ada').agents.get('eve')!, name: 'Eve' })

  const offline = computer.open()
  await pushed(offline, agent('gone', { deleted_at: Date.now() }))
  // The cloud still has the agent alive while its deletion waits here. The pull must not bring it
  // back, hence no third entry below.
  worker.of('ada').agents.set('gone', agent('gone', { updated_at: 5 }) as never)
  const next = computer.open()
  await next.start()
  const applied = next.sentOn('sync:apply-agent').map(([row, wasSent]) => [(row as AgentSyncRow).agent_id, wasSent])
  assert.deepEqual(applied, [
    ['bob', true],
    ['eve', false],
  ])
  // The waiting deletion has reached the cloud in the same start.
  assert.ok(worker.of('ada').agents.get('gone')?.deleted_at)
})

test('of an agent that two computers change, each keeps what the other has done, offline or while both run', async () => {
  const computer = createComputer()
  const { agents } = worker.of('ada')
  const page = computer.open()
  await page.start()
  await pushed(page, agent('bob', { config: '{"goal":"Cook","schedule":""}' }))
  await page.client.flushAll()
  // Writes straight into the worker, as if a second computer had pushed, and leaves the fields
  // that are not named as they were.
  const elsewhere = (changes: Partial<AgentSyncRow>) =>
    agents.set('bob', { ...agents.get('bob')!, ...changes, updated_at: Date.now() })

  elsewhere({ config: '{"goal":"Cook","schedule":"0 9 * * *"}' })
  // The empty schedule here is merely what this page last knew, while the name is a real change.
  // Compared with the last common state, each side has changed one thing, even inside the `config`
  // text, so both survive.
  await pushed(page, agent('bob', { name: 'Bobby', config: '{"goal":"Cook","schedule":""}' }))
  await page.client.flushAll()
  const both = { name: 'Bobby', config: '{"goal":"Cook","schedule":"0 9 * * *"}' }
  assert.partialDeepStrictEqual([agents.get('bob'), page.sentOn('sync:apply-agent').at(-1)![0]], [both, both])

  const offline = computer.open()
  await pushed(offline, agent('bob', { ...both, role: 'Cooks' }))
  elsewhere({ name: 'Robert', model: 'm' })
  const next = computer.open()
  // The main process may store something other than what it was given, here its own model. The
  // pull notes that returned agent beside the combined one.
  const withOwnModel = (row: unknown) => ({ ok: true, agent: { ...(row as AgentSyncRow), model: 'own' } })
  next.link.answer('sync:apply-agent', withOwnModel)
  await next.start()
  const all = { ...both, name: 'Robert', model: 'm', role: 'Cooks' }
  assert.partialDeepStrictEqual([agents.get('bob'), next.sentOn('sync:apply-agent').at(-1)![0]], [all, all])

  elsewhere({ model: 'newer' })
  // `own` is what the main process had put there, so it is no choice of the user and must not
  // overwrite `newer`. The new name is one and goes out.
  await pushed(next, agent('bob', { ...all, name: 'Rob', model: 'own' }))
  await next.client.flushAll()
  assert.partialDeepStrictEqual(agents.get('bob'), { ...all, name: 'Rob', model: 'newer' })
})

test('each run of a schedule takes place on one of the computers, and nowhere twice', async () => {
  const [desk, laptop] = ['desk', 'laptop'].map((deviceId) => createComputer('ada', deviceId).open())
  const isFirst = async (page: typeof desk, slot: number) => {
    const { promise, resolve } = Promise.withResolvers<unknown>()
    // Set before the push, since the answer comes back as a call from the page to the main
    // process.
    page!.link.answer('sync:answer-run-due', (_agentId, _slot, isFirst) => resolve(isFirst))
    page!.link.push('sync:run-due', { agentId: 'bob', slot })
    return promise
  }
  await desk!.start()
  await laptop!.start()
  const slot = Date.now()
  assert.deepEqual([await isFirst(desk, slot), await isFirst(laptop, slot)], [true, false])
  desk!.link.push('sync:run-failed', { agentId: 'bob' })
  // Reporting the failure has no reply, so the test waits until the desk's claim in the cloud
  // reads 0. Before that the laptop could still be told no.
  while (worker.of('ada').messages.get('run:bob:desk')!.content !== '0') await turn()
  assert.equal(await isFirst(laptop, slot), true)
  // Both ask for the same new slot at once, and exactly one may get it. Which one does not matter,
  // so the answers are sorted.
  const atOnce = await Promise.all([desk, laptop].map((page) => isFirst(page, slot + 60_000)))
  assert.deepEqual(atOnce.sort(), [false, true])
  // The desk comes late with a slot that the laptop has already taken, and is told no.
  assert.deepEqual([await isFirst(laptop, slot + 120_000), await isFirst(desk, slot)], [true, false])
  const requests = service.calls.length
  for (let number = 0; number < 200; number++) desk!.link.push('sync:run-due', { agentId: `${number}`, slot })
  assert.equal(await isFirst(desk, slot + 180_000), true)
  // Two hundred agents due in the same slot must share requests instead of making at least one
  // each.
  assert.ok(service.calls.length - requests < 10, 'many agents begin at nine')
  worker.disturb = () => 503
  // With the cloud out of reach, the laptop is still told yes for the slot it took before: an
  // outage does not hold this run back.
  assert.equal(await isFirst(laptop, slot + 120_000), true)
})

test('settings from the cloud take the place of older ones, only where they make sense, and are not sent back', async () => {
  const computer = createComputer()
  // Mixes usable values with ones that cannot be taken: no list of tabs, and a chat mode that must
  // leave `chat` in place. The usable ones beside them still have to be applied.
  const extra = { tabs: null, assistantMode: 'agent', chatMode: 'build', ghostMode: true, preferredModel: 'm' }
  const settings = JSON.stringify({ themeMode: 'light', soundEnabled: 'no', isDark: true, extra })
  worker.of('ada').settings = { settings, updated_at: Date.now() }
  const page = computer.open()
  await page.start()
  await turn()
  const { tabs, assistantMode, chatMode, ghostMode, preferredModel } = page.store.getState()
  assert.deepEqual([tabs.length, assistantMode, chatMode, preferredModel], [1, 'agent', 'chat', 'm'])
  // Ghost mode is requested from the main process, which answers false here, and the store follows
  // that answer and not the cloud.
  assert.deepEqual([page.sentOn('tarvio:set-ghost-mode'), ghostMode], [[[true]], false]) // impossible here
  assert.partialDeepStrictEqual(page.theme.getState(), { themeMode: 'light', soundEnabled: true, isDark: false })
  await page.client.flushAll()
  // Compared as raw text, so even sending back a tidied form of the same settings would fail.
  assert.equal(worker.of('ada').settings?.settings, settings)

  const closedAtOnce = computer.open()
  await turn()
  closedAtOnce.theme.getState().setThemeMode('dark')
  // The page before was never started, so its choice reached the disk only. The next page has to
  // send it, and not let the older cloud settings win.
  const next = computer.open()
  await next.start()
  assert.equal(next.theme.getState().themeMode, 'dark')
  assert.equal(JSON.parse(worker.of('ada').settings!.settings).themeMode, 'dark')
})

test('a choice on one computer leaves what was chosen on the other, which has run all the time', async (t) => {
  let now = Date.now()
  // Moves on by 1 ms at each call, so no two changes carry the same time and the newer one is
  // always clear.
  t.mock.method(Date, 'now', () => ++now)
  const [desk, laptop] = [createComputer().open(), createComputer().open()]
  await desk.start()
  await laptop.start()
  // The two take turns without starting again, so neither page has the other's choice in its own
  // state. Each upload must still keep what the other has chosen.
  for (const [page, choose] of [
    [desk, () => desk.theme.getState().setThemeMode('light')],
    [laptop, () => laptop.theme.getState().setSoundEnabled(false)],
    [laptop, () => laptop.store.getState().setPermissionMode('plan')],
    [desk, () => desk.store.getState().setPreferredModel('m')],
  ] as const) {
    choose()
    await page.client.flushAll()
  }
  const extra = { permissionMode: 'plan', preferredModel: 'm' }
  const all = { themeMode: 'light', soundEnabled: false }
  assert.partialDeepStrictEqual(JSON.parse(worker.of('ada').settings!.settings), { ...all, extra })
  // The desk's upload carried the laptop's `plan` along, but its own page keeps `ask` while it
  // runs.
  assert.equal(desk.store.getState().permissionMode, 'ask', 'nothing changes under the hands of who works there')

  laptop.theme.getState().setExpandedUI(true) // offline
  desk.theme.getState().setThemeMode('system')
  for (const page of [desk, laptop]) await page.client.flushAll()
  const both = { themeMode: 'system', expandedUI: true }
  assert.partialDeepStrictEqual(JSON.parse(worker.of('ada').settings!.settings), both)
})

test('what the user chooses follows what came from the cloud, also where the clock is behind', async () => {
  const computer = createComputer()
  // One minute ahead of this computer. Stamped with the plain local time, the next choice would
  // look older than what it replaces.
  const updatedAt = Date.now() + 60_000
  worker.of('ada').settings = { settings: '{}', updated_at: updatedAt }
  await computer.open().start()
  const page = computer.open()
  await turn()
  page.theme.getState().setSoundEnabled(false)
  assert.ok(page.client.user!.waiting.settings!.updated_at > updatedAt)
})

test('an agent that is changed where the clock is behind is sent with the true time', async () => {
  // Token times are whole seconds, so the time is rounded up to one. A token issued a minute from
  // now shows that this clock is at least that far behind.
  const trueTime = Math.ceil(Date.now() / 1_000) * 1_000 + 60_000
  const page = createComputer().open({ iat: trueTime / 1_000 })
  await page.start()
  await pushed(page, agent('bob'))
  await page.client.flushAll()
  const [row] = (sent('POST sync/agents')[0]!.body as { items: AgentSyncRow[] }).items
  assert.ok(row!.updated_at >= trueTime)
})

test('what others have changed counts as newer than an earlier change here, also where the clock is ahead', async () => {
  const trueTime = Date.now() - 3_600_000
  const items = [agent('bob', { updated_at: trueTime })]
  service.on('GET sync/agents', json({ ok: true, items, cursor: null }))
  // A fresh token that seems to have expired an hour ago gives a lag of about -3600000 ms.
  const page = createComputer().open({ exp: trueTime / 1_000 })
  await page.start()
  const [row] = page.sentOn('sync:apply-agent')[0] as [AgentSyncRow]
  // The hour is added to the row's time, which brings it to about now on this clock, later than a
  // change made here some minutes ago.
  assert.ok(row.updated_at >= trueTime + 3_600_000)
})

test('a skill goes to the cloud without its text', async () => {
  const page = createComputer().open()
  await page.start()
  const item = { id: 'i', installName: 'plan', name: 'Plan', source: 'github', bundledSkillMd: 'SECRET', tags: [] }
  page.client.pushSkill(item as never, true)
  await page.client.flushAll()
  const { plan } = Object.fromEntries(worker.of('ada').skills)
  assert.partialDeepStrictEqual(plan, { source: 'github', enabled: 1, deleted_at: null })
  // Searches the whole row as text, so the skill's text may not turn up under another field
  // either.
  assert.ok(!JSON.stringify(plan).includes('SECRET'))
  page.client.pushSkill(item as never, false)
  await page.client.flushAll()
  // Removing a skill leaves its row in the cloud with a time of deletion, so other computers can
  // learn of it.
  assert.ok(worker.of('ada').skills.get('plan')?.deleted_at)
})
