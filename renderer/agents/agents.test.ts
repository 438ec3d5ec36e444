/*
 * Checks the rules behind the agents list: how ages and health are worded, which department an
 * agent belongs to, and what filtering, paging, running and reading do to the list. The pure
 * functions are fed tables of input and expected output. The stateful tests each open a list of
 * their own through openList, with a fake bridge and the fixed clock NOW, so none depends on
 * another. The last test builds a whole page to check the prompt that goes to the chat.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { DepartmentView } from '../org/chart-view.ts'
import { agentHealth, creatorLabel, restReason } from './agent-health.ts'
import { createAgentsPage } from './agents-page.ts'
import { createAgentList } from './list/agent-list.ts'
import { findDepartments, makeFolders, matchingAgents, pageOf } from './list/agent-list-view.ts'
import { getAgentProviderLabel } from './provider/agent-provider.ts'
import { formatAgeSince, formatDuration, timeAgo } from './run-times.ts'

const NOW = Date.UTC(2027, 0, 10)
const MINUTE = 60_000
const HOUR = 60 * MINUTE

/**
 * Rounding is to the nearest unit: 89 minutes give 1 hour and 90 give 2. The two forms change unit
 * at different points, so 23 h 40 min is "24h" in short but "1 day" in full, and 45 days stay days
 * only in short. A time in the future counts as now.
 */
const ages = [
  { age: 20_000, short: 'now', long: 'Just now' },
  { age: 45_000, short: '1m', long: '1 min' },
  { age: 89 * MINUTE, short: '1h', long: '1 hr' },
  { age: 90 * MINUTE, short: '2h', long: '2 hr' },
  { age: 23 * HOUR + 40 * MINUTE, short: '24h', long: '1 day' },
  { age: 45 * 24 * HOUR, short: '45d', long: '2 mo' },
  { age: -HOUR, short: 'now', long: 'Just now' },
]

test('an age is told in the unit that fits it', () => {
  for (const { age, short, long } of ages) {
    assert.deepEqual([timeAgo(NOW - age, NOW), formatAgeSince(NOW - age, NOW)], [short, long])
  }
  // Unlike an age, a duration of 20 seconds is rounded up to a minute, while zero and negative
  // ones give a dash. 125 minutes split into 2 h and 5 min.
  const durations = [20_000, HOUR, 125 * MINUTE, 0, -5].map(formatDuration)
  assert.deepEqual(durations, ['1m', '1h', '2h 5m', '—', '—'])
})

/**
 * Fills in the few fields that the functions read, and the cast hides that the rest is absent. A
 * test names only what matters to it.
 */
const agent = (fields: object) =>
  ({ id: 'a', name: 'Ann', model: '', triggers: [], ...fields }) as unknown as AgentStatusRow

/**
 * The rows fix which field wins. A queued run outranks a failed last one, unless the agent is
 * paused, which makes it blocked. A completed run keeps even a paused agent healthy for less than
 * 24 hours; at exactly 24 hours it is idle.
 */
const states = [
  { is: 'active', runState: 'queued', lastRunStatus: 'failed' },
  { is: 'blocked', runState: 'waiting', lastRunStatus: 'blocked' },
  { is: 'blocked', status: 'paused', runState: 'queued', lastRunStatus: 'failed' },
  { is: 'never', runState: 'waiting' },
  { is: 'healthy', status: 'paused', lastRunStatus: 'completed', lastRunFinishedAt: NOW - 24 * HOUR + MINUTE },
  { is: 'idle', lastRunStatus: 'completed', lastRunFinishedAt: NOW - 24 * HOUR },
]

test('the last run says how an agent is doing', () => {
  for (const { is, ...fields } of states) assert.equal(agentHealth(agent(fields), NOW), is)
})

test('an agent that rests after failures does not blame a limit that it has not', () => {
  // Both agents have used 90,000 tokens of a budget of 50,000 and differ only in the adapter. Just
  // the first is told that it goes on tomorrow; for the second the budget must not be named as the
  // cause.
  const reasonOf = (adapterType: string) =>
    restReason(agent({ status: 'paused', tokensToday: 90_000, tokenBudget: 50_000, adapterType }))
  assert.match(reasonOf('openai_inprocess')!, /goes on tomorrow/)
  assert.match(reasonOf('claude_local')!, /after several failures/)
})

test('an agent is labelled with who made it and whose model it runs on', () => {
  const makers = [
    { spawnedBy: 'orb' },
    { spawnedByName: 'Imported from x' },
    { spawnedByName: 'x' },
    { spawnedByName: 'Tarvio' },
    {},
  ]
  // In the order of makers. A bare name gets the "Imported from" prefix, one that already has it
  // does not get it twice, and the name Tarvio is not taken for an import.
  const created = ['Created by Tarvio', 'Imported from x', 'Imported from x', 'Created by you', 'Created by you']
  assert.deepEqual(
    makers.map((maker) => creatorLabel(agent(maker))),
    created,
  )
  const models = {
    '': 'Claude',
    'gpt-oss:20b-cloud': 'ChatGPT',
    'o3-mini': 'ChatGPT',
    'qwen3.5:cloud': 'qwen3.5:cloud',
  }
  for (const [model, label] of Object.entries(models)) assert.equal(getAgentProviderLabel(agent({ model })), label)
  assert.equal(getAgentProviderLabel({ model: 'tarvio-y4' }), 'Tarvio Y4 (legacy)')
})

// ---- the list

const people = Array.from({ length: 11 }, (_, index) => agent({ id: `${index}`, name: `Agent ${index}` }))
const department = (id: string, name: string, agentIds: string[]) =>
  ({ id, name, agentIds }) as unknown as DepartmentView
