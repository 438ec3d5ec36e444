/*
 * Runs the import stores without a window: hand-written bridges give the answers, and the
 * assertions read store state, sent requests and notices. openImport builds a store around a given
 * team, and run takes it from opening to the stage that follows. The team test then goes on with
 * the picker found in that stage. Callbacks that the store registers are kept in variables, so a
 * bridge call can push a status before it answers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type {
  DiscoveredAgent,
  DiscoveredTeam,
  GitHubImportStatus,
  GitHubTeamImportStatus,
  ReimportResult,
  TeamImportRequest,
} from '../../../window-bridge/github-imports.ts'
import { createGitHubImport, type ImportStage } from './github-import.ts'
import { describeStage } from './progress-lines.ts'
import { createReimport } from './reimport.ts'
import { buildRequest, DEST_CREATE_FROM_FOLDERS, DEST_CREATE_NAMED, matchingAgents } from './team-picker.ts'

/**
 * Ids are the indexes as text, so the selection tests can name agents by position. Without
 * folderOf they all lie at the top of the repository.
 */
const found = (count: number, folderOf = (_index: number) => ''): DiscoveredAgent[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `${index}`,
    name: `Agent ${index}`,
    description: 'Helps',
    folder: folderOf(index),
    path: '',
    source: 'flat-agents',
  }))

/**
 * The argument decides discovery: an Error is thrown, null is handed back as it is, and a partial
 * team is laid over defaults that hold no agents.
 */
function openImport(team: Partial<DiscoveredTeam> | null | Error) {
  // An object rather than a plain flag, so a test can turn saving off after the store has been
  // made.
  const tokens = { saves: true }
  const notices: string[] = []
  const sent: TeamImportRequest[] = []
  // Both do nothing until the store subscribes and its callback takes their place.
  let status = (_status: GitHubImportStatus) => {}
  let teamStatus = (_status: GitHubTeamImportStatus) => {}
  const useImport = createGitHubImport({
    refreshAgents: async () => {},
    tell: (_kind, text) => notices.push(text),
    isSectionShown: (id) => id !== 'far',
    bridge: {
      hasGitHubToken: async () => ({ hasToken: false }),
      setGitHubToken: async () => (tokens.saves ? { ok: true } : Promise.reject(new Error('no keychain'))),
      clearGitHubToken: async () => ({ ok: true }),
      discoverGitHubAgents: async ({ url }) => {
        if (team instanceof Error) throw team
        return team && { url, ref: 'main', totalFilesScanned: 1, agents: [], warnings: [], ...team }
      },
      importAgentFromGitHub: async (url) => {
        status({ state: 'parsing', url })
        throw new Error('gone')
      },
      onGitHubImportStatus: (callback) => {
        status = callback
        return () => {}
      },
      // Just one of these four can be offered: far is hidden by isSectionShown, ops-2 repeats the
      // name Ops, and the last has a number as id and no name.
      getSections: async () =>
        [{ id: 'far', name: 'Far' }, { id: 'ops', name: 'Ops' }, { id: 'ops-2', name: 'Ops' }, { id: 5 }] as never,
      importGitHubTeam: async (request) => {
        sent.push(request)
        teamStatus({ phase: 'error', message: 'no-agents-discovered' })
        // Both calls report the same error status. The first answer is empty, so the error wins;
        // the second has one agent on each side, so the import counts as done.
        return sent.length > 1 ? { imported: [{} as never], failed: [{} as never] } : { imported: [], failed: [] }
      },
      onGitHubTeamImportStatus: (callback) => {
        teamStatus = callback
        return () => {}
      },
    },
  })
  const run = async (url = ' github.com/ada/team ', token = '') => {
    await useImport.getState().openGitHubImport()
    useImport.setState({ url, token })
    await useImport.getState().runGitHubImport()
    return useImport.getState().stage
  }
  return { store: useImport, run, tokens, notices, sent }
}

/**
 * The cast is not checked at run time: another kind of stage gives undefined here, and the test
 * fails where the picker is first used.
 */
const pickerOf = (stage: ImportStage) => (stage as Extract<ImportStage, { kind: 'team-picker' }>).usePicker

const nothing = [
  { team: null, told: /^IPC unavailable/ },
  { team: new Error('Not a recognizable GitHub URL: x'), told: /^Not a recognizable/ },
  { team: {}, told: /^No agents found in repo\.$/ },
  { team: { warnings: ['skills-only-repo'], skillCount: 1 }, told: /^This repo contains 1 skill but no agents\./ },
]

test('a repository without agents says why', async () => {
  for (const { team, told } of nothing) {
    const stage = await openImport(team).run()
    assert.match((stage as Extract<ImportStage, { kind: 'discovery-error' }>).message, told)
  }
})

test('one agent is imported at once, line by line, and its failure is the last one', async () => {
  const { store, run, tokens } = openImport({ agents: found(1) })
  // With saving refused, hasToken has to stay false, yet the import itself still runs and its
  // steps are recorded.
  tokens.saves = false
  await run('github.com/ada/one', 'secret')
  const { progress, busy, hasToken } = store.getState()
  assert.deepEqual(progress.map(describeStage), ['Parsing URL: github.com/ada/one', 'gone (unknown)'])
  assert.deepEqual([busy, hasToken], [false, false])
})

