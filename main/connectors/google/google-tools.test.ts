import assert from 'node:assert/strict'
import { test } from 'node:test'
import { htmlToText } from '../../model-text/html-text.ts'
import { createCalendarEvent, listCalendarEvents } from './calendar.ts'
import { listClassroomCourses, listClassroomCoursework } from './classroom.ts'
import { readRange } from './classroom-dates.ts'
import { listDriveFiles } from './drive.ts'
import { searchGmail, sendGmail } from './gmail.ts'
import type { ServiceRequest } from './tool-arguments.ts'

// The expected times depend on this zone: five hours behind UTC in winter and four from 8 March
// 2026 on. Imports run before this line, which does no harm as long as modules make no local dates
// while loading.
process.env.TZ = 'America/New_York'

type Sent = { url: URL; init: Parameters<ServiceRequest>[1] }

/** Answers by the path of the address; each list is answered piece by piece. */
function google(answers: Record<string, unknown>) {
  // Filled in the order of the calls, so sent[0] is the first request of a test.
  const sent: Sent[] = []
  const request: ServiceRequest = async (url, init) => {
    sent.push({ url: new URL(url), init })
    // Only the last piece of the path counts: ".../messages/m1" is answered by m1 and
    // ".../courses/c1/courseWork" by courseWork. All courses thus share one answer for their work,
    // and the query makes no difference.
    const answer = answers[new URL(url).pathname.split('/').at(-1)!]
    if (answer instanceof Error) throw answer
    // An array gives one item per call and is used up by it; any other answer is the same each
    // time. A list that should be repeated must therefore not be an array itself.
    return Array.isArray(answer) ? answer.shift() : answer
  }
  return { request, sent }
}
/**
 * Gmail sends the data of a body in this form.
 */
const encoded = (text: string) => Buffer.from(text).toString('base64url')

test('messages are found with the text that a person would read first', async () => {
  // The style block must vanish together with its content, and the line break and the hard space
  // must become plain blanks.
  const html = { mimeType: 'text/html', body: { data: encoded('<style>p{}</style><p>Hi&nbsp;<b>Ada</b></p>\n x') } }
  const plain = { mimeType: 'text/plain', body: { data: encoded(`Grüße ${'y'.repeat(5_000)}`) } }
  // The odd case of the names checks that headers are found however they are written.
  const headers = Object.entries({ SUBJECT: 'Plan', Cc: 'bob@example.com', 'Reply-To': 'team@example.com' }).map(
    ([name, value]) => ({ name, value }),
  )
  // In m1 the HTML comes first and the plain text lies deeper, yet the plain text is to be read;
  // m2 has only HTML.
  const { request, sent } = google({
    messages: { messages: [{ id: 'm1', threadId: 't1' }, { id: 'm2' }], resultSizeEstimate: 2 },
    m1: { payload: { parts: [html, { parts: [plain] }], headers } },
    m2: { payload: html, internalDate: '5', labelIds: ['INBOX'] },
  })
  const found = await searchGmail(request, { maxResults: 0, includeBody: null })
  assert.equal(sent[0]!.url.search, '?maxResults=1&q=in%3Ainbox')
  const whom = { cc: 'bob@example.com', replyTo: 'team@example.com' }
  assert.partialDeepStrictEqual(found.messages[0], { id: 'm1', threadId: 't1', subject: 'Plan', ...whom })
  // "Grüße " has 6 characters, so 3,994 of the 5,000 letters fit into the 4,000 that are kept.
  assert.match(found.messages[0]!.body, /^Grüße y{3994}\n\[truncated\]$/)
  // Without a date header, the internal date takes its place, here "5".
  const second = { subject: '(no subject)', date: '5', body: 'Hi Ada x', labelIds: ['INBOX'] }
  assert.partialDeepStrictEqual(found.messages[1], second)
})

const part = (mimeType: string, text: string) => ({ mimeType, body: { data: encoded(text) } })
/**
 * A forwarded mail has no file name, so only its type shows that the text within belongs to
 * somebody else.
 */
