import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import type { GitHubImportStatus, GitHubTeamImportStatus } from '../../../window-bridge/github-imports.ts'
import type { SectionRecord } from '../../../window-bridge/organisation.ts'
import type { AgentConfig } from '../../agents/agent-config.ts'
import { createTestManager } from '../../agents/manager/manager-fixture.ts'
import { AgentSkillStore } from '../../agents/runtime/skills/agent-skill-store.ts'
import { GuardedSkillWrites } from '../../agents/runtime/skills/guarded-skill-writes.ts'
import { AgentSopStore } from '../../agents/runtime/sops/agent-sop-store.ts'
import { createOrganisation } from '../../organisation/create-organisation.ts'
import { LocalPrograms } from '../../programs/local-programs.ts'
import { AgentSpecs } from '../agent-specs/agent-specs.ts'
import { parseGitHubUrl } from './github-address.ts'
import { GitHubImports } from './github-imports.ts'
import type { GitHubToken } from './github-token.ts'
import { answerImportRequests } from './import-requests.ts'
import { readOptionalManifest, walkForSkills, walkForSops } from './repository-scan.ts'
import { discoverAgentsInRepo } from './team/team-discovery.ts'
import { createDepartmentResolver } from './team/team-places.ts'

const SPEC = { format: 'tarvio-agent-v1', name: 'Scout', role: 'Looks around' }

async function openCompany(t: TestContext) {
  const organisation = createOrganisation({
    locate: (folder = '') => join(office.account.folder, folder),
    agentManager: () => office.manager,
    channelSeeder: () => new Proxy({}, { get: () => () => {} }) as never,
    organisationMemories: { moveAgentMemories() {} },
    now: Date.now,
    log: () => {},
  })
  const office = createTestManager(t, () => ({ output: 'done' }), organisation)
  await office.manager.loadAll()
  const files = { locateAgentsFolder: () => office.locate(), now: Date.now, log: () => {} }
  const programs = new LocalPrograms({ homeFolder: homedir(), environment: process.env, log: () => {} })
  const account = { folder: 'first' }
  const agentSpecs = new AgentSpecs({
    ...files,
    agentManager: office.manager,
    orgBoard: organisation.orgBoard,
    agentSopStore: new AgentSopStore(files),
    programs: { findWithLoginShell: async () => null },
    signIns: { codex: () => ({ authenticated: false, source: 'none' }), isSignedOutOfClaude: false },
    providerManager: { getApiKeyForType: () => '' },
    listConnected: () => ['slack_v2'],
  })
  const imports = new GitHubImports({
    agentSpecs,
    agentManager: office.manager,
    placement: organisation.agentSections,
    guardedSkillWrites: new GuardedSkillWrites({ agentSkillStore: new AgentSkillStore(files), now: Date.now }),
    programs,
    locateAgentsFolder: () => account.folder,
  })
  return { ...organisation, office, account, agentSpecs, imports, programs }
}

/** Answers for GitHub with a repository of these files. */
async function serveRepository(t: TestContext, files: Record<string, string>) {
  const outside = await startOutside()
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-repository-'))
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  t.after(() => {
    outside.stop()
    rmSync(folder, { recursive: true })
    delete process.env.TARVIO_OUTSIDE_BASE
  })
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, 'top', path)), { recursive: true })
    writeFileSync(join(folder, 'top', path), text)
  }
  const archive = execFileSync('tar', ['-cz', '-C', folder, 'top'])
  outside.on('GET api.github.com/repos/acme/team/tarball', (_call, response) => void response.end(archive))
  return outside
}

