/** Gives each organisation of an account the standard divisions and departments, once. */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { withFolderLock } from '../../files/folder-lock.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { applyOrgTemplate, type Chart } from './apply-org-template.ts'
import { backUpAccount } from './back-up-account.ts'
import type { OrgFiles } from './org-files.ts'

type Migration = { accountFolder: string; orgFiles: OrgFiles; now: () => number; log: (message: string) => void }

/**
 * migrateOrgChart writes this file as its last step, so its presence tells the template migration
 * that the chart is finished.
 */
export const locateChartMarker = (accountFolder: string) => join(accountFolder, '.orgchart-migrated-v1')

export function migrateOrgBoardTemplate(migration: Migration): void {
  const marker = join(migration.accountFolder, '.orgboard-template-v1')
  if (existsSync(marker)) return
  mkdirSync(migration.accountFolder, { recursive: true })
  // A second instance of the app waits until the first is done.
  withFolderLock(join(migration.accountFolder, 'org'), () => {
    // Checked again, since another instance may have finished while this one waited for the lock.
    if (existsSync(marker)) return
    const hasChart = existsSync(locateChartMarker(migration.accountFolder))
    // Without its chart, which a full disk may have put off until the next start, there is nothing to fill yet.
    if (!hasChart && migration.orgFiles.requireOrgs().length === 0) return
    // seed runs before the marker is written, so when it throws no marker is left and the next
    // start tries again. now() is evaluated first, which makes migratedAt the time before seeding.
    writeMarker(marker, migration.now(), seed(migration, marker))
  })
}

function seed({ accountFolder, orgFiles, now, log }: Migration, marker: string): object {
  const orgs = orgFiles.requireOrgs()
  // The chart migration is done but has left no organisation. The marker is still written, so this
  // migration will not come back for organisations that are added later.
  if (orgs.length === 0) return { backupPath: null, orgsTouched: 0 }
  // All three files are read before the backup, so an unreadable one stops the run before the
  // account is copied.
  const before: Chart = {
    orgs,
    divisions: orgFiles.requireDivisions(),
    departments: orgFiles.requireDepartments(),
  }
  const time = now()
  const backupPath = backUpForTemplate(accountFolder, time, log)
  const restore = `[orgboard-template] RESTORE: rm -rf ${accountFolder} && mv ${backupPath} ${accountFolder}`
  let chart = before
  try {
    // Each pass works on the result of the one before, and nothing is written until all have
    // succeeded. applyOrgTemplate clones its input, so before keeps the old state for the
    // comparison below.
    for (const { id } of orgs) chart = applyOrgTemplate(id, chart, time)
    // If a later write fails, the next start finds the divisions already written by their
    // templateSlot and adds just what is missing.
    orgFiles.write('orgs.json', chart.orgs)
    orgFiles.write('divisions.json', chart.divisions)
    orgFiles.write('departments.json', chart.departments)
  } catch (error) {
    log(`[orgboard-template] WRITE FAILED: ${errorMessage(error)}`)
    log(restore)
    throw error
  }

  // What was wrong before does not keep the template away: each start would copy the whole account again.
  const known = new Set(validateOrgRefs(before))
  // Errors are compared by their text. A department x that pointed to gone beforehand gives the
  // same line both times and is dropped.
  const errors = validateOrgRefs(chart).filter((error) => !known.has(error))
  if (errors.length > 0) {
    log(`[orgboard-template] VERIFY FAILED:\n${errors.map((error) => `  ${error}`).join('\n')}\n${restore}`)
    throw new Error(`orgboard template seed verify failed (${errors.length} errors). Backup at ${backupPath}.`)
  }
  // Counted over the whole run, because the counts that applyOrgTemplate returns cover a single
  // organisation.
  const divisionsCreated = chart.divisions.length - before.divisions.length
  const departmentsCreated = chart.departments.length - before.departments.length
  const counts = `orgsTouched=${orgs.length} divisionsCreated=${divisionsCreated} departmentsCreated=${departmentsCreated}`
  log(`[orgboard-template] complete. ${counts}. Sentinel: ${marker}`)
  return { backupPath, orgsTouched: orgs.length, divisionsCreated, departmentsCreated }
}

/**
 * Runs before the first write, which is why the message can say that no files were modified and no
 * restore command is logged.
 */
function backUpForTemplate(folder: string, now: number, log: (message: string) => void): string {
  try {
    return backUpAccount({ folder, name: 'backup-orgboard-template', subject: 'orgboard-template', now, log })
  } catch (error) {
    throw new Error(`orgboard template seed aborted: backup failed (${errorMessage(error)}). No files modified.`)
  }
}

/**
 * Both migrations test only whether the file exists; its content is a record of what was done.
 * content is spread last, so a version or migratedAt in it would win.
 */
export function writeMarker(path: string, now: number, content: object): void {
  const migratedAt = new Date(now).toISOString()
  writeFileAtomically(path, JSON.stringify({ version: 1, migratedAt, ...content }, null, 2))
}

/**
 * A division may lack an orgId, as it then belongs to the default organisation, but a department
 * without one is reported. One department can give two errors, for its organisation and for its
 * division.
 */
function validateOrgRefs({ orgs, divisions, departments }: Chart): string[] {
  const orgIds = new Set(orgs.map(({ id }) => id))
  const divisionIds = new Set(divisions.map(({ id }) => id))
  return [
    ...divisions
      .filter(({ orgId }) => orgId !== undefined && !orgIds.has(orgId))
      .map(({ id, orgId }) => `division ${id}: invalid orgId=${orgId}`),
    ...departments.flatMap(({ id, orgId, divisionId }) => [
      ...(orgIds.has(orgId) ? [] : [`department ${id}: invalid orgId=${orgId}`]),
      ...(divisionIds.has(divisionId) ? [] : [`department ${id}: invalid divisionId=${divisionId}`]),
    ]),
  ]
}
