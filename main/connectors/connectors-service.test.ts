/*
 * Tests which tools the connected services offer, how a call reaches a service and what the model
 * gets back. One `ConnectorsService` serves all tests; its fake dependencies read the variables
 * below at each call, so a test sets up its case by assigning them. Direct calls go to a local
 * server that records them in `outside.calls`, and calls through Pipedream end up in `proxied`, so
 * a test can tell which way was taken, or that none was. `beforeEach` puts every variable back and
 * empties both records.
 */
import assert from 'node:assert/strict'
import { readFileSync, rmSync } from 'node:fs'
import { after, beforeEach, test } from 'node:test'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import { accessNote } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import type { ToolTurn } from '../engine/index.ts'
import type { DiscoveredMcpTool } from '../mcp/index.ts'
import { toFriendlyErrorMessage } from '../providers/failure-texts.ts'
import { MAY_BE_DONE } from '../unanswered-act.ts'
import { connectorToolsToChatTools } from './chat-tools.ts'
import type { ConnectorHealth } from './connector-health-daemon.ts'
import { ConnectorsService } from './connectors-service.ts'
import type { PipedreamProxyRequest } from './pipedream.ts'
import { adviceFor, WENT_WELL } from './readable-answers.ts'

const DRIVE = 'GET www.googleapis.com/drive/v3/files'
const outside = await startOutside()
process.env.TARVIO_OUTSIDE_BASE = outside.base
after(() => outside.stop())

/**
 * Ids of services that the user has signed in to directly, whereas `apps` has the slugs of those
 * that Pipedream connects: Drive is `drive` here and `google_drive` there.
 */
let connected: string[]
let apps: string[]
/**
 * Health by key; an app of Pipedream has the prefix `pd:`, as in `pd:trello`. What is not named
 * here counts as `unknown`, which does not block a call.
 */
let broken: Record<string, ConnectorHealth['state']>
let account: string
/**
 * What a renewal gives: another token, the same one as before, or null when it fails.
 */
let newToken: string | null
let proxied: PipedreamProxyRequest[]
let proxyAnswer: { ok: boolean; status: number; body: string }
let serverTools: DiscoveredMcpTool[]
let serverAnswer: Record<string, unknown>

beforeEach(() => {
  connected = []
  apps = []
  broken = {}
  account = 'a'
  newToken = 'new'
  proxied = []
  proxyAnswer = { ok: true, status: 200, body: '{"files": []}' }
  serverTools = []
  serverAnswer = {}
  outside.calls.length = 0
  outside.on(DRIVE, json({ files: [] }))
})

const getHealth = (connectorId: string) => ({
  connectorId,
  state: broken[connectorId] ?? 'unknown',
  lastChecked: 0,
  lastError: 'why',
})
const service = new ConnectorsService({
  connectorManager: {
    listPublicStates: () =>
      [{ id: 'gmail', userEmail: 'ada@example.com' }, { id: 'drive' }, { id: 'github' }].map(
        (state) => ({ ...state, connected: connected.includes(state.id) }) as ConnectorState,
      ),
    // The stored token is `old` and a renewed one is `new` by default, so the authorization header
    // shows which of them a call used.
    ensureFreshAccessToken: async (id) => (connected.includes(id) ? 'old' : null),
    refreshAccessToken: async () => newToken,
  },
  pipedream: {
    isPipedreamConfigured: () => true,
    async pipedreamProxyRequest(request) {
      proxied.push(request)
      return proxyAnswer
    },
  },
  connectedApps: { list: () => [...connected, ...apps], listPipedreamApps: () => apps },
  healthDaemon: {
    getHealth,
    // Marks the service as dead, which lets a test see from its health whether a recheck was asked
    // for.
    async forceRecheck(connectorId) {
      broken[connectorId] = 'dead'
      return getHealth(connectorId)
    },
  },
  mcpClient: { getAllDiscoveredTools: () => serverTools, callTool: async () => serverAnswer },
  customMcpServerStore: { has: (id) => id !== 'custom:deleted' },
  getCurrentAccountId: () => account,
  fetch,
})
/**
 * Closes the connection without an answer, so the caller cannot know whether its request was
 * carried out.
 */
