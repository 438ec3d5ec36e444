/*
 * Runs the channels against real SQLite files in a temporary folder, with a fixed clock and a
 * captured log. One test drives the polling with a mocked timer through failure, recovery and a
 * new message; the other saves an account twice, pairs a peer and reads back which fields have
 * survived.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { ExternalChannels } from './external-channels.ts'

test('a database that cannot be read for a while is one line in the log, and its messages are noticed afterwards', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-external-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const account = join(folder, 'account')
  // A plain file stands where the database needs a folder, so reading fails until it is removed.
  writeFileSync(account, 'in the way')
  const logged: string[] = []
  const channels = new ExternalChannels({
    locateFile: () => join(account, 'external-channels.sqlite'),
    now: () => 1,
    log: (line) => logged.push(line),
  })
  let changes = 0
  const stop = channels.watchForChanges(() => changes++)
  // The check made at once has already failed and logged; the two checks in these 4,000 ms fail
  // too and add no line.
  t.mock.timers.tick(4_000)
  assert.equal(logged.length, 1)

  rmSync(account)
  // A check has to succeed before the message arrives: the first reading only sets the mark above
  // which a later receivedAt counts as new.
  t.mock.timers.tick(2_000)
  const daemon = channels.openStore()
  const message = { accountId: 'telegram:default', peerId: 'ada', threadKey: 'ada', direction: 'in', text: 'Hi' }
  const unknown = { sourceMessageId: null, replyToSourceId: null, brainSessionId: null, brainRunId: null }
  daemon.insertMessage({ ...message, ...unknown, id: '1', mediaJson: '[]', receivedAt: 5 })
  // Two checks run here: the first finds 5 above the mark and calls back, the second finds 5 again
  // and stays silent.
  t.mock.timers.tick(4_000)
  assert.equal(changes, 1)
  stop()
  daemon.close()
})

test('an account and a peer that are saved again keep who they are', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-external-'))
  const channels = new ExternalChannels({
    locateFile: () => join(folder, 'shared.sqlite'),
    now: () => 9,
    log: () => {},
  })
  const store = channels.openStore()
  t.after(() => {
    store.close()
    rmSync(folder, { recursive: true })
  })
  assert.equal(channels.hasExternalChannelAccounts(), false)
  const account = {
    id: 'telegram:default',
    connector: 'telegram',
    accountId: 'default',
    displayName: null,
    status: 'connected',
    lastError: null,
    lastSeenAt: null,
    dmPolicy: 'open',
    groupPolicy: 'open',
    requireMention: false,
    createdAt: 1,
  } as const
  store.upsertAccount(account)
  store.upsertAccount({ ...account, status: 'disconnected', requireMention: true, createdAt: 2 })
  // The row still has createdAt 1, although the second save brought 2.
  assert.deepEqual(store.listAccounts(), [{ ...account, status: 'disconnected', requireMention: true }])
  assert.equal(channels.hasExternalChannelAccounts(), true)

  const peer = {
    id: 'telegram:default:ada',
    accountId: account.id,
    peerId: 'ada',
    isGroup: false,
    displayName: 'Ada',
    pairingState: 'pending',
    pairingCodeHash: 'hash',
    pairingExpiresAt: 5,
    pairedAt: null,
  } as const
  store.upsertPeer(peer)
  // The clock stands at 9, past the expiry of 5, and the peer is listed as pending all the same.
  assert.deepEqual(store.listPendingPeers(account.id), [peer])
  store.markPaired(peer.id)
  const paired = { ...peer, pairingState: 'paired', pairingCodeHash: null, pairingExpiresAt: null, pairedAt: 9 }
  assert.deepEqual(store.listAllPeers(), [paired])
})
