import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { DepartmentView } from '../chart-view.ts'
import type { DepartmentStore } from '../department-store.ts'
import { dropAgent, dropDepartment } from './commit-drops.ts'
import { currentAgents, visibleDepartments } from './shown.ts'

/**
 * Only the fields that matter here are filled in, hence the cast. The name is the id in capitals,
 * which makes "ANN" recognisable in the messages.
 */
const agent = (id: string, status = 'running') => ({ id, name: id.toUpperCase(), status }) as AgentStatusRow
const department = (id: string, agentIds: string[] = [], divisionId = 'market') =>
  ({ id, name: id, agentIds, divisionId }) as DepartmentView

test('the department of those without one is shown only while it holds somebody, or alone', () => {
  // One agent for each status that matters: only ann is running, while bob has stopped and cem has
  // failed.
  const agents = currentAgents([agent('ann'), agent('bob', 'stopped'), agent('cem', 'failed')])
  const shown = (...departments: DepartmentView[]) =>
    visibleDepartments(departments, 'market', agents).map(({ id }) => id)
  const sales = department('sales')
  // The general department is empty and hides beside sales. The department far is left out because
  // it is in another division, though ann works there.
  assert.deepEqual(shown(department('general'), sales, department('far', ['ann'], 'field')), ['sales'])
  // Agents who have stopped or failed do not count as somebody, so the department stays hidden
  // although its list has two entries.
  assert.deepEqual(shown(department('general', ['bob', 'cem']), sales), ['sales'])
  assert.deepEqual(shown(department('general', ['ann']), sales), ['general', 'sales'])
  // Empty as well, but with no other department beside it, so it stays.
  assert.deepEqual(shown(department('general')), ['general'])
})

test('a drop shows at once, and is taken back when it is refused', async () => {
  // The calls of the current case, in the order in which they were made.
  const asked: unknown[][] = []
  let answer: unknown
  // Stands for both requests to the main process. It logs the arguments without a label, then
  // gives the answer of the case, or rejects when that answer is an Error.
  const reply = (...call: unknown[]) => {
    asked.push(call)
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)
  }
  const departments = [department('general'), department('sales', ['ann']), department('support')]
  // The local moves are logged but change nothing, so all cases start from the same departments:
  // ann in sales, the others empty.
  const state = {
    departments,
    divisions: [{ id: 'market' }, { id: 'field' }],
    moveAgentLocally: (...move: string[]) => asked.push(['shown', ...move]),
    moveDepartmentLocally: (...move: string[]) => asked.push(['shown', ...move]),
    assignAgent: reply,
    moveDepartmentToDivision: reply,
    setSelectedDivisionId: (id: string) => asked.push(['selected', id]),
    // Logs the names of the restored parts only: departments for an agent, departments and
    // divisions for a department.
    restoreAll: (chart: object) => asked.push(['restored', ...Object.keys(chart)]),
    refreshDivisions: async () => asked.push(['reloaded']),
  }
  const store = { getState: () => state } as unknown as DepartmentStore
  // The agent old is missing on purpose: its failed move has no name to show and must fall back to
  // "agent".
  const agents = [agent('ann'), agent('new')]
  const refreshed = async () => void asked.push(['refreshed'])
  // Each row holds the kind, the dragged id, the place it is dropped on, the answer of the main
  // process, the message for the user and the expected calls. An empty list of calls means that
  // the drop was turned away before anything was shown or asked.
  const cases: [string, string, string | null, unknown, string | null, unknown[][]][] = [
    ['agent', 'ann', null, true, 'Drop on a division to move this agent', []],
    ['agent', 'ann', 'gone', true, 'Drop on a division to move this agent', []],
    ['agent', 'ann', 'sales', true, null, []],
    [
      'agent',
      'new',
      'support',
      true,
      null,
      [
        ['shown', 'new', 'general', 'support'],
        ['support', 'new'],
      ],
    ],
    [
      'agent',
      'ann',
      'support',
      false,
      "Couldn't move ANN",
      [['shown', 'ann', 'sales', 'support'], ['support', 'ann'], ['restored', 'departments'], ['reloaded']],
    ],
    [
      'agent',
      'old',
      'support',
      new Error('gone'),
      "Couldn't move agent",
      [['shown', 'old', 'general', 'support'], ['support', 'old'], ['restored', 'departments'], ['reloaded']],
    ],
    ['department', 'sales', null, {}, 'Drop a department on a division', []],
    ['department', 'sales', 'gone', {}, 'Division not found', []],
    ['department', 'sales', 'market', {}, null, []],
    [
      'department',
      'sales',
      'field',
      { success: true },
      null,
      [['shown', 'sales', 'field'], ['sales', 'field'], ['selected', 'field'], ['refreshed']],
    ],
    [
      'department',
      'sales',
      'field',
      { success: false, error: 'Full' },
      'Full',
      [['shown', 'sales', 'field'], ['sales', 'field'], ['restored', 'departments', 'divisions'], ['reloaded']],
    ],
    [
      'department',
      'general',
      'field',
      { success: false },
      "Couldn't move Unassigned",
      [['shown', 'general', 'field'], ['general', 'field'], ['restored', 'departments', 'divisions'], ['reloaded']],
    ],
  ]
  for (const [kind, id, overId, given, told, calls] of cases) {
    // Emptied in place, because the functions of the store hold on to this same array.
    asked.length = 0
    answer = given
    const drop = kind === 'agent' ? dropAgent(store, agents, id, overId) : dropDepartment(store, id, overId, refreshed)
    assert.equal(await drop, told)
    assert.deepEqual(asked, calls)
  }
})
