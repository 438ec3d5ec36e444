import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { MessagingDaemon } from './messaging-daemon.ts'

test('while the account is being changed, no daemon starts for the one that is left', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-daemon-'))
  const startedFor: string[] = []
  let account = 'first'
  const daemon = new MessagingDaemon({
    app: {
      ...{ packaged: false, appFolder: home, resourcesFolder: home },
      scriptCommand: () => {
        startedFor.push(account)
        return { command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'], env: {} }
      },
    },
    accounts: {
      getAccountUserDataRoot: () => join(home, account),
      getAccountTarvioRoot: () => home,
      getCurrentAccountId: () => account,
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

  const starting = daemon.ensureDaemon('boot')
  await daemon.stopDaemonForProfileSwitch('test')
  assert.equal((await starting).ok, false)
  assert.equal((await daemon.ensureDaemon('supervisor')).ok, false)
  account = 'second'
  await daemon.restartDaemonAfterProfileSwitch('test')
  assert.deepEqual(startedFor, ['second'])
})
