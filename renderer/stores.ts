/** The composition root of the pages: what they know and do is made here, once for each page, and drawn elsewhere. */
import { createAgentsPage } from './agents/agents-page.ts'
import { askMainChat } from './agents/ask-main-chat.ts'
import { createConfirmations } from './browser/confirmations.ts'
import { createChannelStore } from './channels/channel-store.ts'
import { createChatStore } from './channels/chat-store.ts'
import { publishLocalChannelMessagePosted } from './channels/local-channel-messages.ts'
import { createApprovals } from './chat/approvals/approvals.ts'
import { createComposer } from './chat/composer/composer.ts'
import { recordVoice } from './chat/composer/microphone.ts'
import { createVoiceInput } from './chat/composer/voice-input.ts'
import { blobToWavBase64 } from './chat/composer/wav.ts'
import { createFeedback } from './chat/conversation/feedback.ts'
import { createSpeech } from './chat/conversation/speech.ts'
import { turnPage } from './chat/conversation/turn-page.ts'
import { createModelChoice } from './chat/models/model-choice.ts'
import { createRecentConversations } from './chat/tabs/recent-conversations.ts'
import { createConnectorLinks } from './connectors/connector-links.ts'
import { createConnectorIcons } from './connectors/icons/connector-icons.ts'
import { createSeedIconCache } from './connectors/icons/icon-cache.ts'
import { createIconSources } from './connectors/icons/icon-sources.ts'
import { CONNECTOR_ICONS, FALLBACK_ICON_URLS } from './connectors/icons/pictures.ts'
import { createAppMarketplace } from './connectors/marketplace/app-marketplace.ts'
import { createWriting } from './deliveries/composer/writing.ts'
import { createInbox } from './deliveries/inbox.ts'
import { createReviewAnswers } from './deliveries/submissions/review-answers.ts'
import type { InboxMode } from './deliveries/threads/delivery-threads.ts'
import { isFramed } from './framed.ts'
import { createAgentRegistry } from './marketplace/agent-registry.ts'
import { startGraphThread } from './memory/graph/graph-thread.ts'
import { createMemoryPage } from './memory/memory-page.ts'
import { createCliAccounts } from './onboarding/cli-accounts.ts'
import { createOnboardingController } from './onboarding/onboarding-controller.ts'
import { createAgentFeed } from './org/agent-feed.ts'
import { createBoardDrag } from './org/board/drag/board-drag.ts'
import { createChartStorage } from './org/chart-storage.ts'
import { createDepartmentStore } from './org/department-store.ts'
import { createSceneServer } from './org/office/scene-server.ts'
import { createOrgPositions } from './org/org-positions.ts'
import { createSprites } from './org/sprites.ts'
import { createLaunchAtLogin } from './settings/launch-at-login.ts'
import { createUpdateCheck } from './settings/page/update-check.ts'
import { followChannels } from './shell/follow-channels.ts'
import { followMainProcess } from './shell/follow-main-process.ts'
import { createAgentOutcomes } from './shell/toasts/agent-outcomes.ts'
import { createUpdateOffer } from './shell/toasts/update-offer.ts'
import { ClerkSessionBridge } from './sign-in/clerk-session-bridge.ts'
import { createHostedSignIn, getSessionToken, startHostedSignIn } from './sign-in/hosted-sign-in.ts'
import { waitForConnection } from './sign-in/waiting.ts'
import { createAvailableModels } from './state/available-models.ts'
import { playNotificationIfHidden } from './state/completion-sound.ts'
import { createEditorStore } from './state/editor-store.ts'
import { createLocalModels } from './state/local-models.ts'
import { createNavigationStore } from './state/navigation-store.ts'
import { changeActiveTab } from './state/session/changes.ts'
import { openPanel } from './state/session-selectors.ts'
import { createSessionStore } from './state/session-store.ts'
import { CloudClient } from './state/sync/cloud-client.ts'
import { CloudPull } from './state/sync/cloud-pull.ts'
import { CloudRequests } from './state/sync/cloud-requests.ts'
import { CloudSync } from './state/sync/cloud-sync.ts'
import { FirstUpload } from './state/sync/first-upload.ts'
import { ScheduledRuns } from './state/sync/scheduled-runs.ts'
import { SettingsSync } from './state/sync/settings-sync.ts'
import { useThemeStore } from './state/theme.ts'

