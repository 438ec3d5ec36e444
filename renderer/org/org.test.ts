/*
 * Checks the organisation part of the dashboard without a window or a main process: the department
 * store, the agent feed, the seats, the board data and two helpers for names. Most of the store
 * tests start from openOffice, which joins a real store to a made-up bridge and a storage in
 * memory. They change the answers of that bridge between calls, or hold one back, and then look at
 * the state the store ends in. The feed and board tests bring their own small inputs instead.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { createAgentFeed } from './agent-feed.ts'
import { buildOrgBoardData } from './board/board-model.ts'
import { createChartStorage } from './chart-storage.ts'
import { type DepartmentView, getDepartmentDisplayName } from './chart-view.ts'
import { createDepartmentStore } from './department-store.ts'
import { createOrgPositions } from './org-positions.ts'
import { initialsOf } from './sprites.ts'

/**
 * The agent ids are typed as unknown so that a test can also pass something that is no list.
 */
const section = (id: string, name = id, agentIds: unknown = []) => ({ id, name, agentIds, createdAt: 1 })

/** A main process with two companies. Answers can be changed, refused and held back. */
function openOffice(remembered: Record<string, string> = {}) {
  // Handed back to the test as well, so that it can check what the store has written.
  const entries = new Map(Object.entries(remembered))
  const storage = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  } as unknown as Storage
  // Each entry is the name of the method followed by its arguments.
  const calls: unknown[][] = []
  const answers: Record<string, (...args: never[]) => unknown> = {
    getOrgs: () => [
      { id: 'a', name: 'A', ownerAgentId: 'boss' },
      { id: 'b', name: 'B' },
    ],
    // Two sections carry the ids of divisions, da and db, and are not expected among the
    // departments. The workers of sales differ from those in departmentList, which shows which
    // source wins: 'old' must not come through.
    getSections: () => [section('da'), section('db'), section('sales', 'Sales', ['old']), section('foreign')],
    // The last entry has a number for an id and the first a text for a position. Neither may stop
    // the chart from being read, and the entry with the number must not become a division.
    getDivisions: () => [
      { id: 'da', name: 'Market', orgId: 'a', position: 'x' },
      { id: 'db', name: 'Field', orgId: 'b' },
      { id: 5 },
    ],
    // 'gone' stands for a worker id without an agent, and 'none' for a value that should have been
    // a list.
    departmentList: () => [
      { id: 'sales', divisionId: 'da', managerId: 'mia', agentIds: ['ann', 'bob', 'gone'] },
      { id: 'foreign', divisionId: 'db', agentIds: 'none' },
    ],
    setBrainActiveOrg: () => ({ success: true }),
    // Needed because a feed made on this bridge subscribes to the activity as soon as it is
    // created.
    onAgentActivity: () => {},
  }
  // Any method name works and is looked up only when it is called, so a test may replace an answer
  // after the store was made. As the function is async, an answer that throws becomes a rejected
  // promise, and so does a method that has no answer.
  const bridge = new Proxy(
    {},
    {
      get:
        (_target, name: string) =>
        async (...args: never[]) => {
          calls.push([name, ...args])
          return answers[name]!(...args)
        },
    },
  ) as TarvioBridge
  const store = createDepartmentStore({ bridge, storage: createChartStorage(() => storage) })
  return { store, bridge, answers, calls, entries }
}

const named = (list: { id: string }[]) => list.map(({ id }) => id)

test('the chart on screen is that of the active organisation, as it is stored', async () => {
  // Both remembered values are useless: an organisation that is not in the list, and JSON that
  // breaks off. The store has to fall back to the first organisation, a.
  const { store, answers, calls, entries } = openOffice({
    'tarvio-active-org-v1': 'of somebody else',
    'tarvio-department-meta-v2': '{',
  })
  await store.getState().refreshOrgs()
  const { activeOrgId, divisions, departments, selectedDivisionId, loading } = store.getState()
  assert.deepEqual([activeOrgId, named(divisions), selectedDivisionId, loading], ['a', ['da'], 'da', false])
  // The workers are those of departmentList, and the world is the default one, as no answer names
  // any.
  assert.partialDeepStrictEqual(departments, [
    { id: 'sales', agentIds: ['ann', 'bob', 'gone'], managerId: 'mia', roomletWorldId: 'cozy-startup' },
  ])
  // The main process has to be told of the choice too, not just the storage.
  assert.ok(calls.some(([name, orgId]) => name === 'setBrainActiveOrg' && orgId === 'a'))
  answers['getOrgs'] = () => [{ id: 'a', name: 'A', ownerAgentId: null }] // the boss works in a department now
  await store.getState().refreshDivisions()
  // Strict equality means the very same array. The seats are worked out anew whenever that array
  // is replaced, so a refresh that finds nothing new has to keep it, even while the organisations
  // beside it change.
  assert.equal(store.getState().departments, departments)
  assert.equal(store.getState().orgs[0]!.ownerAgentId, null)
  // The unknown id in the storage has been replaced.
  assert.equal(entries.get('tarvio-active-org-v1'), 'a')
})

