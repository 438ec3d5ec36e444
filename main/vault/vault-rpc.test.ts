/*
 * Checks the socket of the vault from outside: how lines become replies, the limits of a
 * connection, and how the server starts, stops and deals with a file already at its path. Raw
 * exchanges show the bytes the server accepts, and the client shows what a caller gets to see.
 * Near the end a small server of the test's own stands at the same path, to send replies that the
 * real one would not.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, linkSync, lstatSync, readFileSync, renameSync, unlinkSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { test } from 'node:test'
import { createTestMemories } from '../memory/memory-fixture.ts'
import { listenOnPrivateSocket } from './private-socket.ts'
import { createTestVault, exchange } from './vault-fixture.ts'
import { VaultRpcClient } from './vault-rpc-client.ts'

/**
 * What the client reports when there is no socket file or nobody listens on it.
 */
const NOT_RUNNING = { code: -32001, message: 'Tarvio is not running. Start Tarvio first to use vault tools.' }

test('each line with content gets one reply, however it arrives', async (t) => {
  const { socketPath } = await createTestVault(t)
  const request = Buffer.from('{"id":"é","method":"vault.read"}\n')
  // The letter takes two bytes in UTF-8, and this index lies between them, so the request arrives
  // with a letter cut in half.
  const middleOfLetter = request.indexOf('é') + 1
  const malformed = { code: -32002, message: 'malformed request' }
  const replies = await exchange(
    socketPath,
    request.subarray(0, middleOfLetter),
    request.subarray(middleOfLetter),
    'no JSON\n   \n[]\n{"method":"vault.read"}\n{"id":7}\n',
    '{"id":null,"method":"constructor","params":null}\n{"id":8,"method":"vault.read","params":{"scope":"user","scopeId":"x","key":"none"}}\n',
  )
  // Eight lines are sent, and the one with only spaces gets no reply. An id of null counts as an
  // id, so that request gets as far as its method, and 'constructor' must not be found as
  // something every object inherits.
  const expected = [
    { id: 'é', error: { code: -32002, message: 'scope must be one of: agent, department, section, global, user' } },
    { id: null, error: { code: -32700, message: 'parse error' } },
    { id: null, error: malformed },
    { id: null, error: malformed },
    { id: 7, error: malformed },
    { id: null, error: { code: -32601, message: 'method not found: constructor' } },
    { id: 8, result: null },
  ]
  assert.deepEqual(inOneOrder(replies), inOneOrder(expected))
})

/** Replies come when they are ready. */
function inOneOrder(replies: object[]) {
  return replies.map((reply) => JSON.stringify(reply)).sort()
}

test('a connection may ask a hundred times a minute', async (t) => {
  const { client, socketPath, steady } = await createTestVault(t)
  const ask = () => client.call('unknown')
  // All calls share one connection, and unknown methods use up the budget too: the 100th is still
  // looked up, the 101st is refused for the rate.
  const calls = await Promise.allSettled(Array.from({ length: 101 }, ask))
  assert.deepEqual(
    calls.slice(-2).map((call) => call.status === 'rejected' && call.reason.code),
    [-32601, -32006],
  )
  // The budget belongs to a connection, so a second client is not held back by the first.
  const other = new VaultRpcClient({ socketPath })
  await assert.rejects(other.call('unknown'), { code: -32601 })
  await other.close()
  // Exactly one window later the budget is full again, without the test having to wait.
  steady.now += 60_000
  await assert.rejects(ask(), { code: -32601 })
})

test('an endless request is refused without being kept', async (t) => {
  const { socketPath } = await createTestVault(t)
  // One mebibyte more than the server lets an unfinished line grow to, with no line break in it.
  // The refusal must come once, however many chunks follow.
  const replies = await exchange(socketPath, Buffer.alloc(17 * 1024 * 1024, 'x'))
  assert.deepEqual(replies, [{ id: null, error: { code: -32002, message: 'malformed request' } }])
})

test('only the user can open the socket, and it goes with the server', async (t) => {
  const { vaultRpc, client, socketPath, memories } = await createTestVault(t)
  // The mask leaves only the permission bits: reading and writing for the owner, nothing for
  // others.
  assert.equal(lstatSync(socketPath).mode & 0o777, 0o600)
  // The promise never settles, which keeps the lint unanswered until the server stops.
  const endless = t.mock.method(memories, 'askThread', () => new Promise(() => {}))
  const unanswered = client.call('vault.lint')
  await client.call('vault.read', { scope: 'user', scopeId: 'user', key: 'any' }) // answered at once, so the lint has begun
  endless.mock.restore()
  // Not awaited on purpose, since the next line asks what is already done before the first wait.
  vaultRpc.stopVaultRpc()
  assert.equal(existsSync(socketPath), false) // at once: the process may be ending
  await assert.rejects(unanswered, { code: -32010, message: 'socket closed' })
  // The client has dropped its lost connection and tries a new one, which finds no socket.
  await assert.rejects(client.call('vault.graph'), NOT_RUNNING)
  await vaultRpc.startVaultRpc()
  assert.deepEqual(await client.call('vault.graph'), { nodes: [], edges: [] })
})