export const useDepartmentStore = createDepartmentStore({
  bridge: tarvio,
  storage: createChartStorage(() => localStorage),
})
export const useAgentFeedStore = createAgentFeed({
  bridge: tarvio,
  refreshDivisions: () => useDepartmentStore.getState().refreshDivisions(),
})
export const useOrgPositions = createOrgPositions({ departments: useDepartmentStore, feed: useAgentFeedStore })
export const useBoardDrag = createBoardDrag(useDepartmentStore)
export const useSprites = createSprites(tarvio)
export const useHostedSignIn = createHostedSignIn()
const cloudRequests = new CloudRequests({
  getConfig: tarvio.auth.getConfig,
  getToken: (userId) => getSessionToken(useHostedSignIn, userId),
  fetch: fetch.bind(globalThis),
})
const cloud = new CloudClient(cloudRequests, () => localStorage)
export const useSessionStore = createSessionStore({
  tarvio,
  activeOrgId: () => useDepartmentStore.getState().activeOrgId,
  runCompleted: () => playNotificationIfHidden(tarvio),
  whenBackendChosen: () => modelChoice.whenChosen(),
  skillChanged: (item, isInstalled) => cloud.pushSkill(item, isInstalled),
})
export const useIconSources = createIconSources({
  pictures: CONNECTOR_ICONS,
  fetch: (source) => fetch(source),
  createObjectURL: (picture) => URL.createObjectURL(picture),
})
export const useConnectorIcons = createConnectorIcons({
  bridge: tarvio,
  seed: createSeedIconCache(FALLBACK_ICON_URLS, CONNECTOR_ICONS),
})
export const useConnectorLinks = createConnectorLinks({ bridge: tarvio, sessions: useSessionStore })
export const useAvailableModels = createAvailableModels(tarvio)
export const useLocalModels = createLocalModels({
  bridge: tarvio,
  refreshAvailableModels: useAvailableModels.getState().refreshAvailableModels,
  modelDeleted: useSessionStore.getState().forgetModel,
})
export const useChannelStore = createChannelStore({ bridge: tarvio, cloud })
export const useChatStore = createChatStore({ bridge: tarvio, cloud })
export const useComposer = createComposer({
  tarvio,
  sessions: useSessionStore,
  whenBackendChosen: () => modelChoice.whenChosen(),
  models: useAvailableModels,
  storage: () => sessionStorage,
  turnPage,
  team: {
    chat: useChatStore,
    channels: useChannelStore,
    getActiveOrgId: () => useDepartmentStore.getState().activeOrgId,
    listAgents: tarvio.listAgents,
    getOrgs: tarvio.getOrgs,
    channelsPostMessage: useChannelStore.getState().post,
    publishLocalChannelMessagePosted,
  },
  listSkills: tarvio.listSkills,
})
export const useVoiceInput = createVoiceInput({
  async recordVoice() {
    useSpeech.getState().stop() // or it would be recorded, too
    return recordVoice()
  },
  toWavBase64: blobToWavBase64,
  transcribeAudio: tarvio.transcribeAudio,
  heard: (transcript) => useComposer.getState().append(transcript),
})
export const useRecentConversations = createRecentConversations(tarvio)
export const useSpeech = createSpeech({
  bridge: tarvio,
  sessions: useSessionStore,
  createPlayer: (address) => new Audio(address),
})
export const useFeedback = createFeedback()
export const useNavigationStore = createNavigationStore(useDepartmentStore)
export const useEditorStore = createEditorStore()
export const useUpdateOffer = createUpdateOffer({ bridge: tarvio.update, now: Date.now })
export const useBrowserConfirmations = createConfirmations(tarvio)
export const useApprovals = createApprovals({ bridge: tarvio, now: () => performance.now() })
export const useAgentOutcomes = createAgentOutcomes({ bridge: tarvio, now: Date.now })

export const useOnboardingController = createOnboardingController(tarvio.onboarding)
export const useCliAccounts = createCliAccounts(tarvio, useOnboardingController.getState().startJob)
export const modelChoice = createModelChoice({
  bridge: tarvio,
  sessions: useSessionStore,
  models: useAvailableModels,
  cliAccounts: useCliAccounts,
  withoutPushing: cloud.withoutPushing,
})
export const useLaunchAtLogin = createLaunchAtLogin(tarvio.autoLaunch)
export const useUpdateCheck = createUpdateCheck(tarvio.update)

const cloudSync = createCloudSync()