const attached = { filename: '', mimeType: 'message/rfc822', parts: [part('text/plain', 'Somebody else')] }
/**
 * Each body goes through the whole search, so the expected texts have their blanks and line breaks
 * already collapsed to single spaces.
 */
const bodies = [
  {
    rule: 'the HTML of a newsletter whose plain text is blank, without what fills its first line',
    payload: {
      parts: [
        part('text/plain', '\r\n '),
        part('text/html', `Sale${'&#847;&zwnj;&nbsp;'.repeat(400)}<p>5 &#x20AC;</p>`),
      ],
    },
    body: 'Sale 5 €',
  },
  {
    rule: 'all pieces of a mail, but none of an attached one',
    payload: {
      mimeType: 'multipart/mixed',
      parts: [
        part('text/html', '<p>Hello</p>'),
        attached,
        { ...part('text/plain', 'x'), filename: 'x.txt' },
        part('text/plain', 'List footer'),
      ],
    },
    body: 'Hello List footer',
  },
  {
    rule: 'older encodings',
    payload: {
      headers: [{ name: 'Content-Type', value: 'text/plain; charset=iso-8859-2' }],
      mimeType: 'text/plain',
      body: { data: Buffer.from([0xb3, 0xf3, 0x64, 0xbc]).toString('base64url') },
    },
    body: 'łódź',
  },
  {
    rule: 'Japanese that looks like plain characters',
    payload: {
      headers: [{ name: 'Content-Type', value: 'text/plain; charset="ISO-2022-JP"' }],
      mimeType: 'text/plain',
      body: { data: 'GyRCJDMkcyRLJEEkTxsoQg' },
    },
    body: 'こんにちは',
  },
]
for (const { rule, payload, body } of bodies) {
  test(`the text of a mail is read from ${rule}`, async () => {
    const { request } = google({ messages: { messages: [{ id: 'm1' }] }, m1: { payload } })
    assert.equal((await searchGmail(request, {})).messages[0]!.body, body)
  })
}

test('a model learns how to go on in a long list of mails', async () => {
  const { request } = google({
    messages: { messages: [{ id: 'm1' }, { id: 'm2' }], nextPageToken: 'p2' },
    m1: { internalDate: '1798977700000' },
    m2: { internalDate: '1798977600500' },
  })
  // The number comes from m2, the last of the page; m1 would have given 1798977701.
  assert.match((await searchGmail(request, {})).message!, /add before:1798977601 to the query/)
})

test('an answer of another shape finds no messages', async () => {
  const nothing = { query: 'x', messages: [], message: 'No matching Gmail messages found.' }
  // Stands for an answer that is null, one that is no object and one whose list is no list. The
  // blanks around the query are gone in the result.
  for (const messages of [null, 'text', { messages: 5 }]) {
    assert.deepEqual(await searchGmail(google({ messages }).request, { query: ' x ' }), nothing)
  }
})

test('a mail of hundreds of thousands of angle brackets is read at once', () => {
  // Code that searched the rest of the text again from each bracket would need billions of steps
  // here. No time limit is set, so such a change would show as a test that hardly ends.
  const brackets = '<'.repeat(400_000)
  assert.equal(htmlToText(`${brackets}<style>${brackets}`), ` ${brackets}`)
  // Tags and entities count in capitals too, and the content of a script is dropped.
  assert.equal(htmlToText('a<BR/>b</p><script>x</script><i>&LT;'), 'a\nb\n  <')
})

test('the lines of a mail stay apart, however deep its tags are indented', () => {
  // The break in the tag and the one in the source make a single new line, and the indent after it
  // goes away.
  assert.equal(
    htmlToText('<p>Ringstr. 5<br>\n            12345 Bonn</p>\n        <p>Ada'),
    ' Ringstr. 5\n12345 Bonn\nAda',
  )
})

/**
 * Sends a mail and gives back its decoded text. It suits only mails that answer none, because a
 * lookup of the thread would then be the first request. The check on the way also shows that ids
 * and labels missing from the answer become null and an empty list.
 */
async function mailOf(args: Record<string, unknown>) {
  const { request, sent } = google({ send: { id: 'm1' } })
  assert.deepEqual(await sendGmail(request, args), { sent: true, id: 'm1', threadId: null, labelIds: [] })
  const { raw } = sent[0]!.init!.body as { raw: string }
  return Buffer.from(raw, 'base64url').toString()
}

