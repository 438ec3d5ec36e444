/** The channels of the active organisation, with their members, messages and reactions, as far as the page has asked for them. */
import { create } from 'zustand'
import {
  type Channel,
  type ChannelDeletion,
  type ChannelMember,
  type ChannelMessage,
  type ChannelPatch,
  type ChannelReaction,
  type NewChannel,
  USER_MEMBER_ID,
} from '../../window-bridge/channels.ts'
import type { ChannelsBridge } from '../../window-bridge/channels-bridge.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { compareLetters } from '../state/compare-names.ts'
import type { ChatToPush, CloudPush } from '../state/sync/cloud-push.ts'
import type { SyncChatRow, SyncMessageRow } from '../state/sync/rows.ts'
import { mergeCloudChannels, mergeCloudMessages } from './cloud-channels.ts'

type Busy =
  'loadingChannels' | 'loadingMessages' | 'loadingMembers' | 'loadingThread' | 'postingReply' | 'creating' | 'updating'

/** Records by id hold nothing for what was never asked for. */
export type ChannelState = Record<Busy, boolean> & {
  /** As `sortChannels` puts them. */
  channels: Channel[]
  /**
   * True once a list has been loaded; a failed load leaves it as it was.
   */
  hydrated: boolean
  selectedChannelId: string | null
  /** Without replies. */
  messagesByChannel: Readonly<Record<string, ChannelMessage[] | undefined>>
  membersByChannel: Readonly<Record<string, ChannelMember[] | undefined>>
  reactionsByMessage: Readonly<Record<string, ChannelReaction[] | undefined>>
  threadReplies: Readonly<Record<string, ChannelMessage[] | undefined>>
  /**
   * Known only for threads that were loaded or replied to here.
   */
  threadReplyCountByParent: Readonly<Record<string, number | undefined>>
  openThreadParentId: string | null
  createModalOpen: boolean
  /**
   * Also tells whether the dialog is open: null means closed.
   */
  settingsModalChannelId: string | null
  /** Of the last action that failed. */
  error: string | null
}

type ChannelActions = {
  loadChannels(): Promise<void>
  selectAndLoadChannel(channelId: string): Promise<void>
  /** These two reject with what `error` says. */
  createChannel(channel: Omit<NewChannel, 'createdBy'>): Promise<Channel>
  updateChannel(channelId: string, patch: ChannelPatch): Promise<void>
  /**
   * A refusal comes back as a deletion that is not `ok`. If the bridge call itself fails, this
   * rejects and leaves `error` alone.
   */
  deleteChannel(channelId: string, options?: { force: true }): Promise<ChannelDeletion>
  loadMembers(channelId: string): Promise<void>
  /** These two answer why it failed, or null. */
  addMember(channelId: string, agentId: string): Promise<string | null>
  removeMember(channelId: string, agentId: string): Promise<string | null>
  /** Rejects; for whoever tells of it in a place of its own. */
  post(message: Post): Promise<ChannelMessage>
  postMessage(body: string): Promise<void>
  loadReactions(messageId: string): Promise<void>
  toggleReaction(messageId: string, emoji: string): Promise<void>
  openThread(parentMessageId: string): Promise<void>
  closeThread(): void
  loadThreadReplies(parentMessageId: string): Promise<void>
  postThreadReply(body: string): Promise<void>

  openCreateModal(): void
  closeCreateModal(): void
  openSettingsModal(channelId: string): void
  closeSettingsModal(): void

  // What changed elsewhere
  putChannels(channels: Channel[]): void
  dropChannel(channelId: string): void
  upsertFromCloud(rows: SyncChatRow[]): void
  upsertMessagesFromCloud(channelId: string, rows: SyncMessageRow[]): void
}

type Post = { channelId: string; body: string; parentMessageId?: string }
/**
 * With `cloud` null, changes go to the bridge and the store, and the pushes are skipped.
 */
type Dependencies = { bridge: ChannelsBridge; cloud: CloudPush | null }
export type ChannelStore = ReturnType<typeof createChannelStore>

const NOT_HERE = 'This channel belongs to another organization.'