const breakOff: Answer = (_call, response) => void response.destroy()
const toolNames = () => service.getConnectedToolSpecs().map(({ name }) => name)

test('the tools follow the services that are connected in either way and work', () => {
  assert.deepEqual(toolNames(), [])
  connected = ['gmail']
  assert.deepEqual(toolNames(), ['tarvio_gmail_search', 'tarvio_gmail_send'])
  // Gmail loses its tools because it is stale. Drive is not connected directly, but gets its own
  // tool through `google_drive`. GitHub and Trello have no tools of their own and share
  // `tarvio_connector_request`.
  broken = { gmail: 'stale', drive: 'healthy' }
  connected = ['gmail', 'github']
  apps = ['google_drive', 'trello']
  const specs = service.getConnectedToolSpecs()
  assert.deepEqual(
    specs.map(({ name }) => name),
    ['tarvio_drive_list_files', 'tarvio_connector_request'],
  )
  assert.match(specs[1]!.description, /Currently connected apps: github, google_drive, trello\. [^\n]*$/)
  apps = ['clickup']
  // The description ends with a midnight and the same moment in milliseconds, as an example for
  // the model. Both are worked out at run time, so they are checked against each other and not
  // against a fixed date.
  const [, time, count] = /(\S+T00:00:00\S+) is (\d+)\.$/.exec(service.getServiceToolSpecs()[0]!.description) ?? []
  assert.equal(new Date(time!).getTime(), Number(count))
  apps = ['google_drive', 'trello']

  const text = { type: 'string' }
  // `$top` is a name that is not accepted, and `none` is required without being described. Both
  // must go, from `required` as well, which leaves only `text`.
  const inputSchema = { properties: { text, $top: text }, required: ['text', '$top', 'none'] }
  // Only the first of these is offered. The second has a sign in its name that tool names do not
  // allow, the third belongs to no custom server, and the fourth to a server that is no longer in
  // the store.
  serverTools = [
    { serverId: 'custom:notes-1', tool: { name: 'find', inputSchema } },
    { serverId: 'custom:notes-1', tool: { name: 'find!' } },
    { serverId: 'slack', tool: { name: 'post' } },
    { serverId: 'custom:deleted', tool: { name: 'find' } },
  ]
  // Skips the two tools of the services, which were checked above.
  assert.deepEqual(toolNames().slice(2), ['mcp_custom_notes-1_find'])
  // One that they don't accept would cost the coding CLIs all of them.
  const accepted = { type: 'object', properties: { text }, required: ['text'] }
  assert.deepEqual(service.getConnectedToolSpecs().at(-1)!.inputSchema, accepted)
})

test('a model is told which services are connected', () => {
  assert.equal(service.getConnectedServicesSummary(), 'none')
  connected = ['gmail', 'github']
  apps = ['github', 'google_sheets', 'hubspot']
  // GitHub is connected in both ways but named once. The address stands only with the service
  // whose state has one.
  assert.equal(service.getConnectedServicesSummary(), 'Gmail (ada@example.com), GitHub, Google Sheets, Hubspot')
  apps = []
  broken = { gmail: 'dead', github: 'stale' } // the second may only be busy
  assert.match(
    service.getConnectedServicesSummary(),
    /^Gmail \(ada@example\.com\) \(.*reconnect.*\), GitHub \(.* at the moment; .*\)$/,
  )
})

