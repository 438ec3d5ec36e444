/**
 * A flat list of departments with their members, a manager and a daily token budget. It is older than the organisation chart
 * and kept beside it; every agent is in it, if only in the catch-all department `general`.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { RegistryDepartment } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText, listOf } from '../../window-bridge/shapes.ts'
import { idSlug } from '../agents/manager/record/agent-ids.ts'
import { keepDamagedCopy } from '../files/damaged-copy.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

const DEFAULT_DEPARTMENT_DAILY_TOKENS = 200_000
const DEFAULT_DEPARTMENT_COLOR = '#9c9a92'
const GENERAL_ID = 'general'

/**
 * The budget may be given in part: `{ daily: 5 }` leaves `spent` and `lastReset` as they are.
 */
export type DepartmentPatch = Partial<Omit<RegistryDepartment, 'tokenBudget'>> & {
  tokenBudget?: Partial<RegistryDepartment['tokenBudget']>
}

type Dependencies = {
  /** Called at each use, so that the registry follows the signed-in account. */
  locateFolder: () => string
  now: () => number
  log: (message: string) => void
}

export class DepartmentRegistry {
  readonly #dependencies: Dependencies
  /**
   * Null until the first use and after a reset. Read it through `#departments`, which loads the
   * file and sees to the general department.
   */
  #loaded: Map<string, RegistryDepartment> | null = null
  /**
   * Set when the file exists but can't be read or holds no array. The next write then keeps a copy
   * of it first.
   */
  #isDamaged = false
  #waits = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The next call reads the file of whichever account is mounted by then. */
  resetForCurrentProfile(): void {
    this.#loaded = null
  }

  /** Writes once what `change` does to many. */
  changeAtOnce(change: () => void): void {
    // While this is set, `#persist` does nothing. The write in `finally` also happens when
    // `change` throws, so the file holds whatever was changed up to then. Calls must not be
    // nested, as the inner one would end the waiting for both.
    this.#waits = true
    try {
      change()
    } finally {
      this.#waits = false
      this.#persist()
    }
  }

