/**
 * With whom the user talks in the dashboard, and a message to an agent until its transcript has it. What was said stands in the
 * transcripts and the channels.
 */
import { create } from 'zustand'
import type { ActivityIcon } from '../../window-bridge/agent-activity.ts'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { BrowserActivityUpdate } from '../../window-bridge/browser.ts'
import { type ChatReadState, USER_MEMBER_ID } from '../../window-bridge/channels.ts'
import { settle } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { stripMentionsTrailer } from '../chat/conversation/mentions.ts'
import { cutText } from '../cut-text.ts'
import type { CloudPush } from '../state/sync/cloud-push.ts'
import { cleanReply } from './clean-reply.ts'
import type { AgentDmMeta, ChatPageMessage } from './transcript-messages.ts'

export type ChatTab = 'chat' | 'browser' | 'files' | 'members'
export type ChatTarget = { agentId: string; agentName: string }
/**
 * What quote() puts before the prompt. The preview is a single line, as referTo makes it.
 */
export type ReplyRef = { messageId: string; senderName: string; preview: string }
/**
 * Whether a card is collapsed is known only here; updates of the run do not carry it.
 */
export type BrowserCard = BrowserActivityUpdate & { collapsed: boolean }

type ToolEvent = {
  id: string
  kind: 'tool'
  toolName: string
  toolLabel: string
  /**
   * The key by which updateLiveEvent finds the event again.
   */
  toolCallId: string
  params: unknown
  activityIcons: ActivityIcon[]
  status: 'running' | 'success' | 'failed'
  timestamp: number
  durationMs?: number
  error?: string
}
export type LiveRunEvent =
  | ToolEvent
  | { id: string; kind: 'thought'; content: string; timestamp: number }
  | { id: string; kind: 'done'; timestamp: number }
/** The run that the user's last message to an agent has started. */
export type LiveRun = { agentId: string; startedAt: number; events: LiveRunEvent[]; completed: boolean }

/** By channel or agent, in milliseconds. */
type Times = Record<string, number>

export type ChatState = {
  selectedChannelId: string | null
  selectedAgentId: string | null
  activeTab: ChatTab
  sidebarSearch: string
  /** Whom the composer writes to; null for channels. */
  chatTarget: ChatTarget | null
  /** Who is to answer the user: each as often as messages wait. */
  respondingAgents: readonly string[]
  /** These two are shown until the transcript has them. */
  lastAgentReply: ChatPageMessage | null
  optimisticUserMsg: ChatPageMessage | null
  /** What the user had sent before that and the agent has not answered. It is stored only when its turn comes. */
  queuedUserMsgs: readonly ChatPageMessage[]
  /** By run. */
  browserCards: Record<string, BrowserCard>
  /** By message and emoji: who reacted. */
  messageReactions: Record<string, Record<string, string[]>>
  channelLastMessageAt: Times
  /**
   * Unlike the times of the latest messages, this one is set as given and may also go back.
   */
  channelReadAt: Times
  dmReadAt: Times
  dmLastMessageAt: Times
  /**
   * An agent's message raises this and dmLastMessageAt; the user's own raises only the latter.
   */
  dmLastAgentMessageAt: Times
  replyingTo: ReplyRef | null
  /** An agent has answered with an emoji just now. */
  pendingAgentReaction: boolean
  /**
   * There is one for all agents: a new message replaces it, even if another agent is still at
   * work.
   */
  liveRun: LiveRun | null
}

