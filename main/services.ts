/**
 * The composition root of the app, in desktop and headless mode: what it consists of and who is handed what. Every service
 * is created here, once. One that is still to be built stands here as `notBuiltYet`, and only its line changes when it comes.
 */
import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import type { DesktopShell } from '../desktop/desktop-shell.ts'
import type { AccountProfiles } from './app/accounts/account-profiles.ts'
import { ProfileSwitch } from './app/accounts/profile-switch.ts'
import type { Attempt } from './app/attempt.ts'
import type * as Awaiting from './app/awaited-services.ts'
import { CliDispatcher } from './app/cli-dispatcher.ts'
import { ConnectedApps } from './app/connected-apps.ts'
import { createConnectorUpdates } from './app/connector-updates.ts'
import { ExternalChannelWatcher } from './app/external-channel-watcher.ts'
import type { Log } from './app/log.ts'
import { OnboardingGate } from './app/onboarding/onboarding-gate.ts'
import { answerOnboardingRequests, broadcastOnboardingState } from './app/onboarding/onboarding-requests.ts'
import { OnboardingWindow } from './app/onboarding/onboarding-window.ts'
import { answerOverlayRequests } from './app/overlay/overlay-requests.ts'
import { OverlayWindow } from './app/overlay/overlay-window.ts'
import { ScreenCaptures } from './app/overlay/screen-captures.ts'
import { WindowDrag } from './app/overlay/window-drag.ts'
import { PageCallRegistry } from './app/page-calls.ts'
import { createPagePushes, pushToWindow } from './app/page-pushes.ts'
import { PickedPaths } from './app/picked-paths.ts'
import { ProviderStart } from './app/provider-start.ts'
import type { AppMode } from './app/run-mode.ts'
import { Shutdown } from './app/shutdown.ts'
import { SideBackends } from './app/side-backends.ts'
import { createSkillSync } from './app/skill-sync.ts'
import { AutoUpdates } from './app/updates/auto-updates.ts'
import { LaunchAtLogin } from './app/updates/launch-at-login.ts'
import { DocumentTexts } from './attachments/document-texts.ts'
import { answerCliAccountRequests } from './cli/cli-account-requests.ts'
import { CliAccounts } from './cli/cli-accounts.ts'
import { answerChatHistoryRequests } from './engine/index.ts'
import { answerMemoryRequests } from './memory/memory-requests.ts'
import { notBuiltYet } from './not-built-yet.ts'
import { CliSignIns } from './programs/cli-sign-ins.ts'
import { LocalPrograms } from './programs/local-programs.ts'
import { answerCustomApiRequests } from './providers/custom-api-requests.ts'
import { LocalModels } from './providers/local-models.ts'
import { ollamaFetch } from './providers/ollama/ollama-fetch.ts'
import { answerProviderRequests } from './providers/provider-requests.ts'
import { answerUsageRequests } from './providers/usage/usage-requests.ts'
import { createAccountServices } from './services/account-services.ts'
import { serveChatPages } from './services/chat-pages.ts'
import { createChatServices } from './services/chat-services.ts'
import { createConnectorServices } from './services/connector-services.ts'
import { createMemoryServices } from './services/memory-services.ts'
import { createModelServices } from './services/model-services.ts'
import { createOnboardingServices } from './services/onboarding-services.ts'
import { createVaultLint, VaultRpc } from './vault/index.ts'

/** What stands before any service does. */
export type Frame = {
  shell: DesktopShell
  accounts: AccountProfiles
  log: Log
  logMain: (message: string) => void
  attempt: Attempt
  /** A development server's pages in place of the built ones. */
  devAddress?: string
  /** Logs what happens to the overlay across desktops and displays. */
  spacesDebug: boolean
}

export type Services = ReturnType<typeof composeServices>

export function createServices(frame: Frame, mode: AppMode): Services {
  // These two reach all services, and some services need them in turn.
  const shutdown: Shutdown = new Shutdown({ ...frame, mode, services: () => services })
  const profileSwitch: ProfileSwitch = new ProfileSwitch({ ...frame, log: frame.logMain, services: () => services })
  const services = composeServices(frame, shutdown, profileSwitch)
  return services
}

