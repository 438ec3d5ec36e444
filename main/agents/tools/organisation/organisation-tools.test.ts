/*
 * Runs the organisation tools in a whole test app, where a scripted model calls each tool in a run
 * of its own and the test reads the answer that the agent gets. The first test covers making and
 * changing agents, the second the board, the third how a department's name is resolved when two
 * organisations use the same one. Within a test the steps build on each other: agents and
 * departments made early are looked up, moved or refused later, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openTestOffice } from '../office-fixture.ts'
import type { AgentToolName } from '../tool-table.ts'

test('an agent makes colleagues in its own organisation and changes them', async (t) => {
  const office = await openTestOffice(t)
  const org = office.orgChartOperations.createOrg('Other')
  const [ann, eve] = [await office.hire('Ann'), await office.hire('Eve', { orgId: org.id })]
  // Spread last, so a test can replace the default role.
  const make = (args: object) => office.call(ann, 'create_agent', { role: 'Writes', ...args })
  const find = (name: string) => [...office.agentManager.agents].find(({ config }) => config.name === name)!.config

  // Not awaited yet: the tool waits for the user's answer about /tmp, which only the next line
  // gives. Awaiting it here would hang. "ann" finds Ann despite its case, while Eve belongs to the
  // other organisation and can't wake Max.
  const made = make({ name: 'Max', department: 'marketing', wakeOnAgents: ['ann', 'Eve'], workingDirectory: ' /tmp ' })
  await office.decide(true)
  assert.match(await made, /^Created agent "Max" \(max-\w+\)\. "Eve" will not wake it: there is no other agent of that/)
  const max = find('Max')
  assert.partialDeepStrictEqual(max, {
    orgId: ann.orgId,
    spawnedBy: 'agent',
    spawnedByName: 'Ann',
    workspace: { projectPath: '/tmp' },
    triggers: [{ type: 'agent_completion', config: { upstreamAgentIds: [ann.id] } }],
  })
  // A null name is refused while the arguments are validated, so the tool's own "needs a name"
  // isn't what the agent reads.
  assert.match(await make({ name: null }), /^Validation failed/)
  // A blank folder is no folder, so nobody is asked and the call can be awaited at once. Its only
  // upstream is in another organisation, which leaves no trigger.
  await make({ name: 'Sue', wakeOnAgents: ['Eve'], workingDirectory: ' ' })
  assert.deepEqual([find('Sue').triggers, find('Sue').workspace?.projectPath], [[], undefined])

  // Eve is of the other organisation and writes the name in lower case; she finds Max all the
  // same.
  const change = (args: object) => office.call(eve, 'update_agent', { agentName: 'max', ...args })
  // Models send empty texts for fields that they leave alone. All three here are among those that
  // can't be emptied, so the patch ends up with no field.
  assert.equal(await change({ name: '', role: ' ', model: '' }), 'Updated agent "max": no changes.')
  assert.match(
    await change({ model: 'best' }),
    /: model, adapterType\. It can't work with gemini\S+ yet: the program of gemini_local is missing/,
  )
  assert.equal(await change({ schedule: 'daily' }), 'Error: Invalid cron expression: "daily"')
  // Here the empty values do count: '' clears the folder and [] the triggers. Neither needs the
  // user's consent.
  assert.equal(
    await change({ goal: 'A book', wakeOnAgents: [], workingDirectory: '' }),
    'Updated agent "max": goal, workingDirectory, triggers.',
  )
  // `max` was found before the updates, so this also shows that they change the live config in
  // place.
  assert.equal(max.promptToFollow, 'Writes\n\nA book')
  // The home folder lies further out than Ann's own, so even a change to herself must be asked,
  // and again the call is awaited only after the decision.
  const widened = office.call(ann, 'update_agent', { agentName: 'Ann', workingDirectory: '~' })
  await office.decide(false)
  assert.equal(await widened, 'Error: Working directory denied by user.')
  assert.equal(ann.workspace?.projectPath, undefined, 'it would read all files of the user')
  assert.equal(await change({ agentName: 'Tom' }), 'Error: Agent "Tom" not found')
})

test('agents arrange the chart of their own organisation', async (t) => {
  const office = await openTestOffice(t)
  const org = office.orgChartOperations.createOrg('Other')
  const [ann, eve] = [
    await office.hire('Ann'),
    await office.hire('Eve', { orgId: org.id, sectionId: `${org.id}-general` }),
  ]
  // Refusals are plain text beginning with "Error:", which JSON.parse rejects, so `ask` also
  // checks that the call succeeded.
  const ask = async (name: AgentToolName, args: object) => JSON.parse(await office.call(ann, name, args))
  const refuse = async (name: AgentToolName, args: object, answer: RegExp) =>
    assert.match(await office.call(ann, name, args), answer)

  const space = await ask('create_division', { name: 'Space' })
  assert.deepEqual(Object.keys(space), ['success', 'divisionId', 'name'])
  const rockets = await ask('add_department_in_division', { name: 'Rockets', divisionName: 'space' })
  assert.deepEqual([rockets.departmentName, rockets.divisionName], ['Rockets', 'Space'])
  // A second "Rockets" under another division makes the bare name ambiguous for all that follows.
  await ask('add_department_in_division', { name: 'Rockets', divisionName: 'Marketing' })
  const place = { departmentName: 'rockets' }
  await refuse('create_agent_in_dept', { name: 'Bob', ...place }, /Pass divisionName to disambiguate\.$/)
  const bob = await ask('create_agent_in_dept', { name: 'Bob', ...place, divisionName: 'Space', isManager: true })
  assert.partialDeepStrictEqual(bob, { departmentId: rockets.departmentId, asManager: true })
  assert.equal(office.agentManager.getAgentConfig(bob.agentId)?.role, 'Agent named Bob.')
  const moved = await ask('move_agent_to_dept', { agentName: 'Ann', ...place, divisionName: 'Space' })
  assert.partialDeepStrictEqual(moved, { agentId: ann.id, toDepartmentId: rockets.departmentId })

  // The tool for lists meets the same two namesakes and answers with their ids, the first made
  // standing first.
  const namesakes = await office.call(ann, 'delete_department', { department: 'Rockets' })
  assert.match(namesakes, new RegExp(`^Error: Several are called "Rockets": ${rockets.departmentId}, `))

  const promote = { agentName: 'Ann', scope: 'department', scopeName: 'Rockets' }
  await refuse('assign_agent_as_manager', promote, /Resolve via assign_manager IPC with the explicit deptId\.$/)
  // The executive seat belongs to the whole organisation, so the "Rockets" left in scopeName does
  // no harm and the seat's id is that of the organisation.
  const seat = await ask('assign_agent_as_manager', { ...promote, scope: 'executive' })
  assert.deepEqual(seat, { success: true, agentId: ann.id, scope: 'executive', scopeId: 'default-org' })
  const board = await office.call(ann, 'list_org_board')
  assert.match(board, /^\{\n {2}"org": \{\n {4}"id": "default-org",/)
  assert.equal(JSON.parse(board).org.ownerAgentName, 'Ann')
  assert.equal(JSON.parse(await office.call(eve, 'list_org_board')).org.name, 'Other')
})

test('a department named by an agent is one of the right organisation', async (t) => {
  const office = await openTestOffice(t)
  const { orgFiles } = office
  // This template brings a "Promotion" department and a "Marketing" division, names that the
  // default organisation has too.
  const org = office.orgChartOperations.createOrg('Other', 'standard_agent_org')
  const eve = await office.hire('Eve', { orgId: org.id, sectionId: `${org.id}-general` })
  const ann = await office.hire('Ann')
  const ask = (name: AgentToolName, args: object, agent = eve) => office.call(agent, name, args)

  // Ann moves an agent of the other organisation. The department is looked up in Eve's
  // organisation, not in Ann's, or Eve would change sides with the move.
  const move = { agentName: 'Eve', department: 'promotion' }
  assert.equal(await ask('move_agent_to_department', move, ann), 'Moved agent "Eve" to department "promotion".')
  assert.equal(office.agentManager.getAgentConfig(eve.id)?.orgId, org.id)
  assert.match(await ask('delete_department', { department: 'Promotion' }), /^Deleted department "Promotion"/)
  // Only the namesake in the default organisation may be left after Eve deleted hers.
  const left = orgFiles.readOrgDepartments().filter(({ name }) => name === 'Promotion')
  assert.deepEqual(
    left.map(({ orgId }) => orgId),
    ['default-org'],
  )
  // Three different ways to fail: the general section is protected, a division is found but stays,
  // and an unknown name finds nothing.
  const refusals = [
    await ask('delete_department', { department: 'general' }, ann),
    await ask('delete_department', { department: 'Marketing' }),
    await ask('delete_department', { department: 'Nowhere' }),
  ]
  assert.deepEqual(refusals, [
    'Error: Cannot delete the general section',
    'Error: "Marketing" is a division, which stays',
    'Error: Department "Nowhere" not found',
  ])

  const [, id] = /^Created department "Space" \((space-\w+)\)\.$/.exec(
    await ask('create_department', { name: 'Space' }),
  )!
  // What create_department made stands as a division without departments, so there is no place in
  // it for an agent yet.
  const refusal = await ask('move_agent_to_department', { agentName: 'Eve', department: 'Space' })
  assert.equal(refusal, 'Error: Division "Space" has no departments — create one first')
  assert.match(await ask('list_departments', {}), new RegExp(`\n- Space \\(${id}\\) \\| agents: \\(empty\\)$`))
})
