/**
 * The channels with their members, messages and reactions. It keeps what belongs together in one piece and protects the
 * channels of the organisation chart; who may post, and how often, is decided by its callers. All calls throw what the
 * database throws.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import {
  type Channel,
  type ChannelLastMessage,
  type ChannelMember,
  type ChannelMessage,
  type ChannelMessageSelection,
  type ChannelPatch,
  type ChannelReaction,
  DEFAULT_ORG_ID,
  type NewChannel,
  type NewChannelMessage,
  USER_MEMBER_ID,
} from '../../window-bridge/channels.ts'
import { type PublicTextRules, sanitizePublicAssistantText } from '../../window-bridge/public-text.ts'
import type { DatabaseFile } from '../database-file.ts'

const CHANNEL = `channels.id, name, topic, icon, created_at AS createdAt, created_by AS createdBy, org_id AS orgId,
  division_id AS divisionId, iif(seed_kind IN ('main', 'division'), seed_kind, NULL) AS seedKind`
const MEMBER = 'channel_id AS channelId, agent_id AS agentId, added_at AS addedAt, added_by AS addedBy'
const MESSAGE = `id, channel_id AS channelId, author_kind AS authorKind, author_id AS authorId, body,
  created_at AS createdAt, parent_message_id AS parentMessageId, edited_at AS editedAt`
const REACTION = `channel_reactions.id, message_id AS messageId, channel_reactions.author_kind AS authorKind,
  channel_reactions.author_id AS authorId, emoji, channel_reactions.created_at AS createdAt`

/** Among so many of the latest messages those of the user tell what a channel is about. */
const MAX_SUBJECT_MESSAGES = 200

export type MembershipChange = 'added' | 'removed'

type Dependencies = {
  /** Shared with all that is stored in the same file, so that one never waits for the transaction of the other. */
  file: DatabaseFile
  /** Called after every change of an agent's membership, whoever made it, once it is stored. */
  onMembershipChanged: (agentId: string, channelId: string, change: MembershipChange) => void
  /** Called once a channel is there, changed or gone, whoever wanted it. */
  onChannelCreated: (channel: Channel) => void
  onChannelUpdated: (channel: Channel) => void
  onChannelDeleted: (channelId: string) => void
  /** Which words of an agent are public, where the user has written all that. */
  getPublicRules: (agentId: string, userTexts: string[]) => PublicTextRules
  now: () => number
}

/** What the organisation chart asks for is not undone by hand. */
export class ProtectedChannelError extends Error {
  override readonly name = 'ProtectedChannelError'
  readonly kind: 'delete-main' | 'rename-division' | 'remove-from-main'
  readonly channelId: string

  constructor(kind: ProtectedChannelError['kind'], channelId: string) {
    super(`Channel ${channelId} is protected (${kind})`)
    this.kind = kind
    this.channelId = channelId
  }
}

export class ChannelStore {
  readonly #dependencies: Dependencies
  /** What others are told once the outermost transaction is through. */
  readonly #news: (() => void)[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Does all of `run` or nothing, the calls of the other stores of the file included. */
  runInChannelTransaction<Value>(run: () => Value): Value {
    return this.#change(run)
  }

  // ---- channels