test('a tool of a broken service asks for the user, and calls nothing', async () => {
  connected = ['drive']
  // Trello is not even among the connected apps here, so the second answer also shows that health
  // is looked at before the connection.
  broken = { drive: 'dead', 'pd:trello': 'stale' }
  const answer = await service.callTool('tarvio_drive_list_files', {})
  assert.partialDeepStrictEqual(answer, { error: true, action: 'reconnect', connectorId: 'drive', healthError: 'why' })
  const request = { app: 'trello', url: 'https://api.trello.com' }
  assert.partialDeepStrictEqual(await service.callTool('tarvio_connector_request', request), {
    connectorId: 'pd:trello',
    message: `Nothing was done: Trello${accessNote('stale')}`,
  })
  // Neither way out may have been used, directly or through Pipedream.
  assert.equal(outside.calls.length + proxied.length, 0)
})

const REVOKED = 'Drive API error (401). Ask the user to reconnect Drive in the Connectors panel.'
/**
 * A 401 leads to one renewal and one repeat, and a second 401 is final. If the renewal gives null
 * or the token that was just refused, a repeat would be pointless, so there is only one call.
 */
const refusals = [
  { renewed: 'new', answers: [401, 200], calls: 2 },
  { renewed: 'new', answers: [401, 403], calls: 2, error: 'Drive API error (403): No access' },
  { renewed: 'new', answers: [401, 401], calls: 2, error: REVOKED },
  { renewed: 'old', answers: [401], calls: 1, error: REVOKED },
  { renewed: null, answers: [401], calls: 1, error: REVOKED },
]
for (const { renewed, answers, calls, error } of refusals) {
  test(`after answers ${answers.join(' and ')} with the new token "${renewed}" a call ${error ?? 'succeeds'}`, async () => {
    connected = ['drive']
    newToken = renewed
    // The statuses are answered in this order. The 200 carries the same body, which has no files,
    // so the tool gives an empty list.
    outside.on(DRIVE, ...answers.map((status) => json({ error: { message: 'No access' } }, status)))
    const call = service.callTool('tarvio_drive_list_files', {})
    if (error) await assert.rejects(call, new Error(error))
    else assert.deepEqual(await call, { files: [] })
    assert.deepEqual(
      outside.calls.map(({ headers }) => headers.authorization),
      ['Bearer old', 'Bearer new'].slice(0, calls),
    )
    // A final 401 has the service rechecked, and the fake then marks it dead. A 403 says that this
    // request is not allowed, not that the access is gone, so the health stays as it was.
    assert.equal(getHealth('drive').state, error?.includes('401') ? 'dead' : 'unknown')
  })
}

test('a service that takes a few requests at a time is asked again a little later', async () => {
  connected = ['drive']
  // Google also answers 403 when requests come too fast. The reason in the body sets this apart
  // from the refusal with `No access`, which is not repeated.
  outside.on(DRIVE, json({ error: { errors: [{ reason: 'userRateLimitExceeded' }] } }, 403), json({ files: [] }))
  assert.deepEqual(await service.callTool('tarvio_drive_list_files', {}), { files: [] })
})

test('a call of a user who has signed out is not repeated with the access of the next one', async () => {
  connected = ['drive']
  // The account changes while the 401 is on its way. A renewal would now use the next user's
  // access, so the call must end after its single request.
  outside.on(DRIVE, (call, response) => {
    account = 'b'
    return json({}, 401)(call, response)
  })
  await assert.rejects(service.callTool('tarvio_drive_list_files', {}), /Drive is not connected in Tarvio\./)
  assert.equal(outside.calls.length, 1)
})

test('a mail whose answer was lost is not told as unsent, or a model would send it again', async () => {
  connected = ['gmail']
  // A 504 from a gateway leaves as much open as a broken connection: the mail may have been sent.
  for (const lose of [breakOff, json({}, 504)]) {
    outside.on('POST gmail.googleapis.com/gmail/v1/users/me/messages/send', lose)
    const call = service.callTool('tarvio_gmail_send', { to: 'bob@example.com', subject: 'Hi', body: 'Hello' })
    // `assert.rejects` takes the error as expected only if this function returns true.
    await assert.rejects(call, (error) => {
      assert.equal(toFriendlyErrorMessage(error), `Gmail gave no answer. ${MAY_BE_DONE}`)
      return true
    })
  }
})

