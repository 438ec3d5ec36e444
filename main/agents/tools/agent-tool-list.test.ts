/*
 * Checks which tools AgentToolList offers for a config, a role, a run and a mode, and which
 * browser calls pass in a run from Slack. The expectations stand in two tables: `cases`, where an
 * entry sets only what its rule depends on, and `calls`, which pairs a call with whether it may
 * run. createSeat prepares the setting for both kinds of check, while one tool list serves them
 * all, so whatever a case varies has to go in through the setting or the mode.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { OrgRole } from '../../../window-bridge/org-positions.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { RuntimeRunOptions } from '../runtime/run/run-options.ts'
import type { AgentToolExecutors } from './agent-tool-executor.ts'
import { AgentToolList } from './agent-tool-list.ts'
import { isReadOnlyBrowseCall } from './phone-channel.ts'
import { TOOL_DEFINITIONS } from './tool-definitions.ts'
import { createTestSetting } from './tool-fixture.ts'
import { type AgentToolName, TOOL_TABLE } from './tool-table.ts'

const fromPhone = (connector: 'slack' | 'telegram' | 'whatsapp'): RuntimeRunOptions => ({
  externalContext: { connector, accountId: 'a', threadKey: 't' },
})
/**
 * Both give a whole `tools` object, because Object.assign puts it in place of the config's own and
 * merges nothing. The other lists are empty, so that a case shows the effect of one list alone.
 */
const allow = (...names: string[]) => ({ tools: { allow: names, deny: [], requireApproval: [] } })
const deny = (...names: string[]) => ({ tools: { allow: [], deny: names, requireApproval: [] } })
const inInbox: RuntimeRunOptions = { replyToDelivery: { id: 'd', threadId: 't' } }
/**
 * It takes both: the case with `isManager` and the role `pm` expects none of the team's tools.
 */
const CTO = { isManager: true, agentRole: 'cto' }
const TEAM_TOOLS = ['list_agents', 'list_tasks', 'check_agent_status', 'execute_agent', 'review_task']

/**
 * What an entry leaves out falls back to the role `agent`, the mode `current`, no controller and
 * an unchanged config. `has` and `hasNot` check just the names they list; a tool in neither goes
 * unnoticed. `rule` is the message of a failed check.
 */
type Case = {
  rule: string
  config?: Partial<AgentConfig>
  run?: RuntimeRunOptions
  role?: OrgRole
  mode?: 'worker'
  /** Of the desktop. */
  controller?: object
  /** All that are offered. */
  all?: string[]
  has?: string[]
  hasNot?: string[]
}

/**
 * Many rules go on with the sentence of the entry above, so the order matters to a reader.
 * `file_read` alone in a list is expected to allow everything, while `file_read` with `db_query`
 * shuts `file_write` out: a case about a narrow list needs a name such as `db_query` in it. Of the
 * two connector names, denying one leaves `pipedream_api` on offer, and denying both takes it
 * away.
 */