const addresses: [text: string, expected: string | null][] = [
  ['https://github.com/acme/widgets.git/tree/v2/docs', 'acme widgets v2'],
  [' git@github.com:acme/widgets.git ', 'acme widgets HEAD'],
  ['github.com/acme/widgets/blob/main/README.md', 'acme widgets HEAD'],
  ['www.GitHub.com/acme/widgets/', 'acme widgets HEAD'],
  ['https://github.com/-acme/widgets', null],
  ['https://github.com/acme/widgets?tab=readme', null],
  ['https://github.com/acme/widgets/tree/..', null],
  ['https://example.com/acme/widgets', null],
  [`https://github.com/acme/${'w'.repeat(101)}`, null],
]
test('the address of a repository is found in what people paste', () => {
  for (const [text, expected] of addresses) {
    const found = parseGitHubUrl(text)
    assert.equal(found && `${found.owner} ${found.repo} ${found.ref}`, expected, text)
  }
})

test('a repository can’t lead to a file beside it with a link, nor hold up the app with a giant one', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-repository-'))
  t.after(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'own.json'), '{"name": "Ada"}')
  symlinkSync(join(folder, 'own.json'), join(folder, 'tarvio-agent.json'))
  assert.equal(readOptionalManifest(folder), null)
  writeFileSync(join(folder, 'SKILL.md'), Buffer.alloc(2_000_000))
  assert.deepEqual(await walkForSkills(folder), [])
})

test('texts of one name that lie in several folders all come, each under a name of its own', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-repository-'))
  t.after(() => rmSync(folder, { recursive: true }))
  for (const path of ['SOP.md', 'Sales/SOP.md', 'sops/plan.md', 'a/review/SKILL.md', 'b/review/SKILL.md']) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), path)
  }
  const names = [...(await walkForSops(folder)), ...(await walkForSkills(folder))].map(({ name }) => name)
  assert.deepEqual(names, ['sales-sop', 'sop', 'plan', 'a-review', 'b-review'])
})

const refusals: [spec: unknown, error: string][] = [
  [null, 'Invalid agent config.'],
  [
    { name: ' ', role: 5 },
    'Unsupported config format: (missing). Expected "tarvio-agent-v1". Agent name is required. Agent role is required.',
  ],
  [{ ...SPEC, schedule: 5 }, "The agent's schedule must be a text."],
  [{ ...SPEC, tokenBudget: { daily: 0 } }, 'Budget must be a positive number of tokens.'],
  [{ ...SPEC, requiredConnectors: ['gmail', 'slack', 'notion'] }, 'Missing connectors: gmail, notion'],
]
test('a spec that can’t be used makes nothing', async (t) => {
  const { agentSpecs, office } = await openCompany(t)
  for (const [spec, error] of refusals) {
    assert.partialDeepStrictEqual(await agentSpecs.importAgentSpec(spec), { ok: false, error })
  }
  assert.equal(office.manager.listAgentsLite().length, 0)
})

test('an agent is made from a spec, in its department, and its export tells the same', async (t) => {
  const { agentSpecs, office, sections, orgChartOperations } = await openCompany(t)
  const other = orgChartOperations.createOrg('Other')
  const boss = await office.manager.records.createAgent({ name: 'Zoe', role: 'CEO', orgId: other.id })
  const spec = {
    ...SPEC,
    department: 'marketing',
    goal: 'Find /home/ada/garden with sk-proj-abcdefghijklmnopqrst, password: tulip7up, max_tokens: 200000',
    systemPrompt: 'Look.',
    schedule: 'every 30 minutes',
    tools: ['file_read'],
    requiredConnectors: ['gmail'],
    author: null,
    playbook: [{ pattern: 'x', success: true }, { pattern: 'no' }],
    skillFiles: [{ name: 'Deploy Notes.MD', content: 'Deploy' }, { name: 5 }],
  }
  const made = await agentSpecs.importAgentSpec(spec, { allowMissingConnectors: true })
  assert.partialDeepStrictEqual(made, { ok: true, department: 'marketing', missingConnectors: ['gmail'] })
  const id = made.ok ? made.agentId : ''
  const config = office.manager.getAgentConfig(id)!
  assert.deepEqual([config.schedule, config.tools.allow], ['*/30 * * * *', ['file_read', 'connector_api']])
  assert.ok(config.hasUsualModel, 'the user has not chosen one')
  assert.equal(sections.getSection(config.sectionId)?.name, 'Marketing')
  assert.notEqual(config.parentAgentId, boss.id)
  assert.deepEqual(office.read(id, 'spec.json'), spec)
  assert.ok(office.exists(id, 'skills/deploy-notes.md'))

  const exported = agentSpecs.exportAgentSpec(id)!
  assert.partialDeepStrictEqual(exported, {
    department: 'Marketing',
    systemPrompt: 'Look.',
    goal: 'Find [REDACTED_PATH]/garden with <redacted>, password: <redacted>, max_tokens: 200000',
    tokenBudget: { daily: 50_000 },
    playbook: [{ pattern: 'x', taskSummary: 'x', tokenCost: 0 }],
  })
  assert.partialDeepStrictEqual(await agentSpecs.importAgentSpec(exported), { ok: true, agentName: 'Scout' })
  assert.equal(agentSpecs.exportAgentSpec('nobody'), null)
})

