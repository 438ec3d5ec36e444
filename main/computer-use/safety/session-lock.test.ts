import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { runProgram } from '../../programs/run-program.ts'
import { CuaSessionLock } from './session-lock.ts'

const run = (program: string, args: string[], timeoutMs: number) =>
  runProgram(program, args, { environment: process.env, timeoutMs, signal: new AbortController().signal })

test('one copy of the app has the desktop; what a crashed one left behind is cleared away, and no stranger harmed', async (t) => {
  const homeFolder = mkdtempSync(join(tmpdir(), 'session-lock-'))
  t.after(() => rmSync(homeFolder, { recursive: true }))
  const folder = join(homeFolder, '.tarvio')
  const path = join(folder, 'cua.lock')
  mkdirSync(folder)
  const lock = new CuaSessionLock({ homeFolder, programs: { run } })
  const other = spawn('sleep', ['100'])
  const daemon = spawn('sleep', ['100'])
  t.after(() => other.kill())
  const left = { sessionId: 'theirs', sessionPid: other.pid!, daemonPid: daemon.pid!, acquiredAt: 1 }
  const leave = (content: string, writtenAt = Date.now()) => {
    writeFileSync(path, content)
    utimesSync(path, writtenAt / 1000, writtenAt / 1000)
  }
  const held = () => JSON.parse(readFileSync(path, 'utf8'))

  leave(JSON.stringify(left))
  assert.deepEqual(await lock.acquireCuaLock('mine'), { acquired: false, blockedBy: 'theirs' })
  lock.releaseCuaLock()
  lock.recordDaemonPid(1)
  assert.deepEqual(held(), left)

  const hourAgo = Date.now() - 3_600_000
  leave(JSON.stringify(left), hourAgo)
  assert.deepEqual(await lock.acquireCuaLock('mine'), { acquired: true })
  assert.partialDeepStrictEqual(held(), { sessionId: 'mine', sessionPid: process.pid, daemonPid: null })
  assert.equal(daemon.exitCode ?? daemon.signalCode, null)

  lock.recordDaemonPid(daemon.pid!)
  assert.deepEqual(await lock.acquireCuaLock('next'), { acquired: true })
  assert.partialDeepStrictEqual(held(), { sessionId: 'next', daemonPid: daemon.pid })

  const daemonEnd = once(daemon, 'exit')
  leave(JSON.stringify({ ...left, sessionPid: 2 ** 22 + 1 }))
  assert.deepEqual(await lock.acquireCuaLock('after a crash'), { acquired: true })
  await daemonEnd

  leave('{')
  assert.deepEqual(await lock.acquireCuaLock('after a torn file'), { acquired: true })
  lock.releaseCuaLock()
  assert.deepEqual(readdirSync(folder), [])
})
