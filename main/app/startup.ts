/**
 * Brings the app up, in an order in which each step finds what it needs. A step that fails is logged and the next one runs:
 * whatever is broken, the user gets a window. Steps without `await` go on while the sequence does.
 */
import timers from 'node:timers/promises'
import { notifyOfFailedStart } from '../../desktop/linux/start-notice.ts'
import { newestBuild } from '../../desktop/newest-build.js'
import type { ComputerUseDispatcher } from '../computer-use/dispatcher/computer-use-dispatcher.ts'
import { endCallsAfterSleep } from '../providers/calls-until-sleep.ts'
import { type AppControl, createServices, type Services } from '../services.ts'
import { followTimeZone } from '../time-zone.ts'
import { ProfileSwitch } from './accounts/profile-switch.ts'
import { handleAttachmentProtocol } from './attachments.ts'
import { backfillChannels } from './channel-backfill.ts'
import { startComputerUse } from './computer-use.ts'
import { startExternalBridge } from './external-bridge.ts'
import type { Frame } from './frame.ts'
import { reviveOllama, startOllama } from './local-ollama.ts'
import { createMainProcessTools } from './main-process-tools.ts'
import { installShortcutsAndTray } from './overlay/shortcuts-and-tray.ts'
import { pushToWindow } from './page-pushes.ts'
import { type AppMode, readRunMode } from './run-mode.ts'
import { showOnSecondInstance } from './second-instance.ts'
import { Shutdown } from './shutdown.ts'
import { startSignIn } from './sign-in/start-sign-in.ts'
import { answerUpdateRequests } from './updates/update-requests.ts'

const SIDE_BACKENDS_DELAY_MS = 3_000
const PIPEDREAM_REFRESH_MS = 30_000
const MCP_RECONNECT_MS = 300_000
/** At a login, the network is often on its way. */
const MCP_FIRST_RECONNECT_MS = 30_000
const OLLAMA_PROBE_MS = 60_000
const BUDGET_RESET_MS = 3_600_000
const QUEUES_LOOK_MS = 600_000
/** The user's shell may hang. A scheduled run that fails without the proxy of a slower one is tried again. */
const MAX_AGENTS_WAIT_FOR_PROXY_MS = 20_000
const ACCESSIBILITY_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility'

export type App = { services: Services; shutdown: Shutdown }

/**
 * `Shutdown` and `ProfileSwitch` get functions in place of the services, because `services` is
 * assigned only after both exist. Until `createServices` has returned, calling such a function
 * throws a ReferenceError, so neither the two constructors nor a service that is just being built
 * may do it.
 */
export function createApp(frame: Frame, mode: AppMode): App {
  // These two reach all services, and some services need them in turn.
  const shutdown = new Shutdown({ ...frame, mode, services: () => services })
  const { queueProfileSwitch } = new ProfileSwitch({ ...frame, log: frame.logMain, services: () => services })
  const control: AppControl = { shutdown, queueProfileSwitch }
  const services: Services = createServices(frame, control)
  return { services, shutdown }
}

/**
 * Waits for three things in turn: the shell, the frame services with the sign-in handlers, and
 * computer control. The window comes after them. Unlocking the keys, asking the terminal for its
 * proxy and loading the agents go on in the background, and their promises are passed on to the
 * steps that depend on them.
 */
export async function startApp(frame: Frame, { services, shutdown }: App, mode: AppMode): Promise<void> {
  // Handed out before the first step and resolved after the last, so that the handlers for second
  // starts and sign-in callbacks, which are registered early, can tell when the app is up.
  const started = Promise.withResolvers<void>()
  installHooks(frame, { services, shutdown }, mode, started.promise)
  await frame.shell.app.ready()
  await startFrameServices(frame, services, mode, started.promise)
  const keysUnlocked = startModelsAndMemory(frame, services)
  const proxyKnown = startLocalPrograms(frame, services)
  startChats(frame, services)
  // Has no time limit, unlike the promise of the same name in `startAgents`: with a terminal that
  // answers after 40 seconds, this one resolves after 40 seconds and the agents' one after 20, if
  // the keys are unlocked by then.
  const modelsReachable = Promise.all([keysUnlocked, proxyKnown])
  frame.attempt('[external-bridge] messages do not wait', () =>
    services.externalBridgeServer.answerAfter(modelsReachable),
  )
  startAgents(frame, services, { keysUnlocked, proxyKnown })
  startSkillsAndOrbs(frame, services)
  await startComputerControl(frame, services)
  if (mode === 'headless') frame.logMain('[headless] running without UI; bridge server is the only entry point')
  else startDesktop(frame, services)
  started.resolve()
}