test('an organisation without divisions is there once its chart was read', async () => {
  const { store, answers } = openOffice({ 'tarvio-active-org-v1': 'a' })
  // With no division there is nothing to select, and loading must still come to an end.
  answers['getDivisions'] = () => []
  await store.getState().refreshDivisions()
  assert.equal(store.getState().loading, false)
})

test('a late answer of the organisation that was left is dropped', async () => {
  const { store, answers } = openOffice({ 'tarvio-active-org-v1': 'a' })
  const late = Promise.withResolvers<unknown>()
  const sections = answers['getSections']!
  answers['getSections'] = () => late.promise
  // Not awaited. The bridge picks its answer at the moment of the call, so refresh has to ask for
  // the sections before it first waits; then it holds the late promise, and the next line affects
  // only later calls.
  const slow = store.getState().refresh()
  answers['getSections'] = sections
  // The change to b is complete before the answer for a arrives, which is the order that could
  // overwrite the new chart with the old one.
  await store.getState().setActiveOrgId('b')
  late.resolve(sections())
  await slow
  assert.deepEqual(named(store.getState().departments), ['foreign'])
  // The stored value was the text 'none', and it reads as an empty list.
  assert.deepEqual(store.getState().departments[0]!.agentIds, [])
})

test('an order of workers that is refused gives way to the stored one, and takes nothing else with it', async () => {
  const { store, answers } = openOffice({ 'tarvio-active-org-v1': 'a' })
  await store.getState().refresh()
  answers['reorderDeptWorkers'] = () => ({ success: false, error: 'set mismatch' })
  // Not awaited, so that the next line sees the new order before the main process has answered.
  const answer = store.getState().reorderDeptWorkers('sales', ['bob', 'ann'])
  assert.deepEqual(store.getState().departments[0]!.agentIds, ['bob', 'ann'])
  // Changed while the refusal is still on its way. The store must end with this list; putting back
  // the one it had before the call would give ann, bob and gone, and lose the worker who has
  // joined since.
  answers['departmentList'] = () => [{ id: 'sales', divisionId: 'da', agentIds: ['new', 'ann'] }]
  assert.deepEqual(await answer, { success: false, error: 'set mismatch' })
  assert.deepEqual(store.getState().departments[0]!.agentIds, ['new', 'ann'])
  // A bridge call that throws is reported in the same form as a refusal, with a prefix before its
  // message.
  answers['deleteDivision'] = () => {
    throw new Error('gone')
  }
  assert.deepEqual(await store.getState().deleteDivision('da'), { success: false, error: 'IPC error: gone' })
  // A blank name is the caller's mistake and rejects, unlike a refusal by the main process, which
  // comes back as a result.
  await assert.rejects(store.getState().addDepartment(' ', 'da'), /^Error: Department name required$/)
})

/**
 * Holds just the fields the tests read; the cast covers the others.
 */
const row = (id: string, more: Partial<AgentStatusRow> = {}) =>
  ({ id, name: id, orgId: 'a', ...more }) as AgentStatusRow

test('fifty pushes of the agents lead to two lists, and what agents tell is kept once', async () => {
  let lists = 0
  let push = () => {}
  let tell = (_event: AgentActivityEvent) => {}
  // The two listeners are caught here, so that the test can play the main process by calling push
  // and tell.
  const feed = createAgentFeed({
    bridge: {
      async listAgents() {
        lists++
        return [row('ann')]
      },
      onAgentStatusUpdate(listener) {
        push = listener as () => void
        return () => {}
      },
      onAgentActivity(listener) {
        tell = listener
        return () => {}
      },
    },
    refreshDivisions: async () => {},
  })
  const event = { agentId: 'ann', agentName: 'Ann', color: '', content: 'Done' }
  // Older than everything told later, so it is among those that drop out once the inbox is full.
  tell({ ...event, type: 'inbox', timestamp: -1 })
  assert.equal(feed.getState().agentInbox.length, 1) // no page has listed the agents yet
  feed.getState().ensureAgentFeedInitialized()
  // All fifty come without a pause, while the first listing is still under way. They may lead to
  // one more listing together, not to one each.
  for (let count = 0; count < 50; count++) push()
  await feed.getState().refresh()
  assert.equal(lists, 2)
  assert.equal(feed.getState().loading, false)
  for (let timestamp = 0; timestamp < 25; timestamp++) {
    tell({ ...event, type: 'inbox', timestamp })
    tell({ ...event, type: 'inbox', timestamp })
    // The same delivery is told 25 times and 20 are expected, so equal deliveries are not merged.
    tell({ ...event, type: 'delivery', timestamp: 1 })
  }
  const { agentInbox, deliveries } = feed.getState()
  // Of the timestamps up to 24 the newest comes first, and both lists stop at 20.
  assert.deepEqual([agentInbox.length, agentInbox[0]!.timestamp, deliveries.length], [20, 24, 20])
})