/**
 * Covers what varies in a line: a named ref, an empty list without brackets, singular and plural,
 * and joined warnings.
 */
const lines: { status: GitHubImportStatus; line: string }[] = [
  {
    status: { state: 'fetching', owner: 'ada', repo: 'x', ref: 'main' },
    line: 'Fetching tarball from ada/x @ main…',
  },
  {
    status: { state: 'discovered', skillNames: ['a', 'b'], sopNames: [] },
    line: 'Found 2 skills (a, b); 0 SOPs.',
  },
  {
    status: { state: 'done', agentId: '1', agentName: 'X', skillCount: 1, sopCount: 2, warnings: ['a', 'b'] },
    line: 'Done — "X" imported with 1 skill and 2 SOPs. ⚠ a; b',
  },
]

test('each step of an import has its line', () => {
  for (const { status, line } of lines) assert.equal(describeStage(status), line)
})

test('several agents are offered by folder, and come in the order in which they were chosen', async () => {
  // Eleven is one above the limit for choosing all at first, so none are selected. The six in
  // sales exceed five and start collapsed; the five at the top stay open.
  const agents = found(11, (index) => (index < 6 ? 'sales' : ''))
  const { store, run, notices, sent } = openImport({ agents })
  const usePicker = pickerOf(await run('https://github.com/ada/team', 'secret'))
  assert.deepEqual(usePicker.departments, [{ id: 'ops', name: 'Ops' }])
  const { collapsed, selected, destination } = usePicker.getState()
  assert.deepEqual([...usePicker.folders.keys()], ['', 'sales'])
  assert.deepEqual([[...collapsed], selected.size, destination], [['sales'], 0, 'ops'])

  // Choosing the top folder gives 6, 7, 8, 9, 10. Toggling 6 off and on again puts it at the end,
  // hence the order expected below.
  usePicker.getState().setFolderSelection('', true)
  usePicker.getState().toggleAgent('6')
  usePicker.getState().toggleAgent('6')
  await usePicker.getState().runImport()
  assert.deepEqual([usePicker.getState().stage, usePicker.getState().error], ['error', 'no-agents-discovered'])
  // The retry needs no new choice, as the selection and the destination outlive the error.
  await usePicker.getState().runImport()
  const order = ['7', '8', '9', '10', '6']
  const destinationSent = { kind: 'existing-department', departmentId: 'ops' } as const
  const request = {
    url: 'https://github.com/ada/team',
    ref: 'main',
    selectedAgentIds: order,
    destination: destinationSent,
  }
  assert.deepEqual(sent[1], { ...request, token: 'secret', useStoredToken: false })
  await store.getState().completeTeamImport(usePicker.getState().result!)
  assert.deepEqual([notices, store.getState().isOpen], [['1 imported, 1 failed'], false])
})

test('few agents are all chosen, and nothing is asked for without a place', () => {
  // A refused request is null, which the optional chaining turns into undefined.
  const ask = (destination: string, newDepartment = '') =>
    buildRequest({ selected: new Set(['1']), destination, newDepartment }, { url: 'u', ref: 'r' })?.destination
  assert.deepEqual(ask(DEST_CREATE_FROM_FOLDERS), { kind: 'create-from-folders' })
  assert.deepEqual(ask(DEST_CREATE_NAMED, ' Ops '), { kind: 'create-named', name: 'Ops' })
  assert.equal(ask(DEST_CREATE_NAMED, ' '), undefined)
  // Trimmed and lower-cased, the search is "2 helps", which runs from the end of the name into the
  // description and fits Agent 2 alone.
  assert.equal(matchingAgents(found(3), ' 2 HELPS ').length, 1)
})

test('an agent whose source is gone can be made anew from what was kept', async () => {
  const asked: unknown[] = []
  const notices: string[] = []
  const agent = { id: 'a', name: 'Ann' } as AgentStatusRow
  const useReimport = createReimport({
    bridge: {
      // Fails while the source is asked for and succeeds from the cache, so the two calls take
      // both branches of runReImport.
      reImportAgent: async (_id, options): Promise<ReimportResult> => {
        asked.push(options?.useCached)
        if (!options?.useCached) return { ok: false, error: 'gone', canFallback: true }
        return { ok: true, newAgentId: 'b', newAgentName: 'Ann (2)', latest: false, missingConnectors: [] }
      },
    },
    findAgent: () => agent,
    refreshAgents: async () => {},
    tell: (_kind, text) => notices.push(text),
    clearNotice: () => {},
  })
  await useReimport.getState().runReImport(agent)
  // The first failure opens the fallback instead of telling a notice, which is why notices holds a
  // single text at the end.
  assert.equal(useReimport.getState().fallback?.error, 'gone')
  await useReimport.getState().takeCachedVersion()
  assert.deepEqual([asked, notices], [[false, true], ['Re-imported "Ann (2)" — cached version.']])
})
