/*
 * Runs both stores on real files in a temporary folder, then checks the prompt texts built from
 * what they list. The stores share one root, so a department and an agent are told apart by their
 * ids alone, and a path that escapes from one could reach the other. Each test starts with an
 * empty root.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { AgentSopStore } from './agent-sop-store.ts'
import { SopManager } from './sop-manager.ts'
import { buildAgentSopsManifest, buildSopPromptSection } from './sop-prompts.ts'

let root: string
let departments: SopManager
let agents: AgentSopStore
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvio-sops-'))
  departments = new SopManager({ locateDepartmentsFolder: () => root })
  agents = new AgentSopStore({ locateAgentsFolder: () => root, log: () => {} })
})
afterEach(() => rmSync(root, { recursive: true }))

const filesOf = (owner: string) => readdirSync(join(root, owner, 'sops')).sort()

test("a department's procedure is stored under its name, found by it and never replaced by a new one", () => {
  // The blanks around the name and the ending go, and the inner blank becomes a hyphen. "Weekly
  // Report" therefore meets the same file in the next step and is refused.
  assert.equal(departments.createSOP('sales', ' Weekly Report.md', 'one').name, 'Weekly-Report')
  assert.throws(() => departments.createSOP('sales', 'Weekly Report', 'two'), {
    message: 'SOP "Weekly-Report" already exists in department sales',
  })
  assert.equal(departments.updateSOP('sales', 'Weekly Report', 'two').content, 'two')
  // The first two names keep no letter or digit, yet must not both become "untitled", or the
  // second createSOP would throw. With Weekly-Report that makes five files.
  for (const name of ['!!!', '部署', '发布 Q3', '发布 Q4']) departments.createSOP('sales', name, name)
  assert.equal(filesOf('sales').length, 5)
  assert.equal(departments.getSOP('sales', '!!!')?.filename, 'untitled.md')
  assert.equal(departments.getSOP('sales', '发布 Q4')?.content, '发布 Q4')
  assert.equal(departments.deleteSOP('sales', '部署'), true)
  assert.equal(departments.deleteSOP('sales', '部署'), false)
})

test('a procedure that was put there by hand can be opened, changed and deleted by the name in the list', () => {
  mkdirSync(join(root, 'sales', 'sops'), { recursive: true })
  writeFileSync(join(root, 'sales', 'sops', 'Version 1.2.MD'), 'by hand')
  // The ending is matched in any case, so .MD is listed. sopStem would turn this name into
  // "Version-12", so an update that didn't look through the listed names first would leave a
  // second file behind.
  const name = departments.listSOPs('sales')[0]?.name ?? ''
  assert.equal(name, 'Version 1.2')
  assert.equal(departments.getSOP('sales', name)?.content, 'by hand')
  departments.updateSOP('sales', name, 'changed')
  assert.deepEqual(filesOf('sales'), ['Version 1.2.MD'])
  assert.equal(departments.deleteSOP('sales', name), true)
})

test('no id or name leads to the procedures of another department or agent', () => {
  departments.createSOP('sales', 'plan', 'ours')
  for (const id of ['../sales', 'x/../sales', '..', '']) {
    assert.deepEqual(departments.listSOPs(id), [])
    assert.equal(departments.getSOP(id, 'plan'), null)
    assert.equal(departments.deleteSOP(id, 'plan'), false)
    // An update has no way to answer "nothing there", so it throws where the reads and the
    // deletion give an empty result.
    assert.throws(() => departments.updateSOP(id, 'plan', 'changed'))
    assert.deepEqual(agents.writeAgentSopFiles(id, [{ name: 'plan', content: 'changed' }]), [])
  }
  // Joined to bob/sops, this name would lead exactly to the plan of sales.
  assert.equal(agents.getAgentSop('bob', '../../sales/sops/plan.md'), null)
  assert.deepEqual(
    departments.listSOPs('sales').map(({ content }) => content),
    ['ours'],
  )
  // Refused ids must not leave folders behind either.
  assert.deepEqual(readdirSync(root), ['sales'])
})

test("an agent's procedures are written and found as they were imported", () => {
  // Entries without a text for both name and content are skipped, and the rest are still written.
  const files = [{ name: 'Weekly Report', content: 'one' }, { name: 'no content' }, null, { name: 'b', content: 'two' }]
  assert.deepEqual(
    agents.writeAgentSopFiles('ann', files).map(({ filename }) => filename),
    ['weekly-report.md', 'b.md'],
  )
  assert.equal(agents.getAgentSop('ann', 'Weekly Report')?.content, 'one')
  assert.equal(agents.getAgentSop('ann', 'weekly-report.md')?.content, 'one')
  // With the ending, a name is found just in its stored spelling, as one line above.
  assert.equal(agents.getAgentSop('ann', 'Weekly Report.md'), null)
  assert.ok(buildAgentSopsManifest(agents.listAgentSops('ann')).endsWith('\n\n- b: two\n- weekly-report: one\n'))
})

/**
 * Quotes come off in pairs only, a header that is never closed counts as body, and a long
 * description is cut to 200 characters: 197 and three dots.
 */
const headers = [
  { text: '---\ndescription: "How: to"\r\nnonsense\n---\nBody', description: 'How: to', body: 'Body' },
  { text: "---\ndescription : 'half\n---\n", description: "'half", body: '' },
  { text: '---\n# Title\nNot closed', description: '---', body: '---\n# Title\nNot closed' },
  {
    text: `# Title\n\n ${'a'.repeat(201)}`,
    description: `${'a'.repeat(197)}...`,
    body: `# Title\n\n ${'a'.repeat(201)}`,
  },
]

for (const { text, ...reads } of headers) {
  test(`a procedure is read from ${JSON.stringify(text.slice(0, 40))}`, () => {
    // The records also carry fields such as the filename, so only the expected ones are compared.
    assert.partialDeepStrictEqual(agents.writeAgentSopFiles('ann', [{ name: 'a', content: text }]), [reads])
  })
}

test('the first five procedures of a department reach the prompt, each cut to 500 characters', () => {
  // Created from g to a, so that the result shows the sorting. The leading blank is trimmed before
  // the cut, which leaves 499 letters and the ellipsis.
  for (const name of 'gfedcba') departments.createSOP('sales', name, ` ${name.repeat(501)}`)
  const section = buildSopPromptSection(departments.listSOPs('sales'))
  const expected = [...'abcde'].map((name) => `### ${name}\n${name.repeat(499)}…\n`)
  assert.equal(section, `## Department SOPs\n${expected.join('\n')}\n`)
})
