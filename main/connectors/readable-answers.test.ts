/*
 * Checks that raw answers of services come out short and readable, and that a file written as
 * plain text goes back to GitHub in base64. Entries of one table pair an address and an answer
 * with what should be left of it, and a loop makes a test of each. The address matters as much as
 * the answer: it decides which fields are dropped and how the rest is rewritten. The small
 * constants before the table are pieces shared by several cases.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withEncodedText, withReadableAnswer } from './readable-answers.ts'

// The expected times hold on this clock alone: in January it is five hours behind UTC, so
// 2027-01-09T01:00Z has to come out as 20:00 on the 8th. On a machine's own time zone the results
// would differ from place to place.
process.env.TZ = 'America/New_York'

const GITHUB = 'https://api.github.com/repos/acme/shop'
/**
 * Under `user` this has to shrink to 'ada'. The same fields with a name, as the whole answer to
 * /user, keep login, id and type.
 */
const person = {
  login: 'ada',
  id: 1,
  node_id: 'U',
  url: 'https://api.github.com/users/ada',
  type: 'User',
  site_admin: false,
}
/**
 * Inside a pull request only 'acme/shop' should be left of it.
 */
const repo = { id: 1, name: 'shop', full_name: 'acme/shop', forks_url: `${GITHUB}/forks`, owner: person }
/**
 * Only id and number should survive: `node_id` and `labels_url` are dropped by name, `assignee`
 * because it is null.
 */
const issue = { id: 5, url: `${GITHUB}/issues/5`, node_id: 'I', number: 5, labels_url: `${GITHUB}/x`, assignee: null }
/**
 * Here the url has to stay, unlike an issue's own: nothing else in the notification tells which
 * issue is meant.
 */
const subject = { title: 'Basket', url: `${GITHUB}/issues/5` }
/**
 * Stands for 'Grüße\n', whose letters beyond ASCII show that the bytes are read as UTF-8. The line
 * break behind the base64 belongs to the case, both in reading and in writing back.
 */
const file = { path: 'a.md', encoding: 'base64', content: 'R3LDvMOfZQo=\n' }
const text = (text: string) => ({ type: 'text', text })
const linked = { ...text('gone'), marks: [{ type: 'link', attrs: { href: 'https://x.example' } }] }
/**
 * The text has to win over the id, which would tell a reader nothing.
 */
const mention = { type: 'mention', attrs: { id: '5', text: '@Ann' } }
/**
 * Midnight in UTC on 2027-01-08. It names a day, not a moment: on New York's clock it would turn
 * into the 7th.
 */
const day = { type: 'date', attrs: { timestamp: '1799366400000' } }
/**
 * Has no words of its own, so the bare address is expected, not a link that repeats it.
 */
const related = { type: 'inlineCard', attrs: { url: 'https://x.example/SHOP-2' } }
/**
 * As Outlook writes a moment: without a Z, the zone in a field beside it.
 */
const inUtc = (time: string) => ({ dateTime: `2027-01-05T${time}:00.0000000`, timeZone: 'UTC' })
/**
 * Takes the day along with the hour, since 00:00 in UTC on the 5th is 19:00 on the 4th here.
 */
const inNewYork = (time: string) => ({ dateTime: `2027-01-${time}:00`, timeZone: 'America/New_York' })
/**
 * The style and the extra empty lines have to go, `&amp;` has to become &, and the link's address
 * should follow below the text, behind the words it belongs to.
 */
const HTML = `<style>p{}</style>

<p>Hi</p>


<p><a class="x" href="https://x.example/?a=1&amp;b=2"><b>Confirm</b></a></p>`
/**
 * Several cases differ in one detail only. Of three Outlook events at midnight, the one that says
 * `isAllDay: false` is moved to New York's clock, while the one without that field counts as whole
 * days and stays. `webLink` survives where the address asks for it, and is dropped from the mails.
 * The 1 in the sheet name Q1 must not pass for a row: A2:B900 starts at 2, B3:C4 at 3. The Drive
 * file matches no known address, so even its null stays.
 */