function composeServices(frame: Frame, shutdown: Shutdown, profileSwitch: ProfileSwitch) {
  const { shell, accounts, logMain, attempt, devAddress, spacesDebug } = frame
  const pageCalls = new PageCallRegistry()
  const pushes = createPagePushes(shell.windows, () => overlay.mainWindow)
  const { broadcastToWindows, sendToMainWindow } = pushes

  // ---- programs of this computer
  const device = { homeFolder: homedir(), environment: process.env }
  const programs = new LocalPrograms({ ...device, log: (message) => logMain(`[programs] ${message}`) })
  const signIns = new CliSignIns({ ...device, programs })

  // ---- models
  const models = createModelServices({ frame, programs, signIns })
  const { providerManager, customApiStore, ollamaDaemon } = models

  // ---- coding CLIs on this computer
  const claudeCodeManager = notBuiltYet<Awaiting.CliSessions>('claudeCodeManager')
  const codexManager = notBuiltYet<Awaiting.InterruptibleCliSessions>('codexManager')
  const geminiManager = notBuiltYet<Awaiting.InterruptibleCliSessions>('geminiManager')
  const claudeDaemon = notBuiltYet<Awaiting.CliDaemon>('claudeDaemon')
  const codexDaemon = notBuiltYet<Awaiting.CliDaemon>('codexDaemon')
  const geminiDaemon = notBuiltYet<Awaiting.CliDaemon>('geminiDaemon')
  const cliDispatcher = new CliDispatcher({ claudeDaemon, codexDaemon, geminiDaemon, log: logMain })
  const windowTexts = notBuiltYet<Awaiting.WindowTexts>('windowTexts')
  const cliProcesses = notBuiltYet<Awaiting.CliProcesses>('cliProcesses')

  // ---- browsers and the desktop, as agents use them
  const chromeExtensionBridge = notBuiltYet<Awaiting.ChromeExtensionBridge>('chromeExtensionBridge')
  const browserExtensionFiles = notBuiltYet<Awaiting.BrowserExtensionFiles>('browserExtensionFiles')
  const embeddedBrowserManager = notBuiltYet<Awaiting.EmbeddedBrowserManager>('embeddedBrowserManager')
  const computerUse = notBuiltYet<Awaiting.ComputerUse>('computerUse')

  // ---- skills and orbs
  const skillManager = notBuiltYet<Awaiting.SkillManager>('skillManager')
  const skillProvisioning = notBuiltYet<Awaiting.SkillProvisioning>('skillProvisioning')
  const syncUnifiedSkills = createSkillSync({ skillManager, attempt, log: logMain })
  const likes = notBuiltYet<Awaiting.Likes>('likes')
  const orbHost = notBuiltYet<Awaiting.OrbHost>('orbHost')

  // ---- the organisation and its work
  const departmentRegistry = notBuiltYet<Awaiting.DepartmentRegistry>('departmentRegistry')
  const deliveryStore = notBuiltYet<Awaiting.DeliveryStore>('deliveryStore')
  const sopManager = notBuiltYet<object>('sopManager')

  // ---- the user, the chat engine and the agents
  const account = createAccountServices({ frame, profileSwitch, gate: () => gate })
  const onboarding = createOnboardingServices({
    frame,
    programs,
    signIns,
    ollamaDaemon,
    computerUse,
    chromeExtensionBridge,
    browserExtensionFiles,
    flushDeferredMachineToken: (reason) => account.machineToken.flushDeferredMachineToken(reason),
  })
  const cliAccounts = new CliAccounts({
    programs,
    signIns,
    geminiCliSignIn: account.geminiCliSignIn,
    syncUnifiedSkills,
    openExternal: (url) => shell.system.openAddress(url),
    logMain,
  })
  // The agent manager takes the organisations' memories over when it comes; until then they are opened by the start-up.
  const memories = createMemoryServices(frame)
  const { memorySync, organisationMemories } = memories
  const chat = createChatServices({
    frame,
    programs,
    models,
    memories,
    captureScreen: () => screenCaptures.captureScreenForChat(false),
    fileWritten: (path) => pickedPaths.grantPickedPath(path),
    computerUse,
    windowTexts,
    pushToOverlay: sendToMainWindow,
    broadcastToWindows,
  })
  const connectors = createConnectorServices({ broadcastToWindows, attempt, logMain })
  const agentManager = notBuiltYet<Awaiting.AgentManager>('agentManager')

  // ---- channels
  const chatReadStateStore = notBuiltYet<Awaiting.ChatReadStateStore>('chatReadStateStore')
  const channelAgentNames = notBuiltYet<Awaiting.ChannelAgentNames>('channelAgentNames')
  const channelDeliberationEngine = notBuiltYet<object>('channelDeliberationEngine')
  const channelSeeder = notBuiltYet<Awaiting.ChannelSeeder>('channelSeeder')
  const channelDatabases = notBuiltYet<Awaiting.ChannelDatabases>('channelDatabases')
  const channelFileWatcher = notBuiltYet<Awaiting.ChannelFileWatcher>('channelFileWatcher')
  const externalChannels = notBuiltYet<Awaiting.ExternalChannels>('externalChannels')
  const externalChannelWatcher = new ExternalChannelWatcher({
    externalChannels,
    locateDatabase: () => accounts.getAccountUserDataPath('external-channels.sqlite'),
    hasMainWindow: () => overlay.mainWindow !== null,
    onChange: () => sendToMainWindow('external-channel-updated'),
    attempt,
  })

  // ---- background services
  const subscriptionTools = notBuiltYet<Awaiting.SubscriptionTools>('subscriptionTools')
  const dailyMemory = notBuiltYet<Awaiting.DailyMemory>('dailyMemory')
  const distillSweep = notBuiltYet<Awaiting.DistillSweep>('distillSweep')
  const dreamScheduler = notBuiltYet<Awaiting.DreamScheduler>('dreamScheduler')
  const vaultLint = createVaultLint({ environment: process.env, log: logMain })
  const vaultRpc = new VaultRpc({
    ...device,
    memoryService: () => organisationMemories.memoryService,
    vaultLint,
    steadyNow: () => performance.now(),
    log: logMain,
  })

  // ---- connected apps and the user's own endpoints
  const pipedreamApps = notBuiltYet<Awaiting.PipedreamApps>('pipedreamApps')
  const connectedApps = new ConnectedApps({
    connectorManager: connectors.connectorManager,
    pipedreamApps,
    getCurrentAccountId: () => accounts.getCurrentAccountId(),
    now: Date.now,
    attempt,
  })
  const connectorUpdates = createConnectorUpdates({
    connectorManager: connectors.connectorManager,
    orbHost,
    cliManagers: [claudeCodeManager, geminiManager, codexManager],
    attempt,
  })
  const providerStart = new ProviderStart({ providerManager, customApiStore, attempt, log: logMain })

  // ---- doors for other programs on this computer
  const localBridgeMethods = notBuiltYet<Awaiting.LocalBridgeMethods>('localBridgeMethods')
  const mainProcessToolServer = notBuiltYet<Awaiting.MainProcessToolServer>('mainProcessToolServer')
  const externalBridgeServer = notBuiltYet<Awaiting.ExternalBridgeServer>('externalBridgeServer')
  const messagingDaemon = notBuiltYet<Awaiting.MessagingDaemon>('messagingDaemon')
  const serverMode = notBuiltYet<Awaiting.ServerMode>('serverMode')
  const sideBackends = new SideBackends(shell.app.appFolder, logMain)

  // ---- windows
  const overlay: OverlayWindow = new OverlayWindow({
    shell,
    logMain,
    attempt,
    gate: () => gate,
    windowHolders: [
      (window) => claudeCodeManager.setWindow(window),
      (window) => geminiManager.setWindow(window),
      (window) => computerUse.setComputerUseOverlayWindow(window),
      (window) => embeddedBrowserManager.setMainWindow(window),
      (window) => codexManager.setWindow(window),
      () => externalChannelWatcher.startExternalChannelWatcher(),
    ],
    broadcastConnectorStates: connectors.broadcastConnectorStates,
    shutdown,
    devAddress,
    spacesDebug,
  })
  const screenCaptures = new ScreenCaptures({
    overlay,
    captureScreenshot: () => computerUse.captureScreenshot(),
    runTool: promisify(execFile),
    platform: process.platform,
    logMain,
  })
  const onboardingWindow = new OnboardingWindow({ shell, logMain, devAddress })
  const gate: OnboardingGate = new OnboardingGate({
    overlay,
    onboardingWindow,
    progress: onboarding.onboardingStateStore,
    broadcastOnboardingState: (state) => broadcastOnboardingState(broadcastToWindows, state),
    account: {
      isProfileMounted: () => accounts.getActiveProfile() !== null,
      readTarvioAccount: () => account.accountRecord.readTarvioAccount(),
      clearTarvioAccount: () => account.signIn.forgetAccount(),
      queueProfileSwitch: (userId, reason) => profileSwitch.queueProfileSwitch(userId, reason),
    },
    broadcastToWindows,
    initProvidersOnce: (reason) => providerStart.initProvidersOnce(reason),
    logMain,
    attempt,
  })
  const pickedPaths = new PickedPaths(Date.now)
  const documentTexts = new DocumentTexts({
    pickedPaths,
    programs,
    log: (message) => frame.log('EXTRACT_FILE_TEXT', message),
  })
  const autoUpdates = new AutoUpdates({
    system: shell.system,
    userDataFolder: shell.app.userDataFolder,
    pushToOverlay: sendToMainWindow,
    quit: shutdown,
  })
  const launchAtLogin = new LaunchAtLogin({
    system: shell.system,
    userDataFolder: shell.app.userDataFolder,
    now: Date.now,
  })

  const wire = (step: () => void) => void attempt('[app] services not wired', step)
  wire(() => memorySync.setMemorySyncHook((record) => broadcastToWindows('sync:push-memory', record)))
  wire(() => connectors.mcpClient.onToolsChanged(() => chat.tarvioEngine.announceTools()))
  wire(() => chatReadStateStore.onChange((state) => sendToMainWindow('chat:read-state-changed', state)))
  wire(() =>
    channelAgentNames.setChannelAgentNameResolver({
      getNameById: (agentId) => agentManager.getAgentConfig(agentId)?.name ?? null,
    }),
  )
  wire(() => embeddedBrowserManager.setOrgResolver((agentId) => agentManager.getAgentConfig(agentId)?.orgId ?? null))

  shell.windows.serve(pageCalls)
  answerOnboardingRequests(pageCalls.answer, {
    ...onboarding,
    broadcastToWindows,
    onCompleteStep: (state) => gate.onCompleteStep(state),
    onFinish: () => gate.onFinish(),
    onLogoutToOnboarding: () => gate.onLogoutToOnboarding(),
    now: Date.now,
    log: (message) => logMain(`[onboarding] ${message}`),
  })
  answerOverlayRequests(pageCalls, { overlay, drag: new WindowDrag(shell.screen), screen: shell.screen })
  answerCustomApiRequests(pageCalls, { customApiStore, providerManager, now: Date.now, log: logMain })
  const localModels = new LocalModels({
    fetch: ollamaFetch,
    refreshOllamaProviderModels: () => ollamaDaemon.refreshOllamaProviderModels(),
    reportProgress: (progress) => {
      const window = overlay.mainWindow ?? shell.windows.all()[0]
      if (window) pushToWindow(window, 'model:pull-progress', progress)
    },
    log: logMain,
  })
  answerProviderRequests(pageCalls.answer, { providerManager, localModels })
  answerMemoryRequests(pageCalls.answer, {
    organisationMemories,
    mainChatMemory: chat.userFacts,
    lintUserMemories: vaultLint,
    synthesizeCrossRefs: notBuiltYet('synthesizeCrossRefs'),
  })
  serveChatPages({
    ...account,
    ...chat,
    ...connectors,
    frame,
    pageCalls,
    pushToOverlay: sendToMainWindow,
    overlay,
    screenCaptures,
    pickedPaths,
    documentTexts,
    programs,
    connectedApps,
    computerUse,
    windowTexts,
    claudeCodeManager,
    codexManager,
    geminiManager,
    serverMode,
  })
  answerCliAccountRequests(pageCalls.answer, { ...models, cliAccounts })
  answerChatHistoryRequests(pageCalls.answer, { ...chat, logMain })
  answerUsageRequests(pageCalls.answer, { ...models, now: Date.now })

  return {
    programs,
    signIns,
    ...models,
    claudeCodeManager,
    codexManager,
    geminiManager,
    claudeDaemon,
    codexDaemon,
    geminiDaemon,
    cliDispatcher,
    windowTexts,
    cliProcesses,
    chromeExtensionBridge,
    browserExtensionFiles,
    embeddedBrowserManager,
    computerUse,
    skillManager,
    skillProvisioning,
    syncUnifiedSkills,
    likes,
    orbHost,
    departmentRegistry,
    deliveryStore,
    sopManager,
    ...onboarding,
    ...account,
    memorySync,
    organisationMemories,
    ...chat,
    ...connectors,
    ...connectorUpdates,
    agentManager,
    chatReadStateStore,
    channelAgentNames,
    channelDeliberationEngine,
    channelSeeder,
    channelDatabases,
    channelFileWatcher,
    externalChannels,
    externalChannelWatcher,
    subscriptionTools,
    dailyMemory,
    distillSweep,
    dreamScheduler,
    vaultRpc,
    pipedreamApps,
    connectedApps,
    providerStart,
    localBridgeMethods,
    mainProcessToolServer,
    externalBridgeServer,
    messagingDaemon,
    serverMode,
    sideBackends,
    overlay,
    screenCaptures,
    onboardingWindow,
    gate,
    pickedPaths,
    documentTexts,
    autoUpdates,
    launchAtLogin,
    pageCalls,
    ...pushes,
    profileSwitch,
    shutdown,
  }
}