type ChatActions = {
  selectChannel(channelId: string): void
  selectAgent(agentId: string, agentName: string): void
  /** The open chat with an agent is written to again, after the user was on another page. */
  restoreChatTarget(agents: { id: string; name: string }[]): void
  /**
   * Leaves selectedAgentId as it is, which is what lets restoreChatTarget find the agent again.
   */
  clearChatTarget(): void
  clearChannelSelection(): void
  /** Nothing is open after it. */
  closeConversation(): void
  setActiveTab(tab: ChatTab): void
  setSidebarSearch(text: string): void

  /** Resolves when the agent has answered. Never rejects. */
  sendAgentMessage(text: string): Promise<void>
  clearLastReply(): void
  clearOptimisticMsg(id: string): void
  setReplyingTo(reply: ReplyRef): void
  /** One of the open agent that its transcript may not have, such as a notification. */
  answerMessage(message: { content: string; timestamp: number }): void
  clearReplyingTo(): void

  /**
   * The reactor is the name shown. What is sent to a channel is stored under the user's own member
   * id.
   */
  toggleReaction(messageId: string, emoji: string, reactor: string): void
  addReactionFromAgent(messageId: string, emoji: string, agentName: string): void
  /** As they are stored in a channel. */
  noteReactions(reactions: Reaction[]): void
  dropReaction(reaction: Reaction): void
  /** A message has got the id that it keeps. */
  moveReactions(fromId: string, toId: string): void

  upsertBrowserCard(update: BrowserActivityUpdate): void
  completeBrowserCard(runId: string): void
  toggleBrowserCardCollapsed(runId: string): void

  appendLiveEvent(agentId: string, event: LiveRunEvent): void
  updateLiveEvent(agentId: string, toolCallId: string, changes: Partial<ToolEvent>): void
  clearLiveRun(): void

  bumpChannelLastMessageAt(channelId: string, time: number): void
  setDmMetas(metas: Record<string, AgentDmMeta>): void
  bumpDmMessageAt(agentId: string, time: number, author: 'user' | 'agent'): void
  markDmRead(agentId: string, time?: number): void
  setChatReadState(read: ChatReadState): void
}

/** `reactor` is "You", or an agent's name or id. */
export type Reaction = { messageId: string; emoji: string; reactor: string }

export type ChatBridge = Pick<
  TarvioBridge,
  'messageAgent' | 'chatReadStateMarkChannel' | 'chatReadStateMarkDm' | 'channelsAddReaction' | 'channelsRemoveReaction'
>
/**
 * Without a cloud the pushes are skipped, and all else works the same.
 */
type Dependencies = { bridge: ChatBridge; cloud: CloudPush | null }
export type ChatStore = ReturnType<typeof createChatStore>

/**
 * How long a reaction may stand for an answer when no agent is at work any more.
 */
const REACTION_COUNTS_MS = 4_000
/** The reaction of an agent may come a moment after its empty answer. */
const REACTION_GRACE_MS = 250
const MAX_PREVIEW_CHARS = 120
const NO_ANSWER = 'No response generated. Try rephrasing your message.'

/**
 * Three things live beside the state, where a change renders nothing: the id counter, the id of
 * the latest message sent, and the messages still without an answer. They outlast a change of
 * chat, so a conversation can be shown again with what is still waiting in it.
 */
