/*
 * Tests runs of agents through coding CLIs from the manager down to the program, with fake
 * programs in place of the real ones. hire() builds an office with one agent, and each test either
 * replays recorded CLI output or installs a small shell script, runs a task and then looks at the
 * arguments and input the program got and the files in the agent's folder. Deliveries, log lines
 * and pushes to windows are collected in arrays. Scripts signal that they have begun through
 * marker files, so a test must await started() before it stops, deletes or unloads anything.
 */
import assert from 'node:assert/strict'
import fs, { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { FakePrograms, type ReplayedRun } from '../../../../test/fakes/local-programs.ts'
import { createTestExecutors } from '../../../cli/local-runs/executors-fixture.ts'
import { MemorySync, OrganisationMemories } from '../../../memory/index.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { appendInboxMessage, listUnreadInbox, makeInboxMessage } from '../../runtime/tasks/inbox.ts'
import { createTestManager, idle, NO_DELIVERIES, NO_ORG_CHART } from '../manager-fixture.ts'
import type { AgentDeliveries } from '../organisation.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import { OutputVerification } from '../verification/output-verification.ts'
import { VerifierCli } from '../verification/verifier-cli.ts'
import { LocalCliRuns } from './local-cli-runs.ts'

const HELLO: ReplayedRun = { recording: 'claude/chat-two-turns.jsonl' }
/**
 * What the HELLO recording yields as output. The recording also holds a Bash call, which shows up
 * in the transcript as a tool line but not in this text.
 */
const HELLO_TEXT = 'The tool said hello.\n\nHello from the fake model.'
const user: RunJobOptions = { source: 'agent_message', requestedBy: 'user' }

/**
 * Stores the agent "ann", a claude_local Gardener unless config says otherwise, and loads her into
 * a manager. The closures refer to each other before they are assigned: log needs office, and the
 * manager gets localCliRuns through a function. So none of them may be called before the constants
 * below are set.
 */
async function hire(t: TestContext, config: Partial<AgentConfig> = {}) {
  const log = (line: string) => void office.logged.push(line)
  const routed: string[] = []
  const agentDeliveries: AgentDeliveries = {
    ...NO_DELIVERIES,
    routeCompletedAgentOutput: async (_config, _task, output) => void routed.push(output),
  }
  const office = createTestManager(
    t,
    () => ({}),
    { agentDeliveries },
    () => ({ localCliRuns }),
  )
  const home = office.account.folder
  const programs = new FakePrograms(home)
  for (const path of ['.claude/.credentials.json', '.codex/auth.json']) {
    mkdirSync(join(home, path, '..'))
    writeFileSync(join(home, path), '{}')
  }
  const createRuns = () => {
    // One device is shared by the runs, the verifier and the memory sync, so all of them see the
    // same home folder and the same fake programs.
    const device = { homeFolder: home, environment: {}, programs, log, now: Date.now }
    const { localExecutors, signIns } = createTestExecutors({ home, programs, log })
    return new LocalCliRuns({
      ...device,
      agentManager: office.manager,
      team: office.manager.team,
      orgChart: NO_ORG_CHART,
      deliveryTexts: { formatThread: () => '', buildThreadReplyRule: () => '', buildDeliveryOutputStyle: () => '' },
      organisationMemories,
      agentSkillStore: { listAgentSkills: () => [] },
      connectorsService: { getConnectedServicesSummary: () => 'Hubspot' },
      localExecutors,
      agentDeliveries,
      outputVerification: new OutputVerification({
        providerManager: idle('providerManager'),
        completionTransport: idle('completionTransport'),
        verifierCli: new VerifierCli({ ...device, localExecutors, signIns }),
        log,
      }),
      embeddedBrowserManager: { beginRun() {}, recordSuccessfulTaskCompletion() {} },
      automationTraces: { buildAutomationTraceContext: () => Promise.reject(new Error('none')) } as never,
      memorySync: new MemorySync(device),
      broadcastToWindows: (channel, ...args) => void office.pushed.push({ channel, args }),
    })
  }
  const organisationMemories = new OrganisationMemories({
    accounts: { getAccountTarvioRoot: () => home },
    now: Date.now,
    log,
  })
  t.after(() => organisationMemories.close())
  office.store({ id: 'ann', name: 'Ann', adapterType: 'claude_local', role: 'Gardener', ...config })
  const localCliRuns = createRuns()
  // Loading comes after the agent is stored and localCliRuns exists, since the manager can only
  // run what it has loaded.
  await office.manager.loadAll()
  const run = (task: string, options?: RunJobOptions) => office.manager.executeAgent('ann', task, options)
  // Reads the file anew at each call, so it shows the state at that moment. Without trim() the
  // newline at the end would give an empty last line, which JSON.parse rejects.
  const transcript = () =>
    readFileSync(office.locate('ann', 'transcript.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
  return { office, manager: office.manager, programs, routed, run, transcript, agentDir: office.locate('ann') }
}

test('the CLI is told who the agent is and what lies in its inbox, and goes on with its conversation', async (t) => {
  const { office, programs, routed, run, transcript, agentDir } = await hire(t, { model: 'gpt-5.4' })
  programs.replay('claude', HELLO, HELLO)
  const message = { from: 'bob', fromName: 'Bob', to: 'ann', type: 'task_delegation', content: 'Plant a tree' } as const
  // The message names a tool that the CLI does not have, so the prompt has to say so right after
  // the inbox.
  const report = ', then use report_task_status'
  appendInboxMessage(agentDir, makeInboxMessage({ ...message, content: message.content + report }, 1))
  assert.partialDeepStrictEqual(await run('Water the garden', { source: 'cron' }), {
    output: HELLO_TEXT,
  })
  await run('Again', user)

  const [first, second] = programs.runsOf('claude')
  // The order matters as much as the presence: these must appear in the prompt from top to bottom.
  const marks = [
    '# You are Ann',
    '## Wiki Memory Rules',
    '## Your org contacts',
    'The user has connected these services: Hubspot.',
    '\nIt is ',
    '## Inbox (1 unread)',
    'Plant a tree',
    'You have neither report_task_status',
    'Water the garden',
  ]
  const places = marks.map((mark) => first!.input.indexOf(mark))
  assert.ok(
    places.every((place, at) => place > (places[at - 1] ?? -1)),
    String(places),
  )
  // The agent is configured with a GPT model, which Claude cannot run, so the default Claude model
  // takes its place.
  assert.ok(first!.args.join(' ').includes('--model claude-sonnet-4-6'))
  // The first run marked the message as read, so the second prompt no longer shows it.
  assert.doesNotMatch(second!.input, /Plant a tree/)
  assert.match(second!.input, /## Chat reply style — HARD RULE/)
  assert.ok(second!.args.includes('--resume'))
  assert.deepEqual(listUnreadInbox(agentDir), [])

  assert.deepEqual(routed, [HELLO_TEXT, HELLO_TEXT])
  const lines = transcript().map(({ role, displayMode }) => `${role} ${displayMode}`)
  const [task, tool, answer] = ['background_marker', 'hidden', 'hidden']
  // Work by cron leaves a marker in the chat and hides its answer, while the user's question and
  // its answer below are both shown. Tool lines are hidden in either case.
  assert.deepEqual(lines.slice(0, 3), [`system ${task}`, `tool ${tool}`, `assistant ${answer}`])
  assert.deepEqual(lines.slice(3), ['user chat', 'tool hidden', 'assistant chat'])
  assert.match(transcript()[1].content, /^Bash\(\{\s*"command": "echo hello-from-tool"[^)]*\) → hello-from-tool$/)
  assert.partialDeepStrictEqual(office.read('ann', 'config.json'), {
    status: 'idle',
    completedRunCount: 2,
    failCount: 0,
  })
})

test('the work of an agent begins a new conversation from time to time, and the user is never cut off', async (t) => {
  const { programs, run } = await hire(t, { model: 'opus' })
  programs.replay('claude', ...Array.from({ length: 13 }, () => HELLO))
  for (let count = 0; count < 10; count++) await run(`Water bed ${count}`, { source: 'cron' })
  await run('Which beds are dry?', user)
  await run('Water them', { source: 'cron' })
  await run('Water them again', { source: 'cron' })
  const runs = programs.runsOf('claude')
  assert.ok(runs[0]!.args.includes('opus'))
  const isResumed = runs.map(({ args }) => args.includes('--resume'))
  // The tenth run finds 9 saved runs and resumes. The eleventh finds 10, the limit, but resumes
  // because the user asks. The twelfth finds 11 and is work, so it begins anew and saves 1, which
  // the thirteenth resumes.
  assert.deepEqual(isResumed.slice(9), [true, true, false, true])
})

test('a task that cannot be marked as read is not done again and again', async (t) => {
  const { office, programs, run, agentDir } = await hire(t)
  programs.replay('claude', HELLO, HELLO, HELLO)
  const message = { from: 'bob', fromName: 'Bob', to: 'ann', type: 'task_delegation', content: 'Plant a tree' } as const
  appendInboxMessage(agentDir, makeInboxMessage(message, 1))
  // Taken before the mock is set, so that other files are still renamed by the real function and
  // the mock does not call itself.
  const { renameSync } = fs
  const full = t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    if (to.endsWith('inbox.json')) throw new Error('The disk is full')
    renameSync(from, to)
  })
  // Named imports of node:fs keep their old binding until this call. Without it the code under
  // test would not meet the failing rename, and without the second call after restore() the mock
  // would stay in later tests.
  syncBuiltinESMExports()
  t.after(() => {
    full.mock.restore()
    syncBuiltinESMExports()
  })
  await run('Water the garden', { source: 'cron' })
  // No follow-up run was queued although the message is still unread. Had the run asked for
  // another one, it would show here.
  assert.deepEqual(office.manager.agents.require('ann').queue.listOpen(), [])
  assert.equal(listUnreadInbox(agentDir).length, 1)
})

test('a failure is nobody’s delivery; only the user who waits reads it', async (t) => {
  const { office, programs, routed, run } = await hire(t)
  programs.replay('claude', { errors: 'Error: getaddrinfo ENOTFOUND api', exitCode: 1 }, { errors: 'odd', exitCode: 1 })
  await assert.rejects(run('Water the garden'), /network/)
  // A failed task rejects, is delivered to nobody and counts as a failure.
  assert.deepEqual([routed.length, office.read('ann', 'config.json').failCount], [0, 1])
  const { output } = await run('Hello?', user)
  // The user's failed chat resolves with a text, which is also delivered, and leaves failCount at
  // 1.
  assert.deepEqual([routed, office.read('ann', 'config.json').failCount], [[output], 1])
})

/**
 * $0 is the path of the fake program, so the files lie beside it. The pid is written before the
 * start marker, so whoever sees the marker can read it. exec keeps that pid for the sleep, so
 * ending it ends the whole program.
 */
const running = 'echo $$ > "$0.pid"; touch "$0.started"; exec sleep 60'
async function started(programs: FakePrograms) {
  while (!existsSync(join(programs.folder, 'claude.started'))) await delay(10)
}

test('Stop ends the program, and the agent stays stopped', async (t) => {
  const { office, manager, programs, routed, run } = await hire(t)
  programs.install('claude', running)
  const end = run('Water the garden')
  await started(programs)
  manager.stopAgent('ann')
  await end
  // A stopped run resolves instead of rejecting and is no failure. Its ledger entry reads
  // "blocked".
  assert.partialDeepStrictEqual(office.read('ann', 'config.json'), { status: 'stopped', failCount: 0 })
  assert.deepEqual([routed, office.ledger('ann')[0]?.status], [[], 'blocked'])
})

test('an agent that is deleted in the middle of a run does not come back', async (t) => {
  const { office, manager, programs, run } = await hire(t)
  // It still writes while it ends.
  programs.install(
    'claude',
    `trap 'mkdir -p "$PWD"; touch "$PWD/late"; rm "$0.started"; exit' TERM; touch "$0.started"; while :; do sleep 0.05; done`,
  )
  // The script has no exec, as the trap would be lost with the shell. Its short sleeps let the
  // trap run soon, since a shell waits for the command in the foreground first.
  void run('Water the garden')
  await started(programs)
  manager.deleteAgent('ann')
  assert.equal(office.exists('ann'), false)
  // The script removes its marker last, after it has recreated the working folder. Only then does
  // it mean something that the agent's folder disappears again.
  while (existsSync(join(programs.folder, 'claude.started'))) await delay(10)
  while (office.exists('ann')) await delay(10)
})

test('a run that a change of accounts cuts off reaches nobody, and runs again when the account is back', async (t) => {
  const { office, manager, programs, routed, run, agentDir } = await hire(t)
  programs.install('claude', running)
  void run('Water the garden', { source: 'cron' })
  await started(programs)
  const pid = Number(readFileSync(join(programs.folder, 'claude.pid'), 'utf8'))
  manager.unloadForProfileSwitch()
  // Read right after unloading, while the program may still be ending, and compared once it is
  // gone: its end must add nothing.
  const transcript = readFileSync(join(agentDir, 'transcript.jsonl'), 'utf8')
  while (isAlive(pid)) await delay(10)
  programs.replay('claude', HELLO)
  // The job stays "running" on disk, which is how the reload knows to do it again.
  assert.deepEqual([routed, office.read('ann', 'run-queue.json').jobs[0].status], [[], 'running'])
  assert.equal(readFileSync(join(agentDir, 'transcript.jsonl'), 'utf8'), transcript)
  await manager.reloadForCurrentProfile()
  while (routed.length === 0) await delay(10)
  assert.deepEqual(routed, [HELLO_TEXT])
  // The repeated task carries a notice in front of it, set off by a rule, so that the CLI does not
  // redo what was already done.
  assert.match(programs.runsOf('claude').at(-1)!.input, /pay nothing a second time\.\]\s+---\s+Water the garden/)
})

function isAlive(pid: number): boolean {
  try {
    // Signal 0 sends nothing and only checks that the process exists. It throws when there is
    // none.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('an output is judged by a CLI that can do nothing but answer', async (t) => {
  const { office, programs, run } = await hire(t, { adapterType: 'codex_local', verificationPrompt: 'Is it green?' })
  programs.replay('codex', { recording: 'codex/command.jsonl' })
  programs.replay('claude', HELLO)
  await run('Water the garden')
  // The default lets the assertion below fail with a plain message when the judge never ran,
  // instead of a TypeError here.
  const [{ args, input } = { args: [], input: '' }] = programs.runsOf('claude')
  assert.ok(args.includes('--strict-mcp-config') && !args.includes('--dangerously-skip-permissions'))
  assert.match(input, /Rubric: Is it green\?[\s\S]*<output>\nThe tool said hello\.\n<\/output>/)
  // The judge replays HELLO, which is no verdict, so the judgement falls back to "partial".
  assert.ok(
    office.logged.some((line) => line.startsWith('[VERIFY] Agent Ann (codex_local): partial - Could not parse')),
  )
})