test('the board shows seats and workers in the order of the template', async () => {
  // Without more it belongs to the division lead, has no manager and has neither a position nor a
  // slot in the template.
  const department = (id: string, more: Partial<DepartmentView> = {}): DepartmentView => ({
    ...{ id, name: id, divisionId: 'lead', managerId: null, agentIds: [], roomletWorldId: '', createdAt: 0 },
    ...more,
  })
  // Each entry is a case of its own: a blank organisation name, a division without a slot, one
  // with an unknown slot, a manager who is no agent, and a department whose division does not
  // exist.
  const data = buildOrgBoardData({
    orgs: [{ id: 'a', name: ' ', createdAt: 0, ownerAgentId: 'boss' }],
    activeOrgId: 'a',
    divisions: [
      { id: 'own', name: 'Own', managerId: null },
      { id: 'odd', name: 'Odd', managerId: null, templateSlot: 'odd' },
      { id: 'lead', name: 'Lead', managerId: 'gone', templateSlot: 'leadership', position: 9 },
    ],
    departments: [
      department('late'),
      department('first', { position: 1 }),
      department('coordination', { templateSlot: 'coordination' }),
      department('vision', { templateSlot: 'vision', managerId: 'ann', agentIds: ['ann', 'gone', 'bob'] }),
      department('lost', { divisionId: 'gone' }),
    ],
    agents: [row('boss'), row('ann'), row('bob')],
  })
  assert.partialDeepStrictEqual(data, { ready: true, owner: { tag: 'OWNER', agent: { id: 'boss' } } })
  // A known slot goes before an unknown one, whatever the position: lead has position 9 and still
  // comes first. The division own has no slot and is kept apart from these.
  assert.deepEqual(named(data.divisions.map(({ node }) => node)), ['div-lead', 'div-odd'])
  const [lead] = data.divisions
  // Slots come first in the order of the template, then departments with a position, then the
  // rest.
  assert.deepEqual(
    lead!.depts.map(({ departmentId }) => departmentId),
    ['vision', 'coordination', 'first', 'late'],
  )
  // The manager 'gone' has no row among the agents, so the node has no agent. From ann, gone and
  // bob only bob is left as a worker, since ann is the manager and gone is unknown.
  assert.deepEqual([lead!.node.agent, named(lead!.depts[0]!.workers)], [undefined, ['bob']])
  assert.equal(data.extraDivisions.length, 1)
})

test('who holds a seat is known to all badges, the highest seat first', async () => {
  const { store, bridge } = openOffice({ 'tarvio-active-org-v1': 'a' })
  const feed = createAgentFeed({ bridge, refreshDivisions: async () => {} })
  // Has to come before the refreshes, since the seats are filled only when the chart changes.
  const positions = createOrgPositions({ departments: store, feed })
  await store.getState().refreshOrgs()
  await store.getState().refresh()
  // There is no chief, as the division da names no manager.
  assert.deepEqual(positions.getState().seats, { mia: 'manager', boss: 'executive' })
  assert.equal(positions.getState().deriveAgentSelfAwareness('ann').submitsTo?.agentId, 'mia')
})

test('initials come from the first two words of a name', () => {
  const names = ['Research Bot', 'market-analyst_v2', 'alpha', '-ops team', '🌱 garden']
  // Hyphens and underscores part words like spaces do, and a third word is ignored. The plant
  // takes two UTF-16 units and must come out whole. As map also passes an index, initialsOf must
  // not give a meaning to a second argument.
  assert.deepEqual(names.map(initialsOf), ['RB', 'MA', 'A', 'O', '🌱G'])
})

test('the first department of a division is known by the name of the division', () => {
  // Leaves the field out altogether when there is no division name.
  const general = (divisionName?: string) => ({ id: 'd', name: 'General', ...(divisionName && { divisionName }) })
  const names = [general('Research'), general('General'), general(), { ...general('Research'), name: 'Lab' }, null]
  // Only a department still called General takes the name of its division. If that is General too,
  // or missing, it reads Unassigned; one named Lab keeps its name.
  assert.deepEqual(names.map(getDepartmentDisplayName), ['Research', 'Unassigned', 'Unassigned', 'Lab', 'Unassigned'])
})
