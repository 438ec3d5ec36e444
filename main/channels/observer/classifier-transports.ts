/** Puts the question what an agent does about a message to a model, inside the app or through one of the coding CLIs. */
import type { LocalCliRunner } from '../../agents/runtime/clis/local-cli-runner.ts'
import { withoutFileReferences } from '../../cli/file-references.ts'
import { GEMINI_ARGUMENTS, GEMINI_WITHOUT_SERVERS } from '../../cli/gemini-environment.ts'
import type { AgentAdapterType } from '../../providers/agent-models.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../providers/completions/short-answer.ts'
import type { CreditTracker } from '../../providers/usage/credit-tracker.ts'

export type ClassifierTransport = { adapterType: AgentAdapterType; model: string }
export type ClassifierPrompt = { system: string; user: string }
type Agent = { id: string; name: string }

/** With which a run of a coding CLI fails. Its message is a sentence that may be logged. */
export class ClassifierCliError extends Error {
  override readonly name = 'ClassifierCliError'
}

/** Answers all that one of the coding CLIs has printed. */
export type OneShotCliRunner = Pick<LocalCliRunner, 'buildLocalCliEnv' | 'spawnCliWithInput'>

/** What is read of the output of a CLI's run. */
export type CliRunReport = {
  model: string
  usage: { inputTokens: number; outputTokens: number; cachedInputTokens: number } | null
  finalAnswer: string
  summary: string
  result: string | null
}
export interface CliOutputParsers {
  parseClaudeStreamJson(output: string): CliRunReport
  parseCodexJsonl(output: string): CliRunReport
  parseGeminiJsonl(output: string): CliRunReport
}

const DECISION_TOKENS = 300

type CliTransport = {
  command: 'claude' | 'codex' | 'gemini'
  /** A CLI must not act here. The prompt holds what others have written, and whoever wrote it could give it orders. */
  args: (model: string) => string[]
  parse: keyof CliOutputParsers
  providerId: string
}

const CLI_TRANSPORTS: Partial<Record<AgentAdapterType, CliTransport>> = {
  claude_local: {
    command: 'claude',
    args: (model) => [
      ...['--print', '-', '--output-format', 'stream-json', '--verbose'],
      ...['--model', model, '--max-turns', '1', '--tools', '', '--strict-mcp-config'],
    ],
    parse: 'parseClaudeStreamJson',
    providerId: 'user-anthropic',
  },
  codex_local: {
    command: 'codex',
    // Outside a repository it refuses to start without the last flag.
    args: (model) => ['exec', '--json', '--model', model, '--sandbox', 'read-only', '--skip-git-repo-check', '-'],
    parse: 'parseCodexJsonl',
    providerId: 'user-openai',
  },
  gemini_local: {
    command: 'gemini',
    args: (model) => [...GEMINI_ARGUMENTS, '--model', model, '--no-sandbox', GEMINI_WITHOUT_SERVERS],
    parse: 'parseGeminiJsonl',
    providerId: 'user-google',
  },
}

type Dependencies = {
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  creditTracker: Pick<CreditTracker, 'record'>
  localCliRunner: OneShotCliRunner
  cliOutputParsers: CliOutputParsers
}

export class ClassifierTransports {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** An empty text when the model says nothing. */
  async ask(
    { adapterType, model }: ClassifierTransport,
    prompt: ClassifierPrompt,
    agent: Agent,
    signal: AbortSignal,
  ): Promise<string> {
    if (adapterType === 'openai_inprocess') return this.#complete(model, prompt, agent, signal)
    return this.#runClassifierCli(adapterType, model, `${prompt.system}\n\n${prompt.user}`, agent, signal)
  }

  async #complete(model: string, { system, user }: ClassifierPrompt, agent: Agent, signal: AbortSignal) {
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      model,
      messages: [
        { role: 'system', content: system },
        { role: 'user', content: user },
      ],
      ...shortAnswer(model, DECISION_TOKENS, 0),
      signal,
      isForUser: true, // behind all agents at work, it would come too late
      feature: 'agent',
      agentId: agent.id,
      taskKey: 'channel-classifier',
    })
    return answerText(response)
  }

  async #runClassifierCli(
    adapterType: AgentAdapterType,
    model: string,
    prompt: string,
    agent: Agent,
    signal: AbortSignal,
  ): Promise<string> {
    const cli = CLI_TRANSPORTS[adapterType]
    if (!cli) throw new ClassifierCliError(`unsupported classifier adapter: ${adapterType}`)
    const { localCliRunner, cliOutputParsers, creditTracker } = this.#dependencies
    const environment = localCliRunner.buildLocalCliEnv(adapterType, { agentId: agent.id, agentName: agent.name })
    const { command } = cli
    const input = command === 'codex' ? prompt : withoutFileReferences(command, prompt)
    const output = await localCliRunner.spawnCliWithInput(command, cli.args(model), input, signal, environment)
    const { usage, finalAnswer, summary, result, ...report } = cliOutputParsers[cli.parse](output)
    if (usage) {
      creditTracker.record({
        feature: 'channel-classifier',
        model: report.model || model,
        providerId: cli.providerId,
        inputTokens: usage.inputTokens,
        outputTokens: usage.outputTokens,
        cachedTokens: usage.cachedInputTokens,
        agentId: agent.id,
      })
    }
    const answer = (finalAnswer || summary || (adapterType === 'claude_local' && result) || '').trim()
    if (!answer) throw new ClassifierCliError(`${cli.command} CLI returned empty output`)
    return answer
  }
}
