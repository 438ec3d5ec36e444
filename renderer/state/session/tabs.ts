/** The strip of tabs and what each tab is set to. */
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import { LEGACY_TARVIO_Y4_MODEL } from '../../../window-bridge/models/model-ids.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { activeTab } from '../session-selectors.ts'
import type { TabActions, TabState } from '../session-store-types.ts'
import { DEFAULT_TAB_TITLE, isBusy, makeLocalTab, type SessionTab } from '../session-tab.ts'
import { answerOf } from './bridge-answer.ts'
import {
  changeActiveTab,
  changeTab,
  findTab,
  newMessage,
  type SessionAccess,
  withoutAnswerOf,
  workingFolder,
} from './changes.ts'
import { cliRouteOf, isServedByCli, startCli } from './cli-routes.ts'
import { buildConversationContextDigest } from './conversation-digest.ts'
import { CLOSED_PANEL_STATE } from './panels.ts'

/**
 * closeTab and clearTab call persistTabTail with 'now' before they drop messages. hydrateWhenEmpty
 * runs at the end of selectTab.
 */
type Dependencies = {
  tarvio: TarvioBridge
  hydrateWhenEmpty: (tab: SessionTab) => void
  persistTabTail: (tabId: string, when?: 'now') => void
}

export function initialTabState(): TabState {
  const tab = makeLocalTab()
  return {
    tabs: [tab],
    activeTabId: tab.id,
    liveAnswers: {},
    isExpanded: false,
    staticInfo: null,
    assistantMode: 'chat',
    chatMode: 'chat',
    preferredModel: null,
    claudeCodeModel: 'sonnet',
    claudeCodePermissions: 'bypass',
    codexModel: 'gpt-5.5',
    codexPermissions: 'full-auto',
    geminiModel: 'gemini-2.5-flash-lite',
    geminiPermissions: 'full-auto',
  }
}

/**
 * Actions reach one another through getState(), so each works on the state as it stands at that
 * moment. Only registerFirstTab and createTab wait for an answer; the others change the store
 * without waiting for the bridge.
 */
