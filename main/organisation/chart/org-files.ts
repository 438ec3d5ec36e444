/** The three files of the organisation chart. They are small, and read anew by whoever needs them. */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  DEFAULT_ORG_ID,
  type DepartmentRecord,
  type DivisionRecord,
  type OrgRecord,
} from '../../../window-bridge/organisation.ts'
import { isNumber, isRecord, isText, recordOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

export type OrgFileName = 'orgs.json' | 'divisions.json' | 'departments.json'

type Dependencies = {
  /** Called at each use, so that the chart follows the signed-in account. */
  locateFolder: () => string
  log: (message: string) => void
}

/**
 * Only these fields are checked. The others pass through as stored, whatever their type.
 */
const isOrg = recordOf<Pick<OrgRecord, 'id' | 'name' | 'createdAt'>>({ id: isText, name: isText, createdAt: isNumber })
const isNamed = recordOf<Pick<DivisionRecord, 'id' | 'name'>>({ id: isText, name: isText })

/**
 * Keeps no content between calls. The three private readers differ only in what they do with an
 * unreadable file: ignore it, log it or throw. For each of them a missing file is an empty list,
 * so is JSON that is no array, and entries that are no records are dropped.
 */
export class OrgFiles {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  locate(file: OrgFileName): string {
    return join(this.#dependencies.locateFolder(), file)
  }

  // ---- for views: what can't be read is logged and reads as empty

  listOrgs(): OrgRecord[] {
    return this.#readLogged('orgs.json', 'orgs').filter(isOrg)
  }

  listDivisions(): DivisionRecord[] {
    // The records are rebuilt from known fields, so powerups and createdAt are gone. Writing this
    // list back would lose them; changes start from requireDivisions.
    return this.#readLogged('divisions.json', 'divisions').filter(isNamed).map(normalizeDivision)
  }

  /**
   * Unlike listOrgs, this neither logs a failure nor checks the fields, so the cast is all that
   * stands for the type.
   */
  readOrgs(): OrgRecord[] {
    return this.#read('orgs.json') as OrgRecord[]
  }

  readDivisions(): DivisionRecord[] {
    return this.#read('divisions.json') as DivisionRecord[]
  }

  readOrgDepartments(): DepartmentRecord[] {
    return (this.#read('departments.json') as DepartmentRecord[]).map(withSoundWorkers)
  }

  // ---- for changes: what can't be read stops them, or they would replace it by next to nothing

  requireOrgs(): OrgRecord[] {
    // Includes records that lack a name or date, which the views leave out, so that a change which
    // writes the list back keeps them.
    return this.#require('orgs.json') as OrgRecord[]
  }

  /** Those that the views know. */
  requireListedOrgs(): OrgRecord[] {
    return this.requireOrgs().filter(isOrg)
  }

  requireDivisions(): DivisionRecord[] {
    return this.#require('divisions.json') as DivisionRecord[]
  }

  requireDepartments(): DepartmentRecord[] {
    return (this.#require('departments.json') as DepartmentRecord[]).map(withSoundWorkers)
  }

  /**
   * Replaces the whole file, so the caller passes the full list. Each file is written by itself: a
   * change to several can stop between two of them, and the order of the calls decides what is
   * left.
   */
  write(file: OrgFileName, records: readonly object[]): void {
    const path = this.locate(file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileAtomically(path, JSON.stringify(records, null, 2))
  }

  #read(file: OrgFileName): Record<string, unknown>[] {
    const stored = readJsonFile(this.locate(file))
    return stored.ok && Array.isArray(stored.value) ? stored.value.filter(isRecord) : []
  }

  #readLogged(file: OrgFileName, subject: string): Record<string, unknown>[] {
    const stored = readJsonFile(this.locate(file))
    if (!stored.ok && stored.reason !== 'missing') {
      this.#dependencies.log(`[${subject}] failed to read ${this.locate(file)}: ${stored.error}`)
    }
    return stored.ok && Array.isArray(stored.value) ? stored.value.filter(isRecord) : []
  }

  /**
   * A missing file is no failure here, or a new account could never get its first chart.
   */
  #require(file: OrgFileName): Record<string, unknown>[] {
    const stored = readJsonFile(this.locate(file))
    if (!stored.ok && stored.reason !== 'missing') throw new Error(`Failed to read ${file}: ${stored.error}`)
    return stored.ok && Array.isArray(stored.value) ? stored.value.filter(isRecord) : []
  }
}

/** Somebody may have edited the file. */
function withSoundWorkers(department: DepartmentRecord): DepartmentRecord {
  // An absent list stays absent, as in a General department. Otherwise only texts are kept, once
  // each: ['ada', 7, 'ada'] becomes ['ada'], and a value that is no array becomes an empty list.
  if (department.agentIds === undefined) return department
  const agentIds: unknown[] = Array.isArray(department.agentIds) ? department.agentIds : []
  return { ...department, agentIds: [...new Set(agentIds.filter(isText))] }
}

function normalizeDivision(division: DivisionRecord): DivisionRecord {
  // A wrong optional value is left out instead of being set to undefined. null is kept for
  // managerId and leadId, since it differs from absent: applyOrgTemplate fills in a lead only
  // where there is none stored.
  const { id, name, orgId, position, color, managerId, templateSlot, leadId } = division
  return {
    id,
    name,
    orgId: isText(orgId) ? orgId : DEFAULT_ORG_ID,
    position: isNumber(position) ? position : 0,
    ...(isText(color) && { color }),
    ...((isText(managerId) || managerId === null) && { managerId }),
    ...(isText(templateSlot) && { templateSlot }),
    ...((leadId === 'strategy' || leadId === 'delivery' || leadId === null) && { leadId }),
  }
}