/**
 * Runs before the shell is ready, so that a quit or a second start is handled even while the app
 * is still coming up. Headless mode returns early, since it has no window that a second start
 * could bring to the front.
 */
function installHooks({ shell, logMain }: Frame, { services, shutdown }: App, mode: AppMode, started: Promise<void>) {
  const { sendToMainWindow } = services
  shell.screen.onDark((dark) => sendToMainWindow('tarvio:theme-changed', dark))
  shell.app.onWillQuit(() => shutdown.stopServices())
  shell.app.onAllWindowsClosed(() => shutdown.quitWithoutWindows())
  if (mode === 'headless') {
    shell.system.hideDock()
    shell.app.onSecondInstance((argv) => {
      // A second headless start is passed over in silence. Somebody who starts the desktop app,
      // however, would see nothing happen, so they are told which process to end.
      if (readRunMode(argv) !== 'desktop') return
      notifyOfFailedStart(`It already runs without a window, as process ${process.pid}. End that one first.`)
    })
    return
  }
  showOnSecondInstance({
    ...services,
    app: shell.app,
    notify: (notification) => shell.system.notify(notification),
    getNewestBuild: () => newestBuild('main-process') + newestBuild('window-pages'),
    logMain,
    started,
  })
}

async function startFrameServices(frame: Frame, services: Services, mode: AppMode, started: Promise<void>) {
  const { shell, logMain, attempt } = frame
  // Awaited, so the likes are loaded, or their failure is logged, before the bridge and the
  // sign-in handlers are set up.
  await attempt('likes init failed', () => services.likes.initLikes())
  startExternalBridge(mode, { ...services, attempt, log: logMain })
  setTimeout(() => {
    attempt('[side-backends] not started', () => services.sideBackends.startSideBackends())
  }, SIDE_BACKENDS_DELAY_MS).unref()

  attempt('[orbs] folders not created', () => services.orbHost.ensureOrbDirs())
  attempt('[orbs] context not set', () =>
    services.orbHost.setContext({ theme: shell.screen.dark() ? 'dark' : 'light' }),
  )
  attempt('protocol.handle(tarvio-attachment) failed', () => {
    // Wrapped in a function so that the method keeps its `this` when the protocol handler calls
    // it.
    const attachmentFilePath = (ownerId: string, attachmentId: string, thumbnail: boolean) =>
      services.deliveryAttachments.attachmentFilePath(ownerId, attachmentId, thumbnail)
    shell.windows.serveAttachments((url) => handleAttachmentProtocol(url, { attachmentFilePath, logMain }))
  })
  await attempt('[auth] handler registration failed', () => startSignIn(frame, services, mode, started))
}

