/*
 * Runs a vault server on a real socket in the test's folder, so that tests can call it through a
 * client or send it raw bytes. What is handed back stays live: raising `steady.now` moves the
 * server's clock, and `logged` collects what the vault logs.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { createTestMemories } from '../memory/memory-fixture.ts'
import { createVaultLint } from './lint/vault-lint.ts'
import { VaultRpc } from './vault-rpc.ts'
import { VaultRpcClient } from './vault-rpc-client.ts'

/** The vault of a running app, and a client in another process. */
export async function createTestVault(t: TestContext, environment: NodeJS.ProcessEnv = {}) {
  const { service, clock, folder, logged } = createTestMemories(t)
  const log = (message: string) => logged.push(message)
  const steady = { now: 0 }
  const account = { memories: service }
  const vaultRpc = new VaultRpc({
    // Asked for through `account`, so a test can put another service there after the vault was
    // built.
    memoryService: () => account.memories,
    vaultLint: createVaultLint({ environment, log }),
    environment,
    homeFolder: folder,
    steadyNow: () => steady.now,
    log,
  })
  const socketPath = join(folder, '.tarvio', 'vault-mcp.sock')
  const client = new VaultRpcClient({ socketPath })
  // Registered before the start, so that it also runs when the start throws.
  t.after(async () => {
    await client.close()
    await vaultRpc.stopVaultRpc()
  })
  await vaultRpc.startVaultRpc()
  return { vaultRpc, client, socketPath, account, memories: service, clock, steady, logged, folder }
}

/** Sends the bytes as they are, piece by piece, and reads all replies until the server has closed. */
export async function exchange(socketPath: string, ...pieces: (string | Buffer)[]) {
  const socket = connect(socketPath)
  let received = ''
  socket.setEncoding('utf8').on('data', (text) => {
    received += text
  })
  for (const piece of pieces) {
    socket.write(piece)
    // Gives the event loop a turn, so that the pieces tend to arrive as separate chunks.
    await new Promise(setImmediate)
  }
  // Ends only the sending side; replies still come in until the server closes.
  socket.end()
  await once(socket, 'close')
  return received
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line))
}
