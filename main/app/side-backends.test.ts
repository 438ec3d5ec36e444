import assert from 'node:assert/strict'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { SideBackends } from './side-backends.ts'

/**
 * Gives up after 250 waits of 20 ms, about five seconds, so a condition that stays false fails the
 * test instead of hanging it.
 */
async function until(condition: () => boolean) {
  for (let tries = 0; !condition(); tries++) {
    assert.ok(tries < 250, 'it never happened')
    await wait(20)
  }
}

test('an office whose server has ended opens again, and none starts while another program has its port', async (t) => {
  const appFolder = mkdtempSync(join(tmpdir(), 'tarvio-side-backends-'))
  t.after(() => rmSync(appFolder, { recursive: true, force: true }))
  const folder = join(appFolder, 'packages', 'roomlet')
  mkdirSync(folder, { recursive: true })
  // This server ends at once, which makes `openOffice` resolve early and forget its promise. Hence
  // the third call starts a second server; with the promise kept, the count below would be 1.
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"dev":"exit 1"}}')
  const other = createServer()
  await once(other.listen(0, '127.0.0.1'), 'listening')
  const log: string[] = []
  const backends = new SideBackends(appFolder, (message) => log.push(message), (other.address() as AddressInfo).port)
  await backends.openOffice()
  assert.deepEqual(log, [])
  other.close()
  await backends.openOffice()
  await backends.openOffice()
  assert.equal(log.filter((line) => line === 'Starting Roomlet backend...').length, 2)
})

test('quitting ends the servers behind a side backend, not only its shell', async (t) => {
  const appFolder = mkdtempSync(join(tmpdir(), 'tarvio-side-backends-'))
  const path = process.env.PATH
  t.after(() => {
    process.env.PATH = path
    rmSync(appFolder, { recursive: true, force: true })
  })
  const folder = join(appFolder, 'packages', 'helmhouse')
  mkdirSync(folder, { recursive: true })
  // The id is written under another name and then renamed, so the file never appears half written.
  // `wait` keeps the shell alive as the parent of `sleep`.
  writeFileSync(
    join(appFolder, 'pnpm'),
    '#!/bin/sh\nsleep 60 & echo $! > server.pid.new; mv server.pid.new server.pid; wait\n',
  )
  chmodSync(join(appFolder, 'pnpm'), 0o755)
  process.env.PATH = `${appFolder}:${path}`

  const log: string[] = []
  const backends = new SideBackends(appFolder, (message) => log.push(message), 0) // where nobody listens
  backends.startSideBackends()
  await backends.openOffice()
  await until(() => existsSync(join(folder, 'server.pid')))
  const server = Number(readFileSync(join(folder, 'server.pid'), 'utf8'))
  backends.killSideBackends()
  // The server's end and the shell's exit event come separately, so both are awaited before the
  // log is compared.
  await until(() => !isRunning(server) && log.length === 3)
  assert.deepEqual(log, [
    'Starting Helmhouse backend...',
    `Roomlet not found at ${join(appFolder, 'packages', 'roomlet')} — skipping`,
    'Helmhouse exited with code null',
  ])
})

function isRunning(pid: number) {
  try {
    // Signal 0 ends nothing; it throws when no process has this id.
    process.kill(pid, 0)
    // A process that ended may wait for its parent to take notice.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
  } catch {
    return false
  }
}
