/** One run of a coding CLI for an agent, from the prompt to what the agent may say of it. */
import type { CreditTracker } from '../../providers/usage/credit-tracker.ts'
import {
  humanizeCliError,
  isContextTooLargeError,
  isConversationRefused,
  isUnknownSessionError,
  plainReason,
} from '../cli-errors.ts'
import { withoutNotices } from '../output/cli-notices.ts'
import type { CliParseResult, CliRunParser } from '../output/cli-run-parser.ts'
import { setAwakeTimeout } from '../processes/awake-timeout.ts'
import type { CliEnd } from '../processes/cli-process.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { EndOfText } from '../processes/end-of-text.ts'
import {
  failedRun,
  type LocalAdapterContext,
  type LocalAdapterOptions,
  type LocalAdapterResult,
} from './local-adapter.ts'

const DEFAULT_TIMEOUT_S = 600
const LOGGED_PROMPT_CHARACTERS = 200
const KEPT_PLAIN_CHARACTERS = 20_000

export type LocalCli = {
  program: 'claude' | 'codex' | 'gemini'
  title: 'Claude Code' | 'Codex' | 'Gemini'
  providerId: string
  /** Under which tokens are booked when nobody has told the model. */
  fallbackModel: string
  installHint: string
}

export type LocalRun = {
  cli: LocalCli
  /** Where the program lies. */
  path: string
  prompt: string
  options: LocalAdapterOptions
  context: LocalAdapterContext
  environment: NodeJS.ProcessEnv
  args: (sessionId: string | null) => string[]
  createParser: (sessionId: string | null) => CliRunParser
}

type Dependencies = {
  cliProcesses: Pick<CliProcesses, 'start'>
  creditTracker: Pick<CreditTracker, 'record'>
  /** Of the account that is signed in now. */
  getAccountUserDataRoot: () => string
  log: (message: string) => void
}

type Attempt = {
  result: LocalAdapterResult
  /** Nothing was done that would be done twice. */
  mayBeRepeated: boolean
  /** All that may tell why it has failed. */
  texts: string
}

export async function runLocalCli(run: LocalRun, dependencies: Dependencies): Promise<LocalAdapterResult> {
  const { sessionId } = run.context
  const first = await attempt(run, sessionId, dependencies)
  if (!sessionId || !first.mayBeRepeated) return first.result
  const reason = isUnknownSessionError(first.texts)
    ? 'is unavailable'
    : isContextTooLargeError(first.texts)
      ? 'exceeded context'
      : isConversationRefused(first.texts) && 'is refused by the service'
  if (!reason) return first.result
  dependencies.log(`[${run.cli.program}_local] Resume session "${sessionId}" ${reason}; retrying with a fresh session.`)
  return (await attempt(run, null, dependencies)).result
}

async function attempt(run: LocalRun, sessionId: string | null, dependencies: Dependencies): Promise<Attempt> {
  const { cli, path, prompt, options, context, environment } = run
  const { cliProcesses, getAccountUserDataRoot } = dependencies
  const { signal, onLog } = context
  const log = (message: string) => dependencies.log(`[${cli.program}_local] ${message}`)
  if (signal?.aborted) return neverStarted({ ...failedRun('The run was stopped.', 'stopped'), timedOut: true })

  const { cwd = process.cwd(), timeoutSec = DEFAULT_TIMEOUT_S } = options
  const args = run.args(sessionId)
  log(`Spawning: ${path} ${args.join(' ')}`)
  log(`CWD: ${cwd}`)
  log(`Prompt: ${prompt.slice(0, LOGGED_PROMPT_CHARACTERS)}...`)

  const account = getAccountUserDataRoot()
  const parser = run.createParser(sessionId)
  const plainOutput = new EndOfText(KEPT_PLAIN_CHARACTERS)
  const child = cliProcesses.start(
    `${cli.program}-local`,
    { program: path, args, folder: cwd, environment },
    {
      onLine(line) {
        parser.add(line)
        if (!line.startsWith('{')) plainOutput.add(`${line}\n`)
      },
      onOutput: onLog,
    },
  )
  let timedOut = false
  const stop = () => {
    timedOut = true
    child.stop()
  }
  const stopTimer = setAwakeTimeout(stop, timeoutSec * 1000)
  signal?.addEventListener('abort', stop)
  child.write(prompt)
  child.endInput()
  const end = await child.ended
  stopTimer()
  signal?.removeEventListener('abort', stop)

  if (end.startFailure !== undefined) {
    log(`Spawn error: ${end.startFailure}`)
    return neverStarted(notStarted(cli, end.startFailure, options.model))
  }
  const parsed = parser.finish()
  if (getAccountUserDataRoot() === account) bookTokens(run, parsed, dependencies.creditTracker)
  const result = judge(run, parsed, end, timedOut)
  const cost = cli.program === 'claude' ? `, cost: $${parsed.costUsd?.toFixed(4) ?? '?'}` : ''
  log(`Exit: ${end.exitCode}, session: ${parsed.sessionId ?? 'none'}${cost}`)
  const { summary, errorMessage } = parsed
  return {
    result,
    mayBeRepeated:
      !result.success && !parsed.hasCalledTool && !signal?.aborted && (!timedOut || cli.program === 'gemini'),
    texts: [parsed.result, summary, errorMessage, ...parsed.errors, plainOutput.text, end.errorText].join('\n'),
  }
}

