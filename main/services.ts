/**
 * The composition root of the app, in desktop and headless mode: what it consists of and who is handed what. Every service
 * is created once, by the file of its subsystem in `services/`.
 */
import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import type { QueueProfileSwitch } from './app/accounts/account-profile.ts'
import { createConnectorUpdates } from './app/connector-updates.ts'
import type { Frame } from './app/frame.ts'
import { OnboardingGate } from './app/onboarding/onboarding-gate.ts'
import { broadcastOnboardingState } from './app/onboarding/onboarding-requests.ts'
import { OnboardingWindow } from './app/onboarding/onboarding-window.ts'
import { OverlayWindow, type OverlayWindowDependencies } from './app/overlay/overlay-window.ts'
import { ScreenCaptures } from './app/overlay/screen-captures.ts'
import { PageCallRegistry } from './app/page-calls.ts'
import { createPagePushes } from './app/page-pushes.ts'
import { PickedPaths } from './app/picked-paths.ts'
import { ProviderStart } from './app/provider-start.ts'
import { isCliAtWork } from './app/tab-work.ts'
import { AutoUpdates, type AutoUpdatesDependencies } from './app/updates/auto-updates.ts'
import { LaunchAtLogin } from './app/updates/launch-at-login.ts'
import { DocumentTexts } from './attachments/document-texts.ts'
import { createLocalMethods } from './local-bridge/create-local-methods.ts'
import { CliSignIns } from './programs/cli-sign-ins.ts'
import { LocalPrograms } from './programs/local-programs.ts'
import { createAccountServices } from './services/account-services.ts'
import { type AgentRuns, createAgentRuns } from './services/agent-runs.ts'
import { createAgentServices, serveAgentPages } from './services/agent-services.ts'
import { createBrowserServices, serveBrowserPages } from './services/browser-services.ts'
import { type ChannelServices, createChannelServices, serveChannelPages } from './services/channel-services.ts'
import { serveChatPages } from './services/chat-pages.ts'
import { type ChatServices, createChatServices } from './services/chat-services.ts'
import { createCliChatServices, serveCliPages } from './services/cli-chat-services.ts'
import { createCliServices } from './services/cli-services.ts'
import { createComputerUseServices, serveComputerUsePages } from './services/computer-use-services.ts'
import { createConnectorLinks, createConnectorServices, serveConnectorPages } from './services/connector-services.ts'
import { createExtensionBridgeServices, serveExtensionBridgePages } from './services/extension-bridge-services.ts'
import { createExtensionServices, serveExtensionPages } from './services/extension-services.ts'
import { createImportServices, serveImportPages } from './services/import-services.ts'
import { serveMcpPages } from './services/mcp-pages.ts'
import { createMemoryServices, serveMemoryPages } from './services/memory-services.ts'
import { createMemorySweeps } from './services/memory-sweeps.ts'
import { createMessagingServices, serveMessagingPages } from './services/messaging-services.ts'
import { createModelServices, serveModelPages } from './services/model-services.ts'
import { createOnboardingServices, serveOnboardingPages } from './services/onboarding-services.ts'
import { createOrbServices, serveOrbPages } from './services/orb-services.ts'
import {
  createOrganisationServices,
  type OrganisationServices,
  serveOrganisationPages,
} from './services/organisation-services.ts'

/**
 * Derived from the return value, so a service added to the object below becomes part of this type
 * without a second edit.
 */
export type Services = ReturnType<typeof createServices>

/** What reaches all services, and what some of them need in turn. */
export type AppControl = {
  /**
   * An intersection, because the same function is handed to the overlay window as shutdown and to
   * the updates as quit, and has to fit both signatures.
   */
  shutdown: OverlayWindowDependencies['shutdown'] & AutoUpdatesDependencies['quit']
  queueProfileSwitch: QueueProfileSwitch
}

/**
 * Runs from top to bottom in one synchronous pass, although the services depend on each other in
 * circles. Where one needs a constant that is declared further down, it gets an arrow function
 * that looks the constant up when called. Such a function must not be called before that
 * declaration has run, or it throws a ReferenceError, so the receiver has to keep it for later.
 */
