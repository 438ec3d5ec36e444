/**
 * The lists in which the pages show the agents: one for each division and department, the catch-all `general`, and those that
 * agents and importers make. They are kept in memory while the app runs.
 */
import { join } from 'node:path'
import type { SectionRecord } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { idSlug } from '../agents/manager/record/agent-ids.ts'
import { keepDamagedCopy } from '../files/damaged-copy.ts'
import { readFileVersion } from '../files/file-version.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'
import type { OrgFiles } from './chart/org-files.ts'
import { checkName } from './check-name.ts'
import { normalizePowerups } from './section-powerups.ts'

export const GENERAL_SECTION_ID = 'general'

type Dependencies = {
  locateAgentsFolder: () => string
  orgFiles: OrgFiles
  now: () => number
  log: (message: string) => void
}

export class Sections {
  readonly #dependencies: Dependencies
  #sections: SectionRecord[] = []
  /** The file as it was last read or written here. Another instance of the app may have changed it since. */
  #seen = { path: '', version: '' }
  /** Whoever lists thousands of agents asks for the section of each: one look at the file must do. */
  #wasJustSeen = false
  #isDamaged = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The file of the account that is mounted by now. */
  loadSections(): void {
    const path = this.#locate()
    const file = readJsonFile(path)
    this.#isDamaged = !file.ok && file.reason !== 'missing'
    if (!file.ok && file.reason !== 'missing') {
      this.#dependencies.log(`[sections] failed to read ${path}: ${file.error}`)
    }
    const stored = file.ok && Array.isArray(file.value) ? file.value.filter(isRecord) : []
    this.#sections = stored.map((section) => this.#complete(section))
    this.#seen = { path, version: readFileVersion(path) }
    this.ensureGeneralSection()
    this.addMissingMirrors()
  }