export function createChatStore({ bridge, cloud }: Dependencies) {
  // The cloud keeps messages by these ids, so that those of an earlier start must not come again.
  let lastId = Date.now()
  // Counts across all agents. completeLiveRun compares with it to see whether the answered message
  // is the newest one.
  let lastSentId = ''
  // By message id. A Map keeps the order of insertion, so the list below runs from the oldest
  // message to the newest. An entry goes when its request ends, by an answer or by a failure.
  const unanswered = new Map<string, { agentId: string; message: ChatPageMessage }>()
  const listUnanswered = (agentId: string | null) =>
    [...unanswered.values()].flatMap((sent) => (sent.agentId === agentId ? sent.message : []))

  return create<ChatState & ChatActions>((set, get) => {
    // The default id is made anew on each call. The sender id is the same for every agent; only
    // the name tells them apart.
    const fromAgent = (agentName: string, content: string, id = `reply-${++lastId}`): ChatPageMessage => ({
      id,
      senderId: 'agent',
      senderName: agentName,
      isUser: false,
      content,
      timestamp: Date.now(),
    })
    // Asked again after each wait, because the user may have opened another chat in the meantime.
    const isOpen = (agentId: string) => get().selectedAgentId === agentId

    // For example "> Replying to Ada: the plan", a blank line, then the text. It reads replyingTo
    // from the state, so it has to run before sending clears that field.
    function quote(text: string): string {
      const { replyingTo } = get()
      return replyingTo ? `> Replying to ${replyingTo.senderName}: ${replyingTo.preview}\n\n${text}` : text
    }

    // Called once for each request that ends, failed ones included. A run of another agent, or
    // none at all, is left alone.
    function completeLiveRun(agentId: string, messageId: string) {
      const { liveRun } = get()
      if (liveRun?.agentId !== agentId) return
      if (messageId !== lastSentId) {
        // The user has written again, and the agent begins with that only now.
        set({ liveRun: { ...liveRun, startedAt: Date.now() + 1, events: [] } })
        return
      }
      const { events } = liveRun
      // "Done" is added only to a run that has shown something and has not been closed by an event
      // of its own: a lone thought becomes thought and done, while an empty run stays empty.
      const isToldOver = events.length === 0 || events.some(({ kind }) => kind === 'done')
      const done: LiveRunEvent = { id: `done-${++lastId}`, kind: 'done', timestamp: Date.now() }
      set({ liveRun: { ...liveRun, completed: true, events: isToldOver ? events : [...events, done] } })
    }

    // The reply is pushed and counted even when another chat is open. It is then neither shown nor
    // marked as read, so the agent's last message can be later than the time at which the user
    // read the chat.
    function showReply({ agentId, agentName }: ChatTarget, content: string) {
      const reply = fromAgent(agentName, content)
      const { id, timestamp } = reply
      cloud?.pushMessage({
        id,
        chatId: `dm:${agentId}`,
        senderKind: 'agent',
        senderId: agentId,
        content,
        createdAt: timestamp,
      })
      get().bumpDmMessageAt(agentId, timestamp, 'agent')
      if (!isOpen(agentId)) return
      set({ lastAgentReply: reply })
      // Marked with the reply's own time, so the chat is read exactly up to this message.
      get().markDmRead(agentId, timestamp)
    }

    /** Unless the agent has answered with an emoji. */
    async function tellNoAnswer({ agentId, agentName }: ChatTarget) {
      await new Promise((resolve) => setTimeout(resolve, REACTION_GRACE_MS))
      // The reaction is used up here, so it does not excuse the next empty answer as well.
      if (get().pendingAgentReaction) set({ pendingAgentReaction: false })
      else if (isOpen(agentId)) set({ lastAgentReply: fromAgent(agentName, NO_ANSWER) })
    }

    // A run without a card is ignored, so no card can come into being by a change.
    function changeCard(runId: string, change: (card: BrowserCard) => BrowserCard) {
      const { [runId]: card } = get().browserCards
      if (card) set({ browserCards: { ...get().browserCards, [runId]: change(card) } })
    }

    return {
      selectedChannelId: null,
      selectedAgentId: null,
      activeTab: 'chat',
      sidebarSearch: '',
      chatTarget: null,
      respondingAgents: [],
      lastAgentReply: null,
      optimisticUserMsg: null,
      queuedUserMsgs: [],
      browserCards: {},
      messageReactions: {},
      channelLastMessageAt: {},
      channelReadAt: {},
      dmReadAt: {},
      dmLastMessageAt: {},
      dmLastAgentMessageAt: {},
      replyingTo: null,
      pendingAgentReaction: false,
      liveRun: null,

      selectChannel(channelId) {
        // With a last message at 1_000 and a clock at 900, the channel is read up to 1_000; at 900
        // that message would still look unread.
        const readAt = Math.max(Date.now(), get().channelLastMessageAt[channelId] ?? 0) // the clock may have been set back
        withoutWaiting(bridge.chatReadStateMarkChannel(channelId, readAt))
        set({
          selectedChannelId: channelId,
          selectedAgentId: null,
          activeTab: 'chat',
          chatTarget: null,
          replyingTo: null,
          channelReadAt: { ...get().channelReadAt, [channelId]: readAt },
          liveRun: keepRunningLiveRun(get().liveRun),
        })
      },
      // Also run for an agent that is already open, and then starts its view afresh. The latest
      // message is among the unanswered ones that fill the queue, so optimisticUserMsg has to be
      // null or that message would appear twice.
      selectAgent(agentId, agentName) {
        get().markDmRead(agentId)
        set({
          selectedChannelId: null,
          selectedAgentId: agentId,
          activeTab: 'chat',
          chatTarget: { agentId, agentName },
          lastAgentReply: null,
          optimisticUserMsg: null,
          queuedUserMsgs: listUnanswered(agentId),
          replyingTo: null,
          liveRun: keepRunningLiveRun(get().liveRun),
        })
      },
      restoreChatTarget(agents) {
        const { chatTarget, selectedAgentId } = get()
        // If the agent is no longer in the list, the target stays null and nothing can be sent to
        // it. A target that is already set is not touched, nor is its name updated.
        const agent = agents.find(({ id }) => id === selectedAgentId)
        if (agent && !chatTarget) set({ chatTarget: { agentId: agent.id, agentName: agent.name } })
      },
      clearChatTarget: () =>
        set({
          chatTarget: null,
          lastAgentReply: null,
          optimisticUserMsg: null,
          queuedUserMsgs: listUnanswered(get().selectedAgentId),
          replyingTo: null,
          liveRun: keepRunningLiveRun(get().liveRun),
        }),
      // Leaves the agent, its target and its messages alone.
      clearChannelSelection: () => set({ selectedChannelId: null, liveRun: keepRunningLiveRun(get().liveRun) }),
      closeConversation() {
        get().clearChatTarget()
        // clearChatTarget has emptied the chat but kept what was selected, which goes here.
        set({ selectedChannelId: null, selectedAgentId: null, activeTab: 'chat' })
      },
      setActiveTab: (activeTab) => set({ activeTab }),
      setSidebarSearch: (sidebarSearch) => set({ sidebarSearch }),

      // Everything up to the request runs in one go, so the message is on screen as soon as the
      // call returns its promise. The target is taken once at the start: the answer is filed under
      // the agent that was asked, whatever chat is open by then.
      async sendAgentMessage(text) {
        const { chatTarget: target, replyingTo } = get()
        if (!target) return
        const { agentId, agentName } = target
        const prompt = quote(text)
        const now = Date.now()
        const id = `opt-${++lastId}`
        lastSentId = id
        const message: ChatPageMessage = {
          id,
          senderId: 'user',
          senderName: 'You',
          isUser: true,
          content: text,
          timestamp: now,
          ...(replyingTo && { replyTo: replyingTo }),
        }
        // Entered before the state is set, and removed as soon as the request ends.
        unanswered.set(id, { agentId, message })
        get().bumpDmMessageAt(agentId, now, 'user')
        // sentMessages still sees the state from before this message, so the former
        // optimisticUserMsg moves into the queue and the new one does not. After "One" and "Two"
        // the queue holds "One", and "Two" stands in optimisticUserMsg. Earlier messages that have
        // been answered are dropped. The run begins one millisecond after the message, so that the
        // message itself lies before it.
        set({
          respondingAgents: [...get().respondingAgents, agentId],
          pendingAgentReaction: false,
          lastAgentReply: null,
          replyingTo: null,
          liveRun: { agentId, startedAt: now + 1, events: [], completed: false },
          queuedUserMsgs: sentMessages(get()).filter((earlier) => unanswered.has(earlier.id)),
          optimisticUserMsg: message,
        })
        const chatId = `dm:${agentId}`
        cloud?.pushChat({ id: chatId, kind: 'dm', title: agentName, agentId, updatedAt: now })
        // Without the quote, which only the agent gets to see.
        cloud?.pushMessage({ id, chatId, senderKind: 'user', senderId: USER_MEMBER_ID, content: text, createdAt: now })

        // settle turns a rejection into a result with ok false, which is how this method keeps its
        // promise never to reject.
        const answer = await settle(bridge.messageAgent(agentId, prompt))
        unanswered.delete(id)
        completeLiveRun(agentId, id)
        // Read again after the wait, since other messages may have been sent or answered. Only one
        // entry goes: with two messages waiting, ada, ada becomes ada, and the agent still counts
        // as busy. toSpliced makes a new array and leaves the one in the state unchanged.
        const { respondingAgents } = get()
        set({ respondingAgents: respondingAgents.toSpliced(respondingAgents.indexOf(agentId), 1) })
        // An error is shown only in the chat it belongs to. It is not pushed and does not count as
        // a message of the agent.
        if (!answer.ok) {
          if (isOpen(agentId)) set({ lastAgentReply: fromAgent(agentName, `Error: ${answer.error}`) })
          return
        }
        // Cleaning can leave nothing, as with an output that is only an attachment mark, and that
        // is handled like an empty answer.
        const reply = cleanReply(answer.value)
        if (reply) showReply(target, reply)
        else await tellNoAnswer(target)
      },
      clearLastReply: () => set({ lastAgentReply: null }),
      // A message may have moved from one place to the other since it was sent, so both are looked
      // at. An unknown id changes nothing that is shown.
      clearOptimisticMsg(id) {
        const { queuedUserMsgs, optimisticUserMsg } = get()
        if (optimisticUserMsg?.id === id) set({ optimisticUserMsg: null })
        else set({ queuedUserMsgs: queuedUserMsgs.filter((message) => message.id !== id) })
      },
      setReplyingTo: (replyingTo) => set({ replyingTo }),
      answerMessage({ content, timestamp }) {
        const { chatTarget } = get()
        const message = cleanReply(content) // as it reads where the transcript has it
        if (!chatTarget || !message) return
        // The time comes after the spread so that it replaces the present moment that fromAgent
        // puts in: the message keeps the time at which it was first said.
        const lastAgentReply = { ...fromAgent(chatTarget.agentName, message), timestamp }
        // The shown message and the reference to it are set together and share one id, so the next
        // message sent will quote it.
        set({ lastAgentReply, replyingTo: referTo(lastAgentReply) })
      },
      clearReplyingTo: () => set({ replyingTo: null }),

      // The change is shown at once and the request follows. Whether to add or remove is decided
      // by what was there before, not by the answer.
      toggleReaction(messageId, emoji, reactor) {
        const { messageReactions, selectedChannelId } = get()
        const reactors = messageReactions[messageId]?.[emoji] ?? []
        const isThere = reactors.includes(reactor)
        const next = isThere ? reactors.filter((name) => name !== reactor) : [...reactors, reactor]
        set({ messageReactions: withReactors(messageReactions, messageId, emoji, next) })
        // Only reactions in a channel are sent to the main process; in a chat with an agent they
        // stay in this state.
        if (!selectedChannelId) return
        const author = { authorKind: 'user', authorId: USER_MEMBER_ID } as const
        withoutWaiting(
          isThere
            ? bridge.channelsRemoveReaction(messageId, USER_MEMBER_ID, emoji)
            : bridge.channelsAddReaction({ messageId, ...author, emoji }),
        )
      },
      addReactionFromAgent(messageId, emoji, agentName) {
        get().noteReactions([{ messageId, emoji, reactor: agentName }])
        // Makes tellNoAnswer keep silent if the run of the agent ends without words.
        set({ pendingAgentReaction: true })
        // While any agent is at work the mark stays, and goes with the next empty answer or the
        // next message sent. Otherwise it would lapse here, and a long run that answered with an
        // emoji would be reported as no answer.
        setTimeout(() => {
          // An agent thinks its run over before it ends.
          if (get().respondingAgents.length === 0) set({ pendingAgentReaction: false })
        }, REACTION_COUNTS_MS)
      },
      // The outer object is copied once, and the entry of a message is replaced only when a
      // reactor is new. Entries without news keep their identity, which is what the comparison at
      // the end relies on to avoid a needless update.
      noteReactions(reactions) {
        const before = get().messageReactions
        const noted = { ...before } // once: an old channel has thousands of them
        for (const { messageId, emoji, reactor } of reactions) {
          const reactors = noted[messageId]?.[emoji] ?? []
          // Looks into the copy, not the state, so the same reaction twice in one list counts
          // once.
          if (!reactors.includes(reactor)) noted[messageId] = { ...noted[messageId], [emoji]: [...reactors, reactor] }
        }
        if (reactions.some(({ messageId }) => noted[messageId] !== before[messageId])) set({ messageReactions: noted })
      },
      dropReaction({ messageId, emoji, reactor }) {
        const { messageReactions } = get()
        const reactors = messageReactions[messageId]?.[emoji] ?? []
        // Nothing is set for a reaction that is not there, so no listener is called in vain.
        if (!reactors.includes(reactor)) return
        const next = reactors.filter((name) => name !== reactor)
        set({ messageReactions: withReactors(messageReactions, messageId, emoji, next) })
      },
      moveReactions(fromId, toId) {
        // The old id disappears in the same step, so the reactions are never listed under both.
        const { [fromId]: moved, ...others } = get().messageReactions
        if (moved) set({ messageReactions: { [toId]: moved, ...others } })
      },

      upsertBrowserCard(update) {
        // An update must not open a card that the user has folded. A new run starts unfolded.
        const collapsed = get().browserCards[update.runId]?.collapsed ?? false
        set({ browserCards: { ...get().browserCards, [update.runId]: { ...update, collapsed } } })
      },
      // A card folds when its run ends, but only the first time: if the user has opened it since,
      // a second report of the end leaves it open.
      completeBrowserCard: (runId) =>
        changeCard(runId, (card) =>
          card.status === 'completed' ? card : { ...card, status: 'completed', collapsed: true },
        ),
      toggleBrowserCardCollapsed: (runId) => changeCard(runId, (card) => ({ ...card, collapsed: !card.collapsed })),

      appendLiveEvent(agentId, event) {
        const { liveRun } = get()
        // Events of an agent other than the one in the run are dropped.
        if (liveRun?.agentId === agentId) set({ liveRun: { ...liveRun, events: [...liveRun.events, event] } })
      },
      updateLiveEvent(agentId, toolCallId, changes) {
        const { liveRun } = get()
        if (liveRun?.agentId !== agentId) return
        // Thoughts and other tool calls pass through unchanged; only the event with this call id
        // takes the new status, duration or error.
        const events = liveRun.events.map((event) =>
          event.kind === 'tool' && event.toolCallId === toolCallId ? { ...event, ...changes } : event,
        )
        set({ liveRun: { ...liveRun, events } })
      },
      clearLiveRun: () => set({ liveRun: null }),

      bumpChannelLastMessageAt: (channelId, time) =>
        set((state) => raised(state, 'channelLastMessageAt', { [channelId]: time })),
      // Turns the data of each agent into one map per field: ada with 9 and 7 gives ada: 9 for the
      // last message and ada: 7 for the last one by the agent. An older time does not undo a newer
      // one that is already known.
      setDmMetas(metas) {
        const each = (field: keyof AgentDmMeta) =>
          Object.fromEntries(Object.entries(metas).map(([agentId, meta]) => [agentId, meta[field]]))
        set((state) => raised(state, 'dmLastMessageAt', each('lastMessageAt')))
        set((state) => raised(state, 'dmLastAgentMessageAt', each('lastAgentMessageAt')))
      },
      bumpDmMessageAt(agentId, time, author) {
        set((state) => raised(state, 'dmLastMessageAt', { [agentId]: time }))
        if (author === 'agent') set((state) => raised(state, 'dmLastAgentMessageAt', { [agentId]: time }))
      },
      markDmRead(agentId, time = Date.now()) {
        withoutWaiting(bridge.chatReadStateMarkDm(agentId, time))
        // Reading up to an earlier time does not make later messages unread again.
        set((state) => raised(state, 'dmReadAt', { [agentId]: time }))
      },
      // Replaces both maps instead of raising them, and copies them, so the state does not share
      // objects with the caller.
      setChatReadState: ({ channels, dms }) => set({ channelReadAt: { ...channels }, dmReadAt: { ...dms } }),
    }
  })
}

