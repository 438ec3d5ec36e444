/*
 * Runs both migrations against real files in a temporary folder, and applyOrgTemplate on plain
 * objects. Each test gets its own account folder, while one OrgFiles serves them all and finds the
 * current folder through its callback. The clock stands still, so ids and backup names are the
 * same in each run. Where both migrations run, the chart comes first, as the template has nothing
 * to fill without it.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { applyOrgTemplate } from './apply-org-template.ts'
import { migrateOrgChart } from './migrate-org-chart.ts'
import { OrgFiles } from './org-files.ts'
import { migrateOrgBoardTemplate } from './seed-org-template.ts'

let accountFolder: string
let logged: string[]
beforeEach(() => {
  // The account lies one level down because backups are made beside it: this way they stay inside
  // the temporary folder and go with it. Only the parent exists at first; each test creates what
  // it needs of the account.
  accountFolder = join(mkdtempSync(join(tmpdir(), 'tarvio-chart-')), 'account')
  logged = []
})
afterEach(() => rmSync(dirname(accountFolder), { recursive: true }))

const log = (line: string) => logged.push(line)
const orgFiles = new OrgFiles({ locateFolder: () => join(accountFolder, 'org'), log })
const migration = () => ({ accountFolder, orgFiles, now: () => Date.UTC(2027, 0, 1), log })
const read = (path: string) => JSON.parse(readFileSync(join(accountFolder, path), 'utf8'))
/**
 * Text is written as it stands, which lets a test store broken JSON; anything else is serialised.
 */
function write(path: string, content: unknown) {
  mkdirSync(dirname(join(accountFolder, path)), { recursive: true })
  writeFileSync(join(accountFolder, path), typeof content === 'string' ? content : JSON.stringify(content))
}
const listBackups = () => readdirSync(dirname(accountFolder)).filter((name) => name !== basename(accountFolder))

test('a new account gets the default organisation with all divisions of the template, once', () => {
  // An agents folder makes the account count as used. Without it and without a departments folder,
  // migrateOrgChart would only write its marker, and there would be no chart to fill.
  mkdirSync(join(accountFolder, 'agents'), { recursive: true })
  // The single byte e9 is not valid UTF-8, so the backup can copy this file only if it handles
  // names as bytes.
  writeFileSync(Buffer.from(join(accountFolder, 'agents/caf\xe9'), 'latin1'), '') // as old archives name files
  for (const _start of [1, 2]) {
    migrateOrgChart(migration())
    migrateOrgBoardTemplate(migration())
  }
  assert.deepEqual(orgFiles.listOrgs(), [
    {
      id: 'default-org',
      name: 'My Organization',
      createdAt: Date.UTC(2027, 0, 1),
      isDefault: true,
      templateId: 'standard_agent_org',
      ownerAgentId: null,
      strategyLeadAgentId: null,
      deliveryLeadAgentId: null,
    },
  ])
  // The template has 7 divisions and 21 departments. The General division and its department match
  // none of them, hence 7 + 1 and 21 + 1.
  assert.deepEqual([orgFiles.listDivisions().length, orgFiles.readOrgDepartments().length], [8, 22])
  // These counts are from the first round. Had the second one seeded again, it would have found
  // each slot filled and written zeros.
  assert.partialDeepStrictEqual(read('.orgboard-template-v1'), { divisionsCreated: 7, departmentsCreated: 21 })
  assert.equal(listBackups().length, 2)
})

test('older sections become divisions, and agents find their place there', () => {
  // The entry without an id is dropped, and General, being first, becomes the division for agents
  // whose section is unknown.
  write('agents/sections.json', [{ id: 'general', name: 'General' }, { id: 'sales', name: 'Sales' }, { name: 'no id' }])
  write('agents/ada/config.json', { id: 'ada', sectionId: 'sales', name: 'Ada' })
  write('agents/bob/config.json', { id: 'bob', sectionId: 'gone' })
  write('agents/eve/config.json', '{"id"')
  write('departments/departments.json', [])
  migrateOrgChart(migration())
  const place = { orgId: 'default-org', divisionId: 'sales', departmentId: 'sales-general', sectionId: 'sales' }
  assert.deepEqual(read('agents/ada/config.json'), { id: 'ada', name: 'Ada', ...place })
  // No division is called gone, so bob goes to the first one, yet his own sectionId is kept.
  assert.partialDeepStrictEqual(read('agents/bob/config.json'), { divisionId: 'general', sectionId: 'gone' })
  assert.match(logged.join(), /failed to migrate .*eve/)
  assert.ok(existsSync(join(accountFolder, 'departments/departments.legacy.json')))
})

