/** Lets an agent do one task with a coding CLI of this computer. Each of its runs is one run of the program. */
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import type { CreditTracker } from '../../providers/usage/credit-tracker.ts'
import { claudeEnvironment } from '../claude-environment.ts'
import type { CodexKey } from '../codex-key.ts'
import { withoutFileReferences } from '../file-references.ts'
import {
  GEMINI_ARGUMENTS,
  GEMINI_ENVIRONMENT,
  GEMINI_SERVER_RULE,
  GEMINI_WITHOUT_SERVERS,
} from '../gemini-environment.ts'
import { type CliMcpConfig, TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES } from '../mcp-config.ts'
import { ClaudeRunParser, CodexRunParser, GeminiRunParser } from '../output/cli-run-parser.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { ensureAdapterWorkspace } from './adapter-workspace.ts'
import type { CodexThreadUsage } from './codex-thread-usage.ts'
import { GEMINI_LOCAL_ALLOWED_TOOLS } from './gemini-local-tools.ts'
import {
  failedRun,
  type LocalAdapterContext,
  type LocalAdapterOptions,
  type LocalAdapterResult,
} from './local-adapter.ts'
import { type LocalCli, type LocalRun, notStarted, runLocalCli } from './local-run.ts'

const DEFAULT_GEMINI_LOCAL_MODEL = 'gemini-2.5-flash'
const MAX_ATTACHMENT_FOLDERS = 4
const CODEX_SERVERS = ['tarvio_connectors', 'tarvio_capabilities', 'tarvio_vault', 'tarvio_cua']

/**
 * What an agent does in the background, or plans for later, Claude Code waits for before it ends: its answer would come only when its
 * time is up, as that of a run that failed. A server that a plain command starts goes on by itself.
 */
const WITHOUT_BACKGROUND = { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1' }
const WAITING_TOOLS = 'CronCreate Monitor ScheduleWakeup'

const CLAUDE: LocalCli = {
  program: 'claude',
  title: 'Claude Code',
  providerId: 'user-anthropic',
  fallbackModel: 'claude-sonnet-4-6',
  installHint: 'Is Claude Code installed? Run: npm install -g @anthropic-ai/claude-code',
}
const CODEX: LocalCli = {
  program: 'codex',
  title: 'Codex',
  providerId: 'user-openai',
  fallbackModel: 'o3-mini',
  installHint: 'Is Codex installed? Run: npm install -g @openai/codex',
}
const GEMINI: LocalCli = {
  program: 'gemini',
  title: 'Gemini',
  providerId: 'user-google',
  fallbackModel: DEFAULT_GEMINI_LOCAL_MODEL,
  installHint: 'Install Gemini CLI or authenticate it first.',
}

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  programs: LocalPrograms
  signIns: CliSignIns
  cliProcesses: CliProcesses
  cliMcpConfig: CliMcpConfig
  codexKey: CodexKey
  codexThreadUsage: CodexThreadUsage
  providerManager: Pick<ProviderManager, 'getApiKeyForType'>
  creditTracker: Pick<CreditTracker, 'record'>
  log: (message: string) => void
}

