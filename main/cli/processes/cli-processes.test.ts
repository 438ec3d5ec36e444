import assert from 'node:assert/strict'
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { FakePrograms } from '../../../test/fakes/local-programs.ts'
import { isProcessRunning } from '../../programs/is-process-running.ts'
import { CliProcesses } from './cli-processes.ts'
import { CliShims } from './cli-shims.ts'
import { ProcessNotes } from './process-notes.ts'
import { readProcessStart } from './process-start.ts'

let home: string
let programs: FakePrograms
let notesFolder: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'processes-'))
  programs = new FakePrograms(home)
  notesFolder = join(home, 'notes')
})
afterEach(() => rmSync(home, { recursive: true, maxRetries: 3 }))

const createProcesses = () =>
  new CliProcesses({ programs, shims: new CliShims(() => home), notesFolder, log: () => {} })

function start(program: string, args: string[] = []) {
  const lines: string[] = []
  const process = createProcesses().start(
    'test',
    { program, args, folder: home },
    { onLine: (line) => lines.push(line) },
  )
  return { process, lines }
}

test('lines come whole, also the last, and with characters that were cut in two', async () => {
  const program = programs.install(
    'claude',
    String.raw`printf 'one\r\ngr\303'; sleep 0.1; printf '\274n\nlast'; exit 3`,
  )
  const { process, lines } = start(program)
  assert.partialDeepStrictEqual(await process.ended, { exitCode: 3, signal: null })
  assert.deepEqual(lines, ['one\r', 'grün', 'last'])
  assert.equal(process.write('late'), false)
})

const notStarted = [
  { why: 'is not there', args: [], message: /not found/ },
  { why: 'gets an argument that is too long', args: ['x'.repeat(50_000_000)], message: /E2BIG/ },
]
for (const { why, args, message } of notStarted) {
  test(`a program that ${why} has ended and says so`, async () => {
    const { startFailure = '' } = await start(join(home, 'missing'), args).process.ended
    assert.match(startFailure, message)
  })
}

test('a program also starts when nothing can be written for it', async () => {
  writeFileSync(join(home, 'cli-shims'), 'in the way')
  const { process, lines } = start(programs.install('codex', 'echo "$PATH"'))
  await process.ended
  assert.match(lines[0]!, /^\/.*programs/)
})

test('a program that heeds nothing ends after Stop, with the commands that it runs in groups of their own', async () => {
  const command = `const { spawn } = require('node:child_process')
    const { pid } = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' })
    require('node:fs').writeFileSync('pid.tmp', String(pid)); require('node:fs').renameSync('pid.tmp', 'pid')
    process.on('SIGTERM', () => {}).on('SIGHUP', () => {})
    const flood = () => process.stdout.write('noise\\n'.repeat(1000), flood)
    flood()`
  const { process: stubborn } = start(process.execPath, ['--eval', command])
  stubborn.write('x'.repeat(5_000_000))
  while (!existsSync(join(home, 'pid'))) await delay(10)
  const pid = Number(readFileSync(join(home, 'pid'), 'utf8'))
  stubborn.stop()
  assert.equal((await stubborn.ended).signal, 'SIGKILL')
  while (isProcessRunning(pid)) await delay(10)
})

test('the sweep ends what a crashed app has left, and nothing else', async () => {
  const children: ChildProcess[] = [0, 1, 2].map(() => spawn('sleep', ['60'], { detached: true }))
  const [orphan, newcomer, owned] = children.map(({ pid }) => pid!) as [number, number, number]
  const startOf = async (pid: number) => (await readProcessStart(pid, programs))!
  const notes = new ProcessNotes(notesFolder)
  const crashed = { pid: process.pid, start: 'earlier' }
  const running = { pid: process.pid, start: await startOf(process.pid) }
  notes.write({ pid: orphan, start: await startOf(orphan), label: 'codex-manager', app: crashed })
  notes.write({ pid: newcomer, start: 'earlier', label: 'codex-manager', app: crashed })
  notes.write({ pid: owned, start: await startOf(owned), label: 'codex-manager', app: running })

  await createProcesses().reapOrphanCliProcesses()
  const [, signal] = await once(children[0]!, 'exit')
  assert.equal(signal, 'SIGTERM')
  assert.deepEqual([newcomer, owned].map(isProcessRunning), [true, true])
  assert.equal(readdirSync(notesFolder).includes(`${newcomer}.json`), false)
  for (const child of children) child.kill()
})

test('a screenshot through the shell is refused, with the way that works', () => {
  const shim = join(new CliShims(() => home).ensureCliShimDir(), 'screencapture')
  const { status, stderr } = spawnSync(shim, ['-x', 'a.png'], { cwd: home, encoding: 'utf8' })
  assert.equal(status, 126)
  assert.equal(stderr.trim().split('\n').length, 7)
  assert.match(stderr, /Use the `cua_screenshot` MCP tool instead — /)
})
