/** Claude Code stays up between two messages of a conversation. Another conversation gets another process. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { ClaudeCodeSession, OWN_AGENT_TOOLS } from '../chat/claude-code-session.ts'
import { claudeEnvironment } from '../claude-environment.ts'
import { isUnknownSessionError } from '../cli-errors.ts'
import { withoutFileReferences } from '../file-references.ts'
import { type CliMcpConfig, OUTSIDE_MCP_IDENTITY } from '../mcp-config.ts'
import { ClaudeTranslator } from '../output/claude-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { BRIDGE_CHAT_PROMPT } from '../prompts/bridge-chat-prompt.ts'
import { type DaemonMessage, type DaemonProgram, isEnd, sessionDead } from './cli-daemon.ts'
import { EventQueue } from './event-queue.ts'

const HEALTH_CHECK_INTERVAL_MS = 60_000
const NOT_AVAILABLE: NormalizedEvent = { type: 'error', message: 'Claude daemon not available', isError: true }

type Dependencies = {
  programs: LocalPrograms
  cliProcesses: CliProcesses
  cliMcpConfig: CliMcpConfig
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  homeFolder: string
  log: (message: string) => void
}

/**
 * The one process that is kept, with the queue its events go into. The conversation is null until
 * an event brings a session id.
 */
type Warm = {
  session: ClaudeCodeSession
  events: EventQueue<NormalizedEvent>
  conversation: string | null
  /** Since it began, a service was connected or disconnected, or the proxy changed. It hears of both only then. */
  hasOldTools?: boolean
}

/**
 * Keeps at most one session: #begin stops the old one before it sets up the next. Answers are read
 * from a single queue, so two of them must not run at the same time.
 */
