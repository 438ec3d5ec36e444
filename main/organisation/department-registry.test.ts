/*
 * Tests the department registry on real files in a temporary folder, which is made anew for each
 * test. The clock is a variable, so ids, creation times and budget days can be foretold. `open`
 * makes another registry on the same folder; what that one lists must have come through the file.
 * `store` writes a file as the registry might find it.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { DepartmentRegistry } from './department-registry.ts'

let folder: string
let now: number
const open = () => new DepartmentRegistry({ locateFolder: () => folder, now: () => now, log() {} })
const store = (content: unknown) => writeFileSync(join(folder, 'departments.json'), JSON.stringify(content))

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-departments-'))
  now = Date.UTC(2027, 0, 1)
})
afterEach(() => rmSync(folder, { recursive: true }))

test('an agent is in one department, and manages none that it has left', () => {
  const registry = open()
  const [alpha, beta] = ['Alpha', 'Beta'].map((name) => registry.createDepartment({ name }))
  registry.assignAgent(alpha!.id, 'ada', 'manager')
  // Ada is already a member and manages Alpha, so being assigned as a worker changes nothing
  // there.
  registry.assignAgent(alpha!.id, 'ada', 'worker')
  assert.equal(registry.getDepartment(alpha!.id)?.managerId, 'ada')
  registry.assignAgent(beta!.id, 'ada', 'worker')
  // Read by a second registry, which proves that leaving Alpha's seat was also written to the
  // file.
  assert.partialDeepStrictEqual(open().listDepartments(), [
    { id: 'general', agentIds: [] },
    { name: 'Alpha', managerId: null, agentIds: [] },
    { name: 'Beta', managerId: null, agentIds: ['ada'] },
  ])
  assert.throws(() => registry.deleteDepartment(beta!.id), /"Beta" — 1 agent\(s\) still assigned/)
  assert.throws(() => registry.deleteDepartment('general'), /Cannot delete the General department/)
  registry.deleteDepartment('unknown')
})

test('departments made in one millisecond have ids of their own, and an update keeps id and time', () => {
  const registry = open()
  // The clock stands still here, so equal slugs can only be told apart by the time that is counted
  // up in the id.
  const ids = ['研究', '销售'].map((name) => registry.createDepartment({ name }).id)
  assert.equal(new Set(ids).size, 2)
  // Only `daily` is given for the budget; `spent` and `lastReset` must survive the merge.
  const patch = { id: 'new', createdAt: 'new', tokenBudget: { daily: 5 } }
  const { id, createdAt, tokenBudget } = registry.updateDepartment(ids[0]!, patch)
  assert.deepEqual(
    [id, createdAt, tokenBudget],
    [
      ids[0],
      '2027-01-01T00:00:00.000Z',
      {
        daily: 5,
        spent: 0,
        lastReset: '2027-01-01',
      },
    ],
  )
})

test('gaps in the file are filled, budgets begin anew each day, and a damaged file is kept', () => {
  // The null name is replaced by the id, and the two entries without an id are dropped. The budget
  // is from the day before the test's clock, so its 7 spent tokens go back to 0.
  store([
    { id: 'a', name: null, tokenBudget: { daily: 5_000, spent: 7, lastReset: '2026-12-31' } },
    { name: 'no id' },
    1,
  ])
  const registry = open()
  registry.resetDailyBudgets()
  const tokenBudget = { daily: 5_000, spent: 0, lastReset: '2027-01-01' }
  assert.partialDeepStrictEqual(registry.listDepartments(), [{ id: 'a', name: 'a', tokenBudget }, { id: 'general' }])

  // JSON that breaks off. Listing adds the general department and so writes the file, which must
  // first put the damaged one aside.
  writeFileSync(join(folder, 'departments.json'), '[{"id": "lost')
  registry.resetForCurrentProfile()
  assert.deepEqual(
    registry.listDepartments().map(({ id }) => id),
    ['general'],
  )
  const copy = readdirSync(folder).find((name) => name.startsWith('departments.json.damaged-'))
  assert.match(readFileSync(join(folder, copy!), 'utf8'), /lost/)
})