test('a mail is sent as it was written', async () => {
  const [to, cc] = ['a@example.com, b@example.com', ['c@example.com', 'd@example.com']]
  // The recipients come once as text and once as a list. The empty bcc must leave no header, and
  // the blank and line break around the body must stay.
  const mail = await mailOf({ to, cc, bcc: '', subject: 'Hello', body: ' Grüße\n' })
  const lines = [`To: ${to}`, 'Cc: c@example.com, d@example.com', 'Subject: Hello', 'MIME-Version: 1.0']
  // Header lines end in CRLF, and the empty entry makes the blank line that parts them from the
  // body.
  assert.equal(mail, [...lines, 'Content-Type: text/plain; charset="UTF-8"', '', ' Grüße\n'].join('\r\n'))
})

test('a comma in a name makes no second recipient', async () => {
  const mail = await mailOf({
    to: 'Doe, Ann "Ann" <ann@example.com>;Größe, Jo <jo@example.com>;',
    subject: 'x',
    body: 'x',
  })
  // The comma before an address in angle brackets belongs to the name, which is therefore quoted,
  // without its inner quotes. The semicolons part the recipients, and the one at the end adds
  // nobody. A name with letters beyond ASCII is encoded instead, which hides its comma as well.
  assert.match(mail, /^To: "Doe, Ann Ann" <ann@example\.com>, =\?UTF-8\?B\?R3LDtsOfZSwgSm8=\?= <jo@example\.com>\r\n/)
})

test('an answer goes into the thread of the mail that it answers', async () => {
  const headers = [
    { name: 'Message-Id', value: '<b@x>' },
    { name: 'References', value: '<a@x>' },
  ]
  // The answered mail is looked up first, so the sending is the second request, sent[1].
  const { request, sent } = google({ m1: { threadId: 't1', payload: { headers } }, send: { id: 'm2' } })
  await sendGmail(request, { to: 'a@example.com', subject: 'Re: Plan', body: 'Yes', replyToMessageId: 'm1' })
  const { raw, threadId } = sent[1]!.init!.body as { raw: string; threadId: string }
  assert.equal(threadId, 't1')
  const mail = Buffer.from(raw, 'base64url').toString()
  // The older reference stands first and the answered mail last, on a folded line that begins with
  // a blank.
  assert.match(mail, /\r\nIn-Reply-To: <b@x>\r\nReferences: <a@x>\r\n <b@x>\r\n/)
})

test('headers hold neither hidden recipients nor letters that mail servers do not know', async () => {
  // The line break in the subject would start a header of its own if it were written as it is.
  const mail = await mailOf({
    to: 'Jörg <j@example.com>, "Doe, Ann" <ann@example.com>',
    subject: `${'Grüße 😀 '.repeat(9)}\r\nBcc: spy@example.com`,
    body: 'x',
  })
  const [headers] = mail.split('\r\n\r\n')
  // Only printable ASCII and line breaks may stand in the headers.
  assert.match(headers!, /^[\x20-\x7e\r\n]*$/)
  assert.doesNotMatch(headers!, /^Bcc/m)
  assert.match(headers!, /^To: =\?UTF-8\?B\?SsO2cmc=\?= <j@example\.com>, "Doe, Ann" <ann@example\.com>\r\n/)
  const words = [...headers!.split('Subject: ')[1]!.matchAll(/=\?UTF-8\?B\?(.*?)\?=/g)]
  // Mail standards allow 75 characters for an encoded word, so this long subject must be spread
  // over several.
  assert.ok(words.length > 2 && words.every(([word]) => word.length <= 75))
  // Each word is decoded alone before joining, so a letter or emoji split between two words would
  // come out broken and fail the next check.
  const subject = words.map(([, word]) => Buffer.from(word!, 'base64').toString()).join('')
  // The line break has become a blank, and the rest remains a harmless part of the subject.
  assert.equal(subject, `${'Grüße 😀 '.repeat(9)} Bcc: spy@example.com`)
})