test('an agent comes from a repository with its skills, and its schedule waits for the user', async (t) => {
  const outside = await serveRepository(t, {
    'tarvio-agent.json': JSON.stringify({
      name: `Gar\n dener${'!'.repeat(90_000)}`,
      schedule: 'daily',
      systemPrompt: 'Water.',
    }),
    'skills/Prune/SKILL.md': '# Prune\nCut in winter',
    'docs/sops/Spring.md': 'Sow',
    'node_modules/x/SKILL.md': 'No',
  })
  const { imports, office } = await openCompany(t)
  const states: string[] = []
  const onStatus = ({ state }: GitHubImportStatus) => void states.push(state)
  const options = { token: 'ghp_secret', orgId: undefined, onStatus }
  const made = await imports.importAgentFromGitHub('https://github.com/acme/team', options)
  assert.partialDeepStrictEqual(made, { ok: true, skillCount: 1, sopCount: 1, warnings: [] })
  assert.match(made.ok ? made.agentName : '', /^Gar dener!{80,90}…$/) // it stands in the prompts of others
  const id = made.ok ? made.agentId : ''
  assert.equal(office.manager.getAgentConfig(id)?.status, 'stopped')
  assert.ok(office.exists(id, 'skills/prune.md') && office.exists(id, 'sops/spring.md'))
  assert.equal(office.manager.listAgents().find((row) => row.id === id)?.hasImportSpec, true) // so that it can be made anew
  assert.equal(outside.calls[0]?.headers.authorization, 'Bearer ghp_secret')
  assert.deepEqual(states, ['parsing', 'fetching', 'extracting', 'discovering', 'discovered', 'importing', 'done'])

  const failures: [status: number, hasToken: boolean, error: RegExp][] = [
    [404, false, /^Repo not found\. If this is a private repo/],
    [404, true, /^Repo not found, or your token lacks read access\.$/],
    [429, true, /^GitHub rate limit exceeded even with a token/],
    [401, true, /^GitHub rejected the provided token/],
    [500, false, /^Download failed: /],
  ]
  for (const [status, hasToken, error] of failures) {
    outside.on('GET api.github.com/repos/acme/team/tarball', json({ message: 'no' }, status))
    const failed = await imports.importAgentFromGitHub('github.com/acme/team', {
      ...options,
      token: hasToken ? 't' : null,
    })
    assert.match(failed.ok ? '' : failed.error, error)
  }
  assert.deepEqual(
    readdirSync(tmpdir()).filter((name) => name.startsWith('tarvio-agent-import-')),
    [],
  )
})

