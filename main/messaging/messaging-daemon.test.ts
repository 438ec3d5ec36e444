import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { MessagingDaemon } from './messaging-daemon.ts'

/** Nothing answers until a daemon was started. */
function createTestDaemon(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-daemon-'))
  const startedFor: string[] = []
  const mounted = { account: 'first' }
  const daemon = new MessagingDaemon({
    app: {
      ...{ version: '1', packaged: false, appFolder: home, resourcesFolder: home },
      scriptCommand: () => {
        startedFor.push(mounted.account)
        return { command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'], env: {} }
      },
    },
    accounts: {
      getAccountUserDataRoot: () => join(home, mounted.account),
      getAccountTarvioRoot: () => home,
      getCurrentAccountId: () => mounted.account,
    },
    externalChannels: { hasExternalChannelAccounts: () => true },
    daemonControl: {
      async daemonFetch() {
        if (startedFor.length === 0) throw new Error('Nothing answers')
        return Response.json({ pushToThread: true })
      },
    },
    programs: { run: async () => ({ ok: false, error: '' }) as never },
    environment: process.env,
    log() {},
  })
  t.after(() => {
    daemon.close()
    rmSync(home, { recursive: true })
  })
  return { daemon, startedFor, mounted }
}

test('while the account is being changed, no daemon starts for the one that is left', async (t) => {
  const { daemon, startedFor, mounted } = createTestDaemon(t)
  const starting = daemon.ensureDaemon('boot')
  await daemon.stopDaemonForProfileSwitch('test')
  assert.equal((await starting).ok, false)
  assert.equal((await daemon.ensureDaemon('supervisor')).ok, false)
  mounted.account = 'second'
  await daemon.restartDaemonAfterProfileSwitch('test')
  assert.deepEqual(startedFor, ['second'])
})

test('a daemon that the user stops while it is being started does not run after all', async (t) => {
  const { daemon, startedFor } = createTestDaemon(t)
  const starting = daemon.ensureDaemon('boot')
  assert.deepEqual(await daemon.uninstall(), { ok: true })
  assert.deepEqual(await starting, { ok: false, error: 'daemon was explicitly stopped by user' })
  assert.deepEqual(startedFor, [])
  assert.deepEqual([await daemon.install(), startedFor], [{ ok: true }, ['first']])
})
