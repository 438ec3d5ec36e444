/** Brings stored conversations back into tabs. */
import type { ChatMessageRecord, SessionTimelineEntry, ShownEnd, TabHealth } from '../../../window-bridge/chat.ts'
import { stripContextPrefixes } from '../../../window-bridge/context-prefixes.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { INITIAL_RENDER_CAP } from '../../chat/conversation/message-window.ts'
import type { ConversationActions } from '../session-store-types.ts'
import { DEFAULT_TAB_TITLE, isBusy, makeLocalTab, type SessionTab, type TabMessage, versionId } from '../session-tab.ts'
import { ENGINE_VERSION } from './answer-writer.ts'
import { answerOf } from './bridge-answer.ts'
import { changeTab, findTab, newMessage, type SessionAccess } from './changes.ts'
import { sinceCleared } from './conversation-digest.ts'
import { ConversationRules } from './conversation-rules.ts'
import { withMissedAnswers } from './missed-answers.ts'
import { CLOSED_PANEL_STATE } from './panels.ts'
import { finished, withInterruption } from './run-state.ts'
import type { ConversationSaver } from './saving.ts'
import { shownConversation } from './shown-conversation.ts'

/**
 * A tab that is left again within this time costs no read of the database.
 */
const HYDRATION_DELAY_MS = 100
const OLDER_MESSAGES_DELAY_MS = 100
const RECENT_CONVERSATIONS = 10

type StoredConversation = {
  id: string
  title: string | null
  projectPath: string | undefined
  /** Where the engine still knows of it. */
  session: TabHealth | undefined
  /**
   * What fromRecord made of the rows, before shownConversation chooses which of them are shown.
   * All of them when the engine knows the session, otherwise the newest ones that #loadRows was
   * asked for.
   */
  rows: TabMessage[]
}

export class ConversationLoader implements Omit<ConversationActions, 'persistAll'> {
  readonly #access: SessionAccess
  readonly #tarvio: TarvioBridge
  readonly #saver: ConversationSaver
  /**
   * At most one waiting load for each tab id. A new call replaces the timer, and the load removes
   * its own entry as it starts.
   */
  readonly #hydrationTimers = new Map<string, ReturnType<typeof setTimeout>>()
  /** Tabs whose stored messages were loaded, or that have none. */
  readonly #hydratedTabs = new Set<string>()

  constructor(access: SessionAccess, tarvio: TarvioBridge, saver: ConversationSaver) {
    this.#access = access
    this.#tarvio = tarvio
    this.#saver = saver
  }

