/** The coding CLIs of this computer, as partners of a chat tab and as workers. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { type CliDaemon, CliDispatcher } from '../app/cli-dispatcher.ts'
import type { CliOutputParsers } from '../channels/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { ConnectorsService } from './connector-services.ts'

export interface CliSessions {
  setConnectorContext(service: ConnectorsService, userDataRoot: string): void
  notifyConnectorStateChanged(): void
  endAllSessions(): void
  setWindow(window: AppWindow | null): void
  resetForAccountProfile(): void
  /** Of a tab. Claude Code lives on between two answers; the others run only while they answer. */
  hasRunningSession(tabId: string): boolean
  endSession(tabId: string): void
}

export interface InterruptibleCliSessions extends CliSessions {
  /** Ends the answer, and the tab's thread goes on with the next message. */
  interrupt(tabId: string): void
}

export interface WindowTexts {
  /** The elements of the program's front window, or a sentence that says why there are none. */
  extractAccessibilityTree(appName: string, pid?: number, longestText?: number): Promise<string>
}

export interface CliProcesses {
  startOrphanReaper(): void
  stopOrphanReaper(): void
  cleanupAll(): void
  clearExternalBridgeContext(): void
}

export function createCliServices({ logMain }: { logMain: (message: string) => void }) {
  const daemons = {
    claudeDaemon: notBuiltYet<CliDaemon>('claudeDaemon'),
    codexDaemon: notBuiltYet<CliDaemon>('codexDaemon'),
    geminiDaemon: notBuiltYet<CliDaemon>('geminiDaemon'),
  }
  return {
    ...daemons,
    claudeCodeManager: notBuiltYet<CliSessions>('claudeCodeManager'),
    codexManager: notBuiltYet<InterruptibleCliSessions>('codexManager'),
    geminiManager: notBuiltYet<InterruptibleCliSessions>('geminiManager'),
    cliDispatcher: new CliDispatcher({ ...daemons, log: logMain }),
    windowTexts: notBuiltYet<WindowTexts>('windowTexts'),
    cliOutputParsers: notBuiltYet<CliOutputParsers>('cliOutputParsers'),
    cliProcesses: notBuiltYet<CliProcesses>('cliProcesses'),
  }
}