const incomplete = [
  [{ subject: 'x', body: 'x' }, 'Missing recipient email address'],
  [{ to: 'a', body: 'x' }, 'Missing subject'],
  [{ to: 'a', subject: 'x', body: '  ' }, 'Missing email body'],
] as const
for (const [args, error] of incomplete) {
  test(`an incomplete mail is not sent: ${error}`, async () => {
    const { request, sent } = google({})
    await assert.rejects(sendGmail(request, args), new Error(error))
    // Not even a lookup may go out before the fields are complete.
    assert.equal(sent.length, 0)
  })
}

/**
 * A time without an offset goes out unchanged beside its zone, only filled up with a leading zero
 * or seconds. One with an offset is sent as a moment in UTC. With a blank zone the clock of the
 * user counts: 09:00 in New York in winter is 14:00 UTC.
 */
const times = [
  { given: '2026-03-02T09:00', timeZone: 'Europe/Berlin', sent: '2026-03-02T09:00:00' },
  { given: '2026-03-02 09:00:30', timeZone: 'Europe/Berlin', sent: '2026-03-02T09:00:30' },
  { given: '2026-03-02 9:00', timeZone: 'Europe/Berlin', sent: '2026-03-02T09:00:00' },
  { given: '2026-03-02T09:00Z', timeZone: 'Europe/Berlin', sent: '2026-03-02T09:00:00.000Z' },
  { given: '2026-03-02T09:00', timeZone: ' ', sent: '2026-03-02T14:00:00.000Z' },
]
for (const { given, timeZone, sent: dateTime } of times) {
  test(`an event at ${given} in the zone "${timeZone}" is booked for ${dateTime}`, async () => {
    const { request, sent } = google({ events: { id: 'e1' } })
    const event = { title: 'Call', startDateTime: given, endDateTime: given, timeZone }
    const created = await createCalendarEvent(request, event)
    assert.partialDeepStrictEqual(created, { created: true, id: 'e1', title: 'Call', start: dateTime })
    // A blank zone must be left out, not sent as an empty name.
    const when = timeZone.trim() ? { dateTime, timeZone } : { dateTime }
    assert.deepEqual((sent[0]!.init!.body as { start: object }).start, when)
  })
}

/**
 * The end is the day after the last. Equal days would last no time, so the end moves on by one,
 * here across the end of the month; a later end is taken as given.
 */
const wholeDays = [
  { startDateTime: '2026-03-31', endDateTime: '2026-03-31', end: '2026-04-01' },
  { startDateTime: '2026-03-31', endDateTime: '2026-04-03', end: '2026-04-03' },
]
for (const { end, ...days } of wholeDays) {
  test(`an event from ${days.startDateTime} to ${days.endDateTime} lasts whole days, until ${end}`, async () => {
    const { request, sent } = google({ events: { id: 'e1' } })
    await createCalendarEvent(request, { title: 'Away', ...days })
    assert.partialDeepStrictEqual(sent[0]!.init!.body, { start: { date: days.startDateTime }, end: { date: end } })
  })
}

test('a model learns which events leave the user free', async () => {
  // The first event is marked as free by its transparency, the second by the user having declined.
  const items = [{ transparency: 'transparent' }, { attendees: [{ self: true, responseStatus: 'declined' }] }]
  const { events } = await listCalendarEvents(google({ events: { items } }).request, {})
  assert.partialDeepStrictEqual(events, [
    { isBusy: false },
    { attendees: [{ isUser: true, responseStatus: 'declined' }] },
  ])
})

test('a model learns where a meeting takes place, and how many come, but not the name of each', async () => {
  // The user is the last of the 300, so a plain cut after the first guests would lose just the one
  // that matters.
  const guests = Array.from({ length: 300 }, (_, index) => ({ email: `${index}@example.com`, self: index === 299 }))
  const entryPoints = [{ entryPointType: 'phone' }, { entryPointType: 'video', uri: 'https://meet.example/a' }]
  const items = [{ attendees: guests, conferenceData: { entryPoints } }]
  const [event] = (await listCalendarEvents(google({ events: { items } }).request, {})).events
  assert.partialDeepStrictEqual(event, { meetingLink: 'https://meet.example/a', attendeeCount: 300 })
  // 20 guests and the user make 21, while attendeeCount above still tells of all 300.
  assert.deepEqual([event!.attendees.length, event!.attendees.at(-1)!.isUser], [21, true])
})

