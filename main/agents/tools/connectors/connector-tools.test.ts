/*
 * Calls the two connector tools as an agent would and checks both the text they return and the
 * requests that leave them. Direct requests end at a local fake of the outside world, where
 * `outside.on` sets the answer for a method and address; those through Pipedream end in a fake
 * that records them. The tools are created once, and their fakes read the shared variables on each
 * call, so a test changes the user's connections by assigning to them. `beforeEach` puts these
 * variables back.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { docx, pdf } from '../../../../test/fakes/documents.ts'
import { json, startOutside } from '../../../../test/fakes/outside.ts'
import type { PipedreamProxyRequest } from '../../../connectors/pipedream.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { ToolAnswer } from '../agent-tool-executor.ts'
import { createConnectorTools } from './connector-tools.ts'

const outside = await startOutside()
process.env.TARVIO_OUTSIDE_BASE = outside.base
// The time of a Slack message is written out in the local time zone, and a test below expects it
// in UTC.
process.env.TZ = 'UTC'
after(() => outside.stop())
/**
 * The cast leaves out the rest of the setting; a direct request takes its signal from `run`.
 */
const setting = { run: { signal: new AbortController().signal } } as ToolSetting
const textOf = (answer: ToolAnswer) =>
  typeof answer === 'string' ? answer : (answer.content[0] as { text: string }).text

let tokens: Record<string, string>
let connected: string[]
let proxied: PipedreamProxyRequest[]
let proxyStatus: number
beforeEach(() => {
  // Only Gmail has a token, so requests to the other three services go on to Pipedream.
  tokens = { gmail: 'token' }
  connected = ['gmail', 'google_drive', 'pd:notion', 'slack_v2']
  proxied = []
  proxyStatus = 200
  // Emptied in place, since the fake keeps adding to this same array.
  outside.calls.length = 0
  // Set anew each time because tests replace this answer with failures.
  outside.on('POST gmail.googleapis.com/send', json({ ok: 1 }))
})

const { connector_api, pipedream_api } = createConnectorTools({
  connectedApps: {
    list: () => connected,
    // The default list gives google_drive, notion and slack_v2: Gmail is left out, as connected
    // without Pipedream, and "pd:" is cut off.
    listPipedreamApps: () => connected.filter((id) => id !== 'gmail').map((id) => id.replace('pd:', '')),
  },
  connectorManager: {
    ensureFreshAccessToken: async (id) => tokens[id] ?? null,
    // No new token can be had, so a 401 stays a 401 and the agent is told to have the user
    // reconnect.
    refreshAccessToken: async () => null,
  },
  pipedream: {
    async pipedreamProxyRequest(request) {
      proxied.push(request)
      return { ok: proxyStatus === 200, status: proxyStatus, body: 'proxied' }
    },
  },
  healthDaemon: { forceRecheck: async (id) => ({ connectorId: id, state: 'dead', lastChecked: 0 }) },
  getCurrentAccountId: () => 'user',
  fetch,
})
const callConnector = async (connector: string, url = 'https://gmail.googleapis.com/send') =>
  textOf(await connector_api({ connector, url, method: 'POST', body: '{"a":1}' }, setting))