/** What the user has sent, as long as the transcript may not have it. */
export function sentMessages({ queuedUserMsgs, optimisticUserMsg }: ChatState): ChatPageMessage[] {
  // Oldest first: whatever waits in the queue was sent before the optimistic message. The result
  // is a new array in either case.
  return optimisticUserMsg ? [...queuedUserMsgs, optimisticUserMsg] : [...queuedUserMsgs]
}

/**
 * Every run of white space becomes one space, so "Roses:", a line break and "which ones?" fit on
 * the one line that quote() gives them. A longer text is cut by the limit for previews.
 */
export function referTo({ id, senderName, content }: ChatPageMessage): ReplyRef {
  const line = stripMentionsTrailer(content).replace(/\s+/g, ' ').trim()
  return { messageId: id, senderName, preview: cutText(line, MAX_PREVIEW_CHARS) }
}

/** A run that is over belongs to the chat that the user leaves. */
function keepRunningLiveRun(liveRun: LiveRun | null): LiveRun | null {
  // A run still going is kept, so its events are there when the user comes back to that agent.
  return liveRun?.completed ? null : liveRun
}

/**
 * Returns new objects and leaves no empty ones behind: without reactors the emoji goes, and
 * without emojis the whole message goes. Code that lists the reactions therefore meets no emoji
 * with nobody behind it.
 */
