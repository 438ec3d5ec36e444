/*
 * Runs the organisation chart and the agent manager together on a test account and checks that
 * both agree on who works where. Every test opens its own company through openCompany, changes it
 * through the chart's operations or the agent records, and then compares agent objects, worker
 * lists, seats and the JSON files on disk. The objects that hire returns are read again after
 * later moves, so the tests rely on changes showing up in those same objects. Chart and manager
 * need each other, which is why openCompany hands the chart functions that look up the manager
 * when they are called.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { AgentSyncRow } from '../../window-bridge/sync.ts'
import { createTestManager } from '../agents/manager/manager-fixture.ts'
import { listScopeDatabases, OrganisationMemories } from '../memory/index.ts'
import { createOrganisation } from './create-organisation.ts'

/** A new account, or one whose agents lie there before the chart does. */
async function openCompany(t: TestContext, store: { id: string; sectionId?: string }[] = []) {
  // Collects the notices to the channel seeder in the order of the calls. The callbacks keep this
  // very array, so a test must empty it in place and not replace it.
  const told: string[] = []
  const tell = (name: string) => () => void told.push(name)
  const common = { now: Date.now, log: () => {} }
  // This and the closures below name office, which is a const declared further down. They may run
  // only after that line: a call while createOrganisation is still at work would throw a
  // ReferenceError.
  const accounts = { getAccountTarvioRoot: () => office.account.folder }
  const organisationMemories = new OrganisationMemories({ ...common, accounts })
  const organisation = createOrganisation({
    ...common,
    organisationMemories,
    locate: (folder = '') => join(office.account.folder, folder),
    agentManager: () => office.manager,
    // The two ensure stubs return the count that push gives instead of a channel, and the cast to
    // never gets them past the type check.
    channelSeeder: () => ({
      ensureMainForOrg: (() => told.push('main')) as never,
      ensureDivisionChannel: (() => told.push('division')) as never,
      onAgentMoved: tell('agent moved'),
      onDivisionCreated: tell('created'),
      onDivisionRenamed: tell('renamed'),
      onDivisionDeleted: tell('deleted'),
      onOrgDeleted: tell('all deleted'),
      onDepartmentMoved: tell('moved'),
    }),
  })
  // Registered before the manager is made, so the memories are closed even if the rest of the
  // setup throws.
  t.after(() => organisationMemories.close())
  const office = createTestManager(t, () => ({ output: 'done' }), { ...organisation, organisationMemories })
  // Stored records have to lie there before loadAll, because the tests that pass them are about
  // what loading does with agents the chart does not know.
  for (const agent of store) office.store(agent)
  await office.manager.loadAll()
  // Goes to the disk at each call, so it shows what was written and not what is held in memory.
  const read = (file: string) => JSON.parse(readFileSync(join(office.account.folder, file), 'utf8'))
  // Reads the chart anew at each call, so a result taken earlier does not follow later changes.
  // The organisation is part of the lookup because the same names occur in several of them. A name
  // that is not found gives undefined despite the exclamation mark, and the test then fails at the
  // next property access.
  const department = (name: string, orgId = 'default-org') =>
    organisation.orgFiles.readOrgDepartments().find((unit) => unit.name === name && unit.orgId === orgId)!
  const division = (name: string, orgId = 'default-org') =>
    organisation.orgFiles.listDivisions().find((unit) => unit.name === name && unit.orgId === orgId)!
  // The place is spread last, so it can add fields such as orgId or isManager and would also win
  // over the role given here.
  const hire = (name: string, place = {}) => office.manager.records.createAgent({ name, role: 'works', ...place })
  return { ...organisation, organisationMemories, office, told, read, department, division, hire }
}

