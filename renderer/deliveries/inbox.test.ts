/*
 * Runs the inbox store against a fake bridge, and checks the helpers for threads, headings and
 * times beside it. `openInbox` builds the store with its neighbours, starts following and waits
 * for the first answers. It returns what a test needs from outside: the ids shown, the calls the
 * bridge received, and `tell` to report an event. A new `localStorage` in memory is put in place
 * before each test, so nothing stored carries over.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { create } from 'zustand'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { DepartmentStore } from '../org/department-store.ts'
import { createNavigationStore } from '../state/navigation-store.ts'
import { createInbox, findDeletable } from './inbox.ts'
import { groupIntoThreads, type InboxMode, splitHeading, stripThreadPrefix } from './threads/delivery-threads.ts'
import { formatDeliveryTimestamp } from './threads/delivery-times.ts'

const NOW = 1_000
/**
 * `setImmediate` fires after the waiting promise callbacks, so one such wait lets a chain of
 * requests already answered run to its end.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve))
/**
 * The id is the time as well, so a higher id means a newer delivery. Fields not given are really
 * missing at run time; the cast only hides this from the compiler.
 */
const record = (id: string, fields: Partial<DeliveryRecord> = {}) =>
  ({ id, agentId: 'ann', timestamp: Number(id), read: false, sender: 'agent', ...fields }) as DeliveryRecord

let stored: Map<string, string>
beforeEach(() => {
  stored = new Map()
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  }
  // `configurable` allows the next test to define it again; without it the second definition would
  // throw.
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true })
})

/** The page as its main process sees it: it holds `deliveries`, and answers each request unless `answers` says otherwise. */
async function openInbox(deliveries: DeliveryRecord[], answers: object = {}, mode: InboxMode = 'inbox') {
  const calls: [string, ...unknown[]][] = []
  // Does nothing until the store subscribes through `onAgentActivity`; from then on it is the
  // store's own callback.
  let tell = (_event: AgentActivityEvent) => {}
  const main = {
    listDeliveries: async () => deliveries,
    listSubscriptions: async () => [],
    deleteDelivery: async () => true,
    onAgentActivity: (callback: typeof tell) => {
      tell = callback
      return () => {}
    },
    onDeliveryReadStateChanged: () => () => {},
    ...answers,
  } as Record<string, (...args: unknown[]) => unknown>
  // Whatever name is asked for, the answer is a function that notes the call and then looks in
  // `main`. Names missing there resolve to undefined, so a test need not list the methods it does
  // not care about.
  const bridge = new Proxy({} as never, {
    get:
      (_, name: string) =>
      (...args: unknown[]) => {
        calls.push([name, ...args])
        return main[name] ? main[name](...args) : Promise.resolve()
      },
  })
  Object.assign(globalThis, { tarvio: bridge })
  const departments = create(() => ({ activeOrgId: 'default-org' })) as unknown as DepartmentStore
  const navigation = createNavigationStore(departments)
  const inbox = createInbox({ bridge, navigation, departments, now: () => NOW }, mode)
  // Follows as the page does. A test that holds its answers back gets the store with its first
  // list still outstanding.
  const end = inbox.getState().follow()
  await settled()
  // One string for each thread, with its members' ids joined by commas: `['1']` is one thread with
  // one delivery.
  const shown = () => inbox.getState().threads.map(({ members }) => members.map(({ id }) => id).join())
  const callsOf = (wanted: string) => calls.filter(([name]) => name === wanted).map(([, ...args]) => args)
  return { inbox, navigation, departments, shown, callsOf, end, tell: (type: string) => tell({ type } as never) }
}

