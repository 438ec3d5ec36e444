/*
 * Checks the event buses through their public calls, with SQLite files in a temporary folder. Each
 * test opens its own set of buses, publishes events and compares what listeners heard, what the
 * calls returned or what is read back from the store. The account's name decides which file a new
 * bus uses, so changing it plays a change of user. Listeners run before a publishing call returns,
 * so no test has to wait.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { AgentBusEventContent } from '../../../window-bridge/agent-events.ts'
import { AgentEventBuses } from './agent-event-buses.ts'

function openBuses(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-events-'))
  const account = { name: 'ada' }
  const logged: string[] = []
  const clock = { time: 0 }
  const buses = new AgentEventBuses({
    // Read whenever a bus is made, so setting `account.name` moves the next bus, not the present
    // one, to another file.
    locateFile: () => join(folder, account.name, 'tarvio-events.db'),
    // Goes up by one with each event, so no two of a bus share a time and their order is certain.
    now: () => clock.time++,
    log: (line) => logged.push(line),
  })
  t.after(() => {
    buses.closeAgentEventBus()
    rmSync(folder, { recursive: true })
  })
  return { buses, account, folder, logged }
}

const mention: AgentBusEventContent = {
  type: 'channel.message',
  toAgentId: 'bruno',
  channelId: 'garden',
  channelName: 'Garden',
  messageId: '1',
  authorKind: 'user',
  authorDisplayName: 'User',
  parentMessageId: null,
  content: 'Hi @bruno',
}

test('an event reaches who listens to its type, then its agent, then its channel, before the publisher goes on', (t) => {
  const bus = openBuses(t).buses.getAgentEventBus()
  const heard: string[] = []
  const note = (listener: string) => () => void heard.push(listener)
  bus.subscribeChannel('garden', note('channel'))
  bus.subscribeDirect('bruno', note('agent'))
  bus.subscribe('channel.message', note('type'))
  const end = bus.subscribe('channel.message', note('ended'))
  end()
  assert.equal(bus.emitEvent('user', mention), true)
  assert.deepEqual(heard, ['type', 'agent', 'channel'])
  assert.equal(bus.emitEphemeral('user', { type: 'help.needed', description: 'Where is the spade?' }), false)
})

test('an agent finds what it sent and received, the newest first, and each sender keeps its latest thousand', (t) => {
  const bus = openBuses(t).buses.getAgentEventBus()
  bus.sendTo('carla', 'ada', { content: 'Early' })
  for (let index = 0; index < 1_498; index++)
    bus.emitEvent('ada', { type: 'task.completed', taskId: 't', result: `${index}` })
  bus.sendTo('ada', 'bruno', { content: 'Ready' })
  bus.emitEvent('ada', mention) // takes a place, and is not shown
  // Ready is insert 1 + 1,498 + 1 = 1,500, so it sets off a pruning that cuts ada's 1,499 rows to
  // 1,000. The mention then takes a row but is not shown, and Carla's message adds one: 1,001.
  assert.equal(bus.getHistory('ada', 5_000).length, 1_001)
  assert.partialDeepStrictEqual(bus.getHistory('ada', 3), [
    { type: 'direct.message', toAgentId: 'bruno', content: 'Ready' },
    { type: 'task.completed', result: '1497' },
  ])
  assert.partialDeepStrictEqual(bus.getHistory('ada', 5_000).at(-1), { fromAgentId: 'carla', content: 'Early' })
})

test('who began on one account publishes there, also after another has signed in', (t) => {
  const { buses, account } = openBuses(t)
  const begun = buses.getAgentEventBus()
  const heard: string[] = []
  begun.subscribe('task.completed', ({ result }) => heard.push(result))
  buses.closeAgentEventBus()
  account.name = 'bruno'
  // The closed bus has lost its listeners but still holds the path of ada's file, so this is
  // stored there and heard by nobody.
  begun.emitEvent('ada', { type: 'task.completed', taskId: 't', result: 'Late' })
  assert.deepEqual([heard, buses.getAgentEventBus().getRecent()], [[], []])
  begun.close()
  buses.closeAgentEventBus()
  account.name = 'ada'
  assert.partialDeepStrictEqual(buses.getAgentEventBus().getRecent(), [{ result: 'Late' }])
})

test('an event that cannot be stored still reaches its listeners', (t) => {
  const { buses, folder, logged } = openBuses(t)
  // A plain file stands where the database needs a folder, so storing fails.
  writeFileSync(join(folder, 'ada'), '')
  const bus = buses.getAgentEventBus()
  // False since nobody listens to this type, not because storing failed.
  assert.equal(bus.emitEvent('ada', { type: 'task.failed', taskId: 't', error: 'No spade' }), false)
  const heard: string[] = []
  bus.subscribeDirect('bruno', (event) => heard.push(event.fromAgentId))
  bus.sendTo('ada', 'bruno', { content: 'Hi' })
  assert.deepEqual(heard, ['ada'])
  assert.match(logged[0]!, /^\[agent-event-bus\] persist failed: ./)
})