test('on a new account the whole chart is there at once, and a new agent works in its department', async (t) => {
  const company = await openCompany(t)
  const { sections, department, division, managerSeats, hire, agentBoard, office } = company
  assert.equal(sections.getSections().length, 30) // 8 divisions with 22 departments
  const ada = await hire('Ada', { sectionId: department('Promotion').id })
  // Bob is hired into a division, yet he ends up in the worker list of its department Promotion
  // while his sectionId goes on naming the division. The two need not be the same id.
  const bob = await hire('Bob', { sectionId: division('Marketing').id })
  const { agentIds, id } = department('Promotion')
  assert.deepEqual(agentIds, [ada.id, bob.id])
  assert.equal(bob.sectionId, division('Marketing').id)
  // The order within a department and the order in the board's column are separate: only the first
  // one turns around here.
  managerSeats.reorderDeptWorkers(id, [bob.id, ada.id])
  assert.deepEqual(department('Promotion').agentIds, [bob.id, ada.id])
  assert.deepEqual(agentBoard.getBoardConfig().columns[0]?.agentIds, [ada.id, bob.id])
  // The new order has to contain the same people as before. One id for a department of two is
  // refused, as it would silently drop Bob.
  assert.throws(() => managerSeats.reorderDeptWorkers(id, [ada.id]), /set mismatch — got 1 ids, dept has 2/)

  // Dropping the agents from memory and loading them again proves that the department was stored.
  office.manager.unloadForProfileSwitch()
  await office.manager.reloadForCurrentProfile()
  assert.equal(office.manager.getAgentConfig(ada.id)?.departmentId, id)
})

test('who gets a seat leaves every other place, and who is moved leaves the seat', async (t) => {
  const company = await openCompany(t)
  const { office, department, division, managerSeats, agentSections, hire, sections, orgFiles, orgChart } = company
  const ada = await hire('Ada', { sectionId: department('Promotion').id })
  // Ada held no seat before, hence 0 cleared seats, and stood in one worker list, that of
  // Promotion, hence 1 removal.
  const answer = managerSeats.assignManager('division', division('Finance').id, ada.id)
  assert.deepEqual(answer, { success: true, clearedSeats: 0, agentsRemovedFromWorkerLists: 1 })
  // Taking a seat pauses the agent's schedule. A schedule set afterwards lifts the pause again,
  // which the next lines check.
  assert.equal(ada.cronPaused, true)
  ada.schedule = '0 9 * * *'
  office.manager.records.applyTriggers(ada.id) // as when the agent sets its schedule itself
  assert.equal(ada.cronPaused, false)
  // Whoever holds a seat stands in no worker list.
  assert.equal(sections.findSectionListing(ada.id), undefined)
  // An agent has one seat at a time, so the seat in Finance is given up for the one in Income and
  // counted as 1.
  assert.equal(managerSeats.assignManager('department', department('Income').id, ada.id).clearedSeats, 1)
  assert.equal(division('Finance').managerId, null)
  assert.equal(ada.departmentId, department('Income').id) // whose memories, procedures and messages are its own now

  // A move to a division ends in one of its departments, here Review. It empties the seat in
  // Income and lets the schedule run again.
  agentSections.moveAgentToSection(ada.id, division('Quality').id)
  assert.equal(department('Income').managerId, null)
  assert.deepEqual([department('Review').agentIds, ada.cronPaused], [[ada.id], false])

  const bob = await hire('Bob')
  const older = { id: 'older', name: 'Of another version' }
  // An organisation with just an id and a name is written past the chart's own operations. The
  // last assertion of this test expects it back with no field added or lost after all the changes
  // in between.
  orgFiles.write('orgs.json', [...orgFiles.readOrgs(), older])
  // Ada gets the seat first and Bob then takes it from her. She does not fall out of the chart but
  // returns to Income's worker list.
  for (const { id } of [ada, bob]) managerSeats.assignManager('department', department('Income').id, id)
  assert.deepEqual(department('Income').agentIds, [ada.id]) // whose seat somebody else has taken
  const rows = office.manager.listAgents().map((row) => [row.name, row.departmentName])
  assert.deepEqual(rows, [
    ['Ada', 'Income'],
    ['Bob', 'Income'],
  ])
  // Cleo is there to read the text: once Bob is deleted his seat must be empty, not hold the id of
  // somebody who is gone.
  const cleo = await hire('Cleo', { sectionId: department('Income').id })
  office.manager.deleteAgent(bob.id)
  assert.match(orgChart.buildSelfAwarenessPreamble(cleo), /^Manager: none assigned$/m)
  assert.deepEqual(orgFiles.readOrgs().at(-1), older)
})