  createDepartment({ name, description = '', color }: { name: string; description?: string; color?: string }) {
    if (!name.trim()) throw new Error('A department needs a name')
    const slug = idSlug(name)
    // The time is counted up until the id is free. With the slug `sales` and the time 1000 the id
    // is `sales-rs`; if that is taken, 1001 gives `sales-rt`. `createdAt` still comes from the
    // clock.
    let time = this.#dependencies.now()
    while (this.#departments.has(`${slug}-${time.toString(36)}`)) time++
    const id = `${slug}-${time.toString(36)}`
    // A missing colour is left out rather than spread as undefined, which would overwrite the
    // default.
    return this.#add({ ...this.#newDepartment(id, name, description), ...(color !== undefined && { color }) })
  }

  getDepartment(id: string): RegistryDepartment | null {
    // Callers get a copy. Changing it has no effect on the registry; `updateDepartment` is the way
    // to do that.
    return structuredClone(this.#departments.get(id) ?? null)
  }

  listDepartments(): RegistryDepartment[] {
    return structuredClone([...this.#departments.values()])
  }

  updateDepartment(id: string, patch: DepartmentPatch): RegistryDepartment {
    const department = this.#require(id)
    const { createdAt, tokenBudget } = department
    // `id` and `createdAt` stand last, so a patch can't change them. The patch is cloned so that
    // its arrays aren't shared with the caller.
    const changed = { ...department, ...structuredClone(patch), id, createdAt }
    this.#departments.set(id, { ...changed, tokenBudget: { ...tokenBudget, ...patch.tokenBudget } })
    this.#persist()
    return this.getDepartment(id)!
  }

  deleteDepartment(id: string): void {
    if (id === GENERAL_ID) throw new Error('Cannot delete the General department')
    const department = this.#departments.get(id)
    // An unknown id is no error, so deleting twice does no harm.
    if (!department) return
    const { name, agentIds } = department
    if (agentIds.length > 0) {
      throw new Error(`Cannot delete department "${name}" — ${agentIds.length} agent(s) still assigned`)
    }
    this.#departments.delete(id)
    this.#persist()
  }

  /** An agent is in one department. A worker who already manages this one goes on doing so. */
  assignAgent(departmentId: string, agentId: string, role: 'manager' | 'worker'): void {
    const department = this.#require(departmentId)
    const isMember = department.agentIds.includes(agentId)
    // Holding means being a member or the manager, so a seat without membership is found as well.
    // Departments are compared as objects, which works because `#require` returns the one in the
    // map.
    const others = [...this.#departments.values()].filter((other) => other !== department && holds(other, agentId))
    // Nothing would change, so nothing is written. A member who comes as a worker keeps the
    // manager's seat if it has it.
    if (isMember && others.length === 0 && (role === 'worker' || department.managerId === agentId)) return
    for (const other of others) takeOut(other, agentId)
    if (!isMember) department.agentIds.push(agentId)
    // The manager before stays in `agentIds` and so becomes a worker.
    if (role === 'manager') department.managerId = agentId
    this.#persist()
  }

  removeAgent(departmentId: string, agentId: string): void {
    const department = this.#departments.get(departmentId)
    if (!department || !holds(department, agentId)) return
    takeOut(department, agentId)
    this.#persist()
  }

  getDepartmentForAgent(agentId: string): RegistryDepartment | null {
    // Goes by membership alone; somebody who is named only as manager isn't found here.
    const department = [...this.#departments.values()].find(({ agentIds }) => agentIds.includes(agentId))
    return structuredClone(department ?? null)
  }

  /**
   * Can be called as often as one likes: a budget already reset today is skipped, and the file is
   * written only if one was changed.
   */
  resetDailyBudgets(): void {
    const today = this.#today()
    const spent = [...this.#departments.values()].filter(({ tokenBudget }) => tokenBudget.lastReset !== today)
    for (const { tokenBudget } of spent) Object.assign(tokenBudget, { spent: 0, lastReset: today })
    if (spent.length > 0) this.#persist()
  }

  get #departments(): Map<string, RegistryDepartment> {
    if (!this.#loaded) {
      // Must be set before `#add`, which comes back to this getter; with `#loaded` still null that
      // would load again without end.
      this.#loaded = this.#load()
      if (!this.#loaded.has(GENERAL_ID)) {
        this.#add(
          this.#newDepartment(GENERAL_ID, 'General', 'Catch-all department for agents without an explicit team'),
        )
      }
    }
    return this.#loaded
  }

  get #file() {
    return join(this.#dependencies.locateFolder(), 'departments.json')
  }

  #load(): Map<string, RegistryDepartment> {
    const file = readJsonFile(this.#file)
    // A missing file is the normal start and not damage. Valid JSON that isn't an array does count
    // as damage.
    this.#isDamaged = file.ok ? !Array.isArray(file.value) : file.reason !== 'missing'
    if (!file.ok && file.reason !== 'missing') {
      this.#dependencies.log(`[departments] failed to load departments.json: ${file.error}`)
    }
    const stored = file.ok && Array.isArray(file.value) ? file.value : []
    // Entries without a text id are dropped. If an id occurs twice, the later entry wins in the
    // map.
    const named = stored.filter(isRecord).filter(({ id }) => isText(id))
    return new Map(named.map((department) => [department.id as string, this.#complete(department)]))
  }

  /**
   * Replaces each known field of the wrong type by its default, so the rest of the class needs no
   * checks. The budget is filled field by field: `{ daily: 5000 }` keeps its 5000 and gets 0 spent
   * and today's date.
   */
  #complete(stored: Record<string, unknown>): RegistryDepartment {
    const id = stored.id as string
    const defaults = this.#newDepartment(id, id, '')
    const budget = isRecord(stored.tokenBudget) ? stored.tokenBudget : {}
    const text = (value: unknown, absent: string) => (isText(value) ? value : absent)
    const number = (value: unknown, absent: number) => (isNumber(value) ? value : absent)
    return {
      ...stored, // what other versions have added stays
      id,
      name: text(stored.name, id),
      description: text(stored.description, ''),
      managerId: isText(stored.managerId) ? stored.managerId : null,
      agentIds: listOf(isText)(stored.agentIds) ? stored.agentIds : [],
      sharedMemory: Array.isArray(stored.sharedMemory) ? stored.sharedMemory : [],
      tokenBudget: {
        daily: number(budget.daily, defaults.tokenBudget.daily),
        spent: number(budget.spent, 0),
        lastReset: text(budget.lastReset, defaults.tokenBudget.lastReset),
      },
      color: text(stored.color, DEFAULT_DEPARTMENT_COLOR),
      roomletRoomId: isText(stored.roomletRoomId) ? stored.roomletRoomId : null,
      createdAt: text(stored.createdAt, defaults.createdAt),
    }
  }

  #newDepartment(id: string, name: string, description: string): RegistryDepartment {
    return {
      id,
      name,
      description,
      managerId: null,
      agentIds: [],
      sharedMemory: [],
      tokenBudget: { daily: DEFAULT_DEPARTMENT_DAILY_TOKENS, spent: 0, lastReset: this.#today() },
      color: DEFAULT_DEPARTMENT_COLOR,
      roomletRoomId: null,
      createdAt: new Date(this.#dependencies.now()).toISOString(),
    }
  }

  #add(department: RegistryDepartment): RegistryDepartment {
    this.#departments.set(department.id, department)
    mkdirSync(join(this.#dependencies.locateFolder(), department.id), { recursive: true }) // for its procedures
    this.#persist()
    return structuredClone(department)
  }

  /**
   * Returns the stored object itself, not a copy. Whoever changes it has to call `#persist`.
   */
  #require(id: string): RegistryDepartment {
    const department = this.#departments.get(id)
    if (!department) throw new Error(`Department "${id}" not found`)
    return department
  }

  #persist() {
    if (this.#waits) return
    // The damaged file is copied before the first write replaces it. If copying fails, the flag
    // stays set: changes live in memory only, and the next write tries the copy again.
    if (this.#isDamaged) {
      try {
        keepDamagedCopy(this.#file)
      } catch (error) {
        this.#dependencies.log(`[departments] no copy of the damaged file: ${errorMessage(error)}`)
        return // nothing takes its place
      }
      this.#isDamaged = false
    }
    writeFileAtomically(this.#file, JSON.stringify([...this.#departments.values()], null, 2))
  }

  /**
   * The day in UTC, so budgets turn over at midnight UTC and not at local midnight.
   */
  #today() {
    return new Date(this.#dependencies.now()).toISOString().slice(0, 10)
  }
}

const holds = ({ agentIds, managerId }: RegistryDepartment, agentId: string) =>
  agentIds.includes(agentId) || managerId === agentId

/**
 * Changes the department in place and leaves the writing to the caller, which can take an agent
 * out of several and write once.
 */
function takeOut(department: RegistryDepartment, agentId: string) {
  department.agentIds = department.agentIds.filter((id) => id !== agentId)
  if (department.managerId === agentId) department.managerId = null
}
