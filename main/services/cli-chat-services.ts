/** The coding CLIs as partners: in the chat tabs, and for messages from outside. */
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import { CliDispatcher } from '../app/cli-dispatcher.ts'
import type { Frame } from '../app/frame.ts'
import { buildBrowserFewShotBlock } from '../browser/few-shot/browser-few-shot.ts'
import { ClaudeCodeManager } from '../cli/chat/claude-code-manager.ts'
import { ClaudeContext } from '../cli/chat/claude-context.ts'
import { answerCliChatRequests } from '../cli/chat/cli-chat-requests.ts'
import { CodexProgram } from '../cli/chat/codex-program.ts'
import { ExchangeNotes } from '../cli/chat/exchange-notes.ts'
import { GeminiProgram } from '../cli/chat/gemini-program.ts'
import { showingMadeMedia } from '../cli/chat/made-media.ts'
import { MessageSessions } from '../cli/chat/message-sessions.ts'
import { OllamaClaudeBridge } from '../cli/chat/ollama-claude-bridge.ts'
import { TabPacers } from '../cli/chat/tab-pacers.ts'
import { answerCliAccountRequests } from '../cli/cli-account-requests.ts'
import { CliAccounts } from '../cli/cli-accounts.ts'
import { ClaudeDaemonProgram } from '../cli/daemons/claude-daemon-program.ts'
import { CliDaemon, type DaemonProgram } from '../cli/daemons/cli-daemon.ts'
import { answerCliDaemonRequests } from '../cli/daemons/cli-daemon-requests.ts'
import { CliThreads } from '../cli/daemons/cli-threads.ts'
import { prepareCodexDaemonRun } from '../cli/daemons/codex-daemon-run.ts'
import { prepareGeminiDaemonRun } from '../cli/daemons/gemini-daemon-run.ts'
import { RunDaemonProgram } from '../cli/daemons/run-daemon-program.ts'
import { ClaudeCodeCuaAdapter } from '../computer-use/loop/claude-code-adapter.ts'
import type { ScreenCli } from '../computer-use/screen-hand-off.ts'
import type { ConnectorsService } from '../connectors/index.ts'
import type { FactExtraction, TarvioEngine, UserFacts } from '../engine/index.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { createAccountServices } from './account-services.ts'
import type { createCliServices } from './cli-services.ts'
import type { createComputerUseServices } from './computer-use-services.ts'
import type { createExtensionServices } from './extension-services.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = {
  frame: Pick<Frame, 'log' | 'logMain'> & {
    accounts: Pick<AccountProfiles, 'getAccountTarvioPath' | 'getAccountUserDataRoot'>
  }
  device: { homeFolder: string; environment: NodeJS.ProcessEnv }
  programs: LocalPrograms
  signIns: CliSignIns
  clis: Pick<
    ReturnType<typeof createCliServices>,
    'cliProcesses' | 'cliMcpConfig' | 'codexKey' | 'externalBridgeContext'
  >
  memories: Pick<ReturnType<typeof createMemoryServices>, 'memorySync'>
  control: ReturnType<typeof createComputerUseServices>
  connectorsService: Pick<ConnectorsService, 'getConnectedServicesSummary'>
  pushToOverlay: PushToPages
}