export function createChannelStore({ bridge, cloud }: Dependencies) {
  return create<ChannelState & ChannelActions>((set, get) => {
    /** Shows that it runs, and what came of it. */
    async function attempt<Value>(work: () => Promise<Value>, busy?: Busy): Promise<Value> {
      if (busy) set({ [busy]: true })
      try {
        return await work()
      } catch (failure) {
        // The message is stored before the failure is thrown on, so `error` is already set when
        // the caller hears of it.
        set({ error: errorMessage(failure) })
        throw failure
      } finally {
        if (busy) set({ [busy]: false })
      }
    }
    /** The same, for whoever is told by `error`. */
    async function attemptQuietly(work: () => Promise<unknown>, busy?: Busy): Promise<string | null> {
      // Turns a rejection into its message, so callers can leave the promise unhandled, as
      // `openSettingsModal` does by way of `loadMembers`.
      return attempt(work, busy).then(() => null, errorMessage)
    }

    // Replaces one entry and copies the record around it, so that subscribers notice. The record
    // is read at the moment of the call, which keeps entries that were added while the caller
    // waited.
    function change<Field extends 'messagesByChannel' | 'membersByChannel' | 'reactionsByMessage' | 'threadReplies'>(
      field: Field,
      id: string,
      entry: ChannelState[Field][string],
    ) {
      set({ [field]: { ...get()[field], [id]: entry } } as Partial<ChannelState>)
    }

    return {
      channels: [],
      hydrated: false,
      selectedChannelId: null,
      messagesByChannel: {},
      membersByChannel: {},
      reactionsByMessage: {},
      threadReplies: {},
      threadReplyCountByParent: {},
      openThreadParentId: null,
      postingReply: false,
      loadingChannels: false,
      loadingMessages: false,
      loadingMembers: false,
      loadingThread: false,
      creating: false,
      updating: false,
      createModalOpen: false,
      settingsModalChannelId: null,
      error: null,

      async loadChannels() {
        set({ error: null })
        await attemptQuietly(async () => {
          // Merges instead of replacing: channels that the answer doesn't name stay in the list,
          // which is why `channelsOfOrg` filters.
          get().putChannels(await bridge.channelsList())
          set({ hydrated: true })
        }, 'loadingChannels')
      },
      async selectAndLoadChannel(channelId) {
        // The open thread belongs to the channel being left. Choosing the same channel again
        // leaves it open.
        if (get().selectedChannelId !== channelId) set({ selectedChannelId: channelId, openThreadParentId: null })
        // An empty array counts as loaded too, so a channel without messages is not asked for
        // twice.
        if (get().messagesByChannel[channelId]) return
        await attemptQuietly(async () => {
          const messages = await bridge.channelsListMessages(channelId, { topLevelOnly: true })
          // Filed under the id that was asked for, not the one now selected, so a late answer
          // still lands in its own channel.
          change('messagesByChannel', channelId, messages)
        }, 'loadingMessages')
      },
      async createChannel(input) {
        set({ error: null })
        return attempt(async () => {
          const channel = await bridge.channelsCreate({ ...input, createdBy: USER_MEMBER_ID })
          // A new channel has not been changed yet, so its creation time also serves as the time
          // of its last update.
          cloud?.pushChat(toPush(channel, channel.createdAt))
          get().putChannels([channel])
          // The new channel counts as loaded from the start, and selecting it reads nothing.
          change('messagesByChannel', channel.id, [])
          set({ selectedChannelId: channel.id, createModalOpen: false })
          return channel
        }, 'creating')
      },
      async updateChannel(channelId, patch) {
        set({ error: null })
        await attempt(async () => {
          const channel = await bridge.channelsUpdate(channelId, patch)
          // An empty answer is treated as a failure, so nothing is pushed or put into the list.
          if (!channel) throw new Error(NOT_HERE)
          cloud?.pushChat(toPush(channel, Date.now()))
          get().putChannels([channel])
        }, 'updating')
      },
      async deleteChannel(channelId, options) {
        const deletion = await bridge.channelsDelete(channelId, options)
        // The channel leaves the list, and the cloud is told, only after the bridge has confirmed
        // the deletion.
        if (deletion.ok) get().dropChannel(channelId)
        return deletion
      },

      // Reads anew on each call, unlike messages and reactions; `openSettingsModal` is the one
      // that checks first whether members are known.
      async loadMembers(channelId) {
        set({ error: null })
        await attemptQuietly(
          async () => change('membersByChannel', channelId, await bridge.channelsListMembers(channelId)),
          'loadingMembers',
        )
      },
      addMember: (channelId, agentId) =>
        attemptQuietly(async () => {
          const member = await bridge.channelsAddMember(channelId, agentId, USER_MEMBER_ID)
          if (!member) throw new Error(NOT_HERE)
          // Read after the wait, so that members who were added in the meantime are not lost.
          const members = get().membersByChannel[channelId] ?? []
          // The bridge may have answered for an agent already in the list, who must not stand
          // there twice.
          if (members.some((known) => known.agentId === agentId)) return
          change('membersByChannel', channelId, [...members, member])
        }),
      removeMember: (channelId, agentId) =>
        attemptQuietly(async () => {
          // A channel that is not in the list passes this check, and the bridge is asked.
          const channel = get().channels.find(({ id }) => id === channelId)
          // The main process keeps them there, without a word.
          if (channel?.seedKind === 'main')
            throw new Error('Every agent of the organization stays in its main channel.')
          await bridge.channelsRemoveMember(channelId, agentId)
          const members = get().membersByChannel[channelId] ?? []
          change(
            'membersByChannel',
            channelId,
            members.filter((member) => member.agentId !== agentId),
          )
        }),

      async post(message) {
        // The bridge comes first: the id and creation time that are pushed come from its answer,
        // and if it rejects, nothing is pushed. The message lists are left to the callers, since a
        // reply belongs in another one than a message.
        const posted = await bridge.channelsPostMessage(message)
        const { id, channelId, authorKind, authorId, body, createdAt } = posted
        cloud?.pushMessage({
          id,
          chatId: `channel:${channelId}`,
          senderKind: authorKind,
          senderId: authorId,
          content: body,
          createdAt,
        })
        return posted
      },
      async postMessage(text) {
        // Taken before the wait, so the message stays with the channel it was written in, even if
        // the user selects another one meanwhile.
        const { selectedChannelId: channelId } = get()
        const body = text.trim()
        if (!body || !channelId) return
        await attemptQuietly(async () => {
          const message = await get().post({ channelId, body })
          // The list is read again after posting, so messages that came in from the cloud during
          // the wait are kept.
          change('messagesByChannel', channelId, [...(get().messagesByChannel[channelId] ?? []), message])
        })
      },
      async loadReactions(messageId) {
        if (get().reactionsByMessage[messageId]) return
        await attemptQuietly(async () =>
          change('reactionsByMessage', messageId, await bridge.channelsListReactions(messageId)),
        )
      },
      async toggleReaction(messageId, emoji) {
        // A function rather than a value, since the reactions may have changed by the time the
        // bridge has answered.
        const reactions = () => get().reactionsByMessage[messageId] ?? []
        const isOwn = (reaction: ChannelReaction) => reaction.authorId === USER_MEMBER_ID && reaction.emoji === emoji
        const own = reactions().find(isOwn)
        // An added reaction is shown only after the bridge has answered, because its id comes from
        // there. Removing needs no answer and is shown at once.
        if (!own) {
          await attemptQuietly(async () => {
            const author = { authorKind: 'user', authorId: USER_MEMBER_ID } as const
            const added = await bridge.channelsAddReaction({ messageId, ...author, emoji })
            // The same reaction may have got into the list during the wait; its id tells.
            if (!reactions().some(({ id }) => id === added.id)) {
              change('reactionsByMessage', messageId, [...reactions(), added])
            }
          })
          return
        }
        change(
          'reactionsByMessage',
          messageId,
          reactions().filter((reaction) => !isOwn(reaction)),
        )
        // If the removal fails, the reaction is put back, at the end of the list. `attempt` has
        // set `error` by then, and the catch keeps the promise from rejecting.
        await attempt(() => bridge.channelsRemoveReaction(messageId, USER_MEMBER_ID, emoji)).catch(() =>
          change('reactionsByMessage', messageId, [...reactions(), own]),
        )
      },
      async openThread(openThreadParentId) {
        // The thread opens before its replies are there. Those already held are shown without
        // another read.
        set({ openThreadParentId })
        if (!get().threadReplies[openThreadParentId]) await get().loadThreadReplies(openThreadParentId)
      },
      closeThread: () => set({ openThreadParentId: null }),
      async loadThreadReplies(parentMessageId) {
        await attemptQuietly(async () => {
          const replies = await bridge.channelsListThread(parentMessageId)
          change('threadReplies', parentMessageId, replies)
          const { threadReplyCountByParent } = get()
          // The number of replies just read replaces the count, including what `postThreadReply`
          // has added to it.
          set({ threadReplyCountByParent: { ...threadReplyCountByParent, [parentMessageId]: replies.length } })
        }, 'loadingThread')
      },
      async postThreadReply(text) {
        // Both ids are taken before the wait, so closing the thread or changing the channel does
        // not misplace the reply.
        const { selectedChannelId: channelId, openThreadParentId: parentMessageId } = get()
        const body = text.trim()
        if (!body || !channelId || !parentMessageId) return
        await attemptQuietly(async () => {
          const reply = await get().post({ channelId, body, parentMessageId })
          const replies = get().threadReplies[parentMessageId] ?? []
          // Must be taken before the reply joins the list, as 1 is added below. With 3 replies
          // loaded the count becomes 4; with nothing known it goes from 0 to 1.
          const count = get().threadReplyCountByParent[parentMessageId] ?? replies.length
          change('threadReplies', parentMessageId, [...replies, reply])
          set({ threadReplyCountByParent: { ...get().threadReplyCountByParent, [parentMessageId]: count + 1 } })
        }, 'postingReply')
      },

      openCreateModal: () => set({ createModalOpen: true }),
      closeCreateModal: () => set({ createModalOpen: false }),
      openSettingsModal(settingsModalChannelId) {
        // The dialog opens at once and the members follow; if loading them fails, `error` tells.
        set({ settingsModalChannelId })
        if (!get().membersByChannel[settingsModalChannelId]) void get().loadMembers(settingsModalChannelId)
      },
      closeSettingsModal: () => set({ settingsModalChannelId: null }),

      putChannels(changed) {
        // What is passed in wins over a held channel of the same id, and the rest stays. With A
        // and B held, a changed B and a new C give A, the new B and C, then sorted.
        const ids = new Set(changed.map(({ id }) => id))
        set({ channels: sortChannels([...changed, ...get().channels.filter(({ id }) => !ids.has(id))]) })
      },
      dropChannel(channelId) {
        // One reading of the clock, so that the deletion and the update carry the same time.
        const now = Date.now()
        cloud?.pushChat({ id: `channel:${channelId}`, kind: 'channel', updatedAt: now, deletedAt: now })
        const { channels, selectedChannelId, settingsModalChannelId } = get()
        // Selection and settings are cleared only if they point to this channel. Its messages and
        // members stay in their records.
        set({
          channels: channels.filter(({ id }) => id !== channelId),
          selectedChannelId: selectedChannelId === channelId ? null : selectedChannelId,
          settingsModalChannelId: settingsModalChannelId === channelId ? null : settingsModalChannelId,
        })
      },
      upsertFromCloud(rows) {
        const channels = mergeCloudChannels(get().channels, rows)
        // Without a merged list the state is not touched, and nobody is made to render. Otherwise
        // the list is sorted again, as names or the set of channels may differ.
        if (channels) set({ channels: sortChannels(channels) })
      },
      upsertMessagesFromCloud(channelId, rows) {
        const messages = mergeCloudMessages(channelId, get().messagesByChannel[channelId] ?? [], rows)
        if (messages) change('messagesByChannel', channelId, messages)
      },
    }
  })
}

