import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { AppWindow, DesktopShell } from '../../desktop/desktop-shell.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { createMcpServices } from '../services/mcp-services.ts'
import { answerMcpRequests } from './mcp-requests.ts'
import { startMcpServer } from './mcp-server-fixture.ts'

test('the pages add, test and retry servers, and read why something is not possible', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-mcp-requests-'))
  const server = await startMcpServer('streamable-http')
  const opened: string[] = []
  // No secret store is available here, and a call to encrypt or decrypt fails the test.
  const secrets = { available: () => false, encrypt: assert.fail, decrypt: assert.fail, unlock: async () => false }
  const system = {
    fetch,
    secrets,
    openAddress: async (url: string) => void opened.push(url),
  } as unknown as DesktopShell['system']
  const services = createMcpServices({
    shell: { system },
    accounts: {
      getAccountUserDataPath: (name: string) => join(folder, name),
      getAccountTarvioRoot: () => folder,
    } as unknown as Parameters<typeof createMcpServices>[0]['accounts'],
    broadcastToWindows() {},
    attempt: async (_text, step) => void (await step()),
    log() {},
    logMain() {},
  })
  // The client closes first, so that stopping the server does not look like a lost connection and
  // plan a reconnect.
  t.after(async () => {
    await services.mcpClient.closeAll()
    server.stop()
    rmSync(folder, { recursive: true })
  })
  let changes = 0
  const calls = new PageCallRegistry()
  answerMcpRequests(calls.answer, {
    ...services,
    system,
    broadcastConnectorStates() {},
    connectorsChanged: () => void changes++,
    log() {},
  })
  const ask = async (channel: string, ...args: unknown[]) =>
    (await calls.request({ gone: false } as AppWindow, channel, args)) as Record<string, unknown>

  // The spaces around the address check that the handler trims it.
  const added = await ask('tarvio:custom-mcp-add', { name: 'Docs', url: ` ${server.url} ` })
  assert.partialDeepStrictEqual(added, { ok: true, toolCount: 1, toolNames: ['echo'] })
  const { id } = added['server'] as { id: string }
  const tested = await ask('tarvio:mcp-self-test', id)
  // The self-test leaves the server disconnected, so the retry below has to connect it again.
  assert.partialDeepStrictEqual(tested, {
    ok: true,
    result: { ok: true, totalTools: 1, status: { status: 'not-connected' } },
  })
  assert.partialDeepStrictEqual(await ask('tarvio:mcp-retry', id), {
    ok: true,
    toolCount: 1,
    status: { status: 'connected' },
  })
  assert.deepEqual(await ask('tarvio:mcp-retry', 'gmail'), {
    ok: false,
    error: 'Cannot retry gmail: connection state is "disconnected" and no cached config is available',
  })
  assert.deepEqual(await ask('tarvio:mcp-self-test', 'gmail'), {
    ok: false,
    error: 'self-test only supported for custom MCPs (serverId="gmail" not found in store)',
  })
  // The config has no address. The failure must arrive as a value, not as a rejected request.
  assert.equal((await ask('tarvio:mcp-connect', 'x', { transport: 'sse' }))['ok'], false)

  // Neither the connector nor the request supplies an address, so the check refuses it before
  // anything is stored.
  assert.deepEqual(await ask('tarvio:featured-add', { id: 'meta-ads' }), { ok: false, error: 'URL is required' })
  assert.partialDeepStrictEqual(await ask('tarvio:featured-list'), [
    { id: 'higgsfield', customMcpId: null, toolCount: 0 },
  ])
  assert.deepEqual(await ask('tarvio:featured-open-setup', 'higgsfield'), { ok: true })
  assert.deepEqual(opened, ['https://higgsfield.ai/mcp'])

  assert.deepEqual(await ask('tarvio:custom-mcp-delete', id), { ok: true })
  assert.deepEqual(await ask('tarvio:custom-mcp-list'), [])
  // One for the add and one for the delete. The refused featured add does not count, and the retry
  // calls only `broadcastConnectorStates`.
  assert.equal(changes, 2)
})