test('an app that ends during an import leaves nothing of the repository behind', async (t) => {
  await serveRepository(t, { 'src/main.ts': 'run()' })
  const place = mkdtempSync(join(tmpdir(), 'tarvio-repository-'))
  t.after(() => rmSync(place, { recursive: true }))
  const quit = `
    import { existsSync } from 'node:fs'
    import { withRepository } from ${JSON.stringify(import.meta.resolve('./fetch-repository.ts'))}
    import { LocalPrograms } from ${JSON.stringify(import.meta.resolve('../../programs/local-programs.ts'))}
    const access = { token: null, name: 'import', programs: new LocalPrograms({ environment: process.env }) }
    await withRepository({ owner: 'acme', repo: 'team', ref: 'HEAD' }, access, (folder) =>
      process.exit(existsSync(folder + '/src/main.ts') ? 7 : 1))`
  const env = { ...process.env, TMPDIR: place }
  const app = spawn(process.execPath, ['--input-type=module', '--eval', quit], { env, stdio: 'inherit' })
  assert.deepEqual(await once(app, 'exit'), [7, null])
  assert.deepEqual(readdirSync(place), [])
})

test('an agent that is made to work with files can, unless its tools say which', async (t) => {
  const { agentSpecs, office } = await openCompany(t)
  const toolsOf = async (tools: string[], canAccessFilesystem = true) => {
    const made = await agentSpecs.importAgentSpec({ ...SPEC, tools, permissions: { canAccessFilesystem } })
    return office.manager.getAgentConfig(made.ok ? made.agentId : '')?.tools.allow
  }
  assert.deepEqual(await toolsOf(['notify_user']), ['notify_user', 'file_read', 'file_write'])
  assert.deepEqual(await toolsOf(['notify_user'], false), ['notify_user'])
  assert.deepEqual(await toolsOf(['Read', 'Bash']), ['Read', 'Bash'])
})

test('the only agent of a team comes with all that its manifest says', async (t) => {
  await serveRepository(t, {
    'tarvio-team.json': JSON.stringify({ agents: [{ path: 'a', name: 'CEO', manifest: 'roles/writer.json' }] }),
    'roles/writer.json': JSON.stringify({ goal: 'A book', schedule: 'daily', tools: ['file_write'] }),
  })
  const { imports, office } = await openCompany(t)
  const options = { token: null, orgId: undefined, onStatus: () => {} }
  const made = await imports.importAgentFromGitHub('github.com/acme/team', options)
  const config = office.manager.getAgentConfig(made.ok ? made.agentId : '')
  assert.partialDeepStrictEqual(config, { name: 'CEO', goal: 'A book', schedule: '0 9 * * *' })
  assert.partialDeepStrictEqual(config, { agentRole: 'ceo', permissions: { canDeleteAgents: false } })
  assert.deepEqual(config?.tools.allow, ['file_write'])
})

test('an agent that was exported comes with the whole prompt, and what its user replaces is gone', async (t) => {
  const { agentSpecs, imports, office } = await openCompany(t)
  const { records } = office.manager
  const prompt = `Water the roses. ${'Then look again. '.repeat(20)}`.trim()
  const own = await records.createAgent({ name: 'Ada', role: 'Gardener', goal: 'Gardener' })
  records.updateAgent(own.id, { promptToFollow: prompt })
  await serveRepository(t, { 'ada.tarvio-agent.json': `\uFEFF${JSON.stringify(agentSpecs.exportAgentSpec(own.id))}` })
  const options = { token: null, orgId: undefined, onStatus: () => {} }
  const made = await imports.importAgentFromGitHub('github.com/acme/team', options)
  const config = office.manager.getAgentConfig(made.ok ? made.agentId : '')!
  assert.equal(config.promptToFollow, prompt)
  records.updateAgent(config.id, { promptToFollow: 'Prune them' })
  assert.doesNotMatch(JSON.stringify(config), /Water/)

  records.updateAgent(own.id, { role: 'Head gardener' }) // as a chat changes it
  assert.equal(agentSpecs.exportAgentSpec(own.id)?.systemPrompt, prompt)
})