test('a migration that was cut off keeps the chart on which the user has worked since', () => {
  write('agents/ada/config.json', { id: 'ada' })
  // The default organisation in orgs.json marks the chart as whole, so no first chart is written
  // over it. Ada has no section and lands in the first division, lab, and its department x.
  write('org/orgs.json', [{ id: 'default-org', name: 'Ada & Co', createdAt: 1, isDefault: true }])
  write('org/divisions.json', [{ id: 'lab', name: 'Lab', orgId: 'default-org' }])
  write('org/departments.json', [{ id: 'x', name: 'X', divisionId: 'lab', orgId: 'default-org', agentIds: ['bob'] }])
  migrateOrgChart(migration())
  assert.equal(orgFiles.listOrgs()[0]?.name, 'Ada & Co')
  assert.partialDeepStrictEqual(read('agents/ada/config.json'), { divisionId: 'lab', departmentId: 'x' })
})

test('a chart of which only a part could be written is made anew', () => {
  write('agents/sections.json', [{ id: 'sales', name: 'Sales' }])
  // A folder in the place of departments.json makes that write fail after divisions.json is
  // written. orgs.json, which comes last, is then still missing, so the second run starts the
  // chart again.
  mkdirSync(join(accountFolder, 'org/departments.json'), { recursive: true })
  assert.throws(() => migrateOrgChart(migration()))
  rmSync(join(accountFolder, 'org/departments.json'), { recursive: true })
  migrateOrgChart(migration())
  assert.deepEqual([orgFiles.listDivisions()[0]?.id, orgFiles.readOrgDepartments()[0]?.id], ['sales', 'sales-general'])
})

test('a chart that has faults is filled all the same, and one that is still to come later', () => {
  write('agents/sections.json', '[')
  assert.throws(() => migrateOrgChart(migration()))
  // With neither a chart marker nor an organisation this call returns without its own marker,
  // which is what lets the later call fill the chart.
  migrateOrgBoardTemplate(migration())
  write('agents/sections.json', [{ id: 'general', name: 'General' }])
  migrateOrgChart(migration())
  // The reference to gone is broken before the template is applied, so the check afterwards does
  // not count it as a new error.
  write('org/departments.json', [{ id: 'x', name: 'X', divisionId: 'gone', orgId: 'default-org' }])
  migrateOrgBoardTemplate(migration())
  assert.equal(orgFiles.listDivisions().length, 8)
  assert.ok(existsSync(join(accountFolder, '.orgboard-template-v1')))
})

test('what cannot be read is neither replaced nor taken for empty', () => {
  write('agents/sections.json', '[{"id": "sal')
  assert.throws(() => migrateOrgChart(migration()), /failed to parse sections.json/)
  write('org/orgs.json', '[{"id"')
  assert.deepEqual(orgFiles.listOrgs(), [])
  assert.throws(() => orgFiles.requireOrgs(), /Failed to read orgs.json/)
  assert.throws(() => migrateOrgBoardTemplate(migration()), /Failed to read orgs.json/)
  // Both migrations read their input before they copy the account, so a file that stays broken
  // does not cost a backup at each start.
  assert.equal(listBackups().length, 0)
})

test('divisions and departments of the same name take their place in the template', () => {
  const division = (id: string, name: string) => ({ id, name, orgId: 'o' })
  const chart = {
    orgs: [{ id: 'o', name: 'O', createdAt: 1 }],
    divisions: [division('ops', 'Operations'), division('sm', 'Sales & Marketing')],
    departments: [{ id: 's', name: 'Safety and Standards', divisionId: 'ops', orgId: 'o' }],
  }
  const filled = applyOrgTemplate('o', chart, 1)
  // One of the 7 divisions and one of the 21 departments are matched by name, which leaves 6 and
  // 20 to create. Sales & Marketing matches no slot and stays as it is, without a templateSlot.
  assert.deepEqual([filled.divisionsCreated, filled.departmentsCreated], [6, 20])
  assert.partialDeepStrictEqual(filled.divisions, [{ templateSlot: 'operations', leadId: 'strategy' }, { id: 'sm' }])
  assert.equal(filled.divisions[1]?.templateSlot, undefined)
  assert.equal(filled.departments[0]?.templateSlot, 'safety_standards')
  assert.equal(applyOrgTemplate('o', filled, 2).departmentsCreated, 0)
})