test('deliveries stand in threads, the newest first, also those of old and damaged files', async () => {
  // 5 and 1 share the thread `1`, and since 5 is read, one is unread. A number is no usable thread
  // id, so 4 falls back to its own id and stands alone.
  const threads = groupIntoThreads([
    record('5', { threadId: '1', read: true }),
    record('4', { threadId: 7 as never, timestamp: 4 }),
    record('1', { threadId: '1' }),
  ])
  const told = threads.map(({ threadId, latest, unreadCount }) => [threadId, latest.id, unreadCount])
  assert.deepEqual(told, [
    ['1', '5', 1],
    ['4', '4', 1],
  ])
  // Only 1 remains: the user wrote 6, dismissed 3, and 2 belongs to another org. A record without
  // `orgId` is listed under `default-org`.
  const { inbox, shown } = await openInbox([
    record('6', { sender: 'user', threadId: '6' }),
    record('3', { userDismissed: true }),
    record('2', { orgId: 'other' }),
    record('1'),
  ])
  assert.deepEqual(shown(), ['1'])
  // The record had none of these fields: the agent's id takes the place of the name, and the texts
  // become empty strings.
  assert.partialDeepStrictEqual(inbox.getState().threads[0]!.latest, { agentName: 'ann', title: '', content: '' })
})

/**
 * A title repeated as the first line is cut from the text. A title that is the whole content, or
 * the first row of a table, gives no heading, as it would be said twice or the table torn apart. A
 * title not found in the content stands above it.
 */
const headings: [content: string, title: string, heading: string, text: string][] = [
  ['Sales\n\nTwelve', 'Sales', 'Sales', 'Twelve'],
  ['Twelve were sold', 'Twelve were sold', '', 'Twelve were sold'],
  ['| Shop | Share |\n|---|---|', '| Shop | Share |', '', '| Shop | Share |\n|---|---|'],
  ['Twelve', 'Sales', 'Sales', 'Twelve'],
]
for (const [content, title, heading, text] of headings) {
  test(`"${content.split('\n')[0]}" ${heading ? `stands under "${heading}"` : 'needs no heading'} in a thread`, () => {
    assert.deepEqual(splitHeading(record('1', { content, title })), { heading, text })
  })
}

test('titles and times are as short as they are clear', () => {
  // Stacked prefixes in upper and lower case, the heading mark and the bold marks all go before
  // the one wanted prefix is put in front.
  assert.equal(stripThreadPrefix('# RE: Fwd:fw:  **Sales**', 'reply'), 'Re: Sales')
  assert.equal(stripThreadPrefix('', 'forward'), 'Fwd: ')
  // Months count from 0, so this is June 9. The same day gives a time, the same year a day, and an
  // earlier year the full date.
  const now = new Date(2027, 5, 9, 18)
  const times = [new Date(2027, 5, 9, 8, 5), new Date(2027, 0, 2), new Date(2026, 11, 31)].map(Number)
  // 1e30 is beyond the 8.64e15 milliseconds a `Date` can hold and gives an empty text. Blanks are
  // made alike because the formatted time may have a narrow no-break space before AM.
  assert.deepEqual(
    [...times, 1e30].map((time) => formatDeliveryTimestamp(time, now).replace(/\s/g, ' ')),
    ['8:05 AM', 'Jan 2', 'Dec 31, 2026', ''],
  )
  const timeZone = process.env.TZ
  // Times were formatted above in the former zone, so a formatter kept from then would fail here.
  // Kolkata is 5:30 ahead of UTC, which makes 8:00 into 1:30 PM.
  process.env.TZ = 'Asia/Kolkata' // while the page is open, the user has gone there
  const text = formatDeliveryTimestamp(Date.UTC(2027, 5, 9, 8), new Date(Date.UTC(2027, 5, 9, 9)))
  // Put back before the assertion, so a failure does not change the zone for later tests.
  // Assigning undefined would store the text `undefined`, hence the `delete`.
  if (timeZone === undefined) delete process.env.TZ
  else process.env.TZ = timeZone
  assert.equal(text.replace(/\s/g, ' '), '1:30 PM')
})

test('deleting what is selected leaves what the list does not show', async () => {
  const results = ['1', '2', '3'].map((id) => record(id))
  const sent = [record('9', { sender: 'user' }), record('8', { sender: 'user' })]
  const { inbox, callsOf, shown } = await openInbox([...sent, ...results], {}, 'sent')
  // Takes all five loaded deliveries, though Sent lists two. Deletion must go by `findDeletable`,
  // or the three results would vanish without the user having seen them selected.
  inbox.getState().toggleSelectAll()
  assert.equal(inbox.getState().selection.size, 5)
  assert.equal(findDeletable(inbox.getState()).length, 2)
  inbox.getState().askToDeleteSelected()
  await inbox.getState().deleteAsked()
  assert.deepEqual(callsOf('deleteDelivery'), [['9'], ['8']])
  assert.deepEqual([shown(), inbox.getState().selection.size], [[], 0])
})