function createCloudSync() {
  const common = { bridge: tarvio, client: cloud, requests: cloudRequests, storage: () => localStorage }
  const stores = { theme: useThemeStore, sessions: useSessionStore, channels: useChannelStore }
  const settings = new SettingsSync({ ...common, ...stores })
  const agentsChanged = () => void useAgentFeedStore.getState().refresh()
  const pull = new CloudPull({ ...common, ...stores, settings, agentsChanged })
  const scheduledRuns = new ScheduledRuns({ ...common, pull })
  return new CloudSync({ ...common, settings, pull, firstUpload: new FirstUpload(common), scheduledRuns })
}

/** For each visit to the memory page. */
export const openMemoryPage = () => createMemoryPage({ bridge: tarvio, startGraphThread })

/** For each visit to the Agents page. */
export const openAgentsPage = () =>
  createAgentsPage({
    bridge: tarvio,
    feed: useAgentFeedStore,
    departments: useDepartmentStore,
    askMainChat: (prompt) => askMainChat(useSessionStore, prompt),
    writeClipboard: (text) => navigator.clipboard.writeText(text),
    now: Date.now,
  })

/** For as long as the office is open. */
export const openSceneServer = () => createSceneServer(fetch.bind(globalThis), () => tarvio.isOfficeForeign())

/** For each visit to the connectors that there are. */
export const openAppMarketplace = () =>
  createAppMarketplace({ bridge: tarvio, syncConnected: useSessionStore.getState().syncPipedreamConnectors })

/** For each visit to the ready-made agents. */
export const openAgentRegistry = () => createAgentRegistry(tarvio)

/** For each visit to the inbox. */
export function openInbox(mode: InboxMode) {
  const navigation = useNavigationStore
  const inbox = createInbox({ bridge: tarvio, navigation, departments: useDepartmentStore, now: Date.now }, mode)
  return { inbox, writing: createWriting({ bridge: tarvio, inbox, now: Date.now }) }
}

const reviewDrafts = new Map<string, string>()
/** For each visit to the submissions of the inbox. */
export const openReviewAnswers = (reload: () => Promise<void>) =>
  createReviewAnswers({ bridge: tarvio, drafts: reviewDrafts, reload })

/** The overlay's page calls it once. */
export function startOverlay() {
  const leave = followMainProcess({ tarvio, sessions: useSessionStore, theme: useThemeStore })
  void useSessionStore.getState().reopenRunning().then(useComposer.getState().bringBackFiles)
  addEventListener('pagehide', leave)
  tarvio.onModelListChanged(useAvailableModels.getState().refreshAvailableModels)
  cloudSync.follow()
  followQuestions()
  addEventListener('beforeunload', () => void cloud.flushAll())
  requestIdleCallback(loadSurroundings, { timeout: 500 })
  // A closed chat shows what is behind the window, and here that is nothing.
  if (isFramed()) useSessionStore.setState({ isExpanded: true })
  useSessionStore.subscribe((state, before) => {
    if (!isFramed() || !openPanel(before) || openPanel(state)) return
    changeActiveTab(useSessionStore, () => ({ hasUnread: false }), { isExpanded: true })
  })
}

/** Whoever has hidden the window hears that somebody waits for their word. */
function followQuestions() {
  tarvio.onApprovalRequest(() => playNotificationIfHidden(tarvio))
  tarvio.onEvent((_tabId, { type }) => type === 'permission_request' && playNotificationIfHidden(tarvio))
}

/** The first drawing does not show it, and would wait for it. */
function loadSurroundings() {
  followChannels({
    tarvio,
    channels: useChannelStore,
    chat: useChatStore,
    departments: useDepartmentStore,
    sessions: useSessionStore,
  })
  void useLocalModels.getState().fetchLocalModels()
  void useConnectorIcons.getState().refresh()
  addEventListener('online', () => void useConnectorIcons.getState().refresh())
  // The organisation that the window remembers may be that of another user.
  void useDepartmentStore.getState().refreshOrgs()
}

/** After the first drawing, which must not wait for the network. An app that starts with the computer is often there before it. */
export async function followSignIn() {
  const surroundings = { auth: tarvio.auth, fetch: fetch.bind(globalThis), location }
  while (!(await startHostedSignIn(useHostedSignIn, surroundings))) await waitForConnection(window)
  const accountOpened = (userId: string) => void cloudSync.start(userId)
  new ClerkSessionBridge({ hostedSignIn: useHostedSignIn, tarvio, page: window, accountOpened }).start()
}
