/** Control of the programs on the user's screen. */

import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { OpenWindow } from '../../window-bridge/prompt-context.ts'
import type { Frame } from '../app/frame.ts'
import { createUserDesktop } from '../computer-use/desktop/user-desktop.ts'
import { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import { HelperPrograms } from '../computer-use/helper-programs.ts'
import { AppPatternMemory } from '../computer-use/patterns/app-pattern-memory.ts'
import { DesktopGate } from '../computer-use/safety/desktop-gate.ts'
import { AutomationTraces } from '../computer-use/traces/automation-traces.ts'
import { answerTraceRequests } from '../computer-use/traces/trace-requests.ts'
import { CuaTraceStore } from '../computer-use/traces/trace-store.ts'
import type { MemorySync } from '../memory/index.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ServedPages } from './served-pages.ts'

export interface ComputerUse {
  /** Answers how many it has stopped. */
  stopAllAutomation(reason: string): number
  captureScreenshot(): Promise<string>
  /** The program that prints what the front window shows; null while it is not there. */
  getAccessibilityReader(): string | null
  /** The windows of other programs, the front one first. */
  listWindows(exceptOwnerPID: number): Promise<OpenWindow[]>
  bringProcessToFront(pid: number): Promise<void>
  setComputerUseOverlayWindow(window: AppWindow | null): void
}

type Dependencies = {
  frame: Pick<Frame, 'shell' | 'log' | 'logMain'> & { accounts: Pick<Frame['accounts'], 'getAccountTarvioPath'> }
  device: { homeFolder: string; environment: NodeJS.ProcessEnv }
  programs: LocalPrograms
  memorySync: MemorySync
}

export function createComputerUseServices({ frame, device, programs, memorySync }: Dependencies) {
  const { shell, accounts, logMain } = frame
  const { platform } = process
  const helpers = new HelperPrograms({ app: shell.app, programs, platform })
  const desktop = createUserDesktop({
    ...device,
    shell,
    helpers,
    programs,
    recordDaemonPid() {},
    platform,
    log: logMain,
  })
  const desktopGate = new DesktopGate()
  const computerUse: ComputerUse = {
    stopAllAutomation: () => 0,
    captureScreenshot: () => desktop.screen.captureScreenshot(),
    getAccessibilityReader: () => null,
    listWindows: (exceptOwnerPID) => desktop.windows.listWindows(exceptOwnerPID),
    bringProcessToFront: (pid) => desktop.windows.focusProcessByPid(pid),
    setComputerUseOverlayWindow: (window) => desktop.screen.setOverlayWindow(window),
  }
  const traceStore = new CuaTraceStore({
    locateFolder: () => accounts.getAccountTarvioPath('cua-runs'),
    now: Date.now,
    log: logMain,
  })
  return {
    desktop,
    computerUse,
    desktopController: new DesktopController({
      ...device,
      programs,
      desktopGate,
      captureScreenshot: () => desktop.screen.captureScreenshot(),
      log: (message) => frame.log('computer-use', message),
    }),
    appPatternMemory: new AppPatternMemory({ accounts, memorySync, now: Date.now, log: logMain }),
    traceStore,
    automationTraces: new AutomationTraces({
      traceStore,
      listWindows: () => computerUse.listWindows(process.pid),
    }),
  }
}

type ComputerUsePages = ServedPages & Pick<ReturnType<typeof createComputerUseServices>, 'traceStore'>

export function serveComputerUsePages({ pageCalls, traceStore }: ComputerUsePages): void {
  answerTraceRequests(pageCalls.answer, traceStore)
}