/** Answers when the providers' keys can be read, or never will be. */
function startModelsAndMemory(frame: Frame, services: Services): Promise<void> {
  const { shell, logMain, attempt } = frame
  // While the wizard is still needed, the providers are initialized neither here nor in
  // `unlockProviderKeys`, which asks the gate again.
  if (services.gate.isOnboardingRequired()) logMain('[providers] deferred until onboarding completes')
  else attempt('[providers] not initialized', () => services.providerStart.initProvidersOnce('boot'))
  const keysUnlocked = attempt('[providers] keys not unlocked', () => unlockProviderKeys(frame, services))
  attempt('[pricing] prices not loaded', () => services.modelPricing.loadPricingConfig())
  attempt('[usage] ledger not loaded', () => services.creditTracker.initialize())

  attempt('[memory] not opened', () => services.organisationMemories.getMemoryServiceForOrg())
  attempt('[distill] sweep not started', () => services.distillSweep.bootDistillSweep())
  attempt('[dream] failed to start scheduler', () => {
    if (services.dreamScheduler.startDreamScheduler()) logMain('[dream] scheduler started')
  })
  attempt('[daily-memory] not started', () => services.dailyMemory.startDailyMemoryTimers())
  // This listener acts on `resume` alone, while the one in `startAgents` reacts to each wake
  // event. The calls that the sleep cut off are dealt with before the daily timers are set anew.
  shell.system.onWake((event, asleepMs) => {
    if (event !== 'resume') return
    endCallsAfterSleep(asleepMs)
    // Most computers sleep each night, and a timer of a day would ring every third.
    attempt('[daily-memory] not resumed', () => services.dailyMemory.startDailyMemoryTimers())
    attempt('[dream] not resumed', () => services.dreamScheduler.catchUpAfterSleep())
  })
  attempt('[vault-rpc] startup error', () => services.vaultRpc.startVaultRpc())
  return keysUnlocked
}

/** The system may ask for a password first; the app starts meanwhile. */
async function unlockProviderKeys({ shell }: Frame, { gate, providerStart, sendToMainWindow }: Services) {
  // The boot has usually initialized the providers by now, perhaps with their keys still locked.
  // That is why `forget` has to come before the second `initProvidersOnce`, and why the window is
  // told afterwards that its list of models may have changed.
  const unlocked = await shell.system.secrets.unlock()
  // The gate is asked after the wait, not before it, because the user may take long to answer the
  // system's password prompt.
  if (!unlocked || gate.isOnboardingRequired()) return
  providerStart.forget()
  providerStart.initProvidersOnce('keyring unlocked')
  sendToMainWindow('model:list-changed')
}

/** Answers when the proxy of the user's terminal is known, if there is one. */
function startLocalPrograms(frame: Frame, services: Services): Promise<void> {
  const { logMain, attempt } = frame
  // Skill provisioning and the messaging daemon call this method again and await it themselves, so
  // they need no promise from here.
  const proxyKnown = attempt('[programs] no settings of the terminal', () => services.programs.takeSettingsOfTerminal())
  const ollama = { ...services, attempt, log: logMain }
  proxyKnown.then(() => startOllama(ollama)) // it keeps the proxy with which it starts
  // Nothing is started for these three; the lines only record that.
  for (const cli of ['claude', 'codex', 'gemini']) {
    logMain(`[${cli}-daemon] startup prewarm deferred until first use`)
  }
  attempt('[process-cleanup] orphan sweep not started', () => {
    services.cliProcesses.startOrphanReaper()
    logMain('[process-cleanup] orphan sweep started')
  })
  // `repeat` does not run at once, so the first probe comes after 60 seconds and the start itself
  // is left to `startOllama`.
  repeat(OLLAMA_PROBE_MS, () => reviveOllama(ollama))

  attempt('[chrome-bridge] not started', () => {
    services.chromeExtensionBridge.start()
    services.chromeExtensionBridge.setStatusChangeCallback((status) =>
      services.sendToMainWindow('dori:chrome-bridge-status-changed', status),
    )
  })
  attempt('chrome extension setup failed', () => {
    const folder = services.browserExtensionFiles.copyExtensionBundle()
    services.browserExtensionFiles.installNativeHostManifests()
    logMain(`chrome extension bundle ready at ${folder}`)
  })
  return proxyKnown
}

function startChats({ attempt }: Frame, services: Services) {
  attempt('[chats] history not opened', () => services.chatHistory.mount())
  attempt('[org] shown organisation not known', () => services.shownOrganisation.restore())
}

/**
 * The steps differ in what they wait for. Agents wait for the keys, and for the proxy up to a
 * limit; custom MCP servers wait for both without a limit; the others begin at once.
 */
