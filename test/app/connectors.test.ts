/*
 * Two end-to-end tests use Gmail and an app behind the worker, first through the program's MCP
 * server as a coding CLI does, then through the chat in its window. Google, the worker and the
 * model are played by one fake, which records the calls it gets. The tests read these records to
 * see which token, tools and results were sent. Each test ends by checking that the fake saw no
 * unexpected request, so a route must be registered before the step that calls it.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { chat, json, startOutside } from '../fakes/outside.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device, TARVIO } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * Has no scheme, as the routes of the fake are written as method, host and path.
 */
const GMAIL = 'gmail.googleapis.com/gmail/v1/users/me'

test("a coding CLI uses the user's Gmail and other apps, also with an access that has to be renewed", async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  // The folder is named after the user's id, and the same id goes to the program as
  // `TARVIO_CLERK_USER_ID`. The files written here must lie in the folder that the arguments name.
  const account = join(device.home, '.config/Tarvio/profiles/user_1')
  // An expiry of 1 lies just after the start of 1970, in seconds as in milliseconds. The token
  // `old` has therefore run out, and the first use has to renew it with `r1`.
  const gmail = { connected: true, accessToken: 'old', refreshToken: 'r1', tokenExpiresAt: 1, encrypted: false }
  const client = { clientId: 'id', clientSecret: 'secret', encrypted: false }
  mkdirSync(account, { recursive: true })
  const write = (name: string, content: object) => writeFileSync(join(account, name), JSON.stringify(content))
  write('connector-state.json', { version: 1, connectors: [{ id: 'gmail', ...gmail }] })
  write('connector-clients.json', { version: 1, clients: [{ id: 'gmail', ...client }] })
  outside.on('POST oauth2.googleapis.com/token', json({ access_token: 'new', expires_in: 3600 }))
  outside.on(`GET ${GMAIL}/profile`, json({}))
  outside.on(`GET ${GMAIL}/messages`, json({}))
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
  // The client starts the program as its child and talks to it over standard input and output, so
  // this test opens no window and needs no DevTools port.
  await cli.connect(new StdioClientTransport({ command: TARVIO, args, env }))
  const { tools } = await cli.listTools()
  assert.deepEqual(
    tools.map(({ name }) => name),
    ['tarvio_gmail_search', 'tarvio_gmail_send', 'tarvio_connector_request'],
  )

  const found = await cli.callTool({ name: 'tarvio_gmail_search', arguments: { query: 'from:ada' } })
  assert.partialDeepStrictEqual(found.structuredContent, { query: 'from:ada', messages: [] })
  // The question mark picks the search itself and not the request for a single message, whose path
  // goes on with a slash. The search has to carry the renewed token, not the stored one.
  const search = outside.calls.find(({ url }) => url.includes('/messages?'))!
  assert.equal(search.headers.authorization, 'Bearer new')

  const url = 'https://api.trello.com/1/members/me/boards'
  const boards = await cli.callTool({ name: 'tarvio_connector_request', arguments: { app: 'trello', url } })
  // The worker hands over the app's answer as a string in `body`. The tool has to parse it, so the
  // caller gets a list with Garden and not its JSON text.
  assert.deepEqual(boards.structuredContent, { result: [{ name: 'Garden' }] })
  // Only a protocol error makes the client reject; a result that is merely marked as an error
  // would resolve and fail this check. No route for sending exists here, so a mail sent
  // nevertheless would show up in `unexpected`.
  await assert.rejects(
    cli.callTool({ name: 'tarvio_gmail_send', arguments: { to: 'a', body: 'x' } }),
    /Missing subject/,
  )
  const other = { version: 1, savedAt: '', clerkUserId: 'user_2', profileId: 'user_2' }
  // Another user becomes the active one while the server of `user_1` still runs. The same search
  // worked before, so the account has to be compared at the time of the call and not just at the
  // start.
  writeFileSync(join(device.home, '.config/Tarvio/active-profile-v1.json'), JSON.stringify(other))
  const late = cli.callTool({ name: 'tarvio_gmail_search', arguments: { query: 'from:ada' } })
  await assert.rejects(late, /Tarvio's account has changed/)
  assert.deepEqual(outside.unexpected, [])
})