export function createServices(frame: Frame, { shutdown, queueProfileSwitch }: AppControl) {
  const { shell, accounts, logMain, attempt, devAddress, spacesDebug } = frame
  const pageCalls = new PageCallRegistry()
  // The overlay is made much later and its mainWindow can be null, so a function that looks the
  // window up is passed instead of a window.
  const pushes = createPagePushes(shell.windows, () => overlay.mainWindow)
  const { broadcastToWindows, sendToMainWindow } = pushes

  // ---- programs of this computer, and models
  const device = { homeFolder: homedir(), environment: process.env }
  const programs = new LocalPrograms({
    ...device,
    // The steps reach services that are declared after programs, so a proxy change must not be
    // reported while LocalPrograms is still being constructed.
    onProxyChange() {
      connectorUpdates.notifyCliConnectorStateChanged() // their sessions go on in new processes then
      const desktopTasks = computerUse.desktopController.getComputerUseDispatcher()
      // Only an idle dispatcher has its session ended. With no dispatcher, or one in another
      // state, this step does nothing.
      if (desktopTasks?.status().state === 'idle') desktopTasks.endSession()
      ollamaDaemon.restartOwnDaemon()
    },
    log: (message) => logMain(`[programs] ${message}`),
  })
  const signIns = new CliSignIns({ ...device, programs })
  const models = createModelServices({
    frame,
    programs,
    signIns,
    // Asks the same PickedPaths instance that takes the grants from fileWritten below and is
    // handed to documentTexts and messaging. A second instance would not know of those grants.
    isPicked: (path) => pickedPaths.isPickedPathGranted(path),
  })
  const { providerManager, customApiStore, ollamaDaemon } = models
  const providerStart = new ProviderStart({ providerManager, customApiStore, attempt, log: logMain })

  // ---- subsystems
  const memories = createMemoryServices(frame)
  const computerUse = createComputerUseServices({ frame, device, programs, memorySync: memories.memorySync, models })
  const clis = createCliServices({ frame, programs, signIns, models, windows: computerUse.desktop.windows })
  const extensions = createExtensionServices({ frame, programs })
  // Organisation and agents need each other: agents get these services spread in, while this side
  // reaches agents, channels and chat through functions. The type is written out because inferring
  // it would lead through those constants back to itself.
  const organisation: OrganisationServices = createOrganisationServices({
    frame,
    agentManager: () => agentManager,
    channelSeeder: () => channels.channelSeeder,
    organisationMemories: memories.organisationMemories,
    channels: () => channels,
    chat: () => chat,
    askCli: (prompt) => agents.verifierCli.ask(prompt),
    broadcastToWindows,
  })
  const connectors = createConnectorServices({ ...frame, broadcastToWindows })
  const cliChats = createCliChatServices({
    ...connectors,
    frame,
    device,
    programs,
    signIns,
    clis,
    memories,
    control: computerUse,
    pushToOverlay: sendToMainWindow,
  })
  // The managers are passed as values, so the CLI chats must exist first. The result is what the
  // proxy change above and the connectedApps listener below call.
  const connectorUpdates = createConnectorUpdates({
    ...connectors,
    cliManagers: [cliChats.claudeCodeManager, cliChats.geminiManager, cliChats.codexManager, cliChats.claudeDaemon],
    attempt,
  })
  const connectorLinks = createConnectorLinks({ ...connectors, ...connectorUpdates, frame })
  const orbs = createOrbServices({
    ...connectors,
    ...connectorLinks,
    ...memories,
    frame,
    models,
    captureScreen: () => screenCaptures.captureScreenForChat(false),
  })
  const agents = createAgentServices({
    ...clis,
    signIns,
    ...memories,
    ...organisation,
    ...computerUse,
    frame,
    programs,
    models,
    // Agent runs, channels and browsers are themselves made from parts of agents, so they can only
    // be merged when asked for. On a name that two of them share the later spread wins: browsers
    // over channels over agentRuns.
    others: () => ({ ...agentRuns, ...channels, ...browsers }),
    broadcastToWindows,
  })
  const { agentManager } = agents
  const browsers = createBrowserServices({
    ...memories,
    frame,
    models,
    agentManager,
    isCliAtWork: (tabId) => isCliAtWork(cliChats, tabId),
    broadcastToWindows,
    sendToMainWindow,
  })
  const extensionBridge = createExtensionBridgeServices({ frame, localMethods: () => localMethods })
  const channels: ChannelServices = createChannelServices({
    ...agents,
    ...clis,
    frame,
    models,
    hasMainWindow: () => overlay.mainWindow !== null,
    // The organisation is that of the chat turn at the moment of the call. localMethods uses the
    // same lookup, so a change of where the active organisation comes from concerns both places.
    getActiveOrgId: () => chat.tarvioEngine.getOrgIdOfTurn(),
    pushToOverlay: sendToMainWindow,
    broadcastToWindows,
  })
  // Many of the groups above are spread into one flat object. Where two of them hold the same
  // name, the one further down replaces the other, so the order of the spreads matters as soon as
  // names overlap.
  const agentRuns: AgentRuns = createAgentRuns({
    ...models,
    ...clis,
    ...cliChats,
    ...memories,
    ...extensions,
    ...organisation,
    ...connectors,
    ...browsers,
    ...computerUse,
    ...agents,
    ...channels,
    frame,
    broadcastToWindows,
  })
  const imports = createImportServices({
    ...models,
    ...organisation,
    ...connectors,
    ...agents,
    frame,
    programs,
    signIns,
  })

  // ---- the user and the chat engine
  const account = createAccountServices({
    frame,
    queueProfileSwitch,
    gate: () => gate,
    // Where getOnboardingWindow() gives no window, the call ends there and nothing is shown.
    showWizard: () => onboardingWindow.getOnboardingWindow()?.show(),
  })
  const onboarding = createOnboardingServices({
    ...extensionBridge,
    ...computerUse,
    frame,
    programs,
    signIns,
    ollamaDaemon,
    flushDeferredMachineToken: (reason) => account.machineToken.flushDeferredMachineToken(reason),
  })
  const { memorySync, organisationMemories, vaultLint, vaultRpc } = memories
  const memorySweeps = createMemorySweeps({ frame, models, memories })
  const chat: ChatServices = createChatServices({
    ...connectors,
    ...computerUse,
    ...clis,
    ...cliChats,
    ...organisation,
    ...agents,
    ...channels,
    ...extensions,
    ...extensionBridge,
    frame,
    programs,
    models,
    memories,
    captureScreen: () => screenCaptures.captureScreenForChat(false),
    fileWritten: (path) => pickedPaths.grantPickedPath(path),
    pushToOverlay: sendToMainWindow,
    broadcastToWindows,
  })

  const localMethods = createLocalMethods({
    ...organisation,
    ...agents,
    ...channels,
    getActiveOrgId: () => chat.tarvioEngine.getOrgIdOfTurn(),
    broadcastToWindows,
    now: Date.now,
    log: logMain,
  })

  // ---- windows
  const overlay: OverlayWindow = new OverlayWindow({
    shell,
    logMain,
    attempt,
    // Overlay and gate need each other. The overlay is built first and gets a function, then the
    // gate takes the finished overlay as a value.
    gate: () => gate,
    windowHolders: [
      (window) => computerUse.desktop.screen.setOverlayWindow(window),
      () => channels.externalChannelWatcher.startExternalChannelWatcher(),
    ],
    broadcastConnectorStates: connectors.broadcastConnectorStates,
    shutdown,
    devAddress,
    spacesDebug,
  })
  const screenCaptures = new ScreenCaptures({
    overlay,
    // The screen already exists at this point. The arrow function keeps captureScreenshot attached
    // to its object, which passing the bare method would lose.
    captureScreenshot: () => computerUse.desktop.screen.captureScreenshot(),
    captureWindow: (id, width) => computerUse.desktop.windows.captureWindow(id, width),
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
      queueProfileSwitch,
    },
    broadcastToWindows,
    initProvidersOnce: (reason) => providerStart.initProvidersOnce(reason),
    logMain,
    attempt,
  })
  // performance.now() does not jump when the system clock is set, so spans measured with it stay
  // right. Its values must not be mixed with timestamps of Date.now().
  const pickedPaths = new PickedPaths(() => performance.now())
  const documentTexts = new DocumentTexts({
    pickedPaths,
    programs,
    log: (message) => frame.log('EXTRACT_FILE_TEXT', message),
  })
  const messaging = createMessagingServices({
    ...models,
    ...cliChats,
    ...channels,
    ...account,
    ...chat,
    frame,
    programs,
    documentTexts,
    pickedPaths,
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

  // The result of attempt is dropped, so nothing further down learns how one of these steps went.
  const wire = (step: () => void) => void attempt('[app] services not wired', step)
  wire(() => memorySync.setMemorySyncHook((record) => broadcastToWindows('sync:push-memory', record)))
  // Passed on without its object, so notifyCliConnectorStateChanged must not depend on `this`. The
  // spreads of connectorUpdates ask the same of it.
  wire(() => connectors.connectedApps.onChange(connectorUpdates.notifyCliConnectorStateChanged))
  // The MCP client is created long before the chat engine, so the two are linked here, where both
  // exist.
  wire(() => connectors.mcpClient.onToolsChanged(() => chat.tarvioEngine.announceTools()))

  // The flat list of what the pages and the caller can reach. A spread copies own properties only,
  // which suits the plain groups; class instances such as overlay and gate are listed by name, or
  // they would lose their methods. Of memories just four parts are taken, so another one that a
  // page needs has to be added here.
  const services = {
    programs,
    signIns,
    ...models,
    providerStart,
    ...clis,
    ...cliChats,
    ...computerUse,
    ...extensions,
    ...orbs,
    ...organisation,
    ...connectors,
    ...connectorUpdates,
    ...connectorLinks,
    ...agents,
    ...browsers,
    ...extensionBridge,
    ...channels,
    ...agentRuns,
    ...imports,
    ...messaging,
    ...account,
    ...onboarding,
    memorySync,
    organisationMemories,
    vaultLint,
    vaultRpc,
    ...memorySweeps,
    ...chat,
    localMethods,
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
    queueProfileSwitch,
  }

  // The registry is handed over before the serve functions below fill it. Messages from pages are
  // not handled in between, because there is no await up to the return.
  shell.windows.serve(pageCalls)
  // The page functions get frame as well, while the returned services do not list it.
  const pages = { frame, ...services }
  serveOnboardingPages(pages)
  serveModelPages(pages)
  serveMemoryPages(pages)
  serveChatPages(pages)
  serveCliPages(pages)
  serveConnectorPages(pages)
  serveMcpPages(pages)
  serveChannelPages(pages)
  serveAgentPages(pages)
  serveOrganisationPages(pages)
  serveExtensionPages(pages)
  serveOrbPages(pages)
  serveComputerUsePages(pages)
  serveExtensionBridgePages(pages)
  serveBrowserPages(pages)
  serveImportPages(pages)
  serveMessagingPages(pages)
  return services
}
