import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakePrograms, type ReplayedRun } from '../../../test/fakes/local-programs.ts'
import { createTestExecutors } from './executors-fixture.ts'
import type { LocalAdapterOptions } from './local-adapter.ts'

let home: string
let programs: FakePrograms
let booked: object[]
let logged: string[]
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'executors-'))
  programs = new FakePrograms(home)
  booked = []
  logged = []
  for (const path of ['.codex/auth.json', '.gemini/oauth_creds.json']) {
    mkdirSync(join(home, path, '..'))
    writeFileSync(join(home, path), '{}')
  }
})
afterEach(() => rmSync(home, { recursive: true, maxRetries: 3 }))

const CALLS = { claude: 'executeClaudeLocal', codex: 'executeCodexLocal', gemini: 'executeGeminiLocal' } as const
type Program = keyof typeof CALLS
type Run = { prompt?: string; sessionId?: string; signal?: AbortSignal } & LocalAdapterOptions

function execute(program: Program, { prompt = 'Say hello', sessionId, signal, ...options }: Run = {}) {
  const { localExecutors } = createTestExecutors({
    home,
    programs,
    log: (line) => logged.push(line),
    record: (entry) => booked.push(entry),
  })
  const context = { agentId: 'ada', agentName: 'Ada', sessionId: sessionId ?? null, ...(signal && { signal }) }
  return localExecutors[CALLS[program]](prompt, { cwd: join(home, 'work'), ...options }, context)
}

test('each CLI gets the prompt, the conversation and what it may do', async () => {
  const options = { model: 'm', maxTurns: 25, dangerouslySkipPermissions: true, dangerouslyBypassApprovals: true }
  const argsOf = async (program: Program, recording: string, run: Run) => {
    programs.replay(program, { recording })
    assert.equal((await execute(program, { ...options, ...run })).success, true)
    const [{ args, input } = { args: [], input: '' }] = programs.runsOf(program)
    assert.equal(input, 'Say hello')
    return args
  }
  assert.deepEqual(await argsOf('claude', 'claude/chat-two-turns.jsonl', { sessionId: 's' }), [
    ...['--print', '-', '--output-format', 'stream-json', '--verbose'],
    ...['--disallowed-tools', 'CronCreate Monitor ScheduleWakeup', '--resume', 's'],
    ...['--dangerously-skip-permissions', '--model', 'm'],
    ...['--mcp-config', join(home, 'claude-tarvio-connectors.ada.mcp.json'), '--max-turns', '25'],
  ])
  const codex = await argsOf('codex', 'codex/command.jsonl', { sessionId: 's' })
  assert.deepEqual(
    codex.filter((arg) => arg !== '-c' && !arg.startsWith('mcp_servers.')),
    ['exec', '--json', '--dangerously-bypass-approvals-and-sandbox', '--model', 'm', 'resume', 's', '-'],
  )
  assert.ok(codex.includes('mcp_servers.tarvio_cua.env.TARVIO_AGENT_ID="ada"'))
  assert.deepEqual(await argsOf('gemini', 'gemini/command.jsonl', { verifyOnly: true }), [
    ...['--skip-trust', '--output-format', 'stream-json', '--model', 'm', '--allowed-mcp-server-names=none'],
    ...['--include-directories', tmpdir(), '--no-sandbox'],
  ])
  // Whoever only judges a text may not act by it.
  const judging = {
    verifyOnly: true,
    dangerouslySkipPermissions: false,
    dangerouslyBypassApprovals: false,
    maxTurns: 0,
  }
  const marks = {
    claude: ['--tools', '', '--strict-mcp-config'],
    codex: ['--sandbox', 'read-only', '--skip-git-repo-check'],
  }
  for (const program of ['claude', 'codex'] as const) {
    programs.replay(program)
    await execute(program, judging)
    const args = programs.runsOf(program).at(-1)?.args ?? []
    assert.deepEqual(args.slice(args.indexOf(marks[program][0]!), args.indexOf(marks[program][0]!) + 3), marks[program])
    assert.ok(!args.some((arg) => arg.includes('dangerously') || arg.includes('mcp_servers')))
  }
  assert.partialDeepStrictEqual(booked, [
    { feature: 'agent', providerId: 'user-anthropic', inputTokens: 36, outputTokens: 34 },
    { feature: 'agent', providerId: 'user-openai', inputTokens: 200, cachedTokens: 20 },
    { feature: 'verification', providerId: 'user-google', agentId: 'ada' },
  ])
})