export function createCliChatServices(dependencies: Dependencies) {
  const { frame, programs, signIns, clis, memories, control, connectorsService } = dependencies
  const { accounts, logMain } = frame
  const pushToOverlay = showingMadeMedia(dependencies.pushToOverlay, () => accounts.getAccountUserDataRoot())
  const common = {
    ...dependencies.device,
    platform: process.platform,
    ...clis,
    ...control,
    accounts,
    programs,
    pushToOverlay,
  }
  const { codexKey } = clis
  const hasCredentials = () => signIns.gemini().authenticated
  const getConnectedServices = () => connectorsService.getConnectedServicesSummary()

  // ---- chat tabs
  const chat = (cli: { folder: string; name: string }, runner: 'claude_code' | 'codex' | 'gemini_cli', tag: string) => {
    const log = (message: string) => frame.log(tag, message)
    const notes = new ExchangeNotes({ ...memories, accounts, now: Date.now, log }, cli)
    return { ...common, notes, runner, log, pacers: new TabPacers(pushToOverlay) }
  }
  const claude = chat({ folder: 'claude-code', name: 'Claude Code' }, 'claude_code', 'ClaudeCodeManager')
  const claudeCodeManager = new ClaudeCodeManager({
    ...claude,
    context: new ClaudeContext({ ...claude, now: Date.now }),
    getConnectedServices,
    getBrowserExamples: () => buildBrowserFewShotBlock('claude'),
    spawnLog: '/tmp/claude-code-spawn.log',
  })
  const codex = chat({ folder: 'codex', name: 'Codex' }, 'codex', '[codex-manager]')
  const codexManager = new MessageSessions(new CodexProgram({ ...codex, codexKey, getConnectedServices }), codex)
  const gemini = chat({ folder: 'gemini', name: 'Gemini CLI' }, 'gemini_cli', '[gemini-manager]')
  const geminiManager = new MessageSessions(new GeminiProgram({ ...gemini, hasCredentials }), gemini)
  const ollamaClaudeBridge = new OllamaClaudeBridge({ ...common, log: logMain })

  /** That could take over a task for the desktop, the preferred one first. */
  const showTask = (tabId: string, instruction: string) =>
    pushToOverlay('tarvio:tab-status-change', tabId, 'running', `Task on the desktop: ${instruction}`)
  const screenClis: ScreenCli[] = [
    { label: 'Claude Code', model: 'claude-code', manager: claudeCodeManager, showTask },
    { label: 'Codex', model: 'codex', manager: codexManager, showTask },
    { label: 'Gemini CLI', model: 'gemini-cli', manager: geminiManager, showTask },
  ]
  const createClaudeAdapter = () =>
    new ClaudeCodeCuaAdapter({ ...common, log: (message) => frame.log('cua-adapter', message) })

  // ---- messages from outside
  const threads = new JsonRecordFile({
    locate: () => accounts.getAccountTarvioPath('cli-threads.json'),
    log: (message) => logMain(`[cli-threads] ${message}`),
  })
  const daemon = (cli: string, program: DaemonProgram) =>
    new CliDaemon({ ...clis, program, threads: new CliThreads(threads, cli) })
  const outside = { ...common, codexKey, hasCredentials, log: logMain }
  const daemons = {
    claudeDaemon: daemon('claude-code', new ClaudeDaemonProgram(outside)),
    codexDaemon: daemon(
      'codex',
      new RunDaemonProgram({
        ...outside,
        name: 'codex',
        prepare: (text, conversation) => prepareCodexDaemonRun(outside, text, conversation),
      }),
    ),
    geminiDaemon: daemon(
      'gemini',
      new RunDaemonProgram({
        ...outside,
        name: 'gemini',
        prepare: (text, conversation) => prepareGeminiDaemonRun(outside, text, conversation),
      }),
    ),
  }
  return {
    claudeCodeManager,
    codexManager,
    geminiManager,
    ollamaClaudeBridge,
    screenClis,
    createClaudeAdapter,
    ...daemons,
    cliDispatcher: new CliDispatcher({ ...daemons, log: logMain }),
  }
}

type CliPages = ServedPages &
  ReturnType<typeof createCliServices> &
  ReturnType<typeof createCliChatServices> &
  Pick<ModelServices, 'ollamaSignIn'> &
  Pick<ReturnType<typeof createAccountServices>, 'geminiCliSignIn'> &
  Pick<ReturnType<typeof createExtensionServices>, 'syncUnifiedSkills'> & {
    programs: LocalPrograms
    signIns: CliSignIns
    userFacts: UserFacts
    factExtraction: FactExtraction
    tarvioEngine: TarvioEngine
  }

export function serveCliPages(services: CliPages): void {
  const { frame, pageCalls, sendToMainWindow: pushToOverlay } = services
  const { accounts, logMain, shell } = frame
  const { answer } = pageCalls
  const cliAccounts = new CliAccounts({
    ...services,
    openExternal: (url) => shell.system.openAddress(url),
    logMain,
  })
  answerCliAccountRequests(answer, { ...services, cliAccounts })
  answerCliChatRequests(answer, { ...services, accounts, logMain })
  answerCliDaemonRequests(answer, { ...services, pushToOverlay, logMain })
}