const cases: Case[] = [
  {
    rule: 'everybody has most tools',
    has: ['file_read', 'browse_web'],
    hasNot: [...TEAM_TOOLS, 'hire_agent', 'control_computer'],
  },
  { rule: 'with Claude Code whole desktop tasks can be handed over', controller: {}, has: ['control_computer'] },
  { rule: 'unless that is denied', controller: {}, config: deny('control_computer'), hasNot: ['control_computer'] },
  { rule: 'words from earlier lists allow everything', config: allow('web', 'notify'), has: ['image_generate'] },
  { rule: 'so does one of them that is a tool', config: allow('file_read'), has: ['image_generate'] },
  {
    rule: 'a list allows its tools, and those that always are there',
    config: allow('file_read', 'db_query'),
    has: ['file_read', 'db_query', 'publish_delivery'],
    hasNot: ['file_write', 'notify_user', 'memory_read'],
  },
  {
    rule: 'tools of a coding CLI stand for those that do the same',
    config: allow('Read', 'Grep', 'Edit'),
    has: ['file_read', 'file_write'],
    hasNot: ['execute_command', 'network_fetch'],
  },
  {
    rule: 'whoever may use a connected service by another name reaches it',
    config: allow('tarvio_gmail_search', 'notify_user'),
    has: ['connector_api', 'pipedream_api'],
    hasNot: ['file_read'],
  },
  {
    rule: 'what is denied is not allowed',
    config: { tools: { allow: ['db_query', 'file_read'], deny: ['db_query', 'browse_web'], requireApproval: [] } },
    has: ['file_read', 'browse_web'],
    hasNot: ['db_query'],
  },
  { rule: 'each name of the connectors counts', config: deny('connector_api'), has: ['pipedream_api'] },
  { rule: 'or the other', config: deny('pipedream_api'), has: ['pipedream_api', 'connector_api'] },
  { rule: 'both are denied', config: deny('pipedream_api', 'connector_api'), hasNot: ['pipedream_api'] },
  {
    rule: 'a coordinator hands work out',
    config: CTO,
    has: [...TEAM_TOOLS, 'parallel_dispatch', 'spawn_agent', 'memory_read'],
    hasNot: ['file_read', 'skill_manage', 'browse_web', 'stop_agent', 'mine'],
  },
  {
    rule: 'which others do',
    config: CTO,
    mode: 'worker',
    has: ['skill_manage', 'file_read', 'mine'],
    hasNot: TEAM_TOOLS,
  },
  { rule: 'who may read no files does not', config: deny('file_read'), hasNot: ['file_read'] },
  { rule: 'but what the user sends', config: deny('file_read'), run: inInbox, has: ['file_read', 'audio_transcribe'] },
  {
    rule: 'to a coordinator, too',
    config: CTO,
    run: inInbox,
    has: ['file_read', 'audio_transcribe'],
    hasNot: ['file_write'],
  },
  {
    rule: 'a coordinator has a say in a deliberation',
    config: CTO,
    run: { source: 'channel_deliberation' },
    has: ['post_to_channel', 'record_deliberation_position'],
    hasNot: ['file_read'],
  },
  {
    rule: 'it tells the user what colleagues have reported',
    config: CTO,
    run: { source: 'agent_message' },
    has: ['publish_delivery'],
  },
  {
    rule: 'which an answer to the user does by itself',
    config: CTO,
    run: { source: 'agent_message', requestedBy: 'user' },
    hasNot: ['publish_delivery'],
  },
  {
    rule: 'it looks into the run that has woken it',
    config: CTO,
    run: { source: 'agent_completion' },
    has: ['view_upstream_run'],
  },
  {
    rule: 'whoever is asked for a review decides, also where few tools are left',
    config: CTO,
    run: { source: 'review_request', ...fromPhone('slack') },
    role: 'manager',
    has: ['review_delivery'],
    hasNot: ['file_read'],
  },
  { rule: 'a manager of lower rank is none', config: { isManager: true, agentRole: 'pm' }, hasNot: TEAM_TOOLS },
  { rule: 'who has ever hired may hire', config: { hireCount: 0 }, has: ['hire_agent', 'fire_agent'] },
  { rule: 'five runs do not count', config: { completedRunCount: 5 }, hasNot: ['hire_agent'] },
  { rule: 'six do', config: { completedRunCount: 6 }, has: ['hire_agent'] },
  { rule: 'who sits above others reviews', role: 'manager', has: ['review_delivery'] },
  { rule: 'nobody else does', role: 'agent', hasNot: ['review_delivery', 'view_upstream_run'] },
  { rule: 'who was woken by a run looks into it', run: { source: 'agent_completion' }, has: ['view_upstream_run'] },
  {
    rule: 'a message from Slack reaches few tools',
    run: fromPhone('slack'),
    all: [
      ...['read_sop', 'create_plan', 'reflect', 'report_task_status', 'message_agent', 'message_manager'],
      ...['request_help', 'delegate_task', 'delegate_to_agent', 'remember', 'recall', 'browse_web', 'find_teammate'],
    ],
  },
  {
    rule: 'and those of a coordinator only',
    run: fromPhone('slack'),
    config: CTO,
    all: [
      ...[...TEAM_TOOLS, 'create_plan', 'message_manager', 'request_help'],
      ...['remember', 'recall', 'find_teammate'],
    ],
  },
  { rule: 'Telegram is not cut', run: fromPhone('telegram'), has: ['file_read', 'mine'] },
  { rule: "a tool of the agent never takes the place of Tarvio's", has: ['recall', 'mine'] },
]

/**
 * Each name in the table gets an executor, so a tool is not absent for want of one. The fixed
 * answer shows later that a call has got through.
 */
const everyExecutor = Object.fromEntries(
  Object.keys(TOOL_TABLE).map((name) => [name, () => 'built in']),
) as AgentToolExecutors
/**
 * The description `own` tells such a tool from a built-in one of the same name, and running it by
 * mistake rejects.
 */
const ownTool = (name: string) => ({ name, description: 'own', parameters: {}, execute: () => Promise.reject(Error()) })
const toolList = new AgentToolList({
  executors: everyExecutor,
  customTools: { list: () => [ownTool('recall'), ownTool('mine')], refresh: async () => {} },
})