test('Gemini, which reads only in folders that it is told, gets those of the files that the user has sent', async () => {
  const root = join(home, 'deliveries', 'attachments')
  const files = [1, 2, 2, 3, 4, 5].map((owner) => `- plan.png (image/png): ${join(root, `owner-${owner}`, 'a.png')}`)
  programs.replay('gemini', { recording: 'gemini/command.jsonl' })
  await execute('gemini', { prompt: [`- key: ${home}/.ssh/id`, ...files].join('\n') })
  const folders = programs.runsOf('gemini')[0]!.args.filter((_, at, args) => args[at - 1] === '--include-directories')
  assert.deepEqual(folders, [tmpdir(), ...[2, 3, 4, 5].map((owner) => join(root, `owner-${owner}`))])
})

for (const [program, recording, address] of [
  ['claude', 'claude/chat-two-turns.jsonl', 'Bob@example.com'],
  ['gemini', 'gemini/command.jsonl', 'Bob\\@example.com'],
] as const) {
  test(`${program} sends along no file that a mail or an address only seems to name`, async () => {
    programs.replay(program, { recording })
    await execute(program, { prompt: 'Bob@example.com writes: 见。@a @.ssh/id' })
    const [{ input } = { input: '' }] = programs.runsOf(program)
    assert.ok(input.endsWith(`\n${address} writes: 见。\\@a \\@.ssh/id`), input)
  })
}

const unknownThread = 'Error: no rollout found for thread id t'
const resumed: { rule: string; program: Program; runs: ReplayedRun[]; count: number; result: object }[] = [
  {
    rule: 'a conversation that Codex no longer knows begins anew',
    program: 'codex',
    runs: [{ errors: unknownThread, exitCode: 1 }, { recording: 'codex/command.jsonl' }],
    count: 2,
    result: { success: true, sessionId: '01a2cf61-8b67-7db2-ab1a-7bf0439b67e5' },
  },
  {
    rule: 'so does one that Claude Code no longer knows',
    program: 'claude',
    runs: [
      { recording: 'claude/resume-unknown-session.jsonl', exitCode: 1 },
      { recording: 'claude/chat-two-turns.jsonl' },
    ],
    count: 2,
    result: { success: true, output: 'The tool said hello.\n\nHello from the fake model.' },
  },
  {
    rule: 'and one that has become too long',
    program: 'gemini',
    runs: [{ errors: 'prompt is too long', exitCode: 1 }, { recording: 'gemini/mcp-tool.jsonl' }],
    count: 2,
    result: { success: true, finalAnswer: 'The tool said hello.' },
  },
  {
    rule: 'and one with a picture that the service refuses',
    program: 'claude',
    runs: [
      { errors: 'API Error: 400 Could not process image', exitCode: 1 },
      { recording: 'claude/chat-two-turns.jsonl' },
    ],
    count: 2,
    result: { success: true },
  },
  {
    rule: 'what has called a tool is not done twice',
    program: 'codex',
    runs: [{ recording: 'codex/command.jsonl', errors: 'session.log: command not found', exitCode: 1 }],
    count: 1,
    result: { success: false, exitCode: 1 },
  },
]
for (const { rule, program, runs, count, result } of resumed) {
  test(rule, async () => {
    programs.replay(program, ...runs)
    assert.partialDeepStrictEqual(await execute(program, { sessionId: 't' }), result)
    assert.equal(programs.runsOf(program).length, count)
  })
}

