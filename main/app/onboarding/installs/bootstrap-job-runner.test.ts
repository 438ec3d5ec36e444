/*
 * Runs BootstrapJobRunner together with its real detectors, records, lock and state file, while
 * programs are small shell scripts in a temporary home and web requests go to a local server. A
 * test installs the tools that should count as present, sets the server's answers and then follows
 * the job records through snapshots or events. The variables at the top are shared and set anew
 * before each test, and the runners made are collected so that they can be closed. Time has two
 * sources: `time` feeds the runner's clock, and mocked `setTimeout` calls are moved on by ticks. A
 * test that lets a waiting period pass has to move both.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { FakePrograms } from '../../../../test/fakes/local-programs.ts'
import { type Answer, json, startOutside } from '../../../../test/fakes/outside.ts'
import type { BootstrapJobId } from '../../../../window-bridge/onboarding.ts'
import { CliSignIns } from '../../../programs/cli-sign-ins.ts'
import { BootstrapJobRunner } from './bootstrap-job-runner.ts'
import { DependencyDetectors } from './dependency-detection.ts'
import { OllamaModels } from './ollama-models.ts'

const MINUTE_MS = 60_000
const TOOLS = ['brew', 'node', 'npm', 'bun', 'claude', 'codex', 'gemini', 'ollama']

let home: string
let programs: FakePrograms
let outside: Awaited<ReturnType<typeof startOutside>>
let time: number
let platform: NodeJS.Platform
let runners: BootstrapJobRunner[]

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-bootstrap-'))
  programs = new FakePrograms(home)
  outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  time = Date.UTC(2030, 0, 1)
  platform = 'linux'
  runners = []
})
afterEach(() => {
  mock.timers.reset()
  // Closing ends the watch on a Terminal window and the timer for the next try at the lock, which
  // could otherwise run on into the next test.
  for (const runner of runners) runner.close()
  programs.close()
  outside.stop()
  delete process.env.TARVIO_OUTSIDE_BASE
  rmSync(home, { recursive: true })
})

/**
 * `platform` is copied when the runner is made, so a test sets it beforehand; `time` is read at
 * each call and can be moved later. Runners made in the same test share the home folder and thus
 * the state file.
 */
function createRunner() {
  const ollamaModels = new OllamaModels({
    programs,
    ensureOllamaDaemon: async () => true,
    refreshOllamaProviderModels: async () => {},
    // Sends what is meant for the Ollama daemon to the test server instead.
    fetch: (address, init) => fetch(String(address).replace('http://127.0.0.1:11434', outside.base), init),
  })
  const signIns = new CliSignIns({ homeFolder: home, environment: {}, programs })
  const detectors = new DependencyDetectors({ programs, signIns, ollamaModels, platform, now: () => time })
  const runner = new BootstrapJobRunner({
    deviceFolder: () => home,
    detectors,
    programs,
    ollamaModels,
    platform,
    now: () => time,
    log: () => {},
  })
  runners.push(runner)
  return runner
}

const jobOf = (runner: BootstrapJobRunner, id: BootstrapJobId) =>
  runner.getSnapshot().jobs.find((job) => job.id === id)!

/**
 * Polls with `setImmediate` and the real `Date.now`, so it goes on working in tests that mock
 * `setTimeout`.
 */
async function until(condition: () => boolean) {
  const endsAt = Date.now() + 30_000
  while (!condition()) {
    assert.ok(Date.now() < endsAt, 'did not happen in time')
    await new Promise(setImmediate)
  }
}

/** A line of shell that puts a program on the computer, as an installer does. */
const adds = (program: string) =>
  `printf '#!/bin/sh\n' > '${programs.folder}/${program}'; chmod +x '${programs.folder}/${program}'`
const script =
  (text: string): Answer =>
  (_call, response) =>
    void response.end(text)

/** Everything but what the test is about. */
function installAllBut(...missing: string[]) {
  for (const tool of TOOLS) if (!missing.includes(tool)) programs.install(tool)
  // An OK answer here makes the default model count as already downloaded.
  outside.on('POST api/show', json({}))
}

test('on a computer that has everything nothing is installed', async () => {
  installAllBut()
  const { jobs } = await createRunner().start()
  assert.deepEqual([...new Set(jobs.map(({ status }) => status))], ['skipped'])
  assert.equal(jobs[0]?.message, 'Install Homebrew already satisfied')
})