test('a new team, in which nobody has a seat yet, is told whom each reports to', async (t) => {
  const { department, hire, orgChart, orgChartOperations, office, managerSeats } = await openCompany(t)
  const sectionId = department('Promotion').id
  // The parent links form a chain from Ada over Bob to Cleo. As long as the department's seat is
  // empty, these links decide who reports to whom.
  const ada = await hire('Ada', { sectionId, isManager: true })
  const bob = await hire('Bob', { sectionId, isManager: true, parentAgentId: ada.id })
  const cleo = await hire('Cleo', { sectionId, parentAgentId: bob.id })
  const { team } = office.manager
  // Shortens a roster to manager, teammates and direct reports, with names joined by commas, so
  // that an empty string means nobody.
  const tellOf = ({ id }: { id: string }) => {
    const { managerName, teammates, directReports } = team.getTeamRoster(id)
    return [managerName, ...[teammates, directReports].map((members) => members.map(({ name }) => name).join())]
  }
  // Manager and direct reports are left out of the teammates. Ada therefore has only Cleo there,
  // since Bob is already her report, and Bob has nobody.
  assert.deepEqual([ada, bob, cleo].map(tellOf), [
    [null, 'Cleo', 'Bob'],
    ['Ada', '', 'Cleo'],
    ['Bob', 'Ada', ''],
  ])
  // A second Bob in another organisation must not show up in Cleo's text, so exactly one line for
  // a Bob is expected below.
  await hire('Bob', { orgId: orgChartOperations.createOrg('Second').id })
  const told = orgChart.buildSelfAwarenessPreamble(cleo)
  // No role stands behind Bob's name because he holds no seat. The text takes this form when there
  // is a reportsTo but no submitsTo.
  assert.match(told, /^You report to: Bob\.\nYour peers: Ada \(Agent\)$/m)
  assert.equal(told.match(/^- Bob /gm)?.length, 1)
  assert.deepEqual(
    [ada, cleo].map(({ id }) => team.findManagerOf(id)?.name),
    [undefined, 'Bob'],
  )
  // A filled seat outweighs the parent links: Cleo now reports to Ada and no longer to Bob, and
  // the two become teammates.
  managerSeats.assignManager('department', sectionId, ada.id)
  assert.deepEqual([bob, cleo].map(tellOf), [
    ['Ada', 'Cleo', ''],
    ['Ada', 'Bob', ''],
  ])
})