/**
 * The 'channel:' prefix must be the same here, in `post` and in `dropChannel`, since it ties
 * messages and deletions to the chat that was pushed.
 */
function toPush({ id, name, topic, icon, orgId, divisionId, createdAt }: Channel, updatedAt: number): ChatToPush {
  const metadata = { topic, icon, orgId, divisionId }
  return { id: `channel:${id}`, kind: 'channel', title: name, metadata, createdAt, updatedAt }
}

/** The list also holds what was shown before the user went to another organisation. */
export function channelsOfOrg(channels: Channel[], orgId: string | null): Channel[] {
  // Without an organisation nothing is filtered out.
  return orgId ? channels.filter((channel) => channel.orgId === orgId) : channels
}

const TIERS = { main: 0, division: 1 }

/** The organisation's own, those of its divisions, then the others, each by name. */
export function sortChannels(channels: Channel[]): Channel[] {
  // Channels without a `seedKind` come last, as tier 2.
  const tier = ({ seedKind }: Channel) => (seedKind ? TIERS[seedKind] : 2)
  // Sorts a copy, so the array passed in keeps its order. A main channel 'Zoo' comes before a
  // division's 'Beta', and that before another channel 'Alpha'. For equal names the id decides, so
  // the order doesn't depend on how the list was put together.
  return channels.toSorted(
    (one, other) => tier(one) - tier(other) || compareLetters(one.name, other.name) || (one.id < other.id ? -1 : 1),
  )
}