/**
 * `role` is what the reviews answer, apart from `agentRole` in the config, so a case can set the
 * two independently.
 */
function createSeat(t: TestContext, run?: RuntimeRunOptions, role: OrgRole = 'agent') {
  const { setting, textOf } = createTestSetting(t, run)
  const organisationMemories = { getMemoryServiceForOrg: () => ({}) }
  const desktopController = { getComputerUseDispatcher: () => null }
  Object.assign(setting, { reviews: { deriveSelfRole: () => role } })
  // Bare objects are enough here: the executors above answer a fixed text and use no memory or
  // desktop.
  Object.assign(setting.parts, {
    tasks: { hasTaskToReport: () => false },
    closing: new AbortController().signal,
    services: { organisationMemories, desktopController },
  })
  return { setting, textOf }
}

test('an agent is offered what fits its rights, its role and where its run comes from', (t) => {
  for (const { rule, config, run, role, controller = null, mode = 'current', all, has = [], hasNot = [] } of cases) {
    const { setting } = createSeat(t, run, role)
    // This has to come before buildTools. Object.assign passes over an undefined source, so an
    // entry without `config` keeps what the fixture has set.
    Object.assign(setting.parts.agent.config, config)
    Object.assign(setting.parts.services, { desktopController: { getComputerUseDispatcher: () => controller } })
    const tools = toolList.buildTools(setting, mode)
    const names = tools.map(({ name }) => name)
    assert.equal(new Set(names).size, names.length, rule)
    assert.ok(
      tools.every(({ name, description }) => name === 'mine' || description !== 'own'),
      rule,
    )
    // The order is compared too, so `all` must name the tools in the order in which buildTools
    // returns them.
    if (all) assert.deepEqual(names, all, rule)
    // Comparing the missing names with an empty list makes a failure say which ones they are.
    assert.deepEqual(
      has.filter((name) => !names.includes(name)),
      [],
      rule,
    )
    assert.deepEqual(
      hasNot.filter((name) => names.includes(name)),
      [],
      rule,
    )
  }
})

test('models are told of every tool', () => {
  // The names come from the table itself, so a tool added there without a definition fails here.
  // Object.keys gives plain strings, hence the cast.
  const names = Object.keys(TOOL_TABLE) as AgentToolName[]
  assert.deepEqual(
    names.filter((name) => !TOOL_DEFINITIONS[name]),
    [],
  )
})

const calls: [call: object, runs: boolean][] = [
  [{ action: 'open', url: 'https://example.com' }, true],
  [{ action: 'get_state' }, true],
  [{ action: 'click' }, false],
  [{ action: 'evaluate', url: 'https://example.com' }, false],
  [{ action: 'open', url: 5 }, false],
  ...['http://172.32.0.5', 'http://100.64.0.1', 'http://[2606:4700::1111]/'].map((url): [object, boolean] => [
    { action: 'open', url },
    true,
  ]),
  ...[
    ...[
      'http://localhost:3000',
      'http://a.localhost',
      'http://localhost./',
      'http://127.0.0.1',
      'http://2130706433',
      'http://10.1.2.3',
    ],
    ...['http://172.20.0.5', 'http://192.168.0.9', 'http://169.254.169.254', 'http://0.0.0.0', 'http://[::1]/'],
    ...['http://[::]/', 'http://[::ffff:127.0.0.1]/', 'http://[fd00::1]/', 'http://[fe80::1]/'],
    ...['http://[64:ff9b::10.1.2.3]/', 'http://[2002:7f00:1::]/', 'file:///etc/hosts', 'ftp://example.com', 'no url'],
  ].map((url): [object, boolean] => [{ action: 'open', url }, false]),
]

test('in a run from Slack the browser only reads, and only what is public', async (t) => {
  for (const [call, runs] of calls) assert.equal(isReadOnlyBrowseCall(call), runs, JSON.stringify(call))
  const { setting, textOf } = createSeat(t, fromPhone('slack'))
  const browseWeb = toolList.buildTools(setting, 'current').find(({ name }) => name === 'browse_web')!
  assert.match(browseWeb.description, /Phone-channel safety/)
  // Neither call has a url, so the action alone decides. The executor would answer `built in` to
  // both; the refusal of `click` shows that the listed tool checks the call first, and that it
  // answers with an error text and does not reject.
  const answers = ['open', 'click'].map((action) => browseWeb.execute('1', { action }, setting.run.signal))
  assert.deepEqual((await Promise.all(answers)).map(textOf), [
    'built in',
    'Error: Blocked for phone-channel safety: only read-only public-web browsing is available from external messages.',
  ])
})