const neverStarted = (result: LocalAdapterResult): Attempt => ({ result, mayBeRepeated: false, texts: '' })

export function notStarted({ program, installHint }: LocalCli, reason: string, model?: string): LocalAdapterResult {
  const output = `Failed to spawn ${program} CLI: ${reason}. ${installHint}`
  return failedRun(output, reason, program === 'gemini' ? model : '')
}

function judge({ cli, options }: LocalRun, parsed: CliParseResult, end: CliEnd, timedOut: boolean): LocalAdapterResult {
  const { result, summary, errorMessage, events, hasCalledTool: _, ...told } = parsed
  const errorText = withoutNotices(end.errorText)
  const errors = [...parsed.errors]
  const hasFailed = end.exitCode !== 0
  if (cli.program === 'gemini' && errorText && errors.length === 0 && hasFailed) errors.push(errorText)
  const failures = events.flatMap((event) => (event.type === 'error' ? event.message : []))
  const success = !hasFailed && !timedOut && failures.length === 0 && errors.length === 0

  let output = summary || (cli.program === 'gemini' ? plainReason(errorMessage ?? '') : result) || ''
  // The answer is no reason, though it may speak of limits and refusals. What the program logs besides may be about other things.
  const reasons = [[errorMessage, ...failures, ...errors].filter(Boolean).join('\n'), errorText].filter(Boolean)
  const causes = reasons.map((reason) => humanizeCliError(reason, cli.title))
  const known = causes.find(({ recognized, message }) => recognized && message)
  if (!success && known) output = known.message
  if (timedOut) output ||= `${cli.title} was stopped before it had answered.`
  if (!output) {
    const silent = `${cli.title} finished without producing a reply.`
    const nothing = success ? 'No output' : silent
    const logged = errorText ? humanizeCliError(errorText, cli.title).message || silent : nothing
    output = parsed.errors.map(plainReason).join('\n') || logged
  }
  return {
    ...told,
    success,
    output,
    finalAnswer: parsed.finalAnswer || output,
    model: parsed.model || (cli.program === 'gemini' ? (options.model ?? cli.fallbackModel) : ''),
    errors,
    events,
    exitCode: end.exitCode,
    timedOut,
  }
}

function bookTokens(
  { cli, options, context }: LocalRun,
  { usage, model }: CliParseResult,
  creditTracker: Dependencies['creditTracker'],
) {
  if (!usage) return
  const { inputTokens, outputTokens, cachedInputTokens: cachedTokens } = usage
  creditTracker.record({
    feature: options.verifyOnly ? 'verification' : 'agent',
    model: model || options.model || cli.fallbackModel,
    providerId: cli.providerId,
    // The ledger counts cached tokens among the others; Claude Code does not.
    inputTokens: cli.program === 'claude' ? inputTokens + cachedTokens : inputTokens,
    outputTokens,
    cachedTokens,
    agentId: context.agentId,
  })
}