test('elsewhere than on a Mac nobody who has Node.js is asked for Homebrew', async () => {
  installAllBut('brew')
  assert.equal((await createRunner().start()).jobs[0]?.status, 'skipped')
  platform = 'darwin'
  // This second runner reads 'skipped' from the file that the first one saved. On a Mac the
  // missing Homebrew does count, so the job is queued, and it stays so because `rerunDetectors`
  // starts nothing.
  await createRunner().rerunDetectors()
  assert.equal(jobOf(runners.at(-1)!, 'install-homebrew').status, 'queued')
})

test('on a bare Mac each tool is installed once what it needs is there', async () => {
  platform = 'darwin'
  // A good answer means just that the window was opened. The job then waits until the tool itself
  // is found.
  const terminal = mock.method(programs, 'runAppleScript', async () => ({ ok: true as const, output: '' }))
  outside.on('GET bun.sh/install', script(adds('bun')))
  outside.on('GET claude.ai/install.sh', script(adds('claude')))
  mkdirSync(programs.folder)
  // Enabled before the start, so that the pause between two looks for Homebrew is one that the
  // tick below can end.
  mock.timers.enable({ apis: ['setTimeout'] })

  const runner = createRunner()
  await runner.start()
  assert.equal(jobOf(runner, 'install-node').message, 'Waiting for install-homebrew')
  assert.equal(jobOf(runner, 'install-codex').message, 'Waiting for install-node')
  // Claude Code does not build on Homebrew, so it is finished while that is still waiting.
  await until(() => jobOf(runner, 'install-claude-code').status === 'completed')
  assert.equal(jobOf(runner, 'install-homebrew').status, 'waiting-terminal')
  assert.match(String(terminal.mock.calls[0]?.arguments), /do script .*Homebrew\/install/)

  // Adds Codex or Gemini depending on how the last argument ends, so one script serves both jobs.
  const npm = `case "$*" in *codex) ${adds('codex')};; *gemini-cli) ${adds('gemini')};; esac`
  // Kept under another name, so that npm is not found until brew has copied it into place.
  programs.install('npm-of-brew', npm)
  programs.install(
    'brew',
    `[ "$1" = install ] && ${adds('node')} && cp '${programs.folder}/npm-of-brew' '${programs.folder}/npm'`,
  )
  // One watch interval. The watcher now finds brew and completes its job, which starts the queued
  // jobs again: Node.js comes through brew, and then Codex and Gemini through npm.
  mock.timers.tick(2_000)
  for (const id of ['install-codex', 'install-gemini'] as const) {
    await until(() => jobOf(runner, id).status === 'completed')
  }
  assert.equal(jobOf(runner, 'install-ollama').status, 'queued') // only when the user asks for it
})

test('elsewhere, whoever installs Node.js as they are asked to gets the rest, without being an administrator', async () => {
  installAllBut('brew', 'node', 'npm', 'codex')
  const runner = createRunner()
  await runner.start()
  // Without a Mac's Terminal the runner looks once more, finds no Node.js and fails the job with
  // the instructions for the user.
  await until(() => jobOf(runner, 'install-homebrew').status === 'failed')
  assert.match(jobOf(runner, 'install-homebrew').error!, /^Please install Node\.js/)

  programs.install('node')
  // EACCES in the error output is what makes the runner try npm a second time with the user's own
  // folder.
  const refusal = `echo 'npm error code EACCES' >&2; exit 243`
  programs.install('npm', `case "$*" in *' --prefix=~/.npm-global') ${adds('codex')};; *) ${refusal};; esac`)
  // The look taken by this second start finds Node.js, so the job ends as 'skipped' without having
  // run anything, and the jobs that waited for it are started.
  assert.equal((await runner.startJob('install-homebrew')).status, 'skipped')
  await until(() => jobOf(runner, 'install-codex').status === 'completed')
})

test('one look is taken after the other, so that what was there before an install never wins', async () => {
  installAllBut()
  let looks = 0
  mock.method(programs, 'findWithLoginShell', async (program: string) => {
    // The counter goes up when a look reaches Codex and down when it leaves. Two looks at once
    // would make it 2 and fail the assertion.
    if (program === 'codex') assert.equal(++looks, 1)
    // Gives the other look a chance to get in between; without this pause an overlap could go
    // unnoticed.
    await new Promise(setImmediate)
    if (program === 'codex') looks--
    return programs.find(program)
  })
  const runner = createRunner()
  await Promise.all([runner.rerunDetectors(), runner.rerunDetectors()])
})

