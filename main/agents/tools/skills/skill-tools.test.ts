import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { SkillManager } from '../../../extensions/skills/skill-manager.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createSkillTools } from './skill-tools.ts'

test('an agent reads its skills and procedures by name', async (t) => {
  const { caller, accounts, services } = await createTestToolbox(t)
  // These are 52 names, more than an error lists. "weekly-report" is among them and will also be a
  // skill of the agent, so it has to be listed once.
  const installed = ['pdf', 'weekly-report', ...Array.from({ length: 50 }, (_, number) => `s${number}`)]
  const skillManager = {
    invoke: (name: string) => (name === 'pdf' ? 'Read it' : null),
    getAll: () => installed.map((name) => ({ name })),
  } as unknown as SkillManager
  const call = caller(createSkillTools({ ...services, skillManager }))
  // Both folders get the same file, so only the heading of an answer, "Skill" or "SOP", shows
  // where it was read.
  for (const folder of ['skills', 'sops']) {
    const path = accounts.getAccountTarvioPath('agents', 'ann', folder)
    mkdirSync(path, { recursive: true })
    writeFileSync(join(path, 'weekly-report.md'), '---\ndescription: On Fridays\n---\nWrite it')
  }
  // Spaces around the name, capitals and a space for the hyphen do not keep a skill from being
  // found, nor does the file extension below.
  assert.equal(await call('read_skill', { name: ' Weekly Report ' }), '# Skill: weekly-report\nOn Fridays\n\nWrite it')
  assert.equal(await call('read_sop', { name: 'weekly-report.md' }), '# SOP: weekly-report\nOn Fridays\n\nWrite it')
  assert.equal(await call('read_skill', { name: 'pdf' }), 'Read it')
  const missing = await call('read_skill', { name: 'xls' })
  assert.match(missing, /^Error: Skill "xls" not found\. Available: weekly-report, pdf, s0, /)
  // The sentence before the first name has no ", " in it, so 40 pieces mean 40 names.
  assert.equal(missing.split(', ').length, 40)
  assert.equal(await call('read_sop', { name: 'xls' }), 'Error: SOP "xls" not found. Available: weekly-report')
  assert.equal(await call('read_sop', { name: ' ' }), 'Error: Provide an SOP name from your Available SOPs manifest.')
})

test('an agent corrects its skills twice in a run at most', async (t) => {
  const { caller, services, beginRun } = await createTestToolbox(t)
  const call = caller(createSkillTools(services))
  const change = { name: 'roses', rationale: 'The steps were wrong' }
  const created = await call('skill_manage', { ...change, action: 'create', content: 'Cut them' })
  assert.equal(created, 'skill_manage create on "roses" applied (history: none).')
  // Refused for its short rationale, this call still uses up the second of the two changes.
  assert.match(
    await call('skill_manage', { ...change, action: 'edit', rationale: 'x' }),
    /^Error: rationale_required: /,
  )
  const edit = { ...change, action: 'edit', content: 'Cut them in March' }
  assert.match(await call('skill_manage', edit), /^Error: skill_manage_rate_limit: Already used 2 of 2/)
  // The count belongs to the run, so the edit that was just refused goes through in the next one.
  await beginRun()
  assert.equal(await call('skill_manage', edit), 'skill_manage edit on "roses" applied (history: v1).')
})

test('an agent sees which MCP skills it has', async (t) => {
  const { caller, services, config } = await createTestToolbox(t)
  const call = caller(createSkillTools(services))
  assert.match(await call('install_skill', { action: 'list_installed' }), /^No skills installed yet/)
  // The tool reads the triggers at each call, so a change after its creation shows.
  config.triggers = ['a', 'b'].map((id) => ({ id, type: 'mcp', enabled: true, config: {} }))
  assert.equal(await call('install_skill', { action: 'list_installed' }), 'a, b')
  assert.match(
    await call('install_skill', { action: 'search', query: 'pdf' }),
    /install one for "pdf" in Tarvio's marketplace/,
  )
})