export class ClaudeDaemonProgram implements DaemonProgram {
  readonly #dependencies: Dependencies
  #warm: Warm | null = null
  #healthCheck: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get isAlive(): boolean {
    return this.#warm?.session.isAlive ?? false
  }

  async *answer(
    message: Pick<DaemonMessage, 'text' | 'onToolCall'>,
    conversation: string | null,
    stopped: AbortSignal,
  ): AsyncGenerator<NormalizedEvent> {
    // A null conversation asks for a new one, so it doesn't match a warm session whose own id is
    // still null.
    const current = conversation !== null && this.#warm?.conversation === conversation ? this.#warm : null
    // Old tools alone don't end a session that may not end yet. The mark stays, so the next
    // message tries again.
    const goesOn = current && !(current.hasOldTools && current.session.mayEnd)
    const warm = goesOn ? current : await this.#begin(conversation, stopped)
    // Comes before the check for null, because #begin also returns null when it was stopped.
    // Otherwise a stop would be told as 'not available'.
    if (stopped.aborted) return yield sessionDead(null, null)
    if (!warm) return yield NOT_AVAILABLE
    yield* this.#takeEarlier(warm)
    // Taking the earlier events can wait long, and a message that was stopped meanwhile must not
    // be sent.
    if (stopped.aborted) return yield sessionDead(null, null)
    warm.session.send(withoutFileReferences('claude', message.text))
    let end: NormalizedEvent | undefined
    try {
      for (let hasBegun = false; !end; hasBegun = true) {
        const event = await warm.events.take()
        if (isEnd(event)) end = event
        const hasFailedAtOnce = !hasBegun && event.type === 'error'
        // Only a first event that is an error leads to a new try without the conversation. After
        // any other event the work may have begun, and sending again would do it twice. The new
        // try passes null, so it can't repeat itself.
        if (conversation !== null && hasFailedAtOnce && isUnknownSessionError(event.message))
          return yield* this.answer(message, null, stopped)
        if (event.type === 'tool_call') message.onToolCall?.()
        yield event
      }
    } finally {
      // Also reached when the reader leaves its loop early. The comparison keeps it from ending a
      // session that has since replaced this one.
      if (!end && this.#warm === warm) this.stop() // nobody wants the rest
    }
  }

  /** What it has said by itself since its last answer. The end of that would pass for the end of the next one. */
  async *#takeEarlier(warm: Warm): AsyncGenerator<NormalizedEvent> {
    for (const event of warm.events.takeAll()) if (!isEnd(event)) yield event
    // At work with no message sent means that it went on by itself, so this waits for that end and
    // swallows it.
    for (let isOver = !warm.session.isAtWork; !isOver; ) {
      const event = await warm.events.take()
      isOver = isEnd(event)
      if (!isOver) yield event
    }
  }

  /**
   * Only sets a mark, so an answer that is under way isn't cut off. The next call of answer acts
   * on it.
   */
  notifyConnectorStateChanged(): void {
    if (this.#warm) this.#warm.hasOldTools = true
  }

  stop(): void {
    clearInterval(this.#healthCheck)
    this.#warm?.session.destroy()
    // Wakes an answer that waits in events.take(), which would otherwise hang, as nothing more may
    // come from a destroyed session.
    this.#warm?.events.push(sessionDead(null, null))
    this.#warm = null
  }

  async #begin(conversation: string | null, stopped: AbortSignal): Promise<Warm | null> {
    const { programs, cliProcesses, homeFolder, log } = this.#dependencies
    this.stop()
    const program = await programs.findWithLoginShell('claude')
    // The search takes time, and a stop during it must not leave a session behind that nobody
    // asked for.
    if (!program || stopped.aborted) return null
    const events = new EventQueue<NormalizedEvent>()
    // The callbacks below use warm before it has its value, so they may run only once the
    // constructor has returned.
    const warm: Warm = {
      conversation,
      events,
      session: new ClaudeCodeSession({
        startProcess: (readers) => {
          // Takes the id from warm and not from the parameter, so a process that is started again
          // resumes the conversation under its latest id.
          const args = this.#argumentsFor(warm.conversation)
          const command = { program, args, folder: homeFolder, environment: claudeEnvironment() }
          return cliProcesses.start('claude-daemon', command, readers)
        },
        createTranslator: () => inParagraphs(new ClaudeTranslator()),
        onEvent: (event) => {
          // Set before the event is queued, so whoever reads the event and asks again with that id
          // finds this session.
          if ('sessionId' in event && event.sessionId) warm.conversation = event.sessionId
          events.push(event)
        },
        onErrorLine: (line) => log(`[claude-daemon] stderr: ${line}`),
        describeEnd: ({ exitCode, signal, startFailure }, { isAtWork }) => {
          log(`[claude-daemon] process exited (code=${exitCode}, signal=${signal})`)
          // With no work going on, no answer waits for an end, so the exit is only logged.
          if (!isAtWork) return []
          return startFailure ? [NOT_AVAILABLE] : [sessionDead(exitCode, signal)]
        },
      }),
    }
    this.#warm = warm
    // Calls start once a minute. Through unref the timer doesn't keep the app running by itself.
    this.#healthCheck = setInterval(() => void warm.session.start(), HEALTH_CHECK_INTERVAL_MS).unref()
    return warm
  }

  /** It asks nobody: what it may not do, it leaves. */
  #argumentsFor(conversation: string | null): string[] {
    return [
      ...['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
      ...['--disallowed-tools', OWN_AGENT_TOOLS.join(' ')],
      ...['--permission-mode', 'bypassPermissions', '--append-system-prompt', BRIDGE_CHAT_PROMPT],
      ...(conversation ? ['--resume', conversation] : []),
      ...this.#mcpArguments(),
    ]
  }

  /**
   * Runs at each start of a process, which is why changed connectors need a new one. If the file
   * can't be written, the option is left out and the process starts without these tools.
   */
  #mcpArguments(): string[] {
    const { cliMcpConfig, accounts, log } = this.#dependencies
    try {
      return [
        '--mcp-config',
        cliMcpConfig.writeClaudeMcpConfig(accounts.getAccountUserDataRoot(), OUTSIDE_MCP_IDENTITY),
      ]
    } catch (error) {
      log(`[claude-daemon] failed to write mcp config (continuing without Tarvio tools): ${errorMessage(error)}`)
      return []
    }
  }
}