// GitHub is connected here and has a token, yet naming it in the arguments of a Drive tool is
// refused before any request goes out.
test("no other service's token reaches Google, whatever the model asks for", async () => {
  connected = ['drive', 'github']
  const call = service.callTool('tarvio_drive_list_files', { connectorId: 'github' })
  await assert.rejects(call, new Error('GitHub is not connected in Tarvio.'))
  assert.equal(outside.calls.length, 0)
})

test('a Google service that Pipedream connects is reached through it', async () => {
  // With neither a direct connection nor an app of Pipedream the call fails; the slug added next
  // is all that it lacked.
  await assert.rejects(service.callTool('tarvio_drive_list_files', {}), /Drive is not connected/)
  apps = ['google_drive']
  assert.deepEqual(await service.callTool('tarvio_drive_list_files', {}), { files: [] })
  assert.equal(proxied[0]!.appSlug, 'google_drive')
  assert.match(proxied[0]!.url, /^https:\/\/www\.googleapis\.com\/drive\/v3\/files\?/)
  // A failure of the proxy is thrown with slug, status and body, whereas
  // `tarvio_connector_request` returns it as an answer, as the cases below show.
  proxyAnswer = { ok: false, status: 500, body: 'down' }
  const call = service.callTool('tarvio_drive_list_files', {})
  await assert.rejects(call, new Error('Pipedream proxy error (google_drive): 500 — down'))
})

/**
 * An empty body becomes a sentence, so that the model does not take silence for a failure. Of
 * 5,000 characters the first 4,000 are kept and the cut is marked. Failures come back as values
 * with their status, and a 401 also gets advice.
 */
const requestAnswers = [
  { proxy: { ok: true, status: 202, body: '' }, answer: { text: WENT_WELL } },
  { proxy: { ok: true, status: 200, body: '[{"id": 1}]' }, answer: [{ id: 1 }] },
  { proxy: { ok: true, status: 200, body: 'x'.repeat(5_000) }, answer: { text: `${'x'.repeat(4_000)}\n[truncated]` } },
  { proxy: { ok: false, status: 404, body: 'gone' }, answer: { error: true, status: 404, message: 'gone' } },
  {
    proxy: { ok: false, status: 401, body: 'expired' },
    answer: { error: true, status: 401, message: `expired${adviceFor(401)}` },
  },
]
for (const { proxy, answer } of requestAnswers) {
  test(`an app's answer with status ${proxy.status} and "${proxy.body.slice(0, 10)}" reaches the model`, async () => {
    apps = ['trello']
    proxyAnswer = proxy
    // A model is not exact: the blanks around the app and the small letters of the method must be
    // put right before the request is passed on.
    const args = { app: ' trello ', url: 'https://api.trello.com/1/members/me/boards', method: 'post', body: '{}' }
    assert.partialDeepStrictEqual(await service.callTool('tarvio_connector_request', args), answer)
    // Gives the body as an object this time. It is turned into the same text, so both recorded
    // requests are equal.
    await service.callTool('tarvio_connector_request', { ...args, body: {} })
    const request = { appSlug: 'trello', url: args.url, method: 'POST', body: '{}' }
    assert.deepEqual(proxied, [request, request])
  })
}