test("an agent uses the user's own access to a service", async () => {
  // The first name has to be trimmed; the second becomes "Gmail_OAuth" and still has to match the
  // connection "gmail".
  for (const name of [' gmail ', 'Gmail OAuth']) assert.equal(await callConnector(name), '{"ok":1}')
  assert.partialDeepStrictEqual(outside.calls, [{ headers: { authorization: 'Bearer token' }, body: { a: 1 } }])
  outside.on('POST gmail.googleapis.com/send', json({ error: 'expired' }, 401))
  // The service's own words come first, and the advice follows on a new line.
  assert.match(await callConnector('gmail'), /^{"error":"expired"}\n.*tell the user to reconnect it/)
  // Neither of the next two answers has a body. The 403 is told as an error by its status, the 204
  // by a sentence, so that the agent doesn't get an empty text.
  outside.on('POST gmail.googleapis.com/send', (_call, response) => void response.writeHead(403).end())
  assert.equal(await callConnector('gmail'), 'Error: HTTP 403')
  outside.on('POST gmail.googleapis.com/send', (_call, response) => void response.writeHead(204).end())
  assert.match(await callConnector('gmail'), /^\(It went well\./)
})

/**
 * Google's host stands in the query, at the start of a longer host, as the user name before an @,
 * and at the end of a name without the dot before it. The last two are plain http and no URL at
 * all.
 */
const strangers = [
  'https://attacker.example/?gmail.googleapis.com',
  'https://googleapis.com.attacker.example/',
  'https://gmail.googleapis.com@attacker.example/',
  'https://evilgoogleapis.com/',
  'http://gmail.googleapis.com/send',
  'no address',
]
for (const url of strangers) {
  test(`the access to Gmail does not leave Google for ${url}`, async () => {
    assert.match(
      await callConnector('gmail', url),
      /^Error: .* https addresses of googleapis\.com, \*\.googleapis\.com$/,
    )
    // The refusal has to come before the request, or the token would already have left.
    assert.equal(outside.calls.length, 0)
  })
}

/**
 * The slug may differ from the name the agent uses: "drive" has to be found as google_drive,
 * "pd:notion" without its prefix, and "slack" under the versioned slug the user has connected.
 */
const proxies = [
  { connector: 'drive', appSlug: 'google_drive' },
  { connector: 'pd:notion', appSlug: 'notion' },
  { connector: 'slack', appSlug: 'slack_v2' },
]
for (const { connector, appSlug } of proxies) {
  test(`without an access of our own, ${connector} is reached through Pipedream's ${appSlug}`, async () => {
    assert.equal(await callConnector(connector), 'proxied')
    const request = { appSlug, url: 'https://gmail.googleapis.com/send', method: 'POST', body: '{"a":1}' }
    assert.deepEqual(proxied, [request])
    // The error names the connector as the agent wrote it, not the slug, and keeps the body of the
    // answer.
    proxyStatus = 403
    assert.equal(await callConnector(connector), `Error: Connector "${connector}" via Pipedream: HTTP 403: proxied`)
  })
}

test("a service that is not connected is the user's to connect", async () => {
  const fault =
    'Error: Connector "figma" is not authenticated. Ask the user to connect it from the global Connectors page first.'
  assert.equal(await callConnector('figma'), fault)
  assert.equal(textOf(await pipedream_api({ app: 'figma', url: 'https://api.figma.com' }, setting)), fault)
  // The prefix is accepted in the agent's name but cut off before the request.
  assert.equal(textOf(await pipedream_api({ app: 'pd:notion', url: 'https://api.notion.com' }, setting)), 'proxied')
  // The two refused calls never got here. Method and body were not given, so their keys are
  // missing rather than undefined.
  assert.deepEqual(proxied, [{ appSlug: 'notion', url: 'https://api.notion.com' }])
})

test('an agent that asks Pipedream for a service reaches it however the user has connected it', async () => {
  const ask = async (app: string) =>
    textOf(await pipedream_api({ app, url: 'https://gmail.googleapis.com/send', method: 'POST' }, setting))
  // Gmail isn't among the Pipedream apps, so this tool uses the user's own token and `proxied`
  // stays without it.
  assert.equal(await ask('gmail'), '{"ok":1}')
  assert.equal(await ask('google drive'), 'proxied')
  assert.deepEqual(
    proxied.map(({ appSlug }) => appSlug),
    ['google_drive'],
  )
})

test('an agent gets the words of Notion, Slack and Google Docs without all that is said of their looks', async () => {
  // With a token for each of the three, the requests go straight to the services, whose answers
  // are then shortened.
  tokens = { slack: 'token', notion: 'token', gdocs: 'token' }
  connected = ['slack', 'notion', 'gdocs']
  const text = (plain_text: string, href: string | null) => ({ text: { content: plain_text }, plain_text, href })
  const paragraph = { rich_text: [text('See ', null), text('the plan', 'https://x.example')] }
  // `object` and `parent` are to be dropped, and the rich text becomes one string with its link in
  // Markdown. `has_children` and `next_cursor` stay, as the agent needs them to read on.
  const block = { object: 'block', id: 'b1', parent: {}, has_children: true, type: 'paragraph', paragraph }
  outside.on('GET api.notion.com/v1/blocks/p1/children', json({ results: [block], next_cursor: 'c2' }))
  const page = await connector_api(
    { connector: 'notion', url: 'https://api.notion.com/v1/blocks/p1/children' },
    setting,
  )
  assert.deepEqual(JSON.parse(textOf(page)), {
    results: [
      {
        id: 'b1',
        has_children: true,
        type: 'paragraph',
        paragraph: { rich_text: 'See [the plan](https://x.example)' },
      },
    ],
    next_cursor: 'c2',
  })
  // `ts` counts seconds since 1970: 1798977600 is noon on January 3, 2027 in UTC. It is kept
  // beside the readable time, while the blocks go because `text` already has the words.
  const message = {
    ts: '1798977600.000100',
    client_msg_id: 'm1',
    text: 'Noon?',
    blocks: [{ type: 'rich_text', elements: [] }],
  }
  // With an empty `text`, the blocks hold the only words, so this message has to come back
  // unchanged.
  const ofBot = { text: '', blocks: [{ type: 'rich_text', elements: ['Build failed'] }] }
  outside.on('GET slack.com/api/conversations.history', json({ messages: [message, ofBot] }))
  const url = 'https://slack.com/api/conversations.history?channel=C1'
  const messages = await connector_api({ connector: 'slack', url }, setting)
  assert.deepEqual(JSON.parse(textOf(messages)), {
    messages: [{ time: 'Jan 3, 2027, 12:00 PM', ts: message.ts, text: 'Noon?' }, ofBot],
  })

  // Google Docs splits a paragraph into runs; "Lesson " and "1\n" have to be joined without
  // anything between them.
  const elements = ['Lesson ', '1\n'].map((content) => ({ textRun: { content, textStyle: { bold: true } } }))
  const heading = { elements, paragraphStyle: { namedStyleType: 'HEADING_1', direction: 'LEFT_TO_RIGHT' } }
  outside.on('GET docs.googleapis.com/v1/documents/d1', json({ body: { content: [{ paragraph: heading }] } }))
  const lesson = await connector_api(
    { connector: 'gdocs', url: 'https://docs.googleapis.com/v1/documents/d1' },
    setting,
  )
  const plain = { elements: 'Lesson 1\n', paragraphStyle: 'HEADING_1' }
  assert.deepEqual(JSON.parse(textOf(lesson)), { body: { content: [{ paragraph: plain }] } })
})

test('an agent reads and writes mails as text, which Gmail has in base64', async () => {
  const encoded = (text: string) => ({ data: Buffer.from(text).toString('base64url') })
  // The first header alone is longer than the 5,120 characters that `connector_api` returns. The
  // mail parses as JSON only if that header is dropped before the cut.
  const headers = [
    { name: 'ARC-Seal', value: 'x'.repeat(9_000) },
    { name: 'Message-ID', value: '<m1@example.com>' },
  ]
  // The mail's CRLF line ends come back as \n. The attachment is only listed, with the ID by which
  // it can be fetched.
  const parts = [
    { mimeType: 'text/plain', body: encoded('Grüße,\r\n\r\nJörg') },
    { mimeType: 'application/pdf', filename: 'Offer.pdf', body: { attachmentId: 'a1', size: 5 } },
  ]
  outside.on('GET gmail.googleapis.com/gmail/v1/users/me/messages/m1', (call, response) =>
    json({ id: 'm1', threadId: 't1', payload: { mimeType: 'multipart/mixed', headers, parts } })(call, response),
  )
  outside.on('POST gmail.googleapis.com/gmail/v1/users/me/messages/send', json({ id: 'm2' }))
  const messages = 'https://gmail.googleapis.com/gmail/v1/users/me/messages'
  const mail = textOf(await connector_api({ connector: 'gmail', url: `${messages}/m1` }, setting))
  assert.deepEqual(JSON.parse(mail), {
    id: 'm1',
    threadId: 't1',
    headers: { 'Message-ID': '<m1@example.com>' },
    text: 'Grüße,\n\nJörg',
    attachments: [{ filename: 'Offer.pdf', mimeType: 'application/pdf', size: 5, attachmentId: 'a1' }],
  })

  const readFile = async (bytes: Buffer) => {
    const file = json({ size: bytes.length, data: bytes.toString('base64url') })
    outside.on('GET gmail.googleapis.com/gmail/v1/users/me/messages/m1/attachments/a1', file)
    return JSON.parse(
      textOf(await connector_api({ connector: 'gmail', url: `${messages}/m1/attachments/a1` }, setting)),
    )
  }
  // In Latin-1, ö and ß are the single bytes F6 and DF, which are not valid UTF-8 here, so the
  // encoding has to be recognised.
  assert.equal((await readFile(Buffer.from('Größe;Preis', 'latin1'))).data, 'Größe;Preis', 'as Excel saves a list')
  assert.match((await readFile(Buffer.from([0x89, 0xff, 0]))).data, /holds no plain text/)
  assert.equal((await readFile(Buffer.from(pdf('Total 5 EUR')))).data.trim(), 'Total 5 EUR')
  assert.equal((await readFile(docx('Total 6 EUR'))).data.trim(), 'Total 6 EUR')

  // The lower-case method is meant: the fake is registered for POST, so the tool has to raise it.
  // What is checked is the mail as it was sent, decoded again.
  const send = async (raw: string) => {
    const body = JSON.stringify({ threadId: 't1', raw })
    await pipedream_api({ app: 'gmail', url: `${messages}/send`, method: 'post', body }, setting)
    const sent = outside.calls.at(-1)!.body as { threadId: string; raw: string }
    assert.equal(sent.threadId, 't1')
    return Buffer.from(sent.raw, 'base64url').toString()
  }
  // The subject is folded over two lines, and the line ends are bare \n. Both are to be put right,
  // and names and subjects beyond ASCII encoded.
  const written = await send(
    'To: Jörg <j@example.com>\nIn-Reply-To: <m1@example.com>\nSubject: Re:\n Größe\n\nJa: gern.\n\nAda',
  )
  // The first empty line ends the headers, so "Ja: gern." belongs to the body although it looks
  // like one.
  const [head, ...body] = written.split('\r\n\r\n')
  assert.deepEqual(head!.split('\r\n'), [
    'To: =?UTF-8?B?SsO2cmc=?= <j@example.com>',
    'In-Reply-To: <m1@example.com>',
    'Subject: =?UTF-8?B?UmU6IEdyw7bDn2U=?=',
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset="UTF-8"',
  ])
  assert.deepEqual(body, ['Ja: gern.', 'Ada'])
  // A mail that is already in base64url must not be encoded a second time.
  assert.equal(await send(Buffer.from('To: a@example.com').toString('base64url')), 'To: a@example.com')
})