export class LocalExecutors {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  executeClaudeLocal(prompt: string, options: LocalAdapterOptions, context: LocalAdapterContext) {
    const { model, maxTurns = 0, dangerouslySkipPermissions, verifyOnly } = options
    const key = this.#dependencies.providerManager.getApiKeyForType('anthropic')
    return this.#run(CLAUDE, withoutFileReferences('claude', prompt), options, context, () => {
      const mcpConfig = verifyOnly ? null : this.#writeClaudeMcpConfig(context)
      return {
        environment: { ...claudeEnvironment(), ...WITHOUT_BACKGROUND, ANTHROPIC_API_KEY: key || undefined },
        args: (sessionId) => [
          ...['--print', '-', '--output-format', 'stream-json', '--verbose', '--disallowed-tools', WAITING_TOOLS],
          ...(sessionId ? ['--resume', sessionId] : []),
          ...(dangerouslySkipPermissions ? ['--dangerously-skip-permissions'] : []),
          ...(verifyOnly ? ['--tools', '', '--strict-mcp-config'] : []),
          ...(model ? ['--model', model] : []),
          ...(mcpConfig ? ['--mcp-config', mcpConfig] : []),
          ...(maxTurns > 0 ? ['--max-turns', String(maxTurns)] : []),
        ],
        createParser: () => new ClaudeRunParser(),
      }
    })
  }

  async executeCodexLocal(prompt: string, options: LocalAdapterOptions, context: LocalAdapterContext) {
    const { accounts, cliMcpConfig, codexKey, codexThreadUsage } = this.#dependencies
    if (!codexKey.canSignIn()) {
      const output = 'No Codex authentication found. Sign in with the Codex CLI or add an OpenAI API key in Settings.'
      return failedRun(output, 'No OPENAI_API_KEY or native Codex auth')
    }
    const { model, dangerouslyBypassApprovals, verifyOnly } = options
    let parser: CodexRunParser | undefined
    const result = await this.#run(CODEX, prompt, options, context, () => {
      const userDataRoot = accounts.getAccountUserDataRoot()
      const servers = verifyOnly ? [] : cliMcpConfig.buildCodexMcpArguments(userDataRoot, context, CODEX_SERVERS)
      return {
        environment: codexKey.environment(),
        args: (sessionId) => [
          ...['exec', '--json'],
          ...(dangerouslyBypassApprovals ? ['--dangerously-bypass-approvals-and-sandbox'] : []),
          ...(verifyOnly ? ['--sandbox', 'read-only', '--skip-git-repo-check'] : []),
          ...(model ? ['--model', model] : []),
          ...servers,
          ...(sessionId ? ['resume', sessionId, '-'] : ['-']),
        ],
        createParser: (sessionId) => {
          parser = new CodexRunParser(sessionId ? codexThreadUsage.read(sessionId) : undefined)
          return parser
        },
      }
    })
    if (result.sessionId && parser?.threadUsage) codexThreadUsage.keep(result.sessionId, parser.threadUsage)
    return result
  }

  async executeGeminiLocal(prompt: string, options: LocalAdapterOptions, context: LocalAdapterContext) {
    const { model = DEFAULT_GEMINI_LOCAL_MODEL, verifyOnly } = options
    if (!this.#dependencies.signIns.gemini().authenticated) {
      const output = 'No Gemini CLI OAuth credentials found. Sign in with the Gemini CLI, then retry from Tarvio.'
      return failedRun(output, 'No native Gemini CLI OAuth credentials', model)
    }
    const allowed = [
      ...TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES.map((name) => `--allowed-mcp-server-names=${name}`),
      ...GEMINI_LOCAL_ALLOWED_TOOLS.map((name) => `--allowed-tools=${name}`),
    ]
    const folders = foldersOfAttachments(prompt, this.#dependencies.accounts.getAccountUserDataRoot())
    const input = withoutFileReferences('gemini', verifyOnly ? prompt : `${GEMINI_SERVER_RULE}\n\n${prompt}`)
    return this.#run(GEMINI, input, { ...options, model }, context, () => {
      if (!verifyOnly) this.#refreshGeminiMcpConfig()
      return {
        environment: GEMINI_ENVIRONMENT,
        args: (sessionId) => [
          ...GEMINI_ARGUMENTS,
          ...(sessionId ? ['--resume', sessionId] : []),
          ...['--model', model],
          ...(verifyOnly ? [GEMINI_WITHOUT_SERVERS] : allowed),
          ...[tmpdir(), ...folders].flatMap((folder) => ['--include-directories', folder]),
          '--no-sandbox',
        ],
        createParser: () => new GeminiRunParser(),
      }
    })
  }

  async #run(
    cli: LocalCli,
    prompt: string,
    options: LocalAdapterOptions,
    context: LocalAdapterContext,
    prepare: () => Pick<LocalRun, 'args' | 'environment' | 'createParser'>,
  ): Promise<LocalAdapterResult> {
    const { accounts, programs, log } = this.#dependencies
    const { cwd = process.cwd(), repoUrl, branch } = options
    await ensureAdapterWorkspace({ cwd, repoUrl, branch, signal: context.signal }, { programs, log })
    const path = await programs.findWithLoginShell(cli.program)
    if (!path) return notStarted(cli, `${cli.program} was not found`, options.model)
    const { environment, ...prepared } = prepare()
    const agent = { TARVIO_AGENT_ID: context.agentId, TARVIO_AGENT_NAME: context.agentName }
    return runLocalCli(
      { ...prepared, cli, path, prompt, options, context, environment: { ...environment, ...agent } },
      { ...this.#dependencies, getAccountUserDataRoot: () => accounts.getAccountUserDataRoot() },
    )
  }

  /** Claude works without Tarvio's tools when they cannot be told to it. */
  #writeClaudeMcpConfig(agent: LocalAdapterContext): string | null {
    const { accounts, cliMcpConfig, log } = this.#dependencies
    try {
      return cliMcpConfig.writeClaudeMcpConfig(accounts.getAccountUserDataRoot(), agent)
    } catch (error) {
      log(`[claude_local] failed to write MCP config: ${errorMessage(error)}`)
      return null
    }
  }

  #refreshGeminiMcpConfig() {
    const { accounts, cliMcpConfig, log } = this.#dependencies
    try {
      cliMcpConfig.writeGeminiMcpConfig(accounts.getAccountUserDataRoot())
    } catch (error) {
      log(`[gemini_local] Failed to refresh Gemini MCP config: ${errorMessage(error)}`)
    }
  }
}

/** Gemini reads only in folders that it is told, and in no more than five. The latest files stand last. */
function foldersOfAttachments(prompt: string, userDataRoot: string): string[] {
  const root = join(userDataRoot, 'deliveries', 'attachments') + sep
  const owners = prompt
    .split(root)
    .slice(1)
    .flatMap((rest) => /^[\w-]+/.exec(rest) ?? [])
  return [...new Set(owners)].slice(-MAX_ATTACHMENT_FOLDERS).map((owner) => root + owner)
}
