/*
 * Runs the channel store on real stores that every test creates afresh through
 * `createChannelStores`, so no test depends on another. It covers protected channels, membership
 * news, organisations, deep threads, paging, the filter on agents' words and recovery from a
 * damaged file. The fixture also hands out the list of membership news, the clock and the file,
 * which tests read or alter to bring about cases that plain calls would not reach.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Channel, ChannelSeedKind } from '../../window-bridge/channels.ts'
import { damageDatabase } from '../database-fixture.ts'
import { createChannelStores } from './channel-fixture.ts'
import type { ChannelStore } from './channel-store.ts'

/**
 * Each row becomes a test of its own. A row without `refused` passes as soon as its change does
 * not throw; what the change did is not looked at.
 */
const chart: {
  rule: string
  of: ChannelSeedKind
  change: (store: ChannelStore, id: string) => void
  refused?: string
}[] = [
  { rule: 'a main channel stays', of: 'main', change: (store, id) => store.deleteChannel(id), refused: 'delete-main' },
  { rule: 'a main channel goes by force', of: 'main', change: (store, id) => store.deleteChannel(id, { force: true }) },
  {
    rule: 'nobody is removed from a main channel',
    of: 'main',
    change: (store, id) => store.removeChannelMember(id, 'ada'),
    refused: 'remove-from-main',
  },
  { rule: 'a deleted agent leaves it', of: 'main', change: (store) => store.removeAgentFromAllChannels('ada') },
  {
    rule: 'a division channel keeps its name',
    of: 'division',
    change: (store, id) => store.updateChannel(id, { name: 'Other' }),
    refused: 'rename-division',
  },
  {
    rule: 'its topic may change',
    of: 'division',
    // The name is passed along but equals the stored 'Seeded', and the store refuses only a name
    // that differs. It therefore has to match the name in `seeded` below.
    change: (store, id) => store.updateChannel(id, { name: 'Seeded', topic: 'Tulips' }),
  },
  { rule: 'a division channel may go', of: 'division', change: (store, id) => store.deleteChannel(id) },
]

for (const { rule, of, change, refused } of chart) {
  test(`of the organisation chart: ${rule}`, (t) => {
    const { channelStore } = createChannelStores(t)
    const seeded = {
      name: 'Seeded',
      createdBy: 'seeder',
      orgId: 'garden',
      seedKind: of,
      initialMemberAgentIds: ['ada'],
    }
    const { id } = channelStore.createChannel(seeded)
    const run = () => change(channelStore, id)
    // With an object, `assert.throws` compares each property listed, so a refusal for another
    // reason or another channel fails too.
    if (refused) assert.throws(run, { name: 'ProtectedChannelError', kind: refused, channelId: id })
    else run()
  })
}

test('an agent learns of every change of its memberships once it is stored, and of none that was undone', (t) => {
  const { channelStore, memberships } = createChannelStores(t)
  // Three names bring one piece of news: the second 'ada' meets the existing row and inserts
  // nothing, and the user, whom `createChannel` adds by itself, is never announced.
  const members = ['ada', 'user', 'ada']
  const { id } = channelStore.createChannel({ name: 'Garden', createdBy: 'user', initialMemberAgentIds: members })
  // `splice(0)` empties the list as it reads it, so that the later checks see only what came
  // after.
  assert.deepEqual(memberships.splice(0), ['ada added'])
  assert.deepEqual(
    channelStore.listChannelMembers(id).map(({ agentId }) => agentId),
    ['user', 'ada'],
  )
  channelStore.runInChannelTransaction(() => {
    channelStore.addChannelMember(id, 'bruno', 'seeder')
    // The error is caught within the outer transaction, which goes on. The store cuts its waiting
    // news back to the length it had before the inner one: Carla's is dropped, Bruno's stays.
    const undone = () =>
      channelStore.runInChannelTransaction(() => {
        channelStore.addChannelMember(id, 'carla', 'seeder')
        throw new Error('no such division')
      })
    assert.throws(undone, /no such division/)
    // Ada is a member already, so this adds neither a row nor news.
    channelStore.addChannelMember(id, 'ada', 'seeder')
    assert.deepEqual(memberships, [])
  })
  assert.deepEqual(memberships.splice(0), ['bruno added'])
  channelStore.deleteChannel(id)
  assert.deepEqual(memberships, ['ada removed', 'bruno removed'])
})

test('an agent joins only channels of its own organisation', (t) => {
  const { channelStore } = createChannelStores(t)
  const create = (orgId: string | null): Channel =>
    channelStore.createChannel({ name: 'Any', createdBy: 'user', orgId })
  const [garden, none] = [create('garden'), create(null)]
  assert.throws(() => channelStore.addChannelMember(garden.id, 'ada', 'user', 'kitchen'), /different organization/)
  // A channel without an organisation is refused before the agent's own is compared, so even null
  // does not help here, though it is accepted for the garden channel below.
  assert.throws(() => channelStore.addChannelMember(none.id, 'ada', 'user', null), /Assign the channel to an org first/)
  assert.equal(channelStore.addChannelMember(garden.id, 'ada', 'user', null).agentId, 'ada')
  // In this list a channel without an organisation counts as one of the default organisation.
  assert.deepEqual(channelStore.listChannels('default-org'), [none])
  assert.deepEqual(channelStore.listChannelsForAgent('ada', 'garden'), [garden])
})