  /** Waits a moment, so that tabs that are only passed by are not loaded. */
  hydrateWhenEmpty = ({ id, messages }: SessionTab): void => {
    if (messages.length || this.#hydratedTabs.has(id)) return
    clearTimeout(this.#hydrationTimers.get(id))
    const hydrate = async () => {
      this.#hydrationTimers.delete(id)
      const stored = await this.#loadMessages(id)
      // No answer leaves the tab unmarked, so a later call tries again. Messages that arrived
      // during the wait win over the stored ones. An empty list is an answer too: the tab is
      // marked below and not read again.
      if (!stored || findTab(this.#access, id)?.messages.length) return
      this.#hydratedTabs.add(id)
      if (!stored.length) return
      // A run may have begun while the rows were loading; then the stored messages go in as they
      // are, because a note of an interruption would be wrong for it.
      changeTab(this.#access, id, (tab) => ({ messages: isBusy(tab) ? stored : withInterruption(stored) }))
    }
    this.#hydrationTimers.set(id, setTimeout(hydrate, HYDRATION_DELAY_MS))
  }

  /**
   * Opens the conversation in a tab of the same id, or shows the tab that already has it, and
   * returns that id. The engine's health decides the way: a session that it still knows is loaded
   * whole and completed from its timeline, any other opens with its newest rows and gets the rest
   * later.
   */
  resumeSession = async (conversationId: string, title: string | null, projectPath?: string): Promise<string> => {
    const show = () =>
      changeTab(this.#access, conversationId, () => ({ hasUnread: false }), {
        ...CLOSED_PANEL_STATE,
        activeTabId: conversationId,
        isExpanded: true,
      })
    // A tab that is open is only selected and shown. Its messages are not loaded again, as they
    // may be newer than the stored ones.
    if (findTab(this.#access, conversationId)) {
      const { activeTabId, selectTab } = this.#access.getState()
      if (conversationId !== activeTabId) selectTab(conversationId) // with its mode and its model
      show()
      return conversationId
    }

    // Both are asked at once, though the newest rows go unused when the engine turns out to know
    // the session.
    const [health, latest] = await Promise.all([
      answerOf(this.#tarvio.tabHealth()),
      this.#loadRows(conversationId, INITIAL_RENDER_CAP),
    ])
    const session = health?.tabs.find(({ tabId }) => tabId === conversationId)
    const rows = session ? await this.#loadRows(conversationId) : latest
    const tab = await this.#reopen({ id: conversationId, title, projectPath, session, rows: rows ?? [] })
    // Looked up a second time because the waits above leave room for another call to open the same
    // conversation. The tab made here is then dropped, and show() works on the one in the list; it
    // must come after this line, since it changes a tab that has to be there.
    if (!findTab(this.#access, conversationId)) this.#access.setState(({ tabs }) => ({ tabs: [...tabs, tab] }))
    show()
    // A known session already has all its rows, so only the other case needs #bringOlder, and only
    // when more rows came than the cap; a shorter list counts as the whole conversation. The tab
    // is handed over as it was opened, for #bringOlder to compare with.
    if (session) await this.#bringBackMissed(session)
    else if (latest && latest.length > INITIAL_RENDER_CAP) setTimeout(this.#bringOlder, OLDER_MESSAGES_DELAY_MS, tab)
    return conversationId
  }

  /**
   * Works through the sessions one after the other. Each one makes its tab the active one, so the
   * last that is alive and has a stored conversation ends up in front.
   */
  reopenRunning = async (): Promise<void> => {
    const health = await answerOf(this.#tarvio.tabHealth())
    for (const { tabId, alive } of health?.tabs ?? []) {
      const conversation = alive ? await answerOf(this.#tarvio.chatGetConversation(tabId)) : undefined
      if (conversation) await this.resumeSession(tabId, conversation.title, conversation.folder)
    }
  }

  loadPersistedConversations = async (): Promise<void> => {
    const listed = (await answerOf(this.#tarvio.chatListConversations(RECENT_CONVERSATIONS))) ?? []
    // The result keeps the order of the list whichever load ends first, so the first conversation
    // with messages becomes the active tab. A load without an answer counts as empty and is left
    // out below.
    const loaded = await Promise.all(
      listed.map(async ({ id, title, model, folder }) => {
        const messages = withInterruption((await this.#loadMessages(id)) ?? [])
        return makeLocalTab({
          id,
          title: title || DEFAULT_TAB_TITLE,
          sessionModel: model,
          rememberedPrompts: [],
          ...(folder && { workingDirectory: folder, hasChosenDirectory: true }),
          ...reopened(messages),
        })
      }),
    )
    const tabs = loaded.filter(({ messages }) => messages.length)
    const open = this.#access.getState().tabs
    // Read only after all loads, so that nothing the user did meanwhile is lost: the tabs are
    // replaced only while a single, still empty tab is open.
    if (!tabs[0] || open.length !== 1 || open[0]?.messages.length) return
    // Without the mark, one of these tabs that is emptied later would be filled from the database
    // again.
    for (const { id } of tabs) this.#hydratedTabs.add(id)
    this.#access.setState({ tabs, activeTabId: tabs[0].id })
  }

  /** The engine gets its own memory of the conversation back, where it has one. That would end a run which still goes on. */
  async #reopen({ id, title, projectPath, session, rows }: StoredConversation): Promise<SessionTab> {
    // An empty path falls back like a missing one, and hasChosenDirectory then stays false
    // although a directory is set.
    const workingDirectory = projectPath || this.#access.getState().staticInfo?.homePath || '~'
    const isRunning = session?.alive ?? false
    if (!isRunning) void answerOf(this.#tarvio.createSession(id))
    // Needed before the restore, which is told through endOf how the shown conversation ends.
    const stored = this.#shown(id, rows)
    const isRestored = !isRunning && (await answerOf(this.#tarvio.restoreSession(id, id, endOf(stored))))
    // With no stored rows, the engine's own timeline fills the tab instead.
    const messages = stored.length ? asLeft(stored, session) : await this.#loadTimeline(id, workingDirectory)
    this.#hydratedTabs.add(id)
    // Later entries win. joinedRun stands last because for a running session it must replace the
    // claudeSessionId of null and the needsContextRecovery that reopened has set. A session
    // neither running nor restored keeps both, and starts with no remembered prompts.
    return makeLocalTab({
      id,
      claudeSessionId: isRestored ? id : null,
      title: title || 'Resumed Session',
      workingDirectory,
      hasChosenDirectory: Boolean(projectPath),
      ...(isRestored ? { messages } : reopened(messages)),
      ...(!isRunning && !isRestored && { rememberedPrompts: [] }),
      ...(isRunning && joinedRun(session!, messages)),
    })
  }

  /** After a page was loaded anew in the middle of a run. */
  async #bringBackMissed({ tabId, claudeSessionId, alive }: TabHealth): Promise<void> {
    const told = await this.#loadTimeline(claudeSessionId, '')
    // Merged with the messages the tab has at this moment, not with those from before the load, so
    // that what arrived in between stays.
    changeTab(this.#access, tabId, (tab) => ({
      messages: withMissedAnswers(tab.messages, told, new ConversationRules(this.#access).of(tab)),
    }))
    if (alive) await answerOf(this.#tarvio.createSession(tabId)) // tells what is being said at this moment
    this.#saver.persistTabTail(tabId, 'now')
  }

  /**
   * A conversation opens with its newest messages, and the others come once these are drawn. Only with all of them is it
   * certain which ones belong to a version that is not shown.
   */
  #bringOlder = async ({ id, messages: opened }: SessionTab): Promise<void> => {
    const rows = await this.#loadRows(id)
    // Gives up when there is no answer, or when the tab no longer starts with the message it
    // opened with, for instance because it was closed.
    if (!rows || findTab(this.#access, id)?.messages[0]?.id !== opened[0]?.id) return
    const known = new Map(opened.map((message) => [message.id, message]))
    changeTab(this.#access, id, ({ messages }) => {
      // Compared as objects, so a message that was replaced counts as changed even under the same
      // id. Example: opened with m3 and m4, now m3, a new m4 and m5. Then changedAt is 1, later
      // holds the new m4 and m5, and before becomes m1, m2, m3 from the full load.
      const changedAt = opened.findIndex((message, at) => message !== messages[at]) // the user has edited one already
      const later = messages.slice(changedAt < 0 ? opened.length : changedAt)
      // Messages written since the opening may be among the rows by now. They come back through
      // later, and would stand there twice if the rows kept them.
      const added = new Set(later.map((message) => message.id).filter((laterId) => !known.has(laterId)))
      const stored = rows.filter((row) => !added.has(row.id))
      // A system message at the end may have been added on opening and have no row. It is carried
      // over unless a row has its id.
      const note = opened.filter(({ role }, at) => role === 'system' && at === opened.length - 1)
      const all = [
        ...this.#shown(id, stored),
        ...note.filter((message) => !stored.some((row) => row.id === message.id)),
      ]
      const end = changedAt < 0 ? all.length : all.findIndex((message) => message.id === opened[changedAt]!.id)
      // The changed message is not in the full conversation, so there is no place to join the two
      // parts. The tab stays as it is; slicing with -1 would silently drop the last message
      // instead.
      if (end < 0) return {}
      // Only the full load knows the branches of a message, so such a message is taken from there;
      // the others stay the very objects the tab already holds.
      const before = all
        .slice(0, end)
        .map((message) => (message.branches ? message : (known.get(message.id) ?? message)))
      return { messages: [...before, ...later] }
    })
  }

  /** Undefined when the database did not answer. */
  async #loadMessages(conversationId: string): Promise<TabMessage[] | undefined> {
    const rows = await this.#loadRows(conversationId)
    return rows && this.#shown(conversationId, rows)
  }

  async #loadRows(conversationId: string, latest?: number): Promise<TabMessage[] | undefined> {
    const records = await answerOf(this.#tarvio.chatGetMessages(conversationId, latest))
    // Undefined stands for no answer and an empty list for no messages; callers treat the two
    // differently.
    return records?.map(fromRecord)
  }

  /**
   * Each way of showing stored rows goes through here, so that the saver learns which messages
   * came from the database.
   */
  #shown(conversationId: string, rows: TabMessage[]): TabMessage[] {
    const messages = shownConversation(conversationId, rows)
    this.#saver.markStored(messages)
    return messages
  }

  /**
   * Unlike #loadRows, this turns a missing answer into an empty list, which leaves the
   * conversation as it is.
   */
  async #loadTimeline(sessionId: string, folder: string): Promise<TabMessage[]> {
    const entries = (await answerOf(this.#tarvio.loadSession(sessionId, folder))) ?? []
    return entries.map(fromTimeline)
  }
}

/**
 * Expects messages that asLeft has been through: fromRecord marks a running tool as completed, and
 * only stillAtWork sets it back to running, on which the activity text depends.
 */
const joinedRun = ({ claudeSessionId, activeRequestId }: TabHealth, messages: TabMessage[]): Partial<SessionTab> => ({
  claudeSessionId,
  activeRequestId,
  ...(activeRequestId === null && { askedChatMode: 'code' }), // the engine does nothing, so a coding CLI is at work
  status: 'running',
  currentActivity: messages.at(-1)?.toolStatus === 'running' ? 'Working...' : 'Thinking...',
  sessionVersion: ENGINE_VERSION,
  needsContextRecovery: false,
  hasMissedText: true,
})

/**
 * Undefined for an empty conversation. If it ends with a prompt that got no answer, lastPrompt
 * names that prompt and lastAnswer is empty.
 */
function endOf(stored: TabMessage[]): ShownEnd | undefined {
  const prompt = sinceCleared(stored).findLast(({ role }) => role === 'user')
  const last = stored.at(-1)
  return (
    last && {
      lastPrompt: prompt ? versionId(prompt) : '', // the engine has kept only what was cleared
      lastAnswer: last.role === 'assistant' ? last.content : '',
    }
  )
}

/** What the engine still knows of is brought back whole. */
function asLeft(stored: TabMessage[], session: TabHealth | undefined): TabMessage[] {
  if (!session) return withInterruption(stored)
  return stored.map(session.alive ? stillAtWork : finished)
}

/**
 * isUnfinished is the trace that fromRecord leaves of a tool that was stored while running.
 */
function stillAtWork(message: TabMessage): TabMessage {
  return message.role === 'tool' && message.isUnfinished ? { ...message, toolStatus: 'running' } : message
}

/**
 * For an empty list the length 0 is spread, which adds nothing, so a conversation without messages
 * asks for no recovery.
 */
const reopened = (messages: TabMessage[]) => ({ messages, ...(messages.length && { needsContextRecovery: true }) })

/** No tool of an earlier session is still at work. */
function fromRecord(record: ChatMessageRecord): TabMessage {
  // The status is read from the record as stored, not from the copy being built. A tool stored as
  // running therefore becomes completed and isUnfinished, and asLeft can still tell it apart.
  const message = record as TabMessage
  return {
    ...message,
    content: message.role === 'user' ? stripContextPrefixes(message.content) : message.content,
    ...(message.toolStatus && { toolStatus: 'completed' }),
    ...(message.toolStatus === 'running' && { isUnfinished: true }),
  }
}

/**
 * The timeline carries no state of a tool, so each named tool counts as completed.
 */
function fromTimeline({ role, content, toolName, timestamp }: SessionTimelineEntry): TabMessage {
  const text = role === 'user' ? stripContextPrefixes(content) : content
  return newMessage(role, text, { timestamp, ...(toolName && { toolName, toolStatus: 'completed' }) })
}