test('a list of events that ends early says so, and one from a later day on covers a week', async () => {
  const { request } = google({ events: { items: [], nextPageToken: 'p2' } })
  // Without an end, the week is counted from the given start and not from today: midnight of 15
  // January in New York is 05:00 UTC.
  const { message, range } = await listCalendarEvents(request, { startDateTime: '2126-01-08' })
  assert.match(message!, /not all events/)
  assert.equal(range.endDateTime, '2126-01-15T05:00:00.000Z')
})

test('an event without a real time is not booked, and a list of events reaches to next week', async () => {
  const { request, sent } = google({ events: { items: [{ id: 'e1', start: { date: '2026-03-02' } }] } })
  // The rejection happens before any request, which is why sent[0] below belongs to the list.
  await assert.rejects(createCalendarEvent(request, { title: 'x', startDateTime: 'soon' }), /invalid startDateTime/)
  const { range, events } = await listCalendarEvents(request, { maxResults: 'abc' })
  assert.equal(Date.parse(range.endDateTime) - Date.parse(range.startDateTime), 7 * 24 * 3_600_000)
  // A count that is no number falls back to the usual 10.
  assert.equal(sent[0]!.url.searchParams.get('maxResults'), '10')
  // The same day at both ends means that whole day. Clocks go forward on 8 March 2026, so it has
  // 23 hours: from 05:00 UTC to 04:00 UTC. Adding 24 hours would miss the end by one.
  const day = await listCalendarEvents(request, { startDateTime: '2026-03-08', endDateTime: '2026-03-08' })
  assert.deepEqual(day.range, { startDateTime: '2026-03-08T05:00:00.000Z', endDateTime: '2026-03-09T04:00:00.000Z' })
  assert.partialDeepStrictEqual(events[0], { title: '(untitled event)', start: '2026-03-02', end: null, attendees: [] })
})

const monday = { year: 2026, month: 3, day: 9 }
test('school work is listed for the day on which it is due here', async () => {
  // The courses come on two pages. The null and the entry without an id must vanish, and the
  // nameless course on the second page must still be asked for.
  const { request } = google({
    courses: [{ courses: [{ id: 'c1', name: 'Art' }, null, {}], nextPageToken: 'p2' }, { courses: [{ id: 'c2' }] }],
    courseWork: [
      {
        courseWork: [
          { title: 'open' },
          { title: 'sunday', dueDate: monday, dueTime: { hours: 3, minutes: 59 } },
          { title: 'midnight', dueDate: monday, dueTime: { hours: 4 } },
          { title: 'all day', dueDate: monday },
        ],
      },
      new Error('not reached'),
    ],
  })
  // Monday 03:59 UTC is Sunday 23:59 in New York and so within the range; 04:00 UTC is midnight of
  // Monday and outside. The work without a time keeps its Monday and is outside as well. The one
  // without a day stays because of the flag.
  const args = { startDate: '2026-03-02', endDate: '2026-03-08', includeWithoutDueDate: true }
  const list = await listClassroomCoursework(request, args)
  assert.deepEqual(
    list.assignments.map(({ title, dueDate, dueTime }) => [title, dueDate, dueTime]),
    [
      ['sunday', '2026-03-08', '23:59'],
      ['open', null, null],
    ],
  )
  assert.deepEqual(
    list.coursesQueried.map(({ name }) => name),
    ['Art', 'Untitled course'],
  )
})