function withReactors(
  all: ChatState['messageReactions'],
  messageId: string,
  emoji: string,
  reactors: string[],
): ChatState['messageReactions'] {
  const { [emoji]: _before, ...otherEmojis } = all[messageId] ?? {}
  const ofMessage = reactors.length > 0 ? { ...all[messageId], [emoji]: reactors } : otherEmojis
  const { [messageId]: _message, ...others } = all
  return Object.keys(ofMessage).length > 0 ? { ...all, [messageId]: ofMessage } : others
}

/** Times only ever grow; the same state comes back when none does. */
function raised<Field extends 'channelLastMessageAt' | 'dmLastMessageAt' | 'dmLastAgentMessageAt' | 'dmReadAt'>(
  state: ChatState & ChatActions,
  field: Field,
  times: Times,
): ChatState & ChatActions {
  const known = state[field]
  // An unknown id counts as 0, so a time of 0 is never entered. With ada at 5, the times ada: 4
  // and bob: 3 give ada: 5 and bob: 3.
  const later = Object.entries(times).filter(([id, time]) => time > (known[id] ?? 0))
  // Zustand calls no listeners when it gets the same state object back, so times that bring
  // nothing new render nothing.
  return later.length > 0 ? { ...state, [field]: { ...known, ...Object.fromEntries(later) } } : state
}