test('a chief belongs to its division, whatever becomes of the department that it came from', async (t) => {
  const company = await openCompany(t)
  const { office, department, division, managerSeats, agentSections, orgChart, orgChartOperations, hire } = company
  const ada = await hire('Ada', { sectionId: department('Promotion').id })
  managerSeats.assignManager('division', division('Finance').id, ada.id)
  // A chief's text leaves out the lines about a department, so neither the old department nor its
  // manager may appear.
  assert.doesNotMatch(orgChart.buildSelfAwarenessPreamble(ada), /Promotion|^Manager: /m)
  // To others, too, Ada is listed under the division of her seat and not under the department she
  // was hired into.
  const bob = await hire('Bob', { sectionId: department('Promotion').id })
  assert.match(orgChart.buildSelfAwarenessPreamble(bob), /^- Ada \(works, Finance\)/m)
  // Ada came from this department, but its move to another division must not take her along.
  orgChartOperations.moveDepartmentToDivision(department('Promotion').id, division('Public').id)
  ada.sectionId = department('Training').id // on another computer, which knows of no seat
  // Placing her again keeps the division of her seat, while the sectionId that came in is left as
  // it is.
  agentSections.placeAgent(ada)
  assert.deepEqual([ada.divisionId, ada.sectionId], [division('Finance').id, department('Training').id])
  // Once the department that her sectionId names is deleted, the sectionId falls back to her own
  // division.
  orgChartOperations.deleteSection(department('Training').id)
  assert.equal(ada.sectionId, division('Finance').id)
  ada.sectionId = department('Promotion').id
  // Promotion has been part of Public since the move above, so it goes with the division, and
  // Ada's sectionId falls back as before.
  orgChartOperations.deleteDivision(division('Public').id)
  assert.deepEqual([ada.divisionId, ada.sectionId], [division('Finance').id, division('Finance').id])
  ada.sectionId = 'general' // where a deleted department once left its people
  // Naming the division whose chief she already is does not count as a move, so the seat stays
  // filled.
  office.manager.records.updateAgent(ada.id, { sectionId: division('Finance').id })
  assert.equal(division('Finance').managerId, ada.id)

  // Naming a department does count as one: the seat is emptied and Ada becomes a worker in Income.
  office.manager.records.updateAgent(ada.id, { sectionId: department('Income').id }) // as the chat does
  assert.deepEqual([division('Finance').managerId, department('Income').agentIds], [null, [ada.id]])
})

test('a deleted division leaves its people in their own organisation, and their schedules run', async (t) => {
  const { orgChartOperations, managerSeats, department, division, hire, told, office } = await openCompany(t)
  const { id: orgId, templateId } = orgChartOperations.createOrg('Second', 'standard_agent_org')
  assert.equal(templateId, 'standard_agent_org')
  const place = { orgId, sectionId: department('Promotion', orgId).id }
  const [ada, chief] = [await hire('Ada', place), await hire('Chief', place)]
  const marketing = division('Marketing', orgId)
  // The seat takes the chief out of Promotion's worker list. That is why only Ada is among the
  // migrated agents after the deletion.
  managerSeats.assignManager('division', marketing.id, chief.id)
  const { fallbackDepartmentId, migratedAgentIds } = orgChartOperations.deleteDivision(marketing.id)
  // The two go different ways: Ada as a worker to the fallback department Coordination, the former
  // chief to General with the schedule running again. Both stay in the second organisation.
  assert.equal(fallbackDepartmentId, department('Coordination', orgId).id)
  assert.deepEqual(migratedAgentIds, [ada.id])
  assert.deepEqual([ada.orgId, department('Coordination', orgId).agentIds], [orgId, [ada.id]])
  assert.deepEqual([chief.cronPaused, department('General', orgId).agentIds], [false, [chief.id]])
  assert.ok(told.includes('deleted'))
  // The division of the same name in the default organisation is untouched.
  assert.equal(division('Marketing').name, 'Marketing')

  // A section of another organisation takes nobody away who has a seat here.
  managerSeats.assignManager('division', division('Finance', orgId).id, chief.id)
  // This Finance belongs to the default organisation. The chief's own organisation must win over
  // the section that is asked for.
  office.manager.records.updateAgent(chief.id, { sectionId: division('Finance').id })
  assert.equal(chief.orgId, orgId)
})

