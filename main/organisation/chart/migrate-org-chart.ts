/**
 * Gives an account its organisation chart, once: the sections of older versions become divisions, each agent gets its place
 * there, and a new account gets the default organisation.
 */
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DEFAULT_ORG_ID, type DepartmentRecord, type DivisionRecord } from '../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { withFolderLock } from '../../files/folder-lock.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { backUpAccount } from './back-up-account.ts'
import { createGeneralDepartment } from './general-department.ts'
import type { OrgFiles } from './org-files.ts'
import { locateChartMarker, writeMarker } from './seed-org-template.ts'

type Migration = { accountFolder: string; orgFiles: OrgFiles; now: () => number; log: (message: string) => void }
type OldSection = { id: string; name: string; powerups?: unknown; createdAt?: unknown }

export function migrateOrgChart(migration: Migration): void {
  const { accountFolder, now } = migration
  const marker = locateChartMarker(accountFolder)
  if (existsSync(marker)) return
  const agentsFolder = join(accountFolder, 'agents')
  if (!existsSync(agentsFolder) && !existsSync(join(accountFolder, 'departments'))) {
    writeMarker(marker, now(), { backupPath: null })
    return
  }
  // A second instance of the app waits until the first is done.
  withFolderLock(join(accountFolder, 'org'), () => {
    if (existsSync(marker)) return
    const sections = readSections(join(agentsFolder, 'sections.json'))
    const configs = listConfigs(agentsFolder)
    const backupPath = migrate(migration, sections, configs)
    writeMarker(marker, now(), { backupPath })
    migration.log(`[orgchart-migrate] complete. Sentinel: ${marker}`)
  })
}

function migrate({ accountFolder, orgFiles, now, log }: Migration, sections: OldSection[], configs: string[]): string {
  const time = now()
  // A migration that was cut off has left a chart, and the user may have worked on it since.
  const hasChart = orgFiles.requireOrgs().some(({ id }) => id === DEFAULT_ORG_ID)
  if (hasChart) {
    // What can't be read stops the migration before it copies the account, since each start tries again.
    orgFiles.requireDivisions()
    orgFiles.requireDepartments()
  }
  const backupPath = backUpForChart(accountFolder, time, log)
  const restore = `[orgchart-migrate] RESTORE: rm -rf ${accountFolder} && mv ${backupPath} ${accountFolder}`
  try {
    if (!hasChart) writeFirstChart(orgFiles, sections, time)
    placeAgents(orgFiles, configs, log)
    const registry = join(accountFolder, 'departments', 'departments.json')
    if (!hasChart && existsSync(registry)) renameSync(registry, join(dirname(registry), 'departments.legacy.json'))
    return backupPath
  } catch (error) {
    log(`[orgchart-migrate] WRITE FAILED: ${errorMessage(error)}`)
    log(restore)
    throw error
  }
}

function backUpForChart(folder: string, now: number, log: (message: string) => void): string {
  try {
    return backUpAccount({ folder, name: 'backup', subject: 'orgchart-migrate', now, log })
  } catch (error) {
    throw new Error(`orgchart migration aborted: backup failed (${errorMessage(error)}). No files modified.`)
  }
}

/** Throws for a file that can't be read: the next load tries again, or its sections would be lost. */
function readSections(path: string): OldSection[] {
  const file = readJsonFile(path)
  if (!file.ok && file.reason !== 'missing') throw new Error(`failed to parse sections.json: ${file.error}`)
  const stored = file.ok && Array.isArray(file.value) ? file.value : []
  const sections: OldSection[] = stored.filter(
    (section) => isRecord(section) && isText(section.id) && isText(section.name),
  )
  const unique = sections.filter(({ id }, index) => sections.findIndex((other) => other.id === id) === index)
  return unique.length > 0 ? unique : [{ id: 'general', name: 'General' }]
}

function listConfigs(agentsFolder: string): string[] {
  if (!existsSync(agentsFolder)) return []
  return readdirSync(agentsFolder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && entry.name !== '.archived')
    .map(({ name }) => join(agentsFolder, name, 'config.json'))
    .filter((path) => existsSync(path))
}

function writeFirstChart(orgFiles: OrgFiles, sections: OldSection[], now: number) {
  const divisions = sections.map(({ id, name, powerups, createdAt }, position) => ({
    id,
    name,
    orgId: DEFAULT_ORG_ID,
    position,
    powerups: isRecord(powerups) ? powerups : {},
    createdAt: isNumber(createdAt) ? createdAt : now,
  }))
  orgFiles.write('divisions.json', divisions)
  orgFiles.write(
    'departments.json',
    divisions.map((division) => createGeneralDepartment(division, now)),
  )
  // The last one, since the next start takes a chart with this organisation for whole.
  orgFiles.write('orgs.json', [{ id: DEFAULT_ORG_ID, name: 'My Organization', createdAt: now, isDefault: true }])
}

/** An agent that has a valid place keeps it. A record that can't be written is logged, and does not hold up the others. */
function placeAgents(orgFiles: OrgFiles, configs: string[], log: (message: string) => void) {
  const divisions = orgFiles.requireDivisions()
  const departments = orgFiles.requireDepartments()
  for (const path of configs) {
    try {
      const file = readJsonFile(path)
      if (!file.ok) throw new Error(file.reason === 'missing' ? 'the file is gone' : file.error)
      if (!isRecord(file.value)) throw new Error('not a record')
      const placed = placeAgent(file.value, divisions, departments)
      if (placed) writeFileAtomically(path, JSON.stringify(placed, null, 2))
    } catch (error) {
      log(`[orgchart-migrate] failed to migrate ${path}: ${errorMessage(error)}`)
    }
  }
}

function placeAgent(config: Record<string, unknown>, divisions: DivisionRecord[], departments: DepartmentRecord[]) {
  const known = departments.find(({ id }) => id === config.departmentId)
  if (known && known.divisionId === config.divisionId && known.orgId === config.orgId) return null
  const division = divisions.find(({ id }) => id === config.sectionId) ?? divisions[0]
  const department = departments.find(({ divisionId }) => divisionId === division?.id)
  if (!division || !department) return null
  return {
    ...config,
    divisionId: division.id,
    orgId: department.orgId,
    departmentId: department.id,
    sectionId: isText(config.sectionId) && config.sectionId ? config.sectionId : division.id,
  }
}
