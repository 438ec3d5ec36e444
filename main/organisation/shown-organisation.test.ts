/*
 * Checks that the organisation last shown survives a restart through its file. Each call of
 * `start` builds a new object over the same folder and the same `orgs`, with a fresh list of what
 * its listeners were told.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { JsonRecordFile } from '../files/json-record-file.ts'
import { ShownOrganisation } from './shown-organisation.ts'

test('after a restart the user still works in the organisation that they looked at, unless it is gone', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-shown-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const orgs = [{ id: 'bakery' }, { id: 'garage' }]
  const start = () => {
    const told: (string | null)[] = []
    const listener = { setActiveOrgIdHint: (orgId: string | null) => void told.push(orgId) }
    const shownOrganisation = new ShownOrganisation({
      file: new JsonRecordFile({ locate: () => join(folder, 'shown.json'), log: assert.fail }),
      orgFiles: { listOrgs: () => orgs as never },
      // One listener plays both parts, so a single `show` adds the id twice.
      tarvioEngine: () => listener,
      organisationMemories: listener,
    })
    shownOrganisation.restore()
    return { shownOrganisation, told }
  }
  const { shownOrganisation, told } = start()
  // Nothing is stored yet, so `restore` finds no match and tells nobody.
  assert.deepEqual(told, [])
  shownOrganisation.show('garage')
  assert.deepEqual(start().told, ['garage', 'garage'])
  // This removes `garage`. The file still names it, but `restore` looks the id up among the
  // existing organisations first.
  orgs.pop()
  assert.deepEqual(start().told, [])
})
