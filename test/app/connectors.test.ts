import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { json, startOutside } from '../fakes/outside.ts'
import { Device, TARVIO } from './device.ts'

test("a coding CLI uses the user's Gmail and other apps, also with an access that has to be renewed", async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  const account = join(device.home, '.config/Tarvio/profiles/user_1')
  const gmail = { connected: true, accessToken: 'old', refreshToken: 'r1', tokenExpiresAt: 1, encrypted: false }
  const client = { clientId: 'id', clientSecret: 'secret', encrypted: false }
  mkdirSync(account, { recursive: true })
  const write = (name: string, content: object) => writeFileSync(join(account, name), JSON.stringify(content))
  write('connector-state.json', { version: 1, connectors: [{ id: 'gmail', ...gmail }] })
  write('connector-clients.json', { version: 1, clients: [{ id: 'gmail', ...client }] })
  outside.on('POST oauth2.googleapis.com/token', json({ access_token: 'new', expires_in: 3600 }))
  outside.on('GET gmail.googleapis.com/gmail/v1/users/me/profile', json({}))
  outside.on('GET gmail.googleapis.com/gmail/v1/users/me/messages', json({}))
  outside.on('GET worker/pipedream/configured', json({ configured: true }))
  outside.on('GET worker/pipedream/accounts', json({ items: [{ id: 'a1', app_slug: 'trello' }] }))
  outside.on('POST worker/pipedream/proxy', json({ ok: true, status: 200, body: '[{"name": "Garden"}]' }))

  const cli = new Client({ name: 'coding-cli', version: '1' })
  t.after(() => cli.close())
  const env = {
    HOME: device.home,
    PATH: process.env.PATH!,
    TARVIO_USER_DATA_PATH: account,
    TARVIO_CLERK_USER_ID: 'user_1',
    TARVIO_WORKER_URL: `${outside.base}/worker`,
    TARVIO_OUTSIDE_BASE: outside.base,
  }
  const args = ['--tarvio-connectors-mcp', '--tarvio-user-data', account]
  await cli.connect(new StdioClientTransport({ command: TARVIO, args, env }))
  const { tools } = await cli.listTools()
  assert.deepEqual(
    tools.map(({ name }) => name),
    ['tarvio_gmail_search', 'tarvio_gmail_send', 'tarvio_connector_request'],
  )

  const found = await cli.callTool({ name: 'tarvio_gmail_search', arguments: { query: 'from:ada' } })
  assert.partialDeepStrictEqual(found.structuredContent, { query: 'from:ada', messages: [] })
  const search = outside.calls.find(({ url }) => url.includes('/messages?'))!
  assert.equal(search.headers.authorization, 'Bearer new')

  const url = 'https://api.trello.com/1/members/me/boards'
  const boards = await cli.callTool({ name: 'tarvio_connector_request', arguments: { app: 'trello', url } })
  assert.deepEqual(boards.structuredContent, { result: [{ name: 'Garden' }] })
  await assert.rejects(
    cli.callTool({ name: 'tarvio_gmail_send', arguments: { to: 'a', body: 'x' } }),
    /Missing subject/,
  )
  assert.deepEqual(outside.unexpected, [])
})