test('an agent finds work also where the usual place for it is gone or empty', async (t) => {
  const { orgChartOperations, orgFiles, department, division, hire, sections } = await openCompany(t)
  orgChartOperations.deleteDivision('general')
  // The section with the id general outlives the division of that id, so agents that refer to it
  // still find something.
  assert.ok(sections.getSection('general'))
  for (const name of ['Vision', 'Office of Owner', 'Coordination']) {
    orgChartOperations.moveDepartmentToDivision(department(name).id, division('Quality').id)
  }
  const ada = await hire('Ada')
  // Leaves open which department takes Ada. What counts is that a hire without a place is in
  // somebody's worker list.
  assert.ok(orgFiles.readOrgDepartments().some(({ agentIds }) => agentIds?.includes(ada.id)))

  const { id: orgId } = orgChartOperations.createOrg('Second')
  const bob = await hire('Bob', { orgId })
  // Bob's only known department goes away here. After Lab is created there is a General again, and
  // it lists him.
  orgChartOperations.deleteSection(department('General', orgId).id)
  orgChartOperations.createDivision('Lab', orgId)
  assert.deepEqual(department('General', orgId).agentIds, [bob.id])
  // The search for a place has to pass over the empty first division and go on to Lab.
  orgChartOperations.moveAgentToOrg(ada.id, orgId) // whose first division has no department any more
  assert.equal(ada.divisionId, division('Lab', orgId).id)
})

test('departments move with their people, and names choose within one organisation', async (t) => {
  const company = await openCompany(t)
  const { orgChartOperations, organisationMemories, agentSections, department, division, hire, office } = company
  const ada = await hire('Ada', { sectionId: department('Promotion').id })
  // Makes the agent's own record disagree with the chart on purpose. The move must still find her,
  // so it cannot go by this field.
  ada.departmentId = 'general'
  const { movedAgentIds } = orgChartOperations.moveDepartmentToDivision(
    department('Promotion').id,
    division('Public').id,
  )
  assert.deepEqual([movedAgentIds, ada.divisionId], [[ada.id], division('Public').id])

  const { id: orgId } = orgChartOperations.createOrg('Second', 'standard_agent_org')
  // Names match regardless of case, and without an organisation the default one is searched. The
  // existing division is returned instead of a new one being made.
  assert.equal(agentSections.ensureSection('marketing').id, division('Marketing').id)
  assert.equal(agentSections.ensureSection('marketing', orgId).id, division('Marketing', orgId).id)
  const target = division('Marketing', orgId).id
  assert.throws(
    () => orgChartOperations.moveDepartmentToDivision(department('Income').id, target),
    /Cross-org move blocked/,
  )

  // The people of a deleted department go to General in their own organisation.
  orgChartOperations.deleteSection(department('Promotion').id)
  assert.deepEqual(department('General').agentIds, [ada.id])
  const placeInList = () => office.manager.listAgents().map((row) => [row.orgId, row.departmentName])
  assert.deepEqual(placeInList(), [['default-org', 'General']])
  // One memory lies in the default organisation and one in the second. The move has to add the
  // first to the second without replacing it, which makes 2.
  organisationMemories.memoryService.set('agent', ada.id, 'pet', 'a dog', { createdBy: ada.id })
  const memories = organisationMemories.getMemoryServiceForOrg(orgId)
  memories.set('agent', ada.id, 'home', 'Rome', { createdBy: ada.id }) // it was here before
  orgChartOperations.moveAgentToOrg(ada.id, orgId)
  assert.deepEqual([ada.orgId, ...placeInList()], [orgId, [orgId, 'General']])
  assert.deepEqual([memories.get('agent', ada.id, 'pet')?.value, memories.list('agent', ada.id).length], ['a dog', 2])
  // The moved entry must be found by search as well, not just by its key.
  assert.equal(memories.search('dog', { scope: 'agent', scopeId: ada.id }).length, 1)
  // Deleting the organisation deletes the agents in it, and no scope database may remain in either
  // folder, including the one Ada left.
  assert.deepEqual((await orgChartOperations.deleteOrg(orgId)).deletedAgentIds, [ada.id])
  assert.deepEqual(
    [organisationMemories.memoryService, memories].flatMap(({ baseDir }) => listScopeDatabases(baseDir)),
    [],
  )
  await assert.rejects(orgChartOperations.deleteOrg('default-org'), /Cannot delete the last organization/)
})