test('the chat can read a long answer to its end', async () => {
  apps = ['trello']
  // Trello has no tools of its own, so the first tool is the general request.
  const [tool] = connectorToolsToChatTools(service)
  const read = async (body: string) => {
    proxyAnswer = { ok: true, status: 200, body }
    const turn = { signal: new AbortController().signal } as ToolTurn
    const shown = JSON.stringify(await tool!.execute({ app: 'trello', url: 'https://api.trello.com/1/x' }, turn))
    // A long answer is also written to a text file whose path is in the shown part. Without such a
    // path `whole` stays empty.
    const [path = ''] = /\/\S+\.txt/.exec(shown) ?? []
    const whole = path && readFileSync(path, 'utf8')
    if (path) rmSync(path)
    return { shown, whole }
  }
  assert.equal((await read('[{"name":"Garden"}]')).whole, '')
  // `Ann` comes after 5,000 characters, beyond what is shown, so only the file can have it.
  assert.match((await read(`${'x'.repeat(5_000)}Ann`)).whole, /Ann$/)
  // `next` comes after 2,000 cards, and must still be seen near the start, since a model needs it
  // to ask for the next page.
  const { shown, whole } = await read(JSON.stringify({ cards: [...Array(2_000).fill('Garden'), 'Ann'], next: 'page2' }))
  assert.match(whole, /"Ann"/)
  assert.match(shown.slice(0, 500), /page2/, 'its end is not shown')
})

test('a service without tools of its own is reached with the access that the user has given to it', async () => {
  connected = ['github']
  // The health of the Pipedream connection must not matter, because GitHub is connected directly
  // and that way is preferred.
  broken = { 'pd:github': 'stale' }
  outside.on('GET api.github.com/user', json({ login: 'ada' }), json({ message: 'Gone' }, 404))
  const request = { app: 'github', url: 'https://api.github.com/user' }
  assert.deepEqual(await service.callTool('tarvio_connector_request', request), { login: 'ada' })
  assert.equal(outside.calls[0]!.headers.authorization, 'Bearer old')
  assert.partialDeepStrictEqual(await service.callTool('tarvio_connector_request', request), { status: 404 })
  // The user's own token may go only to the hosts of its provider, so any other address is
  // refused, and is not tried through Pipedream either.
  const elsewhere = service.callTool('tarvio_connector_request', { ...request, url: 'https://attacker.example' })
  await assert.rejects(elsewhere, /may only be used with https addresses of api\.github\.com/)
  assert.equal(proxied.length, 0)
})

test('an app that is not connected is named with those that are', async () => {
  apps = ['trello', 'asana']
  const call = service.callTool('tarvio_connector_request', { app: 'jira', url: 'https://x.example' })
  // The error lists the connected apps, so the model can correct a wrong name without another
  // question.
  await assert.rejects(call, /^Error: App "jira" is not connected via Pipedream\. Connected apps: trello, asana$/)
})

/**
 * For an error the message is taken from `message`, else from the text parts of `content`, else a
 * general one is used; `code` is dropped. After a timeout the tool may have done its work, so the
 * text says so and does not speak of a plain failure. What is no error passes unchanged.
 */
const serverAnswers = [
  { result: { content: [] }, answer: { content: [] } },
  { result: { isError: true, message: 'No session', code: 'X' }, answer: { error: true, message: 'No session' } },
  {
    result: { isError: true, content: [{ type: 'text', text: 'No such note' }, { type: 'image' }] },
    answer: { error: true, message: 'No such note' },
  },
  { result: { isError: true }, answer: { error: true, message: 'Custom MCP tool error' } },
  {
    result: { isError: true, code: 'TIMEOUT', message: 'request timeout' },
    answer: { error: true, message: `The server gave no answer. ${MAY_BE_DONE}` },
  },
]
for (const { result, answer } of serverAnswers) {
  test(`a tool of an MCP server that answers ${JSON.stringify(result)} is understood`, async () => {
    // The server id and the tool name make up `mcp_custom_notes-1_find`, with the colon replaced.
    // A call finds its server by this name, so one that matches no discovered tool is rejected.
    serverTools = [{ serverId: 'custom:notes-1', tool: { name: 'find' } }]
    serverAnswer = result
    assert.deepEqual(await service.callTool('mcp_custom_notes-1_find', {}), answer)
    await assert.rejects(service.callTool('mcp_other', {}), /Unknown connector tool: mcp_other/)
  })
}
