/*
 * Times two reads of a channel store: the newest page of a channel, and the last message time of
 * every channel. Both work on one database in a temporary folder, which fills up as they go, so
 * the order of the steps matters. Channels are made through the store, but their messages are
 * inserted by a single statement, which keeps the set-up of hundreds of thousands of rows short.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { reportRules } from '../main/agents/report-rules.ts'
import { ChannelStore, createChannelDatabase } from '../main/channels/index.ts'
import type { DatabaseFile } from '../main/database-file.ts'
import type { AuthorKind } from '../window-bridge/channels.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 30
const PAGE = { newestFirst: true, limit: 50 }
const OTHER_CHANNELS = 20

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const file = createChannelDatabase({ locate: () => join(folder, 'channels.db'), log: console.error })
  const ignored = { onMembershipChanged() {}, onChannelCreated() {}, onChannelUpdated() {}, onChannelDeleted() {} }
  const store = new ChannelStore({ file, ...ignored, getPublicRules: () => reportRules(), now: Date.now })
  // A message id is the channel's name followed by a number, so names and counts must not run into
  // each other. Channels "1" and "11" get along with 10 messages each, but with 11 both would hold
  // an id "111".
  const createChannel = (name: string, messages: number, authorKind: AuthorKind) => {
    const { id } = store.createChannel({ name, createdBy: 'user' })
    // The recursion starts with 1 before it compares, so even a count of 0 inserts one message.
    // The number is also the time, which makes the highest number the newest message.
    const insert = file.open().prepare(`
      WITH RECURSIVE numbers(number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < ?)
      INSERT INTO channel_messages (id, channel_id, author_kind, author_id, body, created_at)
      SELECT ? || number, ?, ?, 'ada', 'Message ' || number || ?, number FROM numbers`)
    // The values follow the order of the question marks: count, id prefix, channel, author kind,
    // end of the body. That end adds 160 characters to each message.
    insert.run(messages, name, id, authorKind, ' some more words'.repeat(10))
    return id
  }
  try {
    return [...(await measurePages(file, store, createChannel)), ...(await measureLastTimes(store, createChannel))]
  } finally {
    // The database is closed before its folder is removed.
    file.close()
    rmSync(folder, { recursive: true })
  }
}

type CreateChannel = (name: string, messages: number, authorKind: AuthorKind) => string

async function measurePages(file: DatabaseFile, store: ChannelStore, create: CreateChannel): Promise<Figure[]> {
  const [long, short] = [create('long', 100_000, 'user'), create('short', 100, 'user')]
  // Asks for 50 rows like PAGE, and the two limits must stay equal for the comparison to hold. It
  // is prepared once, so the rounds time only its execution.
  const query = file
    .open()
    .prepare('SELECT * FROM channel_messages WHERE channel_id = ? ORDER BY created_at DESC LIMIT 50')
  // The long channel is timed once and used in both figures, against the bare query and against a
  // short channel.
  const [ofLong, ofShort, bare] = await timeInTurns(
    ROUNDS,
    () => store.listMessages(long, PAGE),
    () => store.listMessages(short, PAGE),
    () => query.all(long),
  )
  return [
    {
      figure: 'the newest 50 of 100000 messages in a channel',
      measured: ofLong!,
      yardstick: 'the bare query',
      yardstickMeasured: bare!,
    },
    {
      figure: 'opening a channel of 100000 messages',
      measured: ofLong!,
      yardstick: 'one of 100',
      yardstickMeasured: ofShort!,
    },
  ]
}

async function measureLastTimes(store: ChannelStore, create: CreateChannel): Promise<Figure[]> {
  for (let index = 0; index < OTHER_CHANNELS; index++) create(`${index}`, 10, 'agent')
  // Has to be timed before the busy channel exists. Both states are of the same store, so they
  // cannot take turns in one call as elsewhere.
  const small = await timeInTurns(ROUNDS, () => store.listChannelLastMessageTimestamps())
  create('busy', 200_000, 'agent')
  const [measured] = await timeInTurns(ROUNDS, () => store.listChannelLastMessageTimestamps())
  return [
    {
      figure: 'when each channel had its last message, one with 200000',
      measured: measured!,
      yardstick: 'without that one',
      yardstickMeasured: small[0]!,
    },
  ]
}