/**
 * In the second case the line '3 warnings' is dropped because the reason begins at the first line
 * that mentions an error. The number is padded to 2,000 digits, and the cut at 1,000 characters
 * removes the 1 at its end, so the pattern expects nothing but zeros there.
 */
const failures = [
  {
    rule: 'an installer that arrives only in part is not run',
    answer: ((_call, response) => {
      // Promises 1,000 bytes but sends a single line and hangs up. That line alone would install
      // bun, so running the partial script would turn the failure into a success.
      response.writeHead(200, { 'content-length': 1_000 })
      response.write(`${adds('bun')}\n`, () => response.destroy())
    }) satisfies Answer,
    error: /^(No connection|transfer closed)/,
  },
  {
    rule: 'a failed installer says why',
    answer: script(`printf '3 warnings\\nError: disk is full\\n%02000d' 1 >&2; exit 1`),
    error: /^Error: disk is full\n0+$/,
  },
  { rule: 'an installer that installs nothing fails', answer: script('exit 0'), error: /^bun detector did not pass/ },
]
for (const { rule, answer, error } of failures) {
  test(`${rule}, also after another look, and can be started again`, async () => {
    installAllBut('bun')
    // The answers are used in turn: the first request gets the broken installer, the next one a
    // working one.
    outside.on('GET bun.sh/install', answer, script(adds('bun')))
    const runner = createRunner()
    const [failed, again] = await Promise.all([runner.startJob('install-bun'), runner.startJob('install-bun')])
    assert.equal(failed.status, 'failed')
    assert.match(failed.error ?? '', error)
    // The very same object, because a second start during a run joins that run and does not begin
    // another.
    assert.equal(again, failed)
    await runner.rerunDetectors()
    // Another look does not queue failed jobs, so the record is not even replaced and the error
    // stays readable.
    assert.equal(jobOf(runner, 'install-bun'), failed)
    assert.equal((await runner.startJob('install-bun')).status, 'completed')
  })
}

test('an install that a quit interrupted starts anew the next time', async () => {
  installAllBut('bun')
  outside.on('GET bun.sh/install', script('sleep 60'), script(adds('bun')))
  const runner = createRunner()
  await runner.start()
  // Waits for the request itself, so that the quit falls into an install that is really under way.
  await until(() => outside.calls.some(({ route }) => route === 'GET bun.sh/install'))
  assert.equal(jobOf(runner, 'install-bun').status, 'running')
  // The runner closes before its programs do. Its quit signal then keeps the cut-off installer
  // from being recorded as failed.
  runner.close()
  programs.close()
  assert.equal(existsSync(join(home, 'onboarding-bootstrap.lock')), false)

  programs = new FakePrograms(home)
  const next = createRunner()
  // The interrupted job was saved as running, yet it is read back as 'pending', from where the
  // next start can queue it.
  assert.equal(jobOf(next, 'install-bun').status, 'pending')
  await next.start()
  await until(() => jobOf(next, 'install-bun').status === 'completed')
})

test('a Terminal window that was closed early does not block its install for ever', async () => {
  platform = 'darwin'
  installAllBut('brew')
  const terminal = mock.method(programs, 'runAppleScript', async () => ({ ok: true as const, output: '' }))
  mock.timers.enable({ apis: ['setTimeout'] })
  const runner = createRunner()
  // Resolves once the window is open; by then the watch has begun and its end is fixed at 30
  // minutes from now.
  await runner.startJob('install-homebrew')
  // Moves the clock exactly to that end, which already counts as too late. The tick then wakes the
  // watcher so that it notices.
  time += 30 * MINUTE_MS
  mock.timers.tick(2_000)
  await until(() => jobOf(runner, 'install-homebrew').status === 'failed')
  assert.equal((await runner.startJob('install-homebrew')).status, 'waiting-terminal')
  // The second start opened a window of its own.
  assert.equal(terminal.mock.callCount(), 2)
})

