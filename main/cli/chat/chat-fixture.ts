/** Chat tabs on a computer whose coding CLIs are scripts. */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Cleanup } from '../../../test/app/device.ts'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { FakePrograms } from '../../../test/fakes/local-programs.ts'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { MemorySync } from '../../memory/index.ts'
import { CliSignIns } from '../../programs/cli-sign-ins.ts'
import { createCliChatServices } from '../../services/cli-chat-services.ts'
import { createComputerUseServices } from '../../services/computer-use-services.ts'
import type { ModelServices } from '../../services/model-services.ts'
import { CodexKey } from '../codex-key.ts'
import { ExternalBridgeContext } from '../external-bridge-context.ts'
import { CliMcpConfig } from '../mcp-config.ts'
import { CliProcesses } from '../processes/cli-processes.ts'
import { CliShims } from '../processes/cli-shims.ts'

/**
 * Builds the CLI chat services on a temporary home folder, with fake programs and a fake desktop
 * shell around the real process, config and memory classes. What the services push to the pages is
 * collected in one list, from which the helpers at the end pick the events of a tab. Scripts that
 * a test installs can write into the same home, where the test reads their traces. The cleanup is
 * registered with the test and removes the home after the processes are stopped.
 */
export function createCliChats(t: Cleanup) {
  const home = mkdtempSync(join(tmpdir(), 'cli-chats-'))
  // The path functions below read this at the time of the call, so switching from "ada" to "bob"
  // moves whatever asks next from home/ada to home/bob without building anything anew.
  let account = 'ada'
  const logged: string[] = []
  const log = (_tag: string, message: string) => void logged.push(message)
  const logMain = (message: string) => void logged.push(message)
  const programs = new FakePrograms(home)
  const device = { homeFolder: home, environment: {} }
  const accounts = {
    getAccountUserDataRoot: () => join(home, account),
    getAccountTarvioPath: (...path: string[]) => join(home, account, ...path),
  }
  const signIns = new CliSignIns({ ...device, programs })
  const cliProcesses = new CliProcesses({
    programs,
    shims: new CliShims(() => home),
    notesFolder: join(home, 'notes'),
    log: logMain,
  })
  const events: { tabId: string; event: NormalizedEvent }[] = []
  // The channel is dropped, so a status change lands in the same list as the events: its "event"
  // is then a plain string such as "running", without a type.
  const pushToOverlay = ((_channel: string, tabId: string, event: NormalizedEvent) => {
    events.push({ tabId, event })
  }) as PushToPages
  const put = (path: string, content: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), content)
  }
  put('.codex/auth.json', '{}')
  put('.gemini/oauth_creds.json', '{}')

  const memorySync = new MemorySync({ now: () => 0, log: logMain })
  const control = createComputerUseServices({
    frame: { accounts, log: logMain, logMain, shell: new FakeDesktopShell() },
    device,
    programs,
    memorySync,
    models: {} as ModelServices, // nobody asks a model here
  })
  const chats = createCliChatServices({
    frame: { accounts, log, logMain },
    device,
    programs,
    signIns,
    clis: {
      cliProcesses,
      cliMcpConfig: new CliMcpConfig({
        ...device,
        app: { selfCommand: (args) => ({ command: 'app', args, env: {} }) },
        vaultEnabled: true,
      }),
      codexKey: new CodexKey({ ...device, signIns, providerManager: { getApiKeyForType: () => '' } }),
      externalBridgeContext: new ExternalBridgeContext({
        locateFile: () => accounts.getAccountTarvioPath('external-bridge-context.json'),
        now: () => 0,
      }),
    },
    memories: { memorySync },
    control,
    connectorsService: { getConnectedServicesSummary: () => 'none' },
    pushToOverlay,
  })
  // The order matters: processes that still run could write into the home while it is being
  // removed. The short wait lets them go, and the retries cover a folder that is still busy or not
  // yet empty.
  t.after(async () => {
    cliProcesses.cleanupAll()
    control.elementReader.close()
    control.desktop.close()
    await wait(20)
    rmSync(home, { recursive: true, maxRetries: 5 })
  })

  const told = (tabId = 'tab') => events.filter((entry) => entry.tabId === tabId).map(({ event }) => event)
  return {
    ...chats,
    home,
    programs,
    memorySync,
    logged,
    put,
    // An empty text for a missing file lets a test look before the script has written anything.
    read: (path: string) => (existsSync(join(home, path)) ? readFileSync(join(home, path), 'utf8') : ''),
    switchAccount(name: string) {
      account = name
    },
    // Takes files such as "buy-milk.md" and skips those that begin with a capital, such as
    // "MEMORY.md". Without the folder the list is empty, so a test can poll for the first note.
    notesOf: (name: string, cli: string) => {
      const folder = join(home, name, cli, 'memory')
      const files = existsSync(folder) ? readdirSync(folder).filter((file) => /^[a-z].*\.md$/.test(file)) : []
      return files.map((file) => readFileSync(join(folder, file), 'utf8'))
    },
    told,
    /** What the tab reads, its text in one piece. */
    said: (tabId?: string) =>
      told(tabId)
        .map((event) => (event.type === 'text_chunk' ? event.text : ''))
        .join(''),
    /** The ends of runs that the tab heard of. */
    ends: (tabId?: string) => told(tabId).filter(({ type }) => type === 'task_complete' || type === 'error'),
  }
}

/**
 * Looks before it first waits, then every 5 ms. It has no time limit of its own: a condition that
 * stays false keeps the test waiting. The condition must be synchronous, since a promise would
 * count as true at once.
 */
export async function until(isSo: () => unknown): Promise<void> {
  while (!isSo()) await wait(5)
}
