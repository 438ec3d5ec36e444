/**
 * What the user is writing and what goes with it. The draft belongs to no tab: it stays when the user changes to
 * another one, and when the page is loaded anew.
 */
import { create, type StoreApi } from 'zustand'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { AvailableModelsStore } from '../../state/available-models.ts'
import { activeTab, openPanel } from '../../state/session-selectors.ts'
import type { SessionStore } from '../../state/session-store.ts'
import { type CommandActions, createCommandActions } from './commands.ts'
import { type Draft, joinDrafts, loadDraft, type OpenStorage, saveDraft, saveDraftFiles } from './draft.ts'
import { createFileActions, type FileActions } from './files.ts'
import { createKeyActions, type KeyActions } from './keys.ts'
import { insertMention, moveMentions, reconcileMentions } from './mentions.ts'
import { createSendingActions, type SendingActions } from './sending.ts'
import type { SkillEntry } from './slash-commands.ts'
import { derivePillContext, EMPTY, type PillContext, type Team } from './team.ts'
import { type Typeahead, TypeaheadLists, type TypeaheadRow, withNextRow } from './typeahead.ts'

export type ComposerDependencies = {
  tarvio: TarvioBridge
  sessions: SessionStore
  /** Right after the start, the model is named before it is chosen. */
  whenBackendChosen: () => Promise<void> | undefined
  models: AvailableModelsStore
  storage: OpenStorage
  /** Scrolls the conversation; answers whether it did. */
  turnPage: (direction: 1 | -1) => boolean
  team: Team
  listSkills: () => Promise<SkillEntry[]>
}

type ComposerState = Draft & {
  /** New each time the field shall take the focus, with the caret at this place or where it was. */
  caret: { at: number | null }
  typeahead: Typeahead | null
  skills: readonly SkillEntry[]
  pill: PillContext
  /** The message that the next text to an agent answers. */
  replyingTo: { senderName: string; preview: string } | null
  /** Why the last post did not reach its channel. */
  channelSendError: string | null
  /** Why files did not go along. */
  fileProblem: string | null
}

type WritingActions = {
  /** For what the user types; `caret` is where that has led. */
  edit(text: string, caret: number): void
  /** Puts words before what is written already. */
  beginWith(words: string): void
  /** Adds words at the end, wherever the user writes meanwhile. */
  append(words: string): void
  openMentionFromMenu(prefix: '@' | '#', at: number): void
  choose(row: TypeaheadRow): void
  highlight(step: 1 | -1): void
  closeTypeahead(): void
  loadSkills(): Promise<void>
  focusField(): void
  cancelReply(): void
  /** The next text goes to the main chat. */
  clearDestination(): void
}

export type Composer = ComposerState & WritingActions & KeyActions & CommandActions & SendingActions & FileActions
export type ComposerAccess = Pick<StoreApi<Composer>, 'getState' | 'setState'>

export function createComposer(dependencies: ComposerDependencies) {
  const { sessions, storage, team } = dependencies
  const lists: TypeaheadLists = new TypeaheadLists(dependencies, () => {
    useComposer.setState(({ typeahead }) => ({
      skills: lists.skills,
      typeahead: typeahead && lists.refresh(typeahead),
    }))
  })

  const useComposer = create<Composer>((set, get, access) => ({
    ...loadDraft(storage),
    caret: { at: null },
    typeahead: null,
    skills: [],
    pill: EMPTY,
    replyingTo: null,
    channelSendError: null,
    fileProblem: null,

    edit(text, caret) {
      const { text: before, mentions: earlier, typeahead: open } = get()
      const mentions = reconcileMentions(before, text, earlier)
      const typeahead = lists.afterEdit(text, caret, mentions, open)
      set({ text, mentions, typeahead, channelSendError: null })
    },
    beginWith(words) {
      const draft = joinDrafts({ text: words, mentions: [] }, get())
      set({ ...draft, caret: { at: words.length }, typeahead: null })
    },
    append: (words) => set(({ text }) => ({ text: text ? `${text} ${words}` : words, typeahead: null })),
    openMentionFromMenu(prefix, at) {
      const { text, mentions } = get()
      const inserted = /\S$/.test(text.slice(0, at)) ? ` ${prefix}` : prefix
      const triggerEnd = at + inserted.length
      set({
        text: text.slice(0, at) + inserted + text.slice(at),
        mentions: moveMentions(mentions, at, inserted.length),
        caret: { at: triggerEnd },
        typeahead: lists.mentions({ prefix, query: '', triggerStart: triggerEnd - 1, triggerEnd }),
      })
    },
    choose(row) {
      const { text, mentions, typeahead, chooseCommand } = get()
      if ('command' in row) return chooseCommand(row)
      if (typeahead?.kind !== 'mentions') return
      const { caret, ...draft } = insertMention(text, mentions, typeahead.trigger, row)
      set({ ...draft, caret: { at: caret }, typeahead: null })
    },
    highlight: (step) => set(({ typeahead }) => ({ typeahead: typeahead && withNextRow(typeahead, step) })),
    closeTypeahead: () => set({ typeahead: null }),
    loadSkills: () => lists.loadSkills(),
    focusField: () => set({ caret: { at: null } }),
    cancelReply: () => team.chat.getState().clearReplyingTo(),
    clearDestination() {
      const { clearChatTarget, clearChannelSelection } = team.chat.getState()
      if (get().pill.pillKind === 'agent') clearChatTarget()
      else clearChannelSelection()
    },
    ...createKeyActions(access, dependencies),
    ...createCommandActions(access, dependencies, lists),
    ...createSendingActions(access, dependencies),
    ...createFileActions(access, dependencies),
  }))

  useComposer.subscribe((now, before) => {
    if (now.text !== before.text || now.mentions !== before.mentions) saveDraft(storage, now)
  })
  // Whoever goes to a tab, or opens its conversation, goes on writing.
  sessions.subscribe((now, before) => {
    const { typeahead, closeTypeahead, focusField } = useComposer.getState()
    const isOtherTab = now.activeTabId !== before.activeTabId
    const files = activeTab(now)?.attachments
    if (files && files !== activeTab(before)?.attachments) saveDraftFiles(storage, files)
    if (isOtherTab && typeahead?.kind === 'mentions') closeTypeahead()
    if (isOtherTab || (now.isExpanded !== before.isExpanded && !openPanel(now))) focusField()
  })
  followDestination(team, useComposer)
  return useComposer
}

function followDestination({ chat, channels }: Team, { getState, setState }: ComposerAccess) {
  const follow = () => {
    const { chatTarget, selectedChannelId, replyingTo } = chat.getState()
    const willAnswer = replyingTo !== null && replyingTo !== getState().replyingTo
    setState({ pill: derivePillContext(chatTarget, selectedChannelId, channels.getState().channels), replyingTo })
    if (willAnswer) getState().focusField()
  }
  chat.subscribe(follow)
  channels.subscribe(follow)
  follow()
}
