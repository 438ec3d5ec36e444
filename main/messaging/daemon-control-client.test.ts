import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { DaemonControlClient } from './daemon-control-client.ts'

test("the refusal of another user's daemon is taken neither for a list of people nor for a block", async (t) => {
  const server = createServer((_, response) => response.writeHead(401).end('{"error":"unauthorized"}'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  const client = new DaemonControlClient({ readToken: () => 'ours', address: `http://127.0.0.1:${port}` })
  await assert.rejects(client.listPeers(), /^Error: unauthorized$/)
  await assert.rejects(client.blockPeerPairing('telegram:default:7'), /^Error: unauthorized$/)
})