export function createTabActions(
  access: SessionAccess,
  { tarvio, hydrateWhenEmpty, persistTabTail }: Dependencies,
): TabActions {
  const { getState, setState } = access
  // Read at each call, because staticInfo is null until initStaticInfo has filled it. Until then
  // the folder is '~'.
  const homeFolder = () => getState().staticInfo?.homePath ?? '~'

  /** Gives the active tab its CLI session ahead of the next prompt. */
  function prewarmActiveTabBackend() {
    // The state is read here and not passed in, so callers have to make their change first;
    // otherwise the CLI would start for the earlier tab, mode or model.
    const state = getState()
    const tab = activeTab(state)
    // Which model stands for Y4 is known only with the prompt.
    const preferredModel = state.preferredModel === LEGACY_TARVIO_Y4_MODEL ? null : state.preferredModel
    // Only the choice of route sees null in place of the Y4 model; startCli below still gets the
    // unchanged state.
    const route = cliRouteOf({ ...state, preferredModel })
    if (!tab || isBusy(tab) || !route) return
    const digest = buildConversationContextDigest(tab.messages)
    withoutWaiting(startCli(tarvio, route, { tab, folder: workingFolder(state, tab), digest, models: state }))
  }

  return {
    async registerFirstTab() {
      // Taken before the wait, during which the user may open, close or switch tabs. The id still
      // finds the right one afterwards.
      const { id } = getState().tabs[0]!
      await getState().initStaticInfo()
      // A folder that the user chose during the wait stays; the empty change leaves such a tab as
      // it is.
      changeTab(access, id, (tab) => (tab.hasChosenDirectory ? {} : { workingDirectory: homeFolder() }))
      // It keeps its id: under another one it would be another tab, and what the user began in it would end.
      if (findTab(access, id)) withoutWaiting(tarvio.createSession(id))
    },
    async createTab() {
      const created = await answerOf(tarvio.createTab())
      // Without an answer from the bridge, the tab keeps the id that makeLocalTab gave it, so a
      // new tab opens either way.
      const tab = makeLocalTab({ ...(created && { id: created.tabId }), workingDirectory: homeFolder() })
      setState(({ tabs }) => ({ ...CLOSED_PANEL_STATE, tabs: [...tabs, tab], activeTabId: tab.id }))
      prewarmActiveTabBackend()
      return tab.id
    },
    selectTab(tabId) {
      const { activeTabId, chatMode, toggleExpanded } = getState()
      const tab = findTab(access, tabId)
      if (!tab) return
      // Selecting the tab that is already active opens or folds the view instead.
      if (tabId === activeTabId) toggleExpanded()
      else {
        // The tab brings its own model, even null, but its chat mode only if it has one. With
        // 'build' on and a tab that has no lastHandledChatMode, 'build' stays on.
        changeTab(access, tabId, () => ({ hasUnread: false }), {
          ...CLOSED_PANEL_STATE,
          activeTabId: tabId,
          chatMode: tab.lastHandledChatMode ?? chatMode,
          preferredModel: tab.preferredModel,
        })
        prewarmActiveTabBackend()
      }
      hydrateWhenEmpty(tab)
    },
    toggleExpanded() {
      const isExpanded = !getState().isExpanded
      // Unfolding marks the active tab as read; folding leaves its mark as it was.
      changeActiveTab(access, (tab) => ({ hasUnread: tab.hasUnread && !isExpanded }), {
        ...CLOSED_PANEL_STATE,
        isExpanded,
      })
    },
    closeTab(tabId) {
      // Comes first, while the tab and its messages still stand in the state.
      persistTabTail(tabId, 'now')
      withoutWaiting(tarvio.closeTab(tabId))
      tarvio.endOrbOrder(tabId)
      setState((state) => {
        const at = state.tabs.findIndex(({ id }) => id === tabId)
        const closed = state.tabs[at]
        // For an unknown id findIndex gives -1 and tabs[-1] is undefined. Without this return,
        // toSpliced(-1, 1) would take away the last tab.
        if (!closed) return state
        const others = state.tabs.toSpliced(at, 1)
        const liveAnswers = withoutAnswerOf(closed, state.liveAnswers)
        if (tabId !== state.activeTabId) return { tabs: others, liveAnswers }
        // The right neighbour moves up into the freed place, then the last tab counts, then a
        // fresh one. Of A, B, C, closing B (at 1) shows C, and closing C (at 2) finds nothing at 2
        // and shows B.
        const next = others[at] ?? others.at(-1) ?? makeLocalTab()
        const shown = { ...next, hasUnread: next.hasUnread && !state.isExpanded }
        // With no others left, the fresh tab becomes the whole strip, so activeTabId still names a
        // tab in it.
        const tabs = others.length ? others.map((tab) => (tab === next ? shown : tab)) : [shown]
        return { tabs, activeTabId: next.id, liveAnswers }
      })
    },
    clearTab() {
      const { activeTabId } = getState()
      // Has to run before the messages are emptied below.
      persistTabTail(activeTabId, 'now')
      const tab = activeTab(getState())
      // A coding CLI would work on unseen, and refuse the next prompt.
      if (tab && isBusy(tab) && isServedByCli(tab)) withoutWaiting(tarvio.stopTab(activeTabId))
      tarvio.endOrbOrder(activeTabId)
      tarvio.resetTabSession(activeTabId)
      // The callback gets the tab as it was, so isBusy still tells whether an answer was under way
      // although the same change sets 'idle'. Folder, attachments and model stay.
      changeActiveTab(access, (tab) => ({
        status: 'idle',
        activeRequestId: null,
        isAnswerUnwanted: isBusy(tab),
        messages: [],
        permissionQueue: [],
        queuedPrompts: [],
        lastResult: null,
        permissionDenied: null,
        cumulativeUsage: {},
        currentActivity: '',
        title: DEFAULT_TAB_TITLE,
      }))
    },
    setBaseDirectory(workingDirectory) {
      const { activeTabId, stopTab } = getState()
      const tab = activeTab(getState())
      if (tab && isBusy(tab) && isServedByCli(tab)) stopTab(activeTabId) // or the tab would wait for it for ever
      tarvio.resetTabSession(activeTabId)
      // The conversation stays on show, but the session id, remembered prompts and extra folders
      // belonged to the former folder. hasChosenDirectory keeps registerFirstTab from putting the
      // home folder back.
      changeActiveTab(access, () => ({
        workingDirectory,
        hasChosenDirectory: true,
        claudeSessionId: null,
        rememberedPrompts: [],
        additionalDirs: [],
      }))
    },
    addDirectory(path) {
      // The Set drops a path that is already there and keeps the order: [a, b] with a added stays
      // [a, b].
      changeActiveTab(access, ({ additionalDirs }) => ({ additionalDirs: [...new Set([...additionalDirs, path])] }))
    },
    removeDirectory(path) {
      changeActiveTab(access, ({ additionalDirs }) => ({
        additionalDirs: additionalDirs.filter((dir) => dir !== path),
      }))
    },
    addAttachments(added, tabId = getState().activeTabId) {
      changeTab(access, tabId, ({ attachments }) => ({ attachments: [...attachments, ...added] }))
    },
    removeAttachment(attachmentId) {
      changeActiveTab(access, ({ attachments }) => ({
        attachments: attachments.filter(({ id }) => id !== attachmentId),
      }))
    },
    clearAttachments: () => changeActiveTab(access, () => ({ attachments: [] })),
    addSystemMessage(content, isNews) {
      const message = newMessage('system', content, { ...(isNews && { isNews }) })
      // Only news that arrives while the view is folded marks the tab; an earlier mark is kept
      // either way.
      const isUnread = isNews === true && !getState().isExpanded
      changeActiveTab(access, (tab) => ({
        messages: [...tab.messages, message],
        hasUnread: tab.hasUnread || isUnread,
      }))
    },
    setChatMode(chatMode) {
      // Kept on the tab too, from where selectTab brings it back.
      changeActiveTab(access, () => ({ lastHandledChatMode: chatMode }), { chatMode })
      withoutWaiting(tarvio.setChatMode(chatMode === 'build' ? 'build' : 'chat'))
      prewarmActiveTabBackend()
    },
    buildYourOwn() {
      const { chatMode } = getState()
      // Already in 'build', the mode remembered earlier must stay. A second call would otherwise
      // replace 'chat' with 'build', and the way back would be lost.
      changeActiveTab(access, () => (chatMode === 'build' ? {} : { chatModeBeforeOrb: chatMode }), {
        ...CLOSED_PANEL_STATE,
        isExpanded: true,
        chatMode: 'build',
      })
      withoutWaiting(tarvio.setChatMode('build'))
    },
    setPreferredModel(preferredModel) {
      changeActiveTab(access, () => ({ preferredModel }), { preferredModel })
      // Null means no choice and is not saved here, which is why forgetModel clears the saved one
      // itself.
      if (preferredModel !== null) withoutWaiting(tarvio.saveSelectedModel(preferredModel))
      prewarmActiveTabBackend()
    },
    forgetModel(model) {
      // Tabs in the background need this as well, or selectTab would bring the forgotten model
      // back.
      setState(({ tabs }) => ({
        tabs: tabs.map((tab) => (tab.preferredModel === model ? { ...tab, preferredModel: null } : tab)),
      }))
      if (getState().preferredModel !== model) return
      withoutWaiting(tarvio.saveSelectedModel('')) // or it would be the next default too
      getState().setPreferredModel(null)
    },
    setAssistantMode: (assistantMode) => setState({ assistantMode }),
    togglePlanMode(tabId) {
      // A tab in any mode but 'plan', or with none set, goes to 'plan'.
      changeTab(access, tabId, ({ planMode }) => ({ planMode: planMode === 'plan' ? 'execute' : 'plan' }))
    },
    setPlanMode: (tabId, planMode) => changeTab(access, tabId, () => ({ planMode })),
    dismissPermissionDenied: (tabId) => changeTab(access, tabId, () => ({ permissionDenied: null })),
  }
}