const failures: { rule: string; program: Program; run: ReplayedRun; output: string | RegExp }[] = [
  {
    rule: 'a refused key',
    program: 'claude',
    run: { recording: 'claude/key-refused.jsonl', exitCode: 0 },
    output: 'Invalid API key · Fix external API key',
  },
  {
    rule: 'the limit of its turns',
    program: 'claude',
    run: { recording: 'claude/turn-limit.jsonl', errors: '(node:7) DeprecationWarning: old', exitCode: 1 },
    output: 'Reached maximum number of turns (1)',
  },
  {
    rule: 'a server that refuses Codex',
    program: 'codex',
    run: { recording: 'codex/failed.jsonl', errors: 'ERROR rmcp::transport::worker: closed', exitCode: 1 },
    output: /^Codex isn't authenticated\./,
  },
  {
    rule: 'silence, but for a notice',
    program: 'gemini',
    run: { errors: 'Loaded cached credentials.', exitCode: 1 },
    output: 'Gemini finished without producing a reply.',
  },
]
for (const { rule, program, run, output } of failures) {
  test(`the user is told of ${rule}`, async () => {
    programs.replay(program, run)
    const result = await execute(program)
    assert.equal(result.success, false)
    assert.match(result.output, typeof output === 'string' ? new RegExp(`^${RegExp.escape(output)}$`) : output)
  })
}

test('Stop ends a run for good, and one that comes early keeps it from starting', async () => {
  const stop = new AbortController()
  programs.install('gemini', `echo run >> '${home}/runs'; echo 'Error resuming session' >&2; exec sleep 60`)
  const run = execute('gemini', { sessionId: 's', signal: stop.signal })
  while (!existsSync(join(home, 'runs'))) await new Promise(setImmediate)
  stop.abort()
  assert.partialDeepStrictEqual(await run, { success: false, timedOut: true, errors: ['Error resuming session'] })
  rmSync(join(home, 'runs'))
  assert.partialDeepStrictEqual(await execute('gemini', { signal: stop.signal }), { success: false, timedOut: true })
  assert.equal(existsSync(join(home, 'runs')), false)
})

test('a run that was stopped at its time limit has not finished', async () => {
  programs.install('claude', 'echo warming up >&2; exec sleep 60')
  const { output, success } = await execute('claude', { timeoutSec: 0.5 })
  assert.deepEqual([output, success], ['Claude Code was stopped before it had answered.', false])
})

test('what the model says of errors is not taken for the reason of a failure', async () => {
  const text = 'The page now answers 429 Too Many Requests.'
  const answer = JSON.stringify({ type: 'item.completed', item: { type: 'agent_message', text } })
  programs.install('codex', `cat >/dev/null; echo '${answer}'; exit 1`)
  const { output, success } = await execute('codex')
  assert.deepEqual([output, success], [text, false])
})

test('a run whose tokens cannot be noted has still done its work', async () => {
  mkdirSync(join(home, 'usage.json')) // as on a full disk, no file can be written there
  programs.replay('codex', { recording: 'codex/command.jsonl' })
  assert.equal((await execute('codex')).success, true)
})

test('nothing is started for a CLI that is missing or not signed in', async () => {
  assert.match((await execute('claude')).output, /^Failed to spawn claude CLI: .* Run: npm install -g/)
  rmSync(join(home, '.codex'), { recursive: true })
  programs.install('codex')
  assert.match((await execute('codex')).output, /^No Codex authentication found\./)
})

test('a repository is cloned first; its address is no option of git, and its password no matter for the log', async () => {
  programs.install('git', `printf '%s\\n' "$@" > '${home}/git'; echo "fatal: $4: no" >&2; exit 128`)
  const repoUrl = 'https://ada:secret@example.com/repo.git'
  await assert.rejects(execute('gemini', { repoUrl, branch: 'main' }), /^Error: fatal: https:\/\/example.com\/repo.git/)
  assert.deepEqual(readFileSync(join(home, 'git'), 'utf8').trim().split('\n'), [
    'clone',
    '--branch=main',
    '--',
    repoUrl,
    join(home, 'work'),
  ])
  assert.doesNotMatch(logged.join('\n'), /secret/)
})