  getSections(): SectionRecord[] {
    return structuredClone(this.#current)
  }

  getSection(sectionId: string): SectionRecord | undefined {
    return this.#current.find(({ id }) => id === sectionId)
  }

  findSectionListing(agentId: string): SectionRecord | undefined {
    return this.#current.find(({ agentIds }) => agentIds.includes(agentId))
  }

  ensureGeneralSection(): SectionRecord {
    const general = this.getSection(GENERAL_SECTION_ID)
    if (general) return general
    const made = this.#newSection(GENERAL_SECTION_ID, 'General')
    this.#current.unshift(made)
    this.saveSections()
    return made
  }

  createSection(name: string): SectionRecord {
    const slug = idSlug(name)
    let time = this.#dependencies.now()
    while (this.getSection(`${slug}-${time.toString(36)}`)) time++
    const section = this.#newSection(`${slug}-${time.toString(36)}`, name)
    this.#current.push(section)
    try {
      this.#write()
    } catch (error) {
      this.#sections = this.#sections.filter((other) => other !== section) // the next start would not know it
      throw error
    }
    return structuredClone(section)
  }

  updateSection(sectionId: string, patch: Partial<Pick<SectionRecord, 'name' | 'powerups' | 'agentIds'>>): void {
    const section = this.getSection(sectionId)
    if (!section) throw new Error(`Section "${sectionId}" not found`)
    const { powerups, agentIds } = patch
    if (patch.name !== undefined) {
      const name = checkName(patch.name, 'Department')
      this.#renameDepartment(sectionId, name)
      section.name = name
    }
    if (powerups) {
      section.powerups = normalizePowerups({ ...section.powerups, ...powerups }, this.#dependencies.now())
    }
    if (agentIds) section.agentIds = [...agentIds]
    this.saveSections()
  }

  /** Agents know a department by the name of its record. */
  #renameDepartment(id: string, name: string) {
    const { orgFiles } = this.#dependencies
    const departments = orgFiles.readOrgDepartments()
    const department = departments.find((candidate) => candidate.id === id)
    if (!department || department.name === name) return
    department.name = name
    orgFiles.write('departments.json', departments)
  }

  /** Each division and department is shown as soon as it exists. */
  addMissingMirrors(): void {
    const { orgFiles, now } = this.#dependencies
    const known = new Set(this.#current.map(({ id }) => id))
    const add = (id: unknown, name: unknown, agentIds: string[], createdAt: unknown) => {
      if (!isText(id) || id === '' || known.has(id)) return
      known.add(id)
      const section = this.#newSection(id, isText(name) && name.trim() ? name : 'Department')
      this.#current.push({ ...section, agentIds, createdAt: isNumber(createdAt) ? createdAt : now() })
    }
    for (const { id, name } of orgFiles.listDivisions()) add(id, name, [], undefined)
    for (const { id, name, agentIds, createdAt } of orgFiles.readOrgDepartments()) {
      add(id, name, Array.isArray(agentIds) ? agentIds.filter(isText) : [], createdAt)
    }
    this.saveSections()
  }

  removeSections(sectionIds: ReadonlySet<string>): void {
    this.#sections = this.#current.filter(({ id }) => !sectionIds.has(id))
    this.saveSections()
  }

  /** Lists the agent in these sections and in no others. */
  listAgentIn(agentId: string, sectionIds: readonly string[]): void {
    for (const section of this.#current) {
      const isListed = section.agentIds.includes(agentId)
      if (sectionIds.includes(section.id) === isListed) continue
      section.agentIds = isListed ? section.agentIds.filter((id) => id !== agentId) : [...section.agentIds, agentId]
    }
  }

  /** After a change that could not be completed. */
  restoreSections(sections: SectionRecord[]): void {
    this.#sections = sections
    this.saveSections()
  }

  /** One section for each id, which lists loaded agents alone, and each once. */
  tidy(loadedAgentIds: ReadonlySet<string>): void {
    const seen = new Set<string>()
    this.#sections = this.#current.filter(({ id }) => !seen.has(id) && seen.add(id))
    for (const section of this.#current) {
      section.agentIds = [...new Set(section.agentIds)].filter((agentId) => loadedAgentIds.has(agentId))
    }
  }

  /** They stay as they are when they can't be written; the next change tries again. */
  saveSections(): void {
    try {
      this.#write()
    } catch (error) {
      this.#dependencies.log(`[sections] not written: ${errorMessage(error)}`)
    }
  }

  #write() {
    if (this.#isDamaged) keepDamagedCopy(this.#locate()) // without a copy nothing takes its place
    this.#isDamaged = false
    const path = this.#locate()
    writeFileAtomically(path, JSON.stringify(this.#sections, null, 2))
    this.#seen = { path, version: readFileVersion(path) }
  }

  get #current(): SectionRecord[] {
    const { path, version } = this.#seen
    if (this.#wasJustSeen || path !== this.#locate()) return this.#sections
    this.#wasJustSeen = true
    queueMicrotask(() => {
      this.#wasJustSeen = false
    })
    const found = readFileVersion(path)
    if (found === '' || found === version) return this.#sections
    const file = readJsonFile(path)
    if (file.ok && Array.isArray(file.value)) {
      this.#sections = file.value.filter(isRecord).map((section) => this.#complete(section))
      this.#seen = { path, version: found }
    }
    return this.#sections
  }

  #locate() {
    return join(this.#dependencies.locateAgentsFolder(), 'sections.json')
  }

  #newSection(id: string, name: string): SectionRecord {
    const now = this.#dependencies.now()
    return { id, name, agentIds: [], powerups: normalizePowerups(undefined, now), createdAt: now }
  }

  #complete({ id, name, agentIds, powerups, createdAt }: Record<string, unknown>): SectionRecord {
    const now = this.#dependencies.now()
    return {
      id: isText(id) && id.trim() ? id : idSlug(isText(name) ? name : 'section'),
      name: isText(name) && name.trim() ? name : 'Section',
      agentIds: Array.isArray(agentIds) ? agentIds.filter(isText) : [],
      powerups: normalizePowerups(powerups, now),
      createdAt: isNumber(createdAt) ? createdAt : now,
    }
  }
}