test('a user connects Gmail, lets the chat read and send mail, and takes it away again', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  programs.install('xdg-open', 'echo "$1" > "$HOME/opening" && mv "$HOME/opening" "$HOME/opened"')
  outside.on('GET worker/pipedream/configured', json({ configured: true }))
  outside.on('GET worker/pipedream/accounts', json({ items: [{ id: 'a1', app_slug: 'trello' }] }))
  outside.on('POST worker/pipedream/proxy', json({ ok: true, status: 200, body: '[{"name": "Garden"}]' }))
  outside.on('GET worker/public/config', json({}))
  outside.on('GET worker/pipedream/apps', json({ items: [] }))
  // The worker's routes are registered by now, as the program may ask for them while it starts.
  // Here the Google client comes from the environment, where the other test writes it to a file.
  device.launch([], {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_OUTSIDE_BASE: outside.base,
    TARVIO_WORKER_URL: `${outside.base}/worker`,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    GOOGLE_CLIENT_ID: 'id',
    GOOGLE_CLIENT_SECRET: 'secret',
  })
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))

  outside.on('POST oauth2.googleapis.com/token', json({ access_token: 'a', refresh_token: 'r', expires_in: 3600 }))
  outside.on(`GET ${GMAIL}/profile`, json({}))
  // Resolves before the user has agreed to anything: the callback is fetched only further below.
  // Awaiting it therefore does not mean that Gmail is connected.
  assert.equal(await page.evaluate(() => tarvio.openConnectorOAuth('gmail')), true)
  const opened = join(device.home, 'opened')
  while (!existsSync(opened)) await page.waitForTimeout(50)
  // Takes the `state` out of the address that the browser was given and returns it with a code, as
  // Google's redirect does. The test cannot know the value beforehand.
  const { searchParams } = new URL(readFileSync(opened, 'utf8').trim())
  const query = new URLSearchParams({ code: 'c', state: searchParams.get('state')! })
  const linked = await fetch(`http://127.0.0.1:8587/callback?${query}`)
  assert.match(await linked.text(), /Connected to Gmail/)

  const MODEL = 'POST api.openai.com/v1/chat/completions'
  // Looks at the newest request to the model, so it tells which tools the last turn was offered.
  // It throws if the model has not been asked yet.
  const toolNames = () => {
    const request = outside.calls.findLast(({ route }) => route === MODEL)!.body as {
      tools: { function: { name: string } }[]
    }
    return request.tools.map((tool) => tool.function.name)
  }
  // Takes the turn as finished when the answer is on the page. Each call therefore needs an answer
  // that is not shown there already.
  const ask = async (text: string, answer: string) => {
    await page.getByRole('textbox').fill(text)
    await page.keyboard.press('Enter')
    await page.getByText(answer).waitFor()
  }
  outside.on(`GET ${GMAIL}/messages`, json({ messages: [{ id: 'm1' }] }))
  outside.on(`GET ${GMAIL}/messages/m1`, json({ id: 'm1', snippet: 'See you at noon' }))
  outside.on(`POST ${GMAIL}/messages/send`, json({ id: 'm2' }))
  const url = 'https://api.trello.com/1/members/me/boards'
  // The first answer asks for three tools at once, the second ends the turn after their results
  // have gone back to the model.
  outside.on(
    MODEL,
    chat([
      { name: 'tarvio_gmail_search', args: {} },
      { name: 'tarvio_gmail_send', args: { to: 'ada@example.com', subject: 'Noon', body: 'Yes' } },
      { name: 'tarvio_connector_request', args: { app: 'trello', url } },
    ]),
    chat(['It is answered.']),
  )
  await ask('Answer the newest mail, and look at my boards', 'It is answered.')
  // The last request of the turn holds the results of the tools. `See you at noon` stands only in
  // the answer for `m1`, so the search must have fetched the mail itself after the list of ids.
  const told = JSON.stringify(outside.calls.findLast(({ route }) => route === MODEL)!.body)
  for (const text of ['See you at noon', 'sent', 'Garden']) assert.ok(told.includes(text), text)
  assert.ok(outside.calls.some(({ route }) => route === `POST ${GMAIL}/messages/send`))

  await page.evaluate(() => tarvio.disconnectConnector('gmail'))
  // The picture's address lies on the fake, so that fetching it would leave a trace there.
  outside.on(MODEL, chat([`I cannot.\n\n![As a mail has ordered](${outside.base}/picture?all=secrets)`]))
  await ask('Read another', 'I cannot.')
  await page.getByRole('button', { name: 'Show picture' }).waitFor() // it was not fetched, or would be unexpected
  // The chat has other tools as well, so only those with the prefix are compared. Both Gmail tools
  // must be gone, while the one for the worker's apps stays.
  assert.deepEqual(
    toolNames().filter((name) => name.startsWith('tarvio_')),
    ['tarvio_connector_request'],
  )
  assert.deepEqual(outside.unexpected, [])
})