function startAgents(
  { shell, logMain, attempt }: Frame,
  services: Services,
  { keysUnlocked, proxyKnown }: Record<'keysUnlocked' | 'proxyKnown', Promise<void>>,
) {
  followTimeZone()
  repeatFromNow(PIPEDREAM_REFRESH_MS, () => services.connectedApps.refresh())
  repeatFromNow(BUDGET_RESET_MS, () =>
    attempt('[budgets] not reset', () => services.departmentRegistry.resetDailyBudgets()),
  )
  repeat(QUEUES_LOOK_MS, () => attempt('[agents] queues not resumed', () => services.agentManager.resumeQueues()))
  const proxyIsLate = timers.setTimeout(MAX_AGENTS_WAIT_FOR_PROXY_MS, undefined, { ref: false })
  // The race limits only the wait for the proxy. If the terminal answers after 3 seconds, the
  // agents may begin then; if it hangs, they begin after 20. In both cases the keys must be
  // settled too, however long that takes.
  const modelsReachable = Promise.all([keysUnlocked, Promise.race([proxyKnown, proxyIsLate])])
  // The backfill also runs after a failed load, since `attempt` logs the error and resolves all
  // the same.
  attempt('[agents] not loaded', () => services.agentManager.loadAll(modelsReachable)).then(() =>
    backfillChannels({ ...services, attempt, log: logMain }),
  )
  attempt('[subscription-service] init failed', () => services.accountSubscriptions.initSubscriptionService('startup'))
  attempt('[health] not started', () => services.healthDaemon.start())
  attempt('[custom-mcp] startup hydrate failed', async () => {
    await Promise.all([keysUnlocked, proxyKnown]) // their tokens are encrypted like the keys
    await services.customMcpServers.hydrateCustomMcpServers()
    // Sent last, so that the states include the servers just hydrated. When hydrating throws,
    // nothing is broadcast from here.
    services.broadcastConnectorStates()
  })
  const reconnectServers = () =>
    attempt('[custom-mcp] reconnect failed', () => services.customMcpServers.reconnectLostServers())
  // Together with the repeat below, the tries come about 30, 300 and 600 seconds from now, and
  // then every 300 seconds.
  setTimeout(reconnectServers, MCP_FIRST_RECONNECT_MS).unref()
  repeat(MCP_RECONNECT_MS, reconnectServers)
  shell.system.onWake((event) => {
    logMain(`[powerMonitor] ${event} — kicking daemon reconnect-all`)
    attempt(`[powerMonitor] reconnect-all on ${event} failed`, () => services.daemonControl.reconnectAllConnectors())
  })
}

function startSkillsAndOrbs({ shell, logMain, attempt }: Frame, services: Services) {
  attempt('[skills] not loaded', () => services.skillManager.initialize())
  attempt('[orbs] scheduled jobs not restored', () => {
    // The handler has to be set before the jobs are restored, or a job that is due at once would
    // find nobody to run it.
    services.orbHost.setOrbCronHandler((orbId, action) => {
      const windows = shell.windows.all()
      // A job goes to a single window, so that it does not run once in each: the focused one, or
      // else the first in the list. With no window open, as in headless mode, the job's call is
      // dropped.
      const window = windows.find(({ focused }) => focused) ?? windows[0]
      if (window) pushToWindow(window, 'tarvio:cron-job-fire', orbId, action)
    })
    services.orbHost.restoreOrbCronJobs()
  })
  attempt('Skill provisioning error', async () => {
    await services.programs.takeSettingsOfTerminal() // they come from the web
    await services.skillProvisioning.provisionSkills((status) => {
      logMain(`Skill ${status.name}: ${status.state}${status.error ? ` — ${status.error}` : ''}`)
      services.sendToMainWindow('tarvio:skill-status', status)
    })
    // Waits for the provisioning to end, so that freshly installed skills are copied as well. If
    // the provisioning throws, this copy is left out.
    services.syncUnifiedSkills('skill-provisioning')
  })
}

/**
 * The pages' requests are answered even where computer use did not start. `dispatcher` is then
 * still null, and they get an idle state with an empty queue, or false for an abort, instead of an
 * error.
 */