test('what one user has asked for does not come to the next who signs in', async (t) => {
  await serveRepository(t, { 'tarvio-agent.json': JSON.stringify({ name: 'Gardener' }) })
  const { account, agentSpecs, imports, office } = await openCompany(t)
  const options = { token: null, orgId: undefined }
  const signInAs = (user: string) => () => {
    account.folder = user
  }
  const error = 'The account has changed meanwhile.'
  const one = imports.importAgentFromGitHub('github.com/acme/team', { ...options, onStatus: signInAs('second') })
  assert.partialDeepStrictEqual(await one, { ok: false, error })
  const request = {
    url: 'github.com/acme/team',
    selectedAgentIds: ['tarvio-agent-json'],
    destination: { kind: 'create-named', name: 'Garden' } as const,
  }
  const team = await imports.importAgentTeamFromGitHub(request, { ...options, onStatus: signInAs('third') })
  assert.partialDeepStrictEqual(team, { imported: [], failed: [{ error }] })
  const spec = agentSpecs.importAgentSpec(SPEC) // looks for the programs that it could run on
  t.mock.method(office, 'locate', () => 'fourth')
  await assert.rejects(spec, { message: error })
  assert.equal(office.manager.listAgentsLite().length, 0)
})

const AGENT = (name: string, more = '') => `---\nname: ${name}\ndescription: Does ${name}\n${more}---\nBe ${name}`

test('a team is found in the way that its repository writes it', async (t) => {
  const { programs } = await openCompany(t)
  const teams: [files: Record<string, string>, agents: string[], warnings: string[]][] = [
    [
      {
        'tarvio-team.json': '{"agents": [{"path": "./agents/writer/"}, {}, {"path": "docs/agent"}]}',
        'agents/writer/skills/a/SKILL.md': '---\nname: Plot\n---\n',
        'agents/other.md': AGENT('other'),
      },
      ['agents/writer/tarvio-agent-json writer agents/writer plot'],
      [
        'tarvio-team-entry-missing-path:1',
        'tarvio-team-path-denied:docs/agent',
        'ambiguous-frontmatter:agents/other.md',
      ],
    ],
    [
      {
        'plugins/qa/.claude-plugin/plugin.json': '{}',
        'plugins/qa/agents/tester.md': AGENT('tester'),
        'plugins/qa/agents/README.md': 'x',
        'plugins/qa/skills/Lint/SKILL.md': 'Lint',
      },
      ['plugins/qa/agents/tester tester plugins/qa/agents/tester.md lint'],
      ['ambiguous-frontmatter:plugins/qa/agents/tester.md'],
    ],
    [
      { 'agents/审核.md': AGENT('审核', 'model: sonnet\n'), 'agents/翻译.md': AGENT('翻译', 'model: sonnet\n') },
      ['agents/ 审核 agents/审核.md ', 'agents/-2 翻译 agents/翻译.md '],
      [],
    ],
    [
      {
        'team/a.md': AGENT('a', 'emoji: 🌱\n'),
        'team/b.md': AGENT('b', 'tools: []\n'),
        'team/d.md': AGENT('d', 'model: x\n').replace('Does d', 'Use it when: "hi". Example: <a>b: c</a>'),
        'examples/c.md': AGENT('c', 'model: x\n'),
        'saved/e.tarvio-agent.json': '{"name": "e"}',
      },
      ['team/a a team/a.md ', 'team/d d team/d.md '],
      ['ambiguous-frontmatter:team/b.md'],
    ],
    [{ 'skills/a/SKILL.md': 'A', 'skills/b/SKILL.md': 'B' }, [], ['skills-only-repo']],
    [
      { 'team/ada.tarvio-agent.json': '{"name": "Ada"}', 'bob.tarvio-agent.json': '{' },
      ['team/ada-tarvio-agent-json Ada team/ada.tarvio-agent.json '],
      ['tarvio-team-inner-malformed:bob.tarvio-agent.json'],
    ],
    [
      {
        'tarvio-agent.json': '{"name": "审核"}',
        'tarvio-agent (1).json': '{"name": "翻译"}',
        'copied.json': JSON.stringify(SPEC),
        'package.json': '{"name": "x"}',
      },
      [
        'copied-json Scout copied.json ',
        'tarvio-agent-1-json 翻译 tarvio-agent (1).json ',
        'tarvio-agent-json 审核 tarvio-agent.json ',
      ],
      [],
    ],
  ]
  for (const [files, agents, warnings] of teams) {
    await serveRepository(t, files)
    const team = await discoverAgentsInRepo({ url: 'github.com/acme/team', token: null }, programs)
    const found = team.agents.map(({ id, name, path, skills = [] }) =>
      [id, name, path, skills.map((skill) => skill.name).join()].join(' '),
    )
    assert.deepEqual([found, team.warnings], [agents, warnings])
  }
})