test('a deleted section takes neither work nor seat from those whom it lists, and leaves divisions alone', async (t) => {
  const company = await openCompany(t)
  const { orgChartOperations, sections, managerSeats, department, division, hire, office } = company
  const [ada, chief] = [await hire('Ada', { sectionId: department('Income').id }), await hire('Chief')]
  managerSeats.assignManager('division', division('Finance').id, chief.id)
  const team = sections.createSection('Team')
  // The section lists two people whose work and seat are elsewhere. Deleting it must not touch
  // either.
  sections.updateSection(team.id, { agentIds: [ada.id, chief.id] })
  // The second id is that of a division, for which deleteSection does nothing: the chief is still
  // in the seat afterwards.
  for (const id of [team.id, division('Finance').id]) orgChartOperations.deleteSection(id)
  assert.deepEqual([department('Income').agentIds, division('Finance').managerId], [[ada.id], chief.id])
  assert.equal(sections.getSection(team.id), undefined)
  const list = join(office.locate(), 'sections.json')
  rmSync(list)
  // A directory with something in it now stands where the list should be written, so saving fails.
  // The new section must then not linger in memory either.
  mkdirSync(join(list, 'in the way'), { recursive: true })
  assert.throws(() => sections.createSection('Unwritten'))
  assert.ok(!sections.getSections().some(({ name }) => name === 'Unwritten'))
  // Clears the way again, since the steps below change the chart.
  rmSync(list, { recursive: true })

  const bob = await hire('Bob', { sectionId: department('Income').id })
  office.manager.deleteAgent(ada.id)
  assert.deepEqual(department('Income').agentIds, [bob.id])

  const { id: orgId } = orgChartOperations.createOrg('Second')
  const eve = await hire('Eve', { orgId, sectionId: division('General', orgId).id })
  assert.deepEqual([eve.orgId, department('General', orgId).agentIds], [orgId, [eve.id]])

  // Who has gone over to another organisation is not deleted with the old one.
  managerSeats.assignManager('division', division('Quality').id, eve.id)
  // Taking the top seat brings the chief from the default organisation into the second, and so the
  // chief is deleted with it.
  managerSeats.assignManager('org', orgId, chief.id)
  // The array is evaluated from left to right, so Eve's organisation is read before the deletion
  // starts and her section, below, after it.
  assert.deepEqual(
    [eve.orgId, (await orgChartOperations.deleteOrg(orgId)).deletedAgentIds],
    ['default-org', [chief.id]],
  )
  assert.equal(eve.sectionId, division('Quality').id)
})

test('a list that another instance of the app has made stays when this one moves an agent', async (t) => {
  const { sections, read, office, hire, agentSections, division } = await openCompany(t)
  const ada = await hire('Ada')
  const lists = read('agents/sections.json')
  // Adds a section straight to the file, so this instance has not heard of it through its own
  // operations.
  writeFileSync(
    join(office.account.folder, 'agents/sections.json'),
    JSON.stringify([...lists, { id: 'team', name: 'Team' }]),
  )
  // The move writes the lists. Were they written from a copy read earlier, the other instance's
  // section would be lost.
  agentSections.moveAgentToSection(ada.id, division('Finance').id)
  assert.equal(sections.getSection('team')?.name, 'Team')
  assert.equal(read('agents/sections.json').at(-1).id, 'team')
})

test('agents from before the chart get a place in it, and keep it', async (t) => {
  // Ada's record names a section that does not exist and Bob's names none. Both must end up in
  // General.
  const { office, read, department } = await openCompany(t, [{ id: 'ada', sectionId: 'gone' }, { id: 'bob' }])
  const workers = department('General').agentIds
  // The order of loading is left open, so a copy is sorted; sorting the list itself would change
  // it.
  assert.deepEqual([...(workers ?? [])].sort(), ['ada', 'bob'])
  const before = read('org/departments.json')
  await office.restart()
  // A second start finds everybody placed and must change nothing, neither the order nor by
  // listing someone twice.
  assert.deepEqual(read('org/departments.json'), before)

  // The app has ended when the chart was written, and the agent's record not yet.
  office.store({ id: 'ada', orgId: 'elsewhere', departmentId: 'elsewhere' })
  await office.restart()
  // Chart and record disagree after the store above. The chart wins, and the record on disk is
  // corrected to match it.
  const { orgId, departmentId } = office.read('ada', 'config.json')
  assert.deepEqual([orgId, departmentId], ['default-org', department('General').id])
})