/**
 * The padded name in the second entry checks that spaces around it do not matter to the label or
 * the filter.
 */
const departments = [
  department('general', 'General', ['0']),
  department('x', ' Unassigned ', []),
  department('ops', 'Ops', ['1', '2']),
]
const departmentOf = findDepartments(departments)

test('who leads a department or more is at home there', () => {
  // Agent 1 is listed in Ops but manages lab, and managing wins. Agents 5 and 6 get their place
  // only from the second list, and 7, who is in neither, has none.
  const led = (id: string, managerId: string) => ({ ...department(id, id, []), managerId })
  const placeOf = findDepartments([...departments, led('lab', '1')], [led('company', '5'), led('division', '6')])
  assert.deepEqual(
    ['1', '2', '5', '6', '7'].map((id) => placeOf.get(id)?.name),
    ['lab', 'Ops', 'company', 'division', undefined],
  )
})

/**
 * A list on a fake bridge. A run stays pending until its end is called, which rejects it, so a
 * test decides when it fails. The returned tellRead looks up the callback late: before
 * followReadStates has subscribed, it reaches only the empty function.
 */
function openList() {
  const runs: { end: () => void }[] = []
  let tellRead = (_change: { agentId: string; deliveryIds: string[] }) => {}
  const useList = createAgentList({
    bridge: {
      executeAgent: () => new Promise((_resolve, reject) => runs.push({ end: () => reject(new Error('gone')) })),
      listDeliveries: async () => [{ id: 'd1' }, { id: 'd2', read: true, readAt: 5 }] as never,
      onDeliveryReadStateChanged: (callback) => {
        tellRead = callback
        return () => {}
      },
    },
    refreshAgents: async () => {},
    now: () => NOW,
  })
  // The same two steps by which the page gets its rows: filter first, then cut out one page.
  const shown = () => pageOf(matchingAgents(people, departmentOf, useList.getState()), useList.getState())
  return { list: useList, shown, runs, tellRead: (ids: string[]) => tellRead({ agentId: '1', deliveryIds: ids }) }
}

test('folders hold the agents of a department, and those that nobody placed', () => {
  const folders = makeFolders(people, departments, departmentOf)
  const told = folders.map(({ label, filter, agents }) => `${label} ${filter} ${agents.length}`)
  assert.deepEqual(told, ['All agents all 11', 'Unassigned unassigned 1', 'Unassigned unassigned 0', 'Ops ops 2'])
  const { list, shown } = openList()
  list.getState().chooseFolder('unassigned')
  // All 11 but the two of Ops: agent 0 of General and 3 to 10, who are in no department.
  assert.equal(shown().rows.length, 9)
  // A second press on the chosen folder lifts the filter; 10 of the 11 agents fit on the page.
  list.getState().chooseFolder('unassigned')
  assert.equal(shown().rows.length, 10)
})

test('the list turns to an agent that is to be edited, and back when something else is looked for', () => {
  const { list, shown } = openList()
  // With 10 rows to a page, the eleventh agent is alone on page 2.
  list.getState().findAndOpen('10')
  assert.partialDeepStrictEqual(shown(), { page: 2, pageCount: 2, rows: [{ id: '10' }] })
  list.getState().search('AGENT')
  assert.equal(shown().page, 1)
  list.getState().turnTo(2)
  list.getState().setPageSize(25)
  assert.deepEqual([shown().page, shown().rows.length], [1, 11])

  // The query matches no name, yet the agent whose drawer is open keeps its row, or the drawer
  // would vanish under the user.
  list.getState().search('one of them')
  list.getState().toggleDrawer('10') // which its editor has given another name
  assert.partialDeepStrictEqual(shown().rows, [{ id: '10' }])
})

test('two presses start one run, and a run that fails can be started again', async () => {
  const { list, runs } = openList()
  // Not awaited, so that the second press comes while the first run is pending. It returns without
  // calling the bridge. The awaited first call then shows that the store handles the rejection
  // itself and frees the agent.
  const first = list.getState().runAgentNow('1')
  await list.getState().runAgentNow('1')
  assert.equal(runs.length, 1)
  runs[0]!.end()
  await first
  assert.equal(list.getState().triggeringAgents.size, 0)
})

test('what is read elsewhere is read here', async () => {
  const { list, tellRead } = openList()
  // Has to come before tellRead, as it hands over the callback. Delivery d1 gets the time of the
  // clock, while d2, read before, keeps its own 5.
  list.getState().followReadStates()
  await list.getState().loadDeliveries('1')
  tellRead(['d1', 'd2'])
  const states = list.getState().deliveriesByAgent['1']!.map(({ read, readAt }) => [read, readAt])
  assert.deepEqual(states, [
    [true, NOW],
    [true, 5],
  ])
})

test('of two agents with one name, the chat makes a skill for the one that was meant', () => {
  const asked: string[] = []
  const agents = [agent({ id: 'a' }), agent({ id: 'b' }), agent({ id: 'c', name: 'Cleo' })]
  // Building a page calls nothing on the bridge or the departments, so empty objects do.
  const others = { bridge: {}, departments: {}, writeClipboard: async () => {}, now: () => NOW }
  const feed = { getState: () => ({ agents }) }
  const page = createAgentsPage({ ...others, feed, askMainChat: (prompt: string) => asked.push(prompt) } as never)
  for (const { id, name } of agents.slice(1)) page.createSkillWithAI({ id, name })
  assert.deepEqual(asked, ['Make a skill SOP for Ann (agent_id b)', 'Make a skill SOP for Cleo'])
})
