/** The coding CLIs of this computer, as partners of a chat tab and as workers. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from '../app/frame.ts'
import { ExternalBridgeContext } from '../cli/external-bridge-context.ts'
import { CliMcpConfig } from '../cli/mcp-config.ts'
import { parseClaudeStreamJson, parseCodexJsonl, parseGeminiJsonl } from '../cli/output/cli-run-parser.ts'
import { CliProcesses } from '../cli/processes/cli-processes.ts'
import { CliShims } from '../cli/processes/cli-shims.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { isVaultMcpEnabled } from '../vault/vault-settings.ts'

export interface CliSessions {
  notifyConnectorStateChanged(): void
  endAllSessions(): void
  resetForAccountProfile(): void
  /** Claude Code lives on between two answers; the others run only while they answer. */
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

type Dependencies = { frame: Frame; programs: LocalPrograms }

export function createCliServices({ frame, programs }: Dependencies) {
  const { accounts, logMain, shell } = frame
  const cliProcesses = new CliProcesses({
    programs,
    shims: new CliShims(() => accounts.getAccountUserDataRoot()),
    notesFolder: join(shell.app.userDataFolder, 'cli-processes'),
    log: logMain,
  })
  const cliMcpConfig = new CliMcpConfig({
    app: shell.app,
    vaultEnabled: isVaultMcpEnabled(process.env),
    environment: process.env,
    homeFolder: homedir(),
  })
  const externalBridgeContext = new ExternalBridgeContext({
    locateFile: () => accounts.getAccountTarvioPath('external-bridge-context.json'),
    now: Date.now,
  })
  return {
    windowTexts: notBuiltYet<WindowTexts>('windowTexts'),
    cliOutputParsers: { parseClaudeStreamJson, parseCodexJsonl, parseGeminiJsonl },
    cliProcesses,
    cliMcpConfig,
    externalBridgeContext,
  }
}