test('a delivery that the main process did not delete is still listed', async () => {
  const deliveries = [record('2'), record('1')]
  const { inbox, shown } = await openInbox(deliveries, {
    // A `false` is an answer and not a rejection, so the store has to look at the value. 2 stands
    // first in the array, so `shift` removes just that one and a later listing still holds 1.
    deleteDelivery: async (id: string) => {
      if (id === '1') return false
      deliveries.shift()
      return true
    },
  })
  inbox.getState().toggleSelectAll()
  inbox.getState().askToDeleteSelected()
  await inbox.getState().deleteAsked()
  assert.deepEqual(shown(), ['1'])
})

test('an answer for an earlier tab is dropped, and news during a reload cost one more', async () => {
  // Each request waits until the test answers it, so answers can come in another order than the
  // requests.
  const answers: { archived: boolean; give: (deliveries: DeliveryRecord[]) => void }[] = []
  const { inbox, shown, tell } = await openInbox([], {
    listDeliveries: ({ archived }: { archived: boolean }) =>
      new Promise((give) => answers.push({ archived, give: give as never })),
  })
  inbox.getState().setMode('history')
  // `answers[0]` belongs to the inbox as it opened, `answers[1]` to the archive. The newer one is
  // answered first, and the late `1` must not replace its `2`.
  answers[1]!.give([record('2')])
  await settled()
  answers[0]!.give([record('1')])
  await settled()
  assert.deepEqual(shown(), ['2'])

  inbox.getState().setMode('inbox')
  // All four events come while `answers[2]` is outstanding. They add up to one further reload,
  // which makes four requests in all and not one more for each delivery.
  for (const type of ['delivery', 'delivery', 'error', 'delivery']) tell(type)
  answers[2]!.give([record('3')])
  await settled()
  assert.equal(answers.length, 4)
  answers[3]!.give([record('4'), record('3')])
  await settled()
  assert.deepEqual(shown(), ['4', '3'])
})

test('another page finds a delivery under whatever the inbox shows, and far down', async () => {
  // The ids run from 100 down to 21, so 28 is the 73rd and is drawn only once enough threads are
  // shown.
  const many = Array.from({ length: 80 }, (_, index) => record(`${100 - index}`))
  const { inbox, navigation, departments, callsOf, end } = await openInbox(many, {
    // Under an agent filter the list is empty, so 28 can be found only after the filter has been
    // dropped.
    listDeliveries: async ({ agentId }: { agentId?: string }) => (agentId ? [] : many),
  })
  inbox.getState().setMode('sent')
  navigation.getState().setDeliveryAgentFilter({ agentId: 'bob', agentName: 'Bob' })
  // Both the Sent tab and Bob's filter hide 28 at this point; the request has to undo both and
  // then clear itself.
  navigation.getState().setPendingDeliveryFocusId('28')
  await settled()
  await settled()
  await settled()
  assert.partialDeepStrictEqual(inbox.getState(), { mode: 'inbox', openThreadId: '28', shownCount: 100 })
  assert.partialDeepStrictEqual(navigation.getState(), { deliveryAgentFilter: null, pendingDeliveryFocusId: null })
  // Marked as read once, although the list was loaded several times on the way.
  assert.deepEqual(callsOf('markDeliveryRead'), [['28']])
  // An unknown id must be cleared too, and at once, as there is no wait before the assertion.
  // Otherwise the request would stay open.
  navigation.getState().setPendingDeliveryFocusId('gone')
  assert.equal(navigation.getState().pendingDeliveryFocusId, null)
  navigation.getState().setDeliveryAgentFilter({ agentId: 'bob', agentName: 'Bob' })
  // The inbox no longer follows from here, yet another org must still clear the filter, so this
  // cannot depend on an open inbox.
  end() // the user may be on any page
  departments.setState({ activeOrgId: 'another' })
  assert.equal(navigation.getState().deliveryAgentFilter, null)
})
