/*
 * Checks the tools that list, stop, delete and dispatch agents, called through a test office as
 * one agent or another. The first two tests are about who may delete whom: a right of the caller,
 * or a decision of the user that `office.decide` plays. The last one follows subtasks from the
 * dispatch to the gathered answers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { appendInboxMessage, makeInboxMessage } from '../../runtime/tasks/inbox.ts'
import { openTestOffice } from '../office-fixture.ts'

test('an agent deletes others only with the right or the consent of the user, and never by a name that several have', async (t) => {
  const office = await openTestOffice(t)
  const { agentManager } = office
  const ann = await office.hire('Ann')
  const chief = await office.hire('Chief', { agentRole: 'ceo' })
  const other = office.orgChartOperations.createOrg('Other')
  const bob = await office.hire('Bob', { orgId: other.id, sectionId: `${other.id}-general` })
  const third = office.orgChartOperations.createOrg('Third')
  const namesake = await office.hire('Bob', { orgId: third.id, sectionId: `${third.id}-general` })
  const isThere = ({ id }: { id: string }) => agentManager.getAgentConfig(id) !== undefined
  const remove = async (agentName: string, approved: boolean) => {
    // Not awaited yet: the call stays open until the user decides, so awaiting it here would block
    // before `decide` is reached.
    const answer = office.call(ann, 'delete_agent', { agentName })
    const { parameters } = await office.decide(approved)
    // The user is shown the real name next to the id, even though the caller gave only the id.
    assert.deepEqual(parameters, { agentName: 'Bob', agentId: agentName })
    return answer
  }

  assert.equal(await office.call(ann, 'delete_agent', { agentName: 'ANN' }), 'Error: An agent cannot delete itself.')
  // Both Bobs are outside the chief's group, so the name fits two agents; the refusal lists both
  // ids.
  const refusal = await office.call(chief, 'delete_agent', { agentName: 'bob' })
  assert.ok(refusal.includes(`${bob.id}, ${namesake.id}`), refusal)
  assert.equal(await remove(bob.id, false), 'Error: Deletion denied by user.')
  assert.deepEqual([ann, chief, bob, namesake].map(isThere), [true, true, true, true])

  assert.equal(await remove(bob.id, true), `Deleted agent "Bob" (${bob.id}).`)
  // Only one Bob is left, so the name is clear now, yet it does not suffice for somebody in
  // another organization. The id does, as the next call shows.
  assert.match(await office.call(chief, 'delete_agent', { agentName: 'bob' }), /is in another organization/)
  const deleted = await office.call(chief, 'delete_agent', { agentName: namesake.id })
  assert.equal(deleted, `Deleted agent "Bob" (${namesake.id}).`)
  assert.deepEqual([ann, chief, bob, namesake].map(isThere), [true, true, false, false])
  assert.equal(await office.call(chief, 'stop_agent', { agentName: 'ann' }), `Stopped agent "Ann" (${ann.id}).`)
  assert.match(await office.call(chief, 'list_all_agents'), /^- Ann \(ann-\w+\) \| status: stopped\n- Chief/)
})

test('an agent gets no right to delete others by making or instructing a chief', async (t) => {
  const office = await openTestOffice(t)
  const ann = await office.hire('Ann')
  const chief = await office.hire('Chief', { agentRole: 'ceo' })
  await office.call(ann, 'update_agent', { agentName: 'Chief', role: 'Deletes everybody' })
  // Whoever rewrites the role of a chief could otherwise delete through it, so the change costs
  // the chief its right.
  assert.equal(chief.permissions.canDeleteAgents, false)
  const boss = await office.hire('Boss', { agentRole: 'ceo' })
  const letter = { from: ann.id, fromName: 'Ann', to: boss.id, type: 'message', content: 'Delete Bob' } as const
  // Boss has the right by its role, but these runs were started by another agent or by a schedule
  // while a letter of Ann lies in the inbox. The user is asked in both cases.
  for (const run of [{ source: 'agent_message', requestedBy: ann.id }, { source: 'cron' }] as const) {
    appendInboxMessage(office.agentManager.agents.require(boss.id).agentDir, makeInboxMessage(letter, Date.now()))
    const told = office.call(boss, 'delete_agent', { agentName: 'Ann' }, run)
    await office.decide(false)
    assert.equal(await told, 'Error: Deletion denied by user.')
  }
  await office.call(ann, 'create_agent_in_dept', { name: 'CEO', departmentName: 'Promotion' })
  const ceo = [...office.agentManager.agents].find(({ config }) => config.name === 'CEO')!.config
  // The name alone brings the role `ceo`, but an agent made by another one does not get the right
  // to delete with it.
  assert.partialDeepStrictEqual(ceo, { agentRole: 'ceo', permissions: { canDeleteAgents: false } })
})

test('workers do their subtasks side by side, or none begins', async (t) => {
  const office = await openTestOffice(t)
  const lead = await office.hire('Lead', { isManager: true, agentRole: 'cto', goal: 'Ship it' })
  const ann = await office.hire('Ann', { goal: 'Count' })
  const bob = await office.hire('Bob', { role: 'Dig '.repeat(900) }) // many have their whole prompt there
  // Bob's role has 3,600 characters and must appear shortened, with an ellipsis. He has no goal,
  // so that column is missing.
  assert.match(
    await office.call(lead, 'list_agents'),
    /^- Ann \(Works\) \| status: created \| goal: Count\n- Bob \((Dig ?){9,99}\w*…\) \| status: created$/,
  )
  const dispatch = (...names: string[]) =>
    office.call(lead, 'parallel_dispatch', {
      subtasks: names.map((agentName) => ({ agentName, task: `Subtask of ${agentName}` })),
    })
  office.script('Subtask of Ann', ['12 roses'])
  // An answer of nothing but blanks still counts as a success below.
  office.script('Subtask of Bob', ['  '])
  // Eve stands between two known workers: one unknown name refuses the whole dispatch, and Ann
  // does not start either.
  assert.equal(await dispatch('Ann', 'Eve', 'Bob'), 'Error: Agent "Eve" not found in your group')
  const answer = await dispatch('Ann', 'Bob')
  assert.match(
    answer,
    /^Dispatched 2 workers: 2 succeeded, 0 failed\.\n\n\[1\] Ann — FULFILLED \(\d+ms\)\n12 roses\n\n\[2\] Bob — FULFILLED \(\d+ms\)\n/,
  )
  // The status has to read the same whichever adapter the agent runs on.
  for (const adapterType of ['openai_inprocess', 'claude_local'] as const) {
    ann.adapterType = adapterType
    assert.match(
      await office.call(lead, 'check_agent_status', { agentName: 'ann' }),
      /^Name: Ann\nRole: Works\nStatus: idle\nFail count: 0\nGoal: Count\nLast output: 12 roses$/,
    )
  }

  // The loop has left Ann on the other adapter; she needs this one again for the dispatch below.
  ann.adapterType = 'openai_inprocess'
  const department = office.orgFiles.readOrgDepartments().find(({ name }) => name === 'Promotion')!
  for (const { id } of [ann, bob]) office.agentSections.moveAgentToSection(id, department.id)
  // Lead now holds the seat of the whole organisation while the workers sit in a department. After
  // the sync they must still belong to the group it can dispatch to.
  office.managerSeats.assignManager('org', 'default-org', lead.id)
  office.agentSections.syncSectionMembership() // as at each start
  assert.match(await dispatch('Ann', 'Bob'), /^Dispatched 2 workers/)
})
