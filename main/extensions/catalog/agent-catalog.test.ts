/*
 * Checks the built catalogue as a whole: its entries pass the validator that imports use, stand at
 * fixed places, and carry the connectors, servers and tools expected of them. The list is fetched
 * once when the module loads, and the tests share it. The last test changes its first entry, which
 * a test added after it would see.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseCronExpression } from '../../../window-bridge/cron-expression.ts'
import { validateAgentSpec } from '../agent-specs/validate-agent-spec.ts'
import { listAgentMarketplace } from './agent-catalog.ts'

const entries = listAgentMarketplace()
/**
 * An unknown id gives undefined despite the `!`, and the test then fails when it reads a property
 * of it.
 */
const find = (id: string) => entries.find((entry) => entry.id === id)!

test('every agent of the catalogue can be imported, and stands in its place', () => {
  // Counts distinct ids, so two entries with the same id count once, and the number has to follow
  // when agents are added or removed.
  assert.equal(new Set(entries.map(({ id }) => id)).size, 97)
  const places = {
    0: 'tarvio-insane/repo-roaster',
    10: 'email-monitor',
    59: 'cohort-reporter',
    60: 'trello-card-organizer',
  }
  // Object keys are strings, hence the conversion. An entry inserted before one of these places
  // shifts it and fails here.
  for (const [place, id] of Object.entries(places)) assert.ok(entries[Number(place)]?.id.endsWith(id), id)
  for (const { id, config, requiredConnectors } of entries) {
    // The entry's own connectors are passed as the connected ones.
    assert.deepEqual(validateAgentSpec(config, requiredConnectors).errors, [], id)
    assert.deepEqual(config.requiredConnectors, requiredConnectors, id)
    if (config.schedule) assert.ok(parseCronExpression(config.schedule), id)
  }
})

test('templates ask for all the services that they need, and name the servers that go with them', () => {
  // The order counts: an entry's own connectors come first, then the extra ones.
  assert.deepEqual(find('tarvio-official/pipeline-hygiene').config.requiredConnectors, [
    'gsheets',
    'hubspot',
    'salesforce',
  ])
  assert.deepEqual(find('tarvio-official/code-reviewer').recommendedMcps, ['github', 'sentry'])
  assert.deepEqual(find('tarvio-insane/stripe-setup-autopilot').recommendedMcps, ['stripe'])
  assert.equal(find('tarvio-official/focus-time-blocker').config.department, 'Operations')
})

test('a document of a coding CLI becomes an agent that keeps it as a skill', () => {
  const { name, config } = find('tarvio-plugins/tarvio-plugins-SKILL')
  assert.partialDeepStrictEqual(config, { role: name, tools: ['notify_user', 'message_main'], skillFiles: [{}] })
  // The skill file keeps the front matter, while the prompt begins after it.
  assert.match(config.skillFiles![0]!.content, /^---\nname: screen-reader-testing\n/)
  assert.match(config.systemPrompt!, /^# Testing with screen readers\n/)
  assert.deepEqual(find('tarvio-plugins/tarvio-plugins-team-lead').config.tools, ['Read', 'Glob', 'Grep', 'Bash'])
})

test('who changes a listed agent changes nothing in the catalogue', () => {
  // Emptied in place, so a list shared with the catalogue would come back empty below.
  entries[0]!.config.playbook!.length = 0
  entries[0]!.config.name = 'Other'
  assert.partialDeepStrictEqual(listAgentMarketplace()[0]!.config, { name: 'Repo Roaster', playbook: [{}] })
})