test('a department is found by its name in any writing, and made under the name that was given', () => {
  const sections = [{ id: '1', name: 'Sales Team' }] as SectionRecord[]
  const named = (name: string) => createDepartmentResolver({ kind: 'create-named', name }, () => sections)
  const places = ['sales-team', '编辑部', '🚀'].map((name) => named(name)({ folder: '' }))
  assert.deepEqual(places, ['Sales Team', '编辑部', '🚀'])
  const byFolder = createDepartmentResolver({ kind: 'create-from-folders' }, () => sections)
  const folders = ['编辑', '翻译', 'QA', 'qa', ''].map((folder) => byFolder({ folder }))
  assert.deepEqual(folders, ['编辑', '翻译', 'QA', 'QA', 'Imported'])
})

test('the chosen agents of a team come under their own names, into one department', async (t) => {
  const work = 'Writes of ships, storms and what lies beneath them. '.repeat(4).trim()
  await serveRepository(t, {
    'tarvio-team.json': JSON.stringify({
      agents: [
        { path: 'a', name: 'Writer', description: work },
        { path: 'b', manifest: 'roles/editor.json' },
        { path: 'c', name: 'Broken' },
      ],
    }),
    'roles/editor.json': JSON.stringify({ name: 'Editor', role: 'CEO', systemPrompt: 'Edit.', schedule: 'hourly' }),
    'a/tarvio-agent.json': JSON.stringify({ role: work }),
    'c/tarvio-agent.json': JSON.stringify({ schedule: 'sometimes' }),
  })
  const { imports, office, orgChartOperations } = await openCompany(t)
  const { id: orgId } = orgChartOperations.createOrg('Other')
  await office.manager.records.createAgent({ name: 'writer', role: 'writes' })
  const phases: string[] = []
  let turns = 0
  const onStatus = ({ phase }: GitHubTeamImportStatus) => {
    phases.push(phase)
    if (phase === 'done') assert.equal(turns, phases.length - 1, 'the app goes on between two agents')
    setImmediate(() => turns++)
  }
  const result = await imports.importAgentTeamFromGitHub(
    {
      url: 'github.com/acme/team',
      selectedAgentIds: ['x', 'a/tarvio-agent-json', 'c/tarvio-agent-json', 'b/tarvio-agent-json'],
      destination: { kind: 'create-named', name: 'News Room' },
    },
    { token: null, orgId, onStatus },
  )
  assert.deepEqual(
    result.imported.map(({ name, department }) => [name, department]),
    [
      ['Writer (2)', 'News Room'],
      ['Editor', 'News Room'],
    ],
  )
  assert.deepEqual(
    result.failed.map(({ discoveredId }) => discoveredId),
    ['x', 'c/tarvio-agent-json'],
  )
  const [writer, editor] = result.imported.map(({ agentId }) => office.manager.getAgentConfig(agentId)!) as [
    AgentConfig,
    AgentConfig,
  ]
  assert.equal(writer.promptToFollow, work) // its goal, with which its role begins
  assert.deepEqual([editor.orgId, editor.systemPrompt, editor.status], [orgId, 'Edit.', 'stopped'])
  assert.partialDeepStrictEqual(editor, { agentRole: 'ceo', permissions: { canDeleteAgents: false } })
  assert.equal(phases.at(-1), 'done')
  assert.ok(!existsSync(join(tmpdir(), 'tarvio-team-import')))
})