test('a model whose download failed is not shown as there', async () => {
  installAllBut()
  // The model counts as missing, so the job has something to download.
  outside.on('POST api/show', json({}, 404))
  // The download itself is answered as a success and gets to 3 of 4 before a line reports the
  // error, so the failure shows only in the body.
  outside.on('POST api/pull', script('{"status":"pulling","total":4,"completed":3}\n{"error":"no space left"}\n'))
  const runner = createRunner()
  await runner.start()
  assert.partialDeepStrictEqual(await runner.startJob('pull-ollama-default-model'), {
    status: 'failed',
    error: 'no space left',
  })
})

test('a tool that was removed is needed again', async () => {
  installAllBut()
  const runner = createRunner()
  await runner.start()
  programs.uninstall('codex')
  // Looks without starting anything, so the job can be seen as 'queued'.
  await runner.rerunDetectors()
  assert.partialDeepStrictEqual(jobOf(runner, 'install-codex'), {
    status: 'queued',
    message: 'Install Codex CLI is needed again',
  })
})

test('a damaged state file counts as a first start', async () => {
  const path = join(home, 'onboarding-bootstrap-state.json')
  // The first text breaks off and is no JSON; the second can be parsed but holds values of the
  // wrong kind.
  for (const text of [
    '{"schemaVersion": 1, "jo',
    '{"schemaVersion":1,"jobs":{"install-bun":{"status":5}},"detection":[]}',
  ]) {
    writeFileSync(path, text)
    // Takes a new runner for each text, since a runner reads the file once and then relies on its
    // memory.
    assert.equal(jobOf(createRunner(), 'install-bun').status, 'pending')
  }
})

test('the installs begin by themselves when the lock of a crashed app has grown old', async (t) => {
  installAllBut()
  mkdirSync(join(home, 'onboarding-bootstrap.lock'))
  writeFileSync(join(home, 'onboarding-bootstrap.lock/meta.json'), meta(5))
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const runner = createRunner()
  const seen: string[] = []
  runner.onBootstrapEvent(({ type }) => seen.push(type))
  await runner.start()
  // The lock was 5 minutes old and is now 31, old enough to be taken over. The tick of one minute
  // fires the timer for the next try.
  time += 26 * MINUTE_MS
  t.mock.timers.tick(MINUTE_MS)
  // No waiting is needed: the retry takes the lock and reports 'detection-start' before its first
  // pause.
  assert.deepEqual(seen, ['lock-busy', 'detection-start'])
})

/**
 * A negative number gives a time ahead of the clock, so `meta(-60)` was made an hour from now.
 */
const meta = (minutesAgo: number) =>
  JSON.stringify({ pid: 1, createdAt: Date.UTC(2030, 0, 1) - minutesAgo * MINUTE_MS })
/**
 * `file` is what the lock says of itself, and `folderMinutes` is the age of its folder. The two
 * disagree where the clock was set back, and there the folder's age of 31 minutes lets the lock be
 * taken over.
 */
const locks = [
  { rule: 'a fresh lock of another process holds', file: meta(5), folderMinutes: 5, taken: false },
  { rule: 'a lock left behind long ago is taken over', file: meta(31), folderMinutes: 31, taken: true },
  { rule: 'so is one made before the clock was set back', file: meta(-60), folderMinutes: 31, taken: true },
  { rule: 'a lock without details is judged by its age', file: '', folderMinutes: 5, taken: false },
  { rule: 'an old lock without details is taken over', file: '', folderMinutes: 31, taken: true },
]
for (const { rule, file, folderMinutes, taken } of locks) {
  test(rule, async () => {
    installAllBut()
    const folder = join(home, 'onboarding-bootstrap.lock')
    mkdirSync(folder)
    writeFileSync(join(folder, 'meta.json'), file)
    const made = new Date(time - folderMinutes * MINUTE_MS)
    // Has to come after the file is written, because adding a file to a folder renews the folder's
    // own time.
    utimesSync(folder, made, made)

    const runner = createRunner()
    const seen: string[] = []
    runner.onBootstrapEvent(({ type }) => {
      // Read while the event is being delivered, since the lock and its details are gone once the
      // start is over.
      if (type === 'detection-start') seen.push(JSON.parse(readFileSync(join(folder, 'meta.json'), 'utf8')).recovered)
      if (type === 'lock-busy') seen.push(type)
    })
    await runner.start()
    assert.deepEqual(seen, taken ? [true] : ['lock-busy'])
    // A lock that was taken over is released at the end of the start; one that belongs to somebody
    // else is left in place.
    assert.equal(existsSync(folder), !taken)
  })
}