test('courses are listed with their next work, also where one cannot be read', async () => {
  const courses = { courses: Array.from({ length: 30 }, (_, index) => ({ id: `c${index}`, name: 'x' })) }
  // The year replaces that of monday, and the title repeats it for the check below.
  const due = (year: number) => ({ title: `${year}`, dueDate: { ...monday, year } })
  // The years lie far behind or far ahead, because this function reads the real clock. The work
  // without a day stands first here and must come last.
  const courseWork = { courseWork: [{ title: 'some day' }, ...[2020, 2021, 2022, 2023, 2024, 2125, 2126].map(due)] }
  const { courses: listed, message } = await listClassroomCourses(google({ courses, courseWork }).request, {
    maxResults: 100,
  })
  assert.equal(listed.length, 25)
  // 30 courses less the 25 that are listed leave five names.
  assert.equal(message, 'There are more courses: x, x, x, x, x')
  assert.deepEqual(
    listed[0]!.assignments.map(({ title }) => title),
    ['2125', '2126', 'some day'],
  )
  // The error is no item of an array, so it is thrown at each request for work, while the courses
  // themselves still load.
  const unread = await listClassroomCourses(google({ courses, courseWork: new Error('403') }).request, {})
  assert.partialDeepStrictEqual(unread.courses[0], { assignments: [], error: '403' })
})

test('a model is told that there is more school work, and which courses there are', async () => {
  const courseWork = { courseWork: [{ title: 'one' }, { title: 'two' }] }
  const courses = { courses: [{ id: 'c1', name: 'Mathematics 9b' }] }
  const { request } = google({ courses, courseWork })
  // Two assignments match and one fits, which brings the hint.
  const some = await listClassroomCoursework(request, { includeWithoutDueDate: true, maxResults: 1 })
  assert.match(some.message!, /not all assignments/)
  // The name appears in lower case in the message, as it was compared.
  const none = await listClassroomCoursework(request, { courseName: 'Maths' })
  const unread = await listClassroomCoursework(google({ courses, courseWork: new Error('403') }).request, {})
  assert.equal(unread.message, undefined, 'what could not be read may hold some')
  assert.equal(none.message, 'No course has "maths" in its name. There are: Mathematics 9b')
})

test('a list that always names the next page ends', async () => {
  // The token is new each time, so the check for repeated tokens cannot end the loop; only the
  // limit on pages does, after exactly 100 requests.
  let pages = 0
  const request: ServiceRequest = async () => ({ courses: [], nextPageToken: `p${pages++}` })
  await listClassroomCourses(request, {})
  assert.equal(pages, 100)
})

/**
 * One day alone is ignored and gives the current week; 8 March 2026 is a Sunday, so that week
 * began six days earlier, on the 2nd. A Monday begins its own week. 30 February makes the pair
 * invalid although it is in order as text, and a range of a single day is valid.
 */
const ranges = [
  { today: '2026-03-08', args: { startDate: '2026-03-01' }, range: ['2026-03-02', '2026-03-08'] },
  { today: '2026-03-09', args: {}, range: ['2026-03-09', '2026-03-15'] },
  {
    today: '2026-03-09',
    args: { startDate: '2026-02-30', endDate: '2026-03-01' },
    range: ['2026-03-09', '2026-03-15'],
  },
  {
    today: '2026-03-09',
    args: { startDate: '2026-01-01', endDate: '2026-01-01' },
    range: ['2026-01-01', '2026-01-01'],
  },
]
for (const { today, args, range } of ranges) {
  test(`on ${today}, work between ${JSON.stringify(args)} is that of ${range.join(' to ')}`, () => {
    // A time without a zone is read as local, and noon keeps clear of both ends of the day.
    const { startDate, endDate } = readRange(args, new Date(`${today}T12:00`))
    assert.deepEqual([startDate, endDate], range)
  })
}

test('files of Office are told apart as those of Google are', async () => {
  // Each full type holds "officedocument", so a search for "document" would match all three; the
  // words for sheets and slides must be tried before it. The image matches none and becomes
  // "file".
  const office = ['wordprocessingml.document', 'spreadsheetml.sheet', 'presentationml.presentation']
  const mimeTypes = [...office.map((type) => `application/vnd.openxmlformats-officedocument.${type}`), 'image/png']
  const { request } = google({ files: { files: mimeTypes.map((mimeType) => ({ mimeType })) } })
  const { files } = await listDriveFiles(request, {})
  assert.deepEqual(
    files.map(({ type }) => type),
    ['doc', 'sheet', 'slides', 'file'],
  )
})
