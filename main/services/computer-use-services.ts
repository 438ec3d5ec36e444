/** Control of the programs on the user's screen. */
import type { Frame } from '../app/frame.ts'
import { TieredExecutor } from '../computer-use/actions/tiered-executor.ts'
import { findBrowserExecutable } from '../computer-use/browser/browser-executable.ts'
import { BrowserSession } from '../computer-use/browser/browser-session.ts'
import { DomExtraction } from '../computer-use/browser/dom-extraction.ts'
import { createUserDesktop } from '../computer-use/desktop/user-desktop.ts'
import { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import { AccessibilityBridge } from '../computer-use/elements/accessibility-bridge.ts'
import { ElementReader } from '../computer-use/elements/element-reader.ts'
import { HelperConversation } from '../computer-use/elements/helper-conversation.ts'
import { HelperPrograms } from '../computer-use/helper-programs.ts'
import { CuaSessions } from '../computer-use/loop/cua-sessions.ts'
import { TurnObserver } from '../computer-use/observation/turn-observer.ts'
import { AppPatternMemory } from '../computer-use/patterns/app-pattern-memory.ts'
import { DesktopGate } from '../computer-use/safety/desktop-gate.ts'
import { DesktopSafety } from '../computer-use/safety/desktop-safety.ts'
import { CuaSessionLock } from '../computer-use/safety/session-lock.ts'
import { AutomationTraces } from '../computer-use/traces/automation-traces.ts'
import { answerTraceRequests } from '../computer-use/traces/trace-requests.ts'
import { CuaTraceStore } from '../computer-use/traces/trace-store.ts'
import type { MemorySync } from '../memory/index.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = {
  frame: Pick<Frame, 'shell' | 'log' | 'logMain'> & { accounts: Pick<Frame['accounts'], 'getAccountTarvioPath'> }
  device: { homeFolder: string; environment: NodeJS.ProcessEnv }
  programs: LocalPrograms
  memorySync: MemorySync
  models: Pick<ModelServices, 'completionTransport' | 'providerManager'>
}

export function createComputerUseServices({ frame, device, programs, memorySync, models }: Dependencies) {
  const { shell, accounts, logMain } = frame
  const log = (message: string) => frame.log('cua', message)
  const system = { ...device, programs, platform: process.platform }
  const helpers = new HelperPrograms({ app: shell.app, programs, platform: process.platform })

  // ---- what everybody may use: the desktop, its windows and their elements
  const sessionLock = new CuaSessionLock(system)
  const desktop = createUserDesktop({
    ...system,
    shell,
    helpers,
    recordDaemonPid: (pid) => sessionLock.recordDaemonPid(pid),
    log: logMain,
  })
  const desktopSafety = new DesktopSafety({ ...system, desktop: desktop.apps, system: shell.system, helpers, log })
  const elementReader = new ElementReader({ ...device, launch: () => helpers.launch('accessibility-reader'), log })
  const elementActions = new HelperConversation({
    ...device,
    name: 'AX bridge',
    launch: () => helpers.launch('accessibility-actions'),
    log,
  })

  // ---- models that work with it, one at a time
  const desktopGate = new DesktopGate()
  const appPatternMemory = new AppPatternMemory({ accounts, memorySync, now: Date.now, log: logMain })
  const drivenBrowser = new BrowserSession({ findBrowserExecutable, log: frame.log })
  const { extractBrowserDom } = new DomExtraction({ ...system, app: shell.app, log: frame.log })
  const hands = {
    ...desktop,
    bridge: new AccessibilityBridge(elementActions),
    safety: desktopSafety,
    browser: drivenBrowser,
    extractBrowserDom,
    log: frame.log,
  }
  const { runCuaSession } = new CuaSessions({
    ...models,
    ...system,
    ...hands,
    desktopGate,
    sessionLock,
    reader: elementReader,
    executeTieredAction: new TieredExecutor(hands).executeTieredAction,
    createTurnObserver: (run) => TurnObserver.create(hands, run),
    patterns: appPatternMemory,
    log,
  })
  const desktopController = new DesktopController({
    ...device,
    programs,
    desktopGate,
    captureScreenshot: () => desktop.screen.captureScreenshot(),
    log: (message) => frame.log('computer-use', message),
  })

  const traceStore = new CuaTraceStore({
    locateFolder: () => accounts.getAccountTarvioPath('cua-runs'),
    now: Date.now,
    log: logMain,
  })
  const automationTraces = new AutomationTraces({ traceStore, desktop })
  return {
    desktop,
    desktopSafety,
    elementReader,
    elementActions,
    drivenBrowser,
    runCuaSession,
    desktopController,
    appPatternMemory,
    traceStore,
    automationTraces,
  }
}

type ComputerUsePages = ServedPages & Pick<ReturnType<typeof createComputerUseServices>, 'traceStore'>

export function serveComputerUsePages({ pageCalls, traceStore }: ComputerUsePages): void {
  answerTraceRequests(pageCalls.answer, traceStore)
}
