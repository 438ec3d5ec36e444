/*
 * Checks the functions behind the picker: how the mode and the upstream agents are read from
 * triggers, how a choice is written back, how loops are found and who reports to whom. The records
 * are small objects cast to the full types, so a function that starts to read another field needs
 * that field added here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import type { DepartmentView, DivisionView } from '../../../org/chart-view.ts'
import { deriveHierarchyReportsForAgent } from './hierarchy-reports.ts'
import {
  type AgentTrigger,
  applyAgentCompletionTrigger,
  applyTabSwitch,
  deriveMode,
  deriveUpstreamIds,
  describeOtherStarts,
  detectWakeCycle,
} from './run-triggers.ts'

/**
 * The ids are `unknown` so that a test can pass what is not a list of strings, such as `[1, 'z']`
 * or a bare 'x'.
 */
const after = (upstreamAgentIds: unknown, enabled = true) =>
  ({ id: 't', type: 'agent_completion', enabled, config: { upstreamAgentIds } }) as AgentTrigger
const webhook = { id: 'w', type: 'webhook', enabled: true } as AgentTrigger

/**
 * The rows go down the order of precedence: a known persisted mode, an enabled completion trigger,
 * a schedule, reports from the chart. A disabled trigger, a blank schedule, an unknown mode and a
 * webhook count for nothing.
 */
const modes = [
  { is: 'on_demand', persisted: 'on_demand', triggers: [after(['x'])], schedule: '0 9 * * *' },
  { is: 'on_agent_done', triggers: [after(['x'])], schedule: '0 9 * * *' },
  { is: 'on_schedule', triggers: [after(['x'], false)], schedule: '0 9 * * *', reports: true },
  { is: 'on_agent_done', schedule: ' ', reports: true },
  { is: 'on_demand', persisted: 'on_a_whim', triggers: [webhook] },
]

test('an agent that says nothing of when it runs is read by what wakes it', () => {
  for (const { is, persisted, triggers = [], schedule = '', reports = false } of modes) {
    assert.equal(deriveMode(schedule, triggers, { persistedMode: persisted, hasHierarchyReports: reports }), is)
  }
})

test('a choice of agents replaces the one before it, and touches no other trigger', () => {
  // Two completion triggers, the first of them disabled: reading passes over it and finds "y",
  // while writing drops both.
  const old = [after(['x'], false), webhook, after(['y'])]
  assert.deepEqual(deriveUpstreamIds(old), ['y'])
  assert.deepEqual(deriveUpstreamIds([after([1, 'z'])]), ['z'])
  assert.deepEqual(deriveUpstreamIds([{ ...webhook, type: 'agent_completion' }]), [])
  const value = { mode: 'on_agent_done', schedule: '0 9 * * *', upstreamAgentIds: ['b', 'a'] } as const
  // The 5 that is passed as `now` ends up in the id, and the new trigger stands after the webhook
  // that was kept.
  const written = { ...after(['b', 'a']), id: 't-completion-5' }
  assert.deepEqual(applyAgentCompletionTrigger(old, { ...value, upstreamAgentIds: ['b', 'a'] }, 5), [webhook, written])
  const others = { ...value, upstreamAgentIds: ['a'] }
  assert.deepEqual(applyTabSwitch({ ...others, mode: 'on_schedule' }).schedule, '0 9 * * *')
  const demand = applyTabSwitch({ ...others, mode: 'on_demand' })
  assert.deepEqual([demand.schedule, applyAgentCompletionTrigger(old, demand)], ['', [webhook]])
})

/**
 * `wakes` names for each agent those that it waits for, so `a: ['c']` means that c wakes a. In the
 * third row c is reached from a both directly and through b, which is no loop. In the last one a
 * leads into the loop but is left out of the path.
 */
const loops = [
  { wakes: { a: ['c'], b: ['a'], c: ['b'] }, path: ['a', 'b', 'c', 'a'] },
  { wakes: { a: ['a'] }, path: ['a', 'a'] },
  { wakes: { a: [], b: ['a'], c: ['a', 'b'], d: ['c', 'b'] }, path: null },
  { wakes: { a: [], b: ['a', 'c'], c: ['b'] }, path: ['b', 'c', 'b'] },
]

test('agents that wake each other in a circle are found, in the order in which they wake', () => {
  for (const { wakes, path } of loops) {
    const agents = Object.entries(wakes).map(([id, upstream]) => ({ id, triggers: [webhook, after(upstream)] }))
    assert.deepEqual(detectWakeCycle(agents), path)
  }
  // A chain of 20,000 agents, each waking the next, has no loop; a search that called itself at
  // each step could run out of stack here. The first waits for "-1", which is no agent.
  const line = Array.from({ length: 20_000 }, (_, id) => ({ id: `${id}`, triggers: [after([`${id - 1}`])] }))
  assert.equal(detectWakeCycle(line), null)
})

test('those who report to an agent are the ones below it, whatever seat it has', () => {
  const agents = [{ id: 'ann', role: 'Writes', model: 'gpt-5.4' }] as AgentStatusRow[]
  // boss owns the organisation, mia manages the division and max the department. "gone" sits in
  // the department without a row among the agents, and is told all the same; max is listed there
  // too, but is not his own report.
  const chart = {
    orgs: [{ id: 'o', name: 'O', ownerAgentId: 'boss' }] as never[],
    divisions: [{ id: 'v', name: 'V', orgId: 'o', managerId: 'mia' }] as DivisionView[],
    departments: [
      { id: 'p', name: 'P', divisionId: 'v', managerId: 'max', agentIds: ['max', 'ann', 'gone'] },
    ] as DepartmentView[],
    agents,
  }
  const told = (agentId: string) => {
    const { source, reports } = deriveHierarchyReportsForAgent(agentId, chart)
    return [source, ...reports.map(({ agentId }) => agentId)].join(' ')
  }
  assert.deepEqual(['boss', 'mia', 'max', 'ann'].map(told), [
    'org mia',
    'division max',
    'department ann gone',
    'department',
  ])
  // The first report of max is ann, the one with a row, so both her role and her model label are
  // filled in.
  const [first] = deriveHierarchyReportsForAgent('max', chart).reports
  assert.partialDeepStrictEqual(first, { agentRole: 'Writes', modelLabel: 'GPT 5.4' })
})

test('what an agent has set up for itself is told', () => {
  const files = { id: 'f', type: 'file_watch', enabled: true, config: { path: '~/In', pattern: '*.pdf' } }
  // The disabled watch and the completion trigger are expected to be missing from the result.
  const starts = describeOtherStarts([
    webhook,
    files,
    { ...files, enabled: false, config: { path: '~/Off' } },
    after('x'),
  ])
  assert.deepEqual(starts, ['when another program calls its address', 'for new files in ~/In (*.pdf)'])
})