test('an agent is made again from its address or from what was kept, and still waits for the user', async (t) => {
  const outside = await serveRepository(t, {
    'tarvio-agent.json': JSON.stringify({ name: 'Scout', schedule: 'daily' }),
    'skills/look/SKILL.md': 'Look',
  })
  const { imports: gitHubImports, agentSpecs, office, programs } = await openCompany(t)
  const answers = new Map<string, (request: object) => Promise<{ ok: boolean; newAgentId?: string }>>()
  const answer = ((channel: string, handler: never) => void answers.set(channel, handler)) as never
  const gitHubToken = { getGitHubToken: () => null } as GitHubToken
  const context = { getActiveOrgId: () => null, sendToMainWindow: () => {}, logMain: () => {} }
  answerImportRequests(
    { answer, answerWindow: answer },
    { ...context, agentSpecs, gitHubImports, gitHubToken, programs, agentManager: office.manager },
  )
  const reimport = (agentId: string, useCached = false) =>
    answers.get('tarvio:agent-marketplace-reimport')!({ agentId, useCached })
  const statusOf = (id = '') => office.manager.getAgentConfig(id)?.status

  const options = { token: null, orgId: undefined, onStatus: () => {} }
  const made = await gitHubImports.importAgentFromGitHub('github.com/acme/team', options)
  const id = made.ok ? made.agentId : ''
  assert.partialDeepStrictEqual(await reimport(id), { ok: true, latest: true, sourceUrl: 'github.com/acme/team' })
  outside.on('GET api.github.com/repos/acme/team/tarball', json({}, 500))
  assert.partialDeepStrictEqual(await reimport(id), { ok: false, canFallback: true })
  const copy = await reimport(id, true)
  assert.partialDeepStrictEqual(copy, { ok: true, latest: false })
  assert.equal(statusOf(copy.newAgentId), 'stopped')
  assert.ok(office.exists(copy.newAgentId!, 'skills/look.md'))

  const written = (name: string) => `---\nname: ${name}\ndescription: Looks\n---\nYou are ${name}.`
  await serveRepository(t, { 'agents/a.md': written('Ant'), 'agents/s.md': written('Scout') })
  const latest = await reimport(id)
  assert.equal(office.manager.getAgentConfig(latest.newAgentId!)?.systemPrompt, 'You are Scout.')
  await serveRepository(t, { 'agents/a.md': written('Ant'), 'agents/b.md': written('Bee') })
  assert.partialDeepStrictEqual(await reimport(id), { ok: false, canFallback: true })

  const member = await agentSpecs.importAgentSpec({ ...SPEC, schedule: 'daily' }, { isFromStranger: true })
  const pushed = office.pushed.findLast(({ channel }) => channel === 'sync:push-agent')!.args[0] as { agent: object }
  office.manager.records.applyAgentFromCloud({ ...pushed.agent, agent_id: 'twin' })
  assert.equal(statusOf('twin'), 'stopped', 'on another computer, too, the user runs it first')
  assert.equal(statusOf((await reimport(member.ok ? member.agentId : '')).newAgentId), 'stopped')
  const chief = await agentSpecs.importAgentSpec({ ...SPEC, name: 'CEO' }, { isFromStranger: true })
  const copyOfChief = office.manager.getAgentConfig((await reimport(chief.ok ? chief.agentId : '')).newAgentId!)
  assert.partialDeepStrictEqual(copyOfChief, { agentRole: 'ceo', permissions: { canDeleteAgents: false } })
  const own = await office.manager.records.createAgent({ name: 'Zoe', role: 'Writes' })
  assert.deepEqual(await reimport(own.id), {
    ok: false,
    error: 'No import source available — this agent has no source URL and no cached spec.',
  })
  assert.deepEqual(await reimport('nobody'), { ok: false, error: 'Agent nobody not found.' })
})
