/*
 * Runs the seeder on a real channel store, with the organisation chart and the preferences as JSON
 * files in a temporary folder. The first two tests cover the backfill, with sound and with damaged
 * files; the third goes through the hooks that follow single changes of the chart. Results are
 * compared as one line for each channel of `acme`, its name followed by its members, so the steps
 * of a test build on what the earlier ones left.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { JsonRecordFile } from '../../files/json-record-file.ts'
import { openOffice } from '../office-fixture.ts'
import { ChannelSeeder } from './channel-seeder.ts'

/**
 * Holds two entries that must lead to nothing: an organisation without a name, and an agent whose
 * organisation and division are not in the chart.
 */
const CHART = {
  'org/orgs.json': [{ id: 'acme', name: 'Acme' }, { id: 'nameless' }],
  'org/divisions.json': [
    { id: 'sales', name: 'Sales', orgId: 'acme' },
    { id: 'lab', name: 'Lab', orgId: 'acme' },
  ],
  'agents/anna/config.json': { id: 'anna', orgId: 'acme', divisionId: 'sales', departmentId: 'general' },
  'agents/lost/config.json': { id: 'lost', orgId: 'gone', divisionId: 'gone', departmentId: 'general' },
}

function openAccount(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-seeder-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const write = (files: Record<string, unknown>) => {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      // A string is written as it stands, which is how the tests make files with broken JSON; all
      // else is serialised.
      writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))
    }
  }
  const { channelStore } = openOffice({ names: [] })
  const preferences = new JsonRecordFile({ locate: () => join(folder, 'preferences.json'), log: () => {} })
  const seeder = new ChannelSeeder({ channelStore, locateChart: () => folder, preferences })
  /** The names of the channels, with the agents in them. */
  const channels = () =>
    channelStore
      .listChannels('acme')
      .map(({ id, name }) => [name, ...channelStore.listChannelMembers(id).map(({ agentId }) => agentId)].join(' '))
  return { folder, write, seeder, channels, channelStore, preferences }
}

test('the chart gets its channels once, as soon as there is one', (t) => {
  const { seeder, write, channels, preferences } = openAccount(t)
  write({ 'preferences.json': { providers: ['key'], channels: { muted: ['x'] } } })
  const nothing = { ran: false, orgsSeeded: 0, divisionsSeeded: 0, agentsJoined: 0 }
  // Without a chart the run must not be marked as done, or the chart written next would get no
  // channels.
  assert.deepEqual(seeder.runBackfillIfNeeded(), nothing)
  write(CHART)
  // Anna enters two channels but counts once, and `lost` enters none, hence 1.
  assert.deepEqual(seeder.runBackfillIfNeeded(), { ran: true, orgsSeeded: 1, divisionsSeeded: 2, agentsJoined: 1 })
  assert.deepEqual(channels(), ['main user anna', 'Sales user anna', 'Lab user'])
  assert.deepEqual(seeder.runBackfillIfNeeded(), nothing)
  // The mark is added beside `muted` and `providers`, which have to survive the update.
  const kept = { providers: ['key'], channels: { muted: ['x'], backfillV1Completed: true } }
  assert.deepEqual(preferences.read(), kept)
})

test('a damaged chart seeds nothing, a damaged agent misses its channels alone, and damaged preferences stay', (t) => {
  const { folder, seeder, write, channels } = openAccount(t)
  write({
    ...CHART,
    'preferences.json': '{"providers": [',
    'agents/broken/config.json': '{',
    'org/divisions.json': '[',
  })
  // The chart is read before anything is created, so broken divisions leave no half-seeded
  // organisation behind.
  assert.throws(() => seeder.runBackfillIfNeeded())
  assert.deepEqual(channels(), [])
  write(CHART)
  assert.partialDeepStrictEqual(seeder.runBackfillIfNeeded(), { ran: true, agentsJoined: 1 })
  assert.equal(readFileSync(join(folder, 'preferences.json'), 'utf8'), '{"providers": [')
  // Nor may the run leave another file, such as a temporary copy, beside the preferences.
  assert.deepEqual(readdirSync(folder).sort(), ['agents', 'org', 'preferences.json'])
})

test('agents come, move and go with the chart, and a division takes its channel along', (t) => {
  const { seeder, write, channels } = openAccount(t)
  write(CHART)
  seeder.onAgentCreated('anna', 'acme', 'sales')
  // The unknown division throws before anyone is joined, so bob is missing even from the main
  // channel in the next check.
  assert.throws(() => seeder.onAgentCreated('bob', 'acme', 'unknown'), {
    message: 'ensureDivisionChannel: division not found: unknown',
  })
  assert.deepEqual(channels(), ['main user anna', 'Sales user anna'])
  seeder.onDepartmentMoved(['anna'], 'sales', 'lab')
  assert.deepEqual(channels(), ['main user anna', 'Sales user', 'Lab user anna'])
  seeder.onAgentMoved('anna', { orgId: 'acme', divisionId: 'lab' }, { orgId: 'acme', divisionId: 'sales' })
  assert.deepEqual(channels(), ['main user anna', 'Sales user anna', 'Lab user'])
  // Without a division in the new place anna joins only the main channel of `second`, which
  // `channels` does not show because it lists `acme` alone.
  seeder.onAgentMoved('anna', { orgId: 'acme', divisionId: 'sales' }, { orgId: 'second' })
  assert.deepEqual(channels(), ['main user', 'Sales user', 'Lab user'])
  seeder.onDivisionRenamed('lab', 'Workshop')
  assert.deepEqual(channels(), ['main user', 'Sales user', 'Workshop user'])
  seeder.onDivisionDeleted('lab')
  seeder.onAgentDeleted('anna')
  assert.deepEqual(channels(), ['main user', 'Sales user'])
  seeder.onOrgDeleted('acme')
  assert.deepEqual(channels(), [])
})