  /** The user is a member of every channel. */
  createChannel({ initialMemberAgentIds, ...channel }: NewChannel): Channel {
    const { now } = this.#dependencies
    const created: Channel = {
      id: randomUUID(),
      name: channel.name,
      topic: channel.topic ?? null,
      icon: channel.icon ?? null,
      createdAt: now(),
      createdBy: channel.createdBy,
      orgId: channel.orgId ?? null,
      divisionId: channel.divisionId ?? null,
      seedKind: channel.seedKind ?? null,
    }
    const { id, name, topic, icon, createdAt, createdBy, orgId, divisionId, seedKind } = created
    this.#change((db) => {
      db.prepare(
        `INSERT INTO channels (id, name, topic, icon, created_at, created_by, org_id, division_id, seed_kind)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(id, name, topic, icon, createdAt, createdBy, orgId, divisionId, seedKind)
      for (const agentId of [USER_MEMBER_ID, ...(initialMemberAgentIds ?? [])])
        this.#addMember(db, { channelId: id, agentId, addedAt: createdAt, addedBy: createdBy })
      this.#news.push(() => this.#dependencies.onChannelCreated(created))
    })
    return created
  }

  getChannel(channelId: string): Channel | null {
    return this.#channels('WHERE id = ?', channelId)[0] ?? null
  }

  /** The oldest first. */
  listChannels(orgId?: string | null): Channel[] {
    if (!orgId) return this.#channels('')
    return this.#channels('WHERE coalesce(org_id, ?) = ?', DEFAULT_ORG_ID, orgId)
  }

  listChannelsForAgent(agentId: string, orgId?: string): Channel[] {
    const joined = 'JOIN channel_members ON channel_id = channels.id WHERE agent_id = ?'
    if (orgId === undefined) return this.#channels(joined, agentId)
    return this.#channels(`${joined} AND org_id = ?`, agentId, orgId)
  }

  findMainChannelForOrg(orgId: string): Channel | null {
    return this.#channels(`WHERE org_id = ? AND seed_kind = 'main'`, orgId)[0] ?? null
  }

  findDivisionChannel(divisionId: string): Channel | null {
    return this.#channels(`WHERE division_id = ? AND seed_kind = 'division'`, divisionId)[0] ?? null
  }

  updateChannel(channelId: string, patch: ChannelPatch): Channel {
    const channel = this.#requireChannel(channelId)
    const isRenamed = patch.name !== undefined && patch.name !== channel.name
    if (isRenamed && channel.seedKind === 'division') throw new ProtectedChannelError('rename-division', channelId)
    return this.#update({
      ...channel,
      name: patch.name ?? channel.name,
      topic: patch.topic === undefined ? channel.topic : patch.topic,
      icon: patch.icon === undefined ? channel.icon : patch.icon,
    })
  }

  /** Without the protection, for changes of the organisation chart itself. */
  renameChannelForSync(channelId: string, name: string): Channel {
    return this.#update({ ...this.#requireChannel(channelId), name })
  }

  #update(channel: Channel): Channel {
    const { id, name, topic, icon } = channel
    this.#change((db) => {
      db.prepare('UPDATE channels SET name = ?, topic = ?, icon = ? WHERE id = ?').run(name, topic, icon, id)
      this.#news.push(() => this.#dependencies.onChannelUpdated(channel))
    })
    return channel
  }

  deleteChannel(channelId: string, { force = false }: { force?: boolean } = {}): void {
    if (!force && this.getChannel(channelId)?.seedKind === 'main') {
      throw new ProtectedChannelError('delete-main', channelId)
    }
    this.deleteChannelForSync(channelId)
  }

  /** Without the protection, for changes of the organisation chart itself. */
  deleteChannelForSync(channelId: string): void {
    this.#change((db) => {
      for (const { agentId } of this.listChannelMembers(channelId)) {
        this.#noteMembership(agentId, channelId, 'removed')
      }
      // The database follows a chain of replies for only a thousand messages.
      db.prepare(
        'UPDATE channel_messages SET parent_message_id = NULL WHERE channel_id = ? AND parent_message_id IS NOT NULL',
      ).run(channelId)
      const { changes } = db.prepare('DELETE FROM channels WHERE id = ?').run(channelId)
      if (changes > 0) this.#news.push(() => this.#dependencies.onChannelDeleted(channelId))
    })
  }

  // ---- members

  /** With the agent's organisation, which may be null, the channel must be of the same one. */
  addChannelMember(channelId: string, agentId: string, addedBy: string, agentOrgId?: string | null): ChannelMember {
    if (agentOrgId !== undefined) {
      const { orgId } = this.#requireChannel(channelId)
      if (!orgId) {
        throw new Error('cannot add members to a channel with no organization. Assign the channel to an org first.')
      }
      if (agentOrgId !== null && agentOrgId !== orgId) {
        throw new Error('cannot add agent from a different organization to this channel')
      }
    }
    return this.#change((db) => {
      this.#addMember(db, { channelId, agentId, addedAt: this.#dependencies.now(), addedBy })
      const member = db.prepare(`SELECT ${MEMBER} FROM channel_members WHERE channel_id = ? AND agent_id = ?`)
      return { ...member.get(channelId, agentId) } as ChannelMember
    })
  }

  removeChannelMember(channelId: string, agentId: string): void {
    if (this.getChannel(channelId)?.seedKind === 'main') throw new ProtectedChannelError('remove-from-main', channelId)
    this.removeChannelMemberForSync(channelId, agentId)
  }

  /** Without the protection, for changes of the organisation chart itself. */
  removeChannelMemberForSync(channelId: string, agentId: string): void {
    this.#change((db) => {
      const member = db.prepare('DELETE FROM channel_members WHERE channel_id = ? AND agent_id = ?')
      if (member.run(channelId, agentId).changes > 0) this.#noteMembership(agentId, channelId, 'removed')
    })
  }

  removeAgentFromAllChannels(agentId: string): void {
    this.#change(() => {
      for (const { id } of this.listChannelsForAgent(agentId)) this.removeChannelMemberForSync(id, agentId)
    })
  }

  /** Those who joined first come first. */
  listChannelMembers(channelId: string): ChannelMember[] {
    return this.#rows<ChannelMember>(
      `SELECT ${MEMBER} FROM channel_members WHERE channel_id = ? ORDER BY added_at, rowid`,
      channelId,
    )
  }

  isChannelMember(channelId: string, agentId: string): boolean {
    return (
      this.#rows('SELECT 1 FROM channel_members WHERE channel_id = ? AND agent_id = ?', channelId, agentId).length > 0
    )
  }

  // ---- messages

  postMessage({ channelId, authorKind, authorId, body, parentMessageId = null }: NewChannelMessage): ChannelMessage {
    return this.#change((db) => {
      const message: ChannelMessage = {
        id: randomUUID(),
        channelId,
        authorKind,
        authorId,
        body: authorKind === 'agent' ? this.#publicReply(channelId, authorId, body) : body,
        createdAt: findNextTime(db, channelId, this.#dependencies.now()),
        parentMessageId,
        editedAt: null,
      }
      db.prepare(
        `INSERT INTO channel_messages (id, channel_id, author_kind, author_id, body, created_at, parent_message_id)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      ).run(message.id, channelId, authorKind, authorId, message.body, message.createdAt, parentMessageId)
      return message
    })
  }

  /** What agents write keeps the inner workings of the app to itself. */
  #publicReply(channelId: string, agentId: string, text: string): string {
    const latest = this.listMessages(channelId, { limit: MAX_SUBJECT_MESSAGES, newestFirst: true })
    const userTexts = latest.filter(({ authorKind }) => authorKind === 'user').map(({ body }) => body)
    return sanitizePublicAssistantText(text, this.#dependencies.getPublicRules(agentId, userTexts))
  }

  getMessage(messageId: string): ChannelMessage | null {
    return this.#rows<ChannelMessage>(`SELECT ${MESSAGE} FROM channel_messages WHERE id = ?`, messageId)[0] ?? null
  }

  /** The oldest first unless `newestFirst` is set, replies included unless `topLevelOnly` is. */
  listMessages(channelId: string, selection: ChannelMessageSelection = {}): ChannelMessage[] {
    const { limit, beforeCreatedAt, topLevelOnly, newestFirst } = selection
    const direction = newestFirst ? 'DESC' : 'ASC'
    return this.#rows<ChannelMessage>(
      `SELECT ${MESSAGE} FROM channel_messages
       WHERE channel_id = ? AND created_at < ? ${topLevelOnly ? 'AND parent_message_id IS NULL' : ''}
       ORDER BY created_at ${direction}, rowid ${direction} LIMIT ?`,
      channelId,
      beforeCreatedAt ?? Number.MAX_SAFE_INTEGER,
      Number.isFinite(limit) ? Math.max(0, Math.floor(limit as number)) : -1,
    )
  }

  /** All that came after the message, the oldest first. Whoever stops early has not read the rest. */
  *listMessagesAfter({ channelId, id }: Pick<ChannelMessage, 'channelId' | 'id'>): Generator<ChannelMessage> {
    for (let lastId: string | undefined = id; lastId !== undefined; ) {
      const page: ChannelMessage[] = this.#rows<ChannelMessage>(
        `SELECT ${MESSAGE} FROM channel_messages
         WHERE channel_id = ? AND (created_at, rowid) > (SELECT created_at, rowid FROM channel_messages WHERE id = ?)
         ORDER BY created_at, rowid LIMIT 100`,
        channelId,
        lastId,
      )
      yield* page
      lastId = page.at(-1)?.id
    }
  }

  /** Direct replies, the oldest first. */
  listThreadReplies(messageId: string): ChannelMessage[] {
    return this.#rows<ChannelMessage>(
      `SELECT ${MESSAGE} FROM channel_messages WHERE parent_message_id = ? ORDER BY created_at, rowid`,
      messageId,
    )
  }

  editMessage(messageId: string, body: string): ChannelMessage {
    const message = this.getMessage(messageId)
    if (!message) throw new Error(`message not found: ${messageId}`)
    const edited = {
      ...message,
      body: message.authorKind === 'agent' ? this.#publicReply(message.channelId, message.authorId, body) : body,
      editedAt: this.#dependencies.now(),
    }
    this.#change((db) =>
      db
        .prepare('UPDATE channel_messages SET body = ?, edited_at = ? WHERE id = ?')
        .run(edited.body, edited.editedAt, messageId),
    )
    return edited
  }

  /** The replies go with it, at every depth. */
  deleteMessage(messageId: string): void {
    this.#change((db) => {
      const thread = db.prepare(`
        WITH RECURSIVE thread(id, depth) AS (
          VALUES (?, 0) UNION ALL
          SELECT channel_messages.id, depth + 1 FROM thread JOIN channel_messages ON parent_message_id = thread.id
        ) SELECT id FROM thread ORDER BY depth DESC`)
      const remove = db.prepare('DELETE FROM channel_messages WHERE id = ?')
      // The database itself follows a chain of replies for only a thousand messages.
      for (const { id } of thread.all(messageId)) remove.run(id as string)
    })
  }

  /** Of messages that the user has not written. Channels without one are missing. */
  listChannelLastMessageTimestamps(): ChannelLastMessage[] {
    return this.#rows<ChannelLastMessage>(`
      SELECT id AS channelId, (
        SELECT created_at FROM channel_messages WHERE channel_id = channels.id AND author_kind <> 'user'
        ORDER BY created_at DESC LIMIT 1
      ) AS lastMessageAt
      FROM channels WHERE lastMessageAt IS NOT NULL`)
  }

  // ---- reactions

  /** Answers the stored one where the author has already reacted with the same emoji. */
  addReaction(reaction: Omit<ChannelReaction, 'id' | 'createdAt'>): ChannelReaction {
    const { messageId, authorKind, authorId, emoji } = reaction
    return this.#change((db) => {
      db.prepare(
        `INSERT INTO channel_reactions (id, message_id, author_kind, author_id, emoji, created_at)
         VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (message_id, author_id, emoji) DO NOTHING`,
      ).run(randomUUID(), messageId, authorKind, authorId, emoji, this.#dependencies.now())
      const stored = db.prepare(
        `SELECT ${REACTION} FROM channel_reactions WHERE message_id = ? AND author_id = ? AND emoji = ?`,
      )
      return { ...stored.get(messageId, authorId, emoji) } as ChannelReaction
    })
  }

  removeReaction(messageId: string, authorId: string, emoji: string): void {
    this.#change((db) =>
      db
        .prepare('DELETE FROM channel_reactions WHERE message_id = ? AND author_id = ? AND emoji = ?')
        .run(messageId, authorId, emoji),
    )
  }

  listReactions(messageId: string): ChannelReaction[] {
    return this.#rows<ChannelReaction>(
      `SELECT ${REACTION} FROM channel_reactions WHERE message_id = ? ORDER BY created_at, rowid`,
      messageId,
    )
  }

  listChannelReactions(channelId: string): ChannelReaction[] {
    // A cross join keeps this order: left alone, the database goes through all messages of the channel first.
    return this.#rows<ChannelReaction>(
      `SELECT ${REACTION} FROM channel_reactions CROSS JOIN channel_messages ON message_id = channel_messages.id
       WHERE channel_id = ? ORDER BY channel_reactions.created_at, channel_reactions.rowid`,
      channelId,
    )
  }

  // ---- below

  #addMember(db: DatabaseSync, { channelId, agentId, addedAt, addedBy }: ChannelMember) {
    const member = db.prepare(
      `INSERT INTO channel_members (channel_id, agent_id, added_at, added_by) VALUES (?, ?, ?, ?)
       ON CONFLICT (channel_id, agent_id) DO NOTHING`,
    )
    const { changes } = member.run(channelId, agentId, addedAt, addedBy)
    if (changes > 0) this.#noteMembership(agentId, channelId, 'added')
  }

  #requireChannel(channelId: string): Channel {
    const channel = this.getChannel(channelId)
    if (!channel) throw new Error(`channel not found: ${channelId}`)
    return channel
  }

  #channels(condition: string, ...values: string[]): Channel[] {
    return this.#rows<Channel>(
      `SELECT ${CHANNEL} FROM channels ${condition} ORDER BY created_at, channels.rowid`,
      ...values,
    )
  }

  #rows<Row>(query: string, ...values: SQLInputValue[]): Row[] {
    const rows = this.#dependencies.file.use((db) => db.prepare(query).all(...values))
    return rows.map((row) => ({ ...row }) as Row)
  }

  #noteMembership(agentId: string, channelId: string, change: MembershipChange) {
    if (agentId === USER_MEMBER_ID) return
    this.#news.push(() => this.#dependencies.onMembershipChanged(agentId, channelId, change))
  }

  #change<Value>(work: (db: DatabaseSync) => Value): Value {
    const { file } = this.#dependencies
    const earlier = this.#news.length
    let value: Value
    try {
      value = file.change(work)
    } catch (error) {
      this.#news.length = earlier
      throw error
    }
    if (!file.open().isTransaction) for (const tell of this.#news.splice(0)) tell()
    return value
  }
}

/**
 * Messages stand in the order of their times, so a new one is younger than all before it, even when the clock was set back.
 * Whoever reads page by page goes on before the time of the oldest message, and would miss another one of that time.
 */
function findNextTime(db: DatabaseSync, channelId: string, now: number): number {
  const latest = db.prepare('SELECT max(created_at) AS time FROM channel_messages WHERE channel_id = ?').get(channelId)
  return Math.max(now, Number(latest?.['time'] ?? 0) + 1)
}