const answers = [
  {
    url: `${GITHUB}/pulls/5`,
    answer: { ...issue, reactions: { total_count: 7, heart: 7 }, user: person, head: { ref: 'fix', repo } },
    plain: { id: 5, number: 5, reactions: 7, user: 'ada', head: { ref: 'fix', repo: 'acme/shop' } },
  },
  {
    url: 'https://api.github.com/user',
    answer: { ...person, name: 'Ada' },
    plain: { login: 'ada', id: 1, type: 'User', name: 'Ada' },
  },
  { url: 'https://api.github.com/notifications', answer: [{ id: '1', subject }], plain: [{ id: '1', subject }] },
  {
    url: `${GITHUB}/issues?per_page=2&page=3`,
    answer: [issue, issue],
    plain: {
      message: 'There may be more. Ask for them with page=4.',
      list: [
        { id: 5, number: 5 },
        { id: 5, number: 5 },
      ],
    },
  },
  {
    url: `${GITHUB}/contents/a.md`,
    answer: file,
    plain: { path: 'a.md', encoding: 'none; write files as plain text, too', content: 'Grüße\n' },
  },
  {
    url: 'https://api.atlassian.com/ex/jira/1/rest/api/3/issue/SHOP-1',
    answer: { self: 'x', fields: { customfield_1: null, description: { content: [text('It is '), linked] } } },
    plain: { fields: { description: { content: 'It is [gone](https://x.example)' } } },
  },
  {
    url: 'https://api.atlassian.com/ex/jira/1/rest/api/3/issue/SHOP-1/comment',
    answer: { body: { content: [mention, text(' by '), day, { type: 'hardBreak' }, related] } },
    plain: { body: { content: '@Ann by 2027-01-08\nhttps://x.example/SHOP-2' } },
  },
  {
    url: 'https://api.trello.com/1/cards/1',
    answer: { due: '2027-01-09T01:00:00.000Z', badges: {} },
    plain: { due: '2027-01-08T20:00:00-05:00' },
  },
  {
    url: 'https://api.clickup.com/api/v2/task/1',
    answer: {
      status: { status: 'to do', color: '#fff' },
      due_date: '1799420400000',
      orderindex: '4.00',
      custom_fields: [
        { id: 'f1', name: 'Region', type_config: { options: [{ name: 'East', orderindex: 3 }] }, value: 3 },
        { id: 'f2', name: 'Topics', type_config: { options: [{ id: 'o1', label: 'Roses' }] }, value: ['o1'] },
        { id: 'f3', name: 'Floor', type_config: {} },
      ],
    },
    plain: {
      status: 'to do',
      due_date: '2027-01-08T10:00:00-05:00 (1799420400000)',
      custom_fields: [
        { id: 'f1', name: 'Region', value: 'East' },
        { id: 'f2', name: 'Topics', value: ['Roses'] },
      ],
    },
  },
  {
    url: 'https://api.airtable.com/v0/app1/Clients',
    answer: { records: [{ fields: { color: 'red', Logo: [{ filename: 'a.png', thumbnails: { small: {} } }] } }] },
    plain: { records: [{ fields: { color: 'red', Logo: [{ filename: 'a.png' }] } }] },
  },
  {
    url: 'https://acme.my.salesforce.com/services/data/v61.0/query?q=SELECT Name FROM Lead',
    answer: { records: [{ attributes: { type: 'Lead', url: '/x' }, CreatedDate: '2027-01-09T01:00:00.000+0000' }] },
    plain: { records: [{ attributes: { type: 'Lead' }, CreatedDate: '2027-01-08T20:00:00-05:00' }] },
  },
  {
    url: 'https://acme.my.salesforce.com/services/data/v61.0/query?q=SELECT StartDateTime, IsAllDayEvent FROM Event',
    answer: { StartDateTime: '2027-01-08T00:00:00.000+0000', IsAllDayEvent: true },
    plain: { StartDateTime: '2027-01-08T00:00:00.000+0000', IsAllDayEvent: true },
  },
  {
    url: `${GITHUB}/milestones/1`,
    answer: { due_on: '2027-01-08T00:00:00Z', created_at: '2027-01-08T00:00:00Z' },
    plain: { due_on: '2027-01-08T00:00:00Z', created_at: '2027-01-07T19:00:00-05:00' },
  },
  {
    url: 'https://graph.microsoft.com/v1.0/me/messages',
    answer: { '@odata.count': 70, value: [{ webLink: 'x', body: { contentType: 'html', content: HTML } }] },
    plain: { '@odata.count': 70, value: [{ body: 'Hi\n\nConfirm\n\nConfirm: https://x.example/?a=1&b=2' }] },
  },
  {
    url: 'https://api.linear.app/graphql',
    answer: { data: { issues: { nodes: Array(50).fill({ title: 'Basket' }) } } },
    plain: {
      data: {
        issues: {
          message: 'There may be more. Ask with first, after and pageInfo { hasNextPage endCursor }.',
          nodes: Array(50).fill({ title: 'Basket' }),
        },
      },
    },
  },
  {
    url: 'https://graph.microsoft.com/v1.0/me/calendarview?$select=start,end,webLink',
    answer: {
      value: [
        { webLink: 'x', start: inUtc('00:00'), end: inUtc('14:00') },
        { isAllDay: false, start: inUtc('00:00'), end: inUtc('00:00') },
        { start: inUtc('00:00'), end: inUtc('00:00') },
      ],
    },
    plain: {
      value: [
        { webLink: 'x', start: inNewYork('04T19:00'), end: inNewYork('05T09:00') },
        { isAllDay: false, start: inNewYork('04T19:00'), end: inNewYork('04T19:00') },
        { start: inUtc('00:00'), end: inUtc('00:00') },
      ],
    },
  },
  {
    url: 'https://docs.googleapis.com/v1/documents/1',
    answer: {
      elements: [
        { textRun: { content: 'See ', textStyle: { bold: true } } },
        { textRun: { content: 'here', textStyle: { link: { url: 'https://x.example' } } } },
      ],
    },
    plain: { elements: 'See [here](https://x.example)' },
  },
  {
    url: 'https://sheets.googleapis.com/v4/spreadsheets/1/values:batchGet?ranges=Q1!A2:B',
    answer: {
      valueRanges: [{ range: "'Q1'!A2:B900", majorDimension: 'ROWS', values: [['Ann', 'Open'], [], ['Bob']] }],
    },
    plain: { valueRanges: [{ range: "'Q1'!A2:B900", valuesByRow: { 2: ['Ann', 'Open'], 3: [], 4: ['Bob'] } }] },
  },
  {
    url: 'https://graph.microsoft.com/v1.0/me/drive/items/1/workbook/worksheets/Q1/usedRange',
    answer: { address: 'Q1!B3:C4', formulas: [['Ann', 46030]], text: [['Ann', '8.1.']], values: [['Ann', 46030]] },
    plain: { range: 'Q1!B3:C4', valuesByRow: { 3: ['Ann', '8.1.'] } },
  },
  {
    url: 'https://api.monday.com/v2',
    answer: { data: { boards: [{ items_page: { cursor: null, items: Array(25).fill({ id: '1' }) } }] } },
    plain: {
      data: {
        boards: [
          {
            items_page: {
              message: 'There may be more. Ask for boards with limit and page, and for items with limit and cursor.',
              items: Array(25).fill({ id: '1' }),
            },
          },
        ],
      },
    },
  },
  {
    url: 'https://slides.googleapis.com/v1/presentations/1',
    answer: {
      masters: [{}],
      text: { textElements: [{ paragraphMarker: {} }, { textRun: { content: 'Plan\n', style: {} } }] },
    },
    plain: { text: { textElements: 'Plan\n' } },
  },
  {
    url: 'https://www.googleapis.com/drive/v3/files/1?alt=media',
    answer: { kind: 'Pod', self: null },
    plain: { kind: 'Pod', self: null },
  },
]
for (const { url, answer, plain } of answers) {
  test(`a model reads what matters of ${url}`, async () => {
    // Parsing the result again compares what a model would really get: fields set to undefined are
    // gone from the JSON, while strict equality would tell them from missing ones.
    assert.deepEqual(JSON.parse(await withReadableAnswer(url, JSON.stringify(answer))), plain)
  })
}

test('a file that a model writes as text reaches GitHub in base64', () => {
  // `sha` goes along to show that the rest of the body is left as it was.
  const write = (content: string) =>
    JSON.parse(withEncodedText(`${GITHUB}/contents/a.md`, JSON.stringify({ content, sha: 's' })))
  assert.deepEqual(write('Grüße\n'), { content: 'R3LDvMOfZQo=', sha: 's' })
  // These four letters would pass for base64 as well, yet have to be taken as text and encoded.
  assert.deepEqual(write('test'), { content: 'dGVzdA==', sha: 's' })
  // What is in base64 already must not be encoded twice. The second one has 8 × 9 − 1 = 71
  // characters, so it passes although it does not fill whole groups of four.
  for (const content of [file.content, 'R3LDvMOf'.repeat(9).slice(1)]) {
    assert.deepEqual(write(content), { content, sha: 's' })
  }
})