test('the chart is changed by its names, each looked up in one organisation', async (t) => {
  const company = await openCompany(t)
  const { orgBoard, orgChartOperations, office, department, division, hire } = company
  const { id: orgId } = orgChartOperations.createOrg('Second', 'standard_agent_org')
  // The organisation given here decides where names are looked up, so Boss lands in the second
  // organisation although both have a Promotion.
  const maker = { orgId, spawnedBy: 'user' as const }
  const boss = await orgBoard.createAgentInDepartmentByName(
    { name: 'Boss', role: 'leads', departmentName: 'promotion', isManager: true },
    maker,
  )
  assert.deepEqual([boss.asManager, department('Promotion', orgId).managerId], [true, boss.agentId])
  // Spaces around the name and its case do not matter. Promotion now exists twice in this
  // organisation, which the next moves need.
  orgBoard.createDepartmentInDivisionByName('Promotion', ' finance ', orgId)
  const ada = await hire('Ada', { orgId })
  const move = (place: { departmentName: string; divisionName?: string }) =>
    orgBoard.moveAgentToDepartmentByName(ada.id, place, orgId)
  assert.throws(() => move({ departmentName: 'Promotion' }), /exists in multiple divisions. Pass divisionName/)
  // The division narrows the search and does not serve as a mere hint: there is a Promotion
  // elsewhere, but none in Quality.
  assert.throws(() => move({ departmentName: 'Promotion', divisionName: 'Quality' }), /"Promotion" not found/)
  const { toDepartmentId } = move({ departmentName: 'Income' })
  company.sections.updateSection(toDepartmentId, { name: 'Growth' })
  // A name of 61 characters is refused, and the department stays Growth, as the next lookup shows.
  assert.throws(() => company.sections.updateSection(toDepartmentId, { name: 'x'.repeat(61) }), /name too long/)
  assert.equal(move({ departmentName: 'growth' }).toDepartmentId, toDepartmentId)
  const { toDivisionId } = move({ departmentName: 'Promotion', divisionName: 'Finance' })
  assert.equal(toDivisionId, division('Finance', orgId).id)
  // The executive scope needs no department or division, since there is one such seat for the
  // organisation.
  orgBoard.assignAgentAsManagerByName(ada.id, { scope: 'executive' }, orgId)
  const { org, divisions } = orgBoard.snapshotOrgBoard(orgId)
  assert.deepEqual([org.ownerAgentName, divisions.length], ['Ada', 8])

  // An agent makes colleagues in its own organisation.
  const { id } = await office.manager.createNewAgent(ada.id, { name: 'Eve', role: 'sells', department: 'marketing' })
  assert.partialDeepStrictEqual(office.manager.getAgentConfig(id), {
    orgId,
    divisionId: division('Marketing', orgId).id,
  })
  // An unknown name is no error here: a division called Space is made in the organisation of the
  // agent who asks.
  await office.manager.createNewAgent(ada.id, { name: 'Max', role: 'helps', department: 'Space' })
  assert.equal(division('Space', orgId).orgId, orgId)
})