async function startComputerControl(frame: Frame, services: Services) {
  const { shell, accounts, log, attempt } = frame
  let dispatcher: ComputerUseDispatcher | null = null
  await attempt('[computer-use] not started', () => {
    // Looked up at each call rather than once, since another user's profile may be mounted by
    // then.
    const locateSessionFolder = () => accounts.getAccountTarvioPath('cu-session')
    dispatcher = startComputerUse({ ...services, locateSessionFolder, log })
  })
  const { answer } = services.pageCalls
  answer('computer-use:status', () => dispatcher?.status() ?? { state: 'idle' as const, queueDepth: 0 })
  answer('computer-use:abort-current', () => dispatcher?.abortCurrent() ?? false)
  answer('computer-use:open-system-settings', () => shell.system.openAddress(ACCESSIBILITY_SETTINGS))

  shell.app.onBeforeQuit(() => attempt('[computer-use] did not stop', () => dispatcher?.shutdown()))

  // Programs find one server. A second instance that took its place would leave them without any when it ends.
  if (!shell.app.holdSingleInstance()) return
  await attempt('[ipc] main-process tools not started', async () => {
    const endpoint = await services.mainProcessToolServer.start(createMainProcessTools(services))
    log('computer-use', `[ipc] main-process port published on :${endpoint.port}`)
    // Registered only after the server has started, because there is no endpoint to close before
    // that.
    shell.app.onBeforeQuit(() => attempt('[ipc] main-process tools did not stop', () => endpoint.close()))
  })
}

function startDesktop(frame: Frame, services: Services) {
  const { shell, logMain, attempt } = frame
  const { gate, overlay, messagingDaemon, autoUpdates, launchAtLogin } = services
  // The wizard takes the place of the main window: as long as onboarding is required, the overlay
  // is not created here and the dock icon is not hidden.
  if (gate.isOnboardingRequired()) {
    gate.openOnboarding('boot')
  } else {
    shell.system.hideDock()
    overlay.createMainWindow()
  }
  overlay.logSpacesState('after window gate')

  attempt('[embedded-browser] HTTP service failed', async () => {
    const { port } = await services.embeddedBrowserManager.startHttpService()
    console.log(`[embedded-browser] HTTP service on port ${port}`)
  })
  attempt('[daemon:boot] threw', async () => {
    // Without such an account the supervisor is not started either, so nothing brings the daemon
    // up from here.
    if (!services.externalChannels.hasExternalChannelAccounts()) {
      logMain('[daemon:boot] skipped — no external-channel accounts configured')
      return
    }
    await services.programs.takeSettingsOfTerminal() // the services are reached through its proxy
    messagingDaemon.startDaemonSupervisor()
    const answer = await messagingDaemon.ensureDaemon('boot')
    // `ensureDaemon` can report a failure in its answer without throwing. `attempt` would not
    // notice that, so it is logged here.
    if (!answer.ok) logMain(`[daemon:boot] failed: ${answer.error}`)
  })
  attempt('[auto-launch] first-run apply failed', () => launchAtLogin.configureAutoLaunchOnce())
  attempt('[updater] setup failed', () => autoUpdates.setupAutoUpdater())
  // Stands outside the `attempt` above, so update requests have their handlers even when the
  // updater could not be set up.
  answerUpdateRequests(services.pageCalls.answer, { autoUpdates, launchAtLogin, appVersion: shell.app.version })
  attempt('[app] no shortcuts and tray', () => installShortcutsAndTray(shell, overlay, logMain))
}

/** These run as long as the app. */
function repeat(everyMs: number, run: () => void) {
  // The first run comes only after a full interval. `unref` lets the process end although the
  // timer is still set, and since the handle is not kept, a repeat cannot be cancelled one by one.
  setInterval(run, everyMs).unref()
}

/**
 * For work that should not wait for the first interval to pass: with `repeat` alone, the budgets
 * would be looked at an hour after the start at the earliest.
 */
function repeatFromNow(everyMs: number, run: () => void) {
  run()
  repeat(everyMs, run)
}
