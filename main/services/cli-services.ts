/** The coding CLIs of this computer, as partners of a chat tab and as workers. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from '../app/frame.ts'
import { CodexKey } from '../cli/codex-key.ts'
import { EXTERNAL_BRIDGE_CONTEXT_FILE, ExternalBridgeContext } from '../cli/external-bridge-context.ts'
import { CodexThreadUsage } from '../cli/local-runs/codex-thread-usage.ts'
import { LocalExecutors } from '../cli/local-runs/local-executors.ts'
import { CliMcpConfig } from '../cli/mcp-config.ts'
import { parseClaudeStreamJson, parseCodexJsonl, parseGeminiJsonl } from '../cli/output/cli-run-parser.ts'
import { CliProcesses } from '../cli/processes/cli-processes.ts'
import { CliShims } from '../cli/processes/cli-shims.ts'
import { WindowTexts } from '../cli/window-texts/window-texts.ts'
import type { DesktopWindows } from '../computer-use/desktop/desktop.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { isVaultMcpEnabled } from '../vault/vault-settings.ts'
import type { createModelServices } from './model-services.ts'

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

type Dependencies = {
  frame: Frame
  programs: LocalPrograms
  signIns: CliSignIns
  models: ReturnType<typeof createModelServices>
  windows: DesktopWindows
}

export function createCliServices({ frame, programs, signIns, models, windows }: Dependencies) {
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
    locateFile: () => accounts.getAccountTarvioPath(EXTERNAL_BRIDGE_CONTEXT_FILE),
    now: Date.now,
  })
  const codexKey = new CodexKey({ ...models, signIns, environment: process.env })
  const codexThreadUsage = new CodexThreadUsage(
    new JsonRecordFile({
      locate: () => accounts.getAccountTarvioPath('codex-thread-usage.json'),
      log: (message) => frame.log('adapter', `[codex-thread-usage] ${message}`),
    }),
  )
  const localExecutors = new LocalExecutors({
    ...models,
    accounts,
    programs,
    signIns,
    cliProcesses,
    cliMcpConfig,
    codexKey,
    codexThreadUsage,
    log: (message) => frame.log('adapter', message),
  })
  return {
    windowTexts: new WindowTexts({ programs, windows, log: logMain }),
    cliOutputParsers: { parseClaudeStreamJson, parseCodexJsonl, parseGeminiJsonl },
    cliProcesses,
    cliMcpConfig,
    codexKey,
    localExecutors,
    externalBridgeContext,
  }
}