test('a vault that was started while an account was being left goes over to the next one', async (t) => {
  const { vaultRpc, client, account } = await createTestVault(t)
  // The old service is closed and replaced while the vault is still running. Starting again must
  // not leave it with the closed one.
  account.memories.closeAll()
  account.memories = createTestMemories(t).service
  account.memories.set('user', 'user', 'whose', 'of the next account', { createdBy: 'test' })
  await vaultRpc.startVaultRpc()
  const found = await client.call('vault.read', { scope: 'user', scopeId: 'user', key: 'whose' })
  assert.partialDeepStrictEqual(found, { value: 'of the next account' })
})

test('a socket that a crashed run has left is replaced, and nothing else is', async (t) => {
  const { vaultRpc, client, socketPath, logged } = await createTestVault(t)
  // Stopping removes the socket's file. A second hard link keeps the file itself, and renamed back
  // it is a socket on which nobody listens, as after a crash.
  linkSync(socketPath, `${socketPath}.left`)
  await vaultRpc.stopVaultRpc()
  renameSync(`${socketPath}.left`, socketPath)
  await vaultRpc.startVaultRpc()
  assert.deepEqual(await client.call('vault.graph'), { nodes: [], edges: [] })
  await vaultRpc.stopVaultRpc()

  // An ordinary file at the path must stay untouched, and the failed start is told in the log
  // instead of being thrown.
  writeFileSync(socketPath, 'a file of the user')
  await vaultRpc.startVaultRpc()
  assert.match(logged.at(-1)!, /failed to start: .*vault-mcp\.sock is not a socket/)
  assert.equal(readFileSync(socketPath, 'utf8'), 'a file of the user')
  unlinkSync(socketPath)

  // Here somebody does listen, so the file must not be taken for one that was left behind.
  const otherInstance = createServer().listen(socketPath)
  await once(otherInstance, 'listening')
  await vaultRpc.startVaultRpc()
  assert.match(logged.at(-1)!, /failed to start: .*vault-mcp\.sock is in use/)
  assert.ok(existsSync(socketPath))
  otherInstance.close()
})

test('of two apps that start at once after a crash, one serves the vault and the other leaves its socket alone', async (t) => {
  const { vaultRpc, socketPath } = await createTestVault(t)
  linkSync(socketPath, `${socketPath}.left`)
  await vaultRpc.stopVaultRpc()
  renameSync(`${socketPath}.left`, socketPath)

  // Both find the same abandoned socket and race to replace it. Which one wins is open, so the
  // outcomes are sorted before they are compared.
  const servers = [createServer(), createServer()]
  const starts = await Promise.allSettled(servers.map((server) => listenOnPrivateSocket(server, socketPath, () => {})))
  assert.deepEqual(starts.map(({ status }) => status).sort(), ['fulfilled', 'rejected'])
  // Connecting proves that the loser has not removed the winner's file.
  const visitor = connect(socketPath)
  await once(visitor, 'connect')
  visitor.destroy()
  for (const server of servers) server.close()
})

test('a late reply and half a reply spoil no other call', async (t) => {
  const { vaultRpc, socketPath } = await createTestVault(t)
  // Frees the path for the server below, which the same client code then takes for the vault.
  await vaultRpc.stopVaultRpc()
  let late = ''
  const server = createServer((socket) => {
    // Parses each chunk as one request, which works because the test sends its calls one after
    // another.
    socket.on('data', (request) => {
      const { id, method } = JSON.parse(request.toString())
      const reply = `${JSON.stringify({ id, result: method })}\n`
      // The answer to 'slow' is held back and sent ahead of each 'quick' one, when its call has
      // long timed out. 'broken' gets five characters and then the end.
      if (method === 'slow') late = reply
      else if (method === 'broken') socket.end(reply.slice(0, 5))
      else socket.write(late + reply)
    })
  }).listen(socketPath)
  const client = new VaultRpcClient({ socketPath, timeoutMs: 200 })
  await assert.rejects(client.call('slow'), { code: -32003, message: 'timeout after 200ms for slow' })
  assert.equal(await client.call('quick'), 'quick')
  await assert.rejects(client.call('broken'), { code: -32010, message: 'socket closed' })
  // This call needs a new connection, and the five characters of the old one must not stand before
  // its reply.
  assert.equal(await client.call('quick'), 'quick')
  // The expectation is attached before the client closes, so the rejection is already being waited
  // for when it comes.
  const unanswered = assert.rejects(client.call('slow'), { code: -32010, message: 'client closed' })
  await client.close()
  await unanswered
  server.close()
})