test("an agent of the user's other computer works where that place exists, and otherwise keeps its own", async (t) => {
  const company = await openCompany(t)
  const { office, told, department, division, agentSections, orgChartOperations, organisationMemories, hire } = company
  const { records } = office.manager
  const ada = await hire('Ada', { sectionId: department('Promotion').id })
  // Plays a row arriving from the cloud. The second argument is an offset to Ada's present time
  // stamp, so with 1000 there and 1 here the row is stamped 1001 and counts as newer.
  const move = (place: object, updatedAt: number, wasSentFromHere?: boolean) => {
    const config = JSON.stringify({ orgId: 'default-org', ...place })
    records.applyAgentFromCloud({ agent_id: ada.id, updated_at: ada.updatedAt! + updatedAt, config }, wasSentFromHere)
  }
  move({ sectionId: 'general', departmentId: 'general' }, 1)
  move({ sectionId: 'only-there' }, 1)
  // Finance exists here, but the organisation named with it does not, so the place is not taken
  // over.
  move({ sectionId: division('Finance').id, orgId: 'only-there' }, 1)
  assert.deepEqual([ada.departmentId, department('Promotion').agentIds], [department('Promotion').id, [ada.id]])
  records.updateAgent(ada.id, { goal: 'Here' }) // which leaves her where she is there
  // The last push is what the other computer will receive. It must carry the place that was last
  // received from there, or this edit of the goal would move her over there.
  const { agent } = office.pushed.findLast(({ channel }) => channel === 'sync:push-agent')!.args[0] as {
    agent: AgentSyncRow
  }
  assert.equal(JSON.parse(agent.config!).orgId, 'only-there')
  move({ schedule: '0 9 * * *', cronPaused: true }, 1) // as of a manager there
  // The pause belongs to a seat. Ada has none here, so her schedule runs although the row says
  // paused.
  assert.equal(ada.cronPaused, false)
  move({ sectionId: department('Income').id, departmentId: department('Income').id }, 1)
  assert.deepEqual([department('Promotion').agentIds, department('Income').agentIds], [[], [ada.id]])
  // The id contains the name training, and it leads to the department of that name here although
  // its id is spelt differently.
  move({ sectionId: 'default-org-dept-training-0abc-1', departmentId: 'default-org-dept-training-0abc-1' }, 1)
  assert.deepEqual([ada.departmentId, department('Training').agentIds], [department('Training').id, [ada.id]])

  const before = ada.updatedAt!
  agentSections.moveAgentToSection(ada.id, department('Review').id)
  assert.ok(ada.updatedAt! > before, 'a move counts as a change, too')
  // The flag marks a row as sent from here. It must not undo the move made since, even with a
  // later time stamp.
  move({ sectionId: department('Income').id }, 1, true) // comes back with a later time
  assert.deepEqual(department('Review').agentIds, [ada.id])

  // The row lies a minute ahead. With 1000 before, it brings 61000, and the edit below must be
  // stamped above that, or it would count as older than what it changes.
  move({}, 60_000) // this computer's clock is behind
  const { updatedAt } = ada
  records.updateAgent(ada.id, { goal: 'Later' })
  assert.ok(ada.updatedAt! > updatedAt!)

  // An agent that is new here with an unknown section gets the section general, and its record
  // must name the department that lists it.
  records.applyAgentFromCloud({ agent_id: 'new', name: 'New', updated_at: 1, config: '{"sectionId":"only-there"}' })
  assert.equal(agentSections.getSectionForAgent('new')?.id, 'general')
  assert.equal(
    office.read('new', 'config.json').departmentId,
    agentSections.readChart().departments.find(({ agentIds }) => agentIds?.includes('new'))?.id,
  )

  // Both computers may have been set up from one backup.
  const { id: orgId } = orgChartOperations.createOrg('Second')
  const { id: sectionId, divisionId } = department('General', orgId)
  organisationMemories.memoryService.set('agent', ada.id, 'pet', 'a dog', { createdBy: ada.id })
  // Empties the shared array in place, so the comparison below shows exactly the notices that this
  // one row causes.
  told.length = 0
  // This place exists here in full, so the row moves Ada across organisations, and her memories go
  // with her.
  move({ orgId, divisionId, departmentId: sectionId, sectionId }, 1)
  assert.deepEqual([ada.orgId, ada.divisionId, told], [orgId, divisionId, ['agent moved']])
  assert.equal(organisationMemories.getMemoryServiceForOrg(orgId).get('agent', ada.id, 'pet')?.value, 'a dog')
})