test('threads of any depth can be deleted, alone and with their channel', (t) => {
  const { channelStore, deliberationStore, clock } = createChannelStores(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user' })
  const post = (parentMessageId: string | null) => {
    clock.time++
    const message = { channelId, authorKind: 'user', authorId: 'user', body: 'And then?', parentMessageId } as const
    return channelStore.postMessage(message).id
  }
  const startThread = () =>
    channelStore.runInChannelTransaction(() => {
      const root = post(null)
      let last = root
      // With the root this makes a chain of 1,101 messages, just beyond the thousand that the
      // database follows by itself when it deletes.
      for (let depth = 0; depth < 1_100; depth++) last = post(last)
      return { root, last }
    })
  const { root, last } = startThread()
  const kept = post(null)
  const begin = (rootMessageId: string) =>
    deliberationStore.createDeliberationSession({ channelId, rootMessageId, goal: '', participantAgentIds: [] })
  const { id: concluded } = begin(kept)
  // The conclusion lies in the thread about to be deleted, while the session hangs on `kept`. The
  // session must outlive the deletion and lose only this reference.
  deliberationStore.updateDeliberationSession(concluded, { conclusionMessageId: last })
  begin(root)
  channelStore.deleteMessage(root)
  assert.deepEqual(
    channelStore.listMessages(channelId).map(({ id }) => id),
    [kept],
  )
  assert.partialDeepStrictEqual(deliberationStore.listDeliberationSessions(channelId), [
    { id: concluded, conclusionMessageId: null },
  ])
  // A second deep chain is needed because deleting a channel takes another way: it first detaches
  // all replies, whereas `deleteMessage` removes the deepest ones first.
  startThread()
  channelStore.deleteChannel(channelId)
  assert.deepEqual(channelStore.listMessages(channelId), [])
})

test('whoever reads page by page misses no message, also of those that came at the same time or after the clock was set back', (t) => {
  const { channelStore, clock } = createChannelStores(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user' })
  const texts = ['one', 'two', 'three']
  for (const body of texts) {
    channelStore.postMessage({ channelId, authorKind: 'user', authorId: 'user', body })
    // An hour back. With the clock at T, 'one' is stored at T and 'two' at T + 1; 'three' still
    // gets T + 2, one more than the latest, and stays last.
    if (body === 'two') clock.time -= 3_600_000
  }
  const read: string[] = []
  let beforeCreatedAt: number | undefined
  for (let page = 0; page < texts.length; page++) {
    const [message] = channelStore.listMessages(channelId, { newestFirst: true, limit: 1, beforeCreatedAt })
    read.unshift(message!.body)
    // The next page takes only messages strictly before this time, so a second message of the same
    // time would be skipped.
    beforeCreatedAt = message!.createdAt
  }
  assert.deepEqual(read, texts)
})

test('what an agent writes keeps its form, but for sentences about the inner workings of the app', (t) => {
  const { channelStore } = createChannelStores(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user' })
  const post = (authorKind: 'user' | 'agent', body: string) =>
    channelStore.postMessage({ channelId, authorKind, authorId: 'ada', body })
  const report = "Friday's figures:\n\n- Claude Code wrote them.\n- Payroll\n- Seeds: 50 EUR"
  const { id, body } = post('agent', report)
  assert.equal(body, "Friday's figures:\n\n- Payroll\n- Seeds: 50 EUR")
  assert.equal(channelStore.editMessage(id, 'The daemon is down.').body, "I can't share internal routing details.")
  // The user's text is stored as it is. It also counts from now on among the user's texts by which
  // the store decides what an agent may say.
  assert.equal(post('user', report).body, report)
  // The filter works when a message is written, so what was stored earlier stays as it was.
  assert.equal(channelStore.getMessage(id)!.body, "I can't share internal routing details.")
  assert.equal(post('agent', report).body, report) // now that the user has written of it
})

test('messages whose channel or question a damaged file has lost are found again', (t) => {
  const { channelStore, file, folder } = createChannelStores(t)
  const { id: channelId } = channelStore.createChannel({ name: 'Garden', createdBy: 'user' })
  const post = (body: string, parentMessageId: string | null) =>
    channelStore.postMessage({ channelId, authorKind: 'user', authorId: 'user', body, parentMessageId })
  const question = post('What grows here?', null)
  const message = post('Tulips', question.id)
  const db = file.open()
  // Otherwise the deletion would not leave the reply behind with a parent that no longer exists.
  db.exec('PRAGMA foreign_keys = OFF')
  db.prepare('DELETE FROM channel_messages WHERE id = ?').run(question.id)
  file.close()
  damageDatabase(join(folder, 'tarvio-channels.db'), 'channels')
  assert.deepEqual(
    channelStore.listChannels().map(({ id }) => id),
    [channelId],
  )
  // The reply returns as a message of its own, with all other fields unchanged.
  assert.deepEqual(channelStore.listMessages(channelId), [{ ...message, parentMessageId: null }])
  assert.equal(channelStore.isChannelMember(channelId, 'user'), true)
})
