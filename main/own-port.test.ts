/*
 * Checks who counts as a stranger at a port, first on made-up kernel tables, then with a real
 * server run by another user. The second part goes through three callers, each of which has to
 * report the refusal in its own way.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { createDaemonPusher } from './deliveries/subscriptions/pushers.ts'
import { DaemonControlClient } from './messaging/daemon-control-client.ts'
import { BridgeClient } from './messaging-daemon/bridge-client.ts'
import { isHeldByAnotherPerson } from './own-port.ts'

const OWN_ID = 1000
const IPV6_ANY = '0'.repeat(32)
/**
 * Builds a row as Linux lists it in `/proc/net/tcp`. 2CAA is 11434 in hexadecimal, the port asked
 * for below; state `0A` means listening, and the user id is the eighth field.
 */
const listener = (address: string, userId: number, state = '0A') =>
  `   0: ${address}:2CAA 00000000:0000 ${state} 00000000:00000000 00:00000000 00000000 ${userId} 0 7171 1 0 100 0 0 10 0`
const listeners: { rule: string; ipv4?: string; ipv6?: string; isForeign: boolean }[] = [
  { rule: 'nobody', isForeign: false },
  { rule: 'another person', ipv4: listener('0100007F', 1001), isForeign: true },
  { rule: 'another person, at all addresses', ipv4: listener('00000000', 1001), isForeign: true },
  { rule: 'another person, by IPv6', ipv6: listener(IPV6_ANY, 1001), isForeign: true },
  { rule: 'another person, at another address', ipv4: listener('0200A8C0', 1001), isForeign: false },
  { rule: 'the user', ipv4: listener('0100007F', OWN_ID), isForeign: false },
  {
    rule: 'the user, beside somebody by IPv6',
    ipv4: listener('0100007F', OWN_ID),
    ipv6: listener(IPV6_ANY, 1001),
    isForeign: false,
  },
  ...[0, 998, 61_184, 65_534].map((id) => ({
    rule: `service ${id}`,
    ipv4: listener('0100007F', id),
    isForeign: false,
  })),
  { rule: 'nobody any more', ipv4: listener('0100007F', 1001, '06'), isForeign: false },
]

test('another person at a port is told from the user and from services', () => {
  for (const { rule, ipv4 = '', ipv6 = '', isForeign } of listeners) {
    assert.equal(isHeldByAnotherPerson({ ipv4, ipv6 }, 11434, OWN_ID), isForeign, rule)
  }
})

/**
 * Its answer looks like a success, so a caller that skipped the check would pass on "Hi" instead
 * of an error. Id 1001 lies outside the service ranges.
 */
const LISTEN_AS_ANOTHER = `
  process.setuid(1001)
  const server = require('node:http').createServer((request, response) => response.end('{"ok":true,"text":"Hi"}'))
  server.listen(0, '127.0.0.1', () => console.log(server.address().port))`

test('the app and its messaging daemon send each other nothing while another person listens', {
  skip: process.platform !== 'linux' || process.getuid?.() !== 0, // nobody else can become another user
}, async (t) => {
  const other = spawn(process.execPath, ['-e', LISTEN_AS_ANOTHER], { stdio: ['ignore', 'pipe', 'inherit'] })
  t.after(() => other.kill())
  // Port 0 lets the system choose a free one. The number is printed once the server listens, so
  // waiting for it also prevents asking too early.
  const port = Number((await once(other.stdout, 'data'))[0])
  const address = `http://127.0.0.1:${port}`
  const refusal = /another user of this computer/

  const envelope = { connector: 'telegram', accountId: 'default', threadKey: '7', text: 'Hello' } as const
  const answer = await new BridgeClient({ port, token: 'ours' }).ask(envelope as never)
  // An accepted answer fails here too, since its text is then compared with the refusal.
  assert.match(answer.ok ? answer.text : answer.error, refusal)
  const client = new DaemonControlClient({ readToken: () => 'ours', address })
  await assert.rejects(client.verifyPairing('ada', '123456'), refusal)
  const pushed = await createDaemonPusher({ baseUrl: address, token: 'ours' })({ text: 'Done' } as never)
  assert.match(pushed.ok ? '' : pushed.error, refusal)
})
