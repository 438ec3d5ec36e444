/** Claude Code over a model of Ollama. There is one session for all tabs, which belongs to the tab that began it last. */
import { randomBytes } from 'node:crypto'
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { FOREIGN_OLLAMA_TEXT, isOllamaForeign } from '../../providers/ollama/ollama-fetch.ts'
import { claudeEnvironment } from '../claude-environment.ts'
import { withContext } from '../file-references.ts'
import { type CliMcpConfig, MAIN_CHAT_MCP_IDENTITY } from '../mcp-config.ts'
import { ClaudeTranslator } from '../output/claude-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import type { CliEnd } from '../processes/cli-process.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { priorConversation } from '../prompts/silent-context.ts'
import { ClaudeCodeSession, claudeStreamArguments, cutOff } from './claude-code-session.ts'
import { KnownConversation } from './known-conversation.ts'
import { resolveFolder } from './resolve-folder.ts'
import { TemplateTokenFilter } from './template-tokens.ts'
import { withoutUntrustedSettings } from './untrusted-folder.ts'

/**
 * Used only where the start names no model. The bridge itself then keeps `undefined`, not this
 * name.
 */
const DEFAULT_MODEL = 'qwen3-coder-next:cloud'
const IDENTITY =
  "You are Tarvio, an AI assistant built by Calyxo. You live in a floating overlay on the user's computer. Speak as Tarvio throughout the conversation. Don't break character to discuss the underlying language model, harness, routing, tools, or implementation."
/** A plan that is approved is carried out by the Claude Code of the tab, which there is none of here. */
const DISALLOWED_TOOLS = ['EnterPlanMode', 'ExitPlanMode']
/**
 * Reaches a tab in two ways: as the result of a start that was called off, and as an error event
 * when the session ends in the middle of an answer.
 */
const DESTROYED = 'Bridge has been destroyed'

type Dependencies = {
  programs: LocalPrograms
  cliProcesses: CliProcesses
  cliMcpConfig: CliMcpConfig
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  pushToOverlay: PushToPages
  homeFolder: string
  log: (message: string) => void
}

type Start = {
  tabId: string
  folder?: string
  /** What was said in the tab so far. */
  digest?: string
  /** Those in it, and the one that follows. */
  prompts?: string[]
  permissionMode?: string
  model?: string
}
/**
 * The session together with the tab that owns it. A reuse replaces `digest` and `prompts`, while
 * `known` lives as long as the session, because it stands for what this one process has been told.
 */
type Bridge = {
  tabId: string
  /**
   * As it was asked for: an empty name is kept as `undefined`, so that both count as the same
   * model.
   */
  model: string | undefined
  session: ClaudeCodeSession
  digest: string
  prompts: string[]
  known: KnownConversation
}

/**
 * A start makes a tab the owner of `#bridge`, and a send then writes to its process; the events
 * come back through the handler made in `#createSession` and go to that tab. The methods that take
 * a tab compare it with the owner first, so a tab that has lost the session can neither use nor
 * end it. The start must come before the send, since it brings the conversation that goes with the
 * message.
 */
export class OllamaClaudeBridge {
  readonly #dependencies: Dependencies
  #bridge: Bridge | null = null
  /** The tabs that are about to get it. */
  readonly #starts = new Set<{ tabId: string }>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async start(start: Start): Promise<{ sessionId: string } | { error: string }> {
    const { tabId, folder, digest = '', prompts = [], permissionMode, model } = start
    // Entered before the wait, so that `endSession` and `stop` can call the start off by removing
    // it. The object itself is the entry, which keeps two starts of the same tab apart.
    this.#starts.add(start)
    const isForeign = await isOllamaForeign()
    if (!this.#starts.delete(start)) return { error: DESTROYED } // the tab was stopped or closed meanwhile
    if (isForeign) {
      // Ends the session of whichever tab has it, not only that of the asking one.
      this.#end()
      return { error: `Ollama can't be used now: ${FOREIGN_OLLAMA_TEXT}.` }
    }
    // Read only after the wait, during which another start may have replaced it. Nothing below
    // waits again, so two starts cannot mix: the later one finds the finished bridge of the
    // earlier.
    const current = this.#bridge
    if (current?.session.isAlive && current.tabId === tabId && current.model === (model || undefined)) {
      // The process goes on, and with it `known`; only what the next send draws on is renewed.
      Object.assign(current, { digest, prompts })
      this.#dependencies.log(`Reusing existing Ollama bridge for tab=${tabId}`)
      return { sessionId: 'reuse' }
    }
    // Also ends the tab's own session when its model has changed or its process has died.
    this.#end()
    try {
      // Empty, because a new process has heard nothing. The event handler gets the same object, so
      // that an error can take back what a send has noted.
      const known = new KnownConversation([])
      const workingFolder = resolveFolder(folder, this.#dependencies.homeFolder)
      // Throws when Ollama is not installed, which the catch below turns into the result. By then
      // the old session has ended and the tab has none.
      const session = this.#createSession(tabId, known, {
        folder: workingFolder,
        args: [
          ...this.#argumentsFor(model || DEFAULT_MODEL, permissionMode || 'bypassPermissions'),
          ...withoutUntrustedSettings(workingFolder, this.#dependencies),
        ],
      })
      this.#bridge = { tabId, model: model || undefined, session, digest, prompts, known }
      void session.start() // whatever comes of it, the tab hears of it
      // Made up here and not stored; it only has to differ from 'reuse'.
      return { sessionId: randomBytes(16).toString('hex') }
    } catch (error) {
      this.#dependencies.log(`Ollama bridge creation failed: ${errorMessage(error)}`)
      return { error: errorMessage(error) }
    }
  }

  /** False, and nothing is sent, when the session is not the tab's: another one may have taken it since its start. */
  send(prompt: string, tabId: string): boolean {
    if (this.#bridge?.tabId !== tabId) return false
    const { session, digest, prompts, known } = this.#bridge
    // A message that comes too early still answers true, since the session is the tab's, and the
    // refusal arrives as an event. `takeNews` is not called then, so nothing counts as told that
    // was not sent.
    if (session.isAnswering) this.#fail(tabId, 'Previous message still processing')
    else session.send(withContext(prompt, priorConversation(known.takeNews(digest, prompts))))
    return true
  }

  answerQuestion(tabId: string, questionId: string, isAllowed: boolean): boolean {
    return this.#bridge?.tabId === tabId && this.#bridge.session.answerQuestion(questionId, isAllowed)
  }

  questionsOf(tabId: string): EventOfType<'permission_request'>[] {
    return this.#bridge?.tabId === tabId ? this.#bridge.session.questions : []
  }

  isAnswering(tabId: string): boolean {
    return this.#bridge?.tabId === tabId && this.#bridge.session.isAnswering
  }

  hasRunningSession(tabId: string): boolean {
    // A pending start counts as running, although it has no process yet.
    const isStarting = Array.from(this.#starts).some((start) => start.tabId === tabId)
    return isStarting || (this.#bridge?.tabId === tabId && this.#bridge.session.isAlive)
  }

  /** Does nothing to the session of another tab. */
  endSession(tabId: string): void {
    // Removing entries from a Set while going through it skips none of the others.
    for (const start of this.#starts) if (start.tabId === tabId) this.#starts.delete(start)
    if (this.#bridge?.tabId !== tabId) return
    // Unlike in `#end`, the tab gets no error, even if it was waiting for an answer.
    this.#bridge.session.destroy()
    this.#bridge = null
  }

  /** Also for tabs that are about to get it. */
  stop(): void {
    // Each of these starts finds its entry gone after its wait and returns the error.
    this.#starts.clear()
    this.#end()
  }

  /** A tab that still waits for its answer is told. */
  #end() {
    if (!this.#bridge) return
    const { tabId, session } = this.#bridge
    // Read before the session is destroyed, as it has to tell whether the tab was waiting at that
    // moment.
    const { isAnswering } = session
    session.destroy()
    this.#bridge = null
    if (isAnswering) this.#fail(tabId, DESTROYED)
  }

  /**
   * Ties a session to one tab for good: the id is in the environment of the process and in the
   * event handler. That is why another tab needs a new session and cannot take this one over. The
   * caller starts it.
   */
  #createSession(
    tabId: string,
    known: KnownConversation,
    command: { folder: string; args: string[] },
  ): ClaudeCodeSession {
    const { programs, cliProcesses, log } = this.#dependencies
    const program = programs.find('ollama')
    if (!program) throw new Error('Ollama binary not found. Install Ollama from https://ollama.com/download')
    const launch = { ...command, program, environment: { ...claudeEnvironment(), TARVIO_CHAT_TAB_ID: tabId } }
    // One for the whole session, because a mark may be split over several events.
    const filter = new TemplateTokenFilter()
    // The filter answers an empty string while it holds everything back, and no event is sent for
    // that.
    const say = (text: string) => text && this.#push(tabId, { type: 'text_chunk', text })
    return new ClaudeCodeSession({
      startProcess: (readers) => cliProcesses.start('ollama-bridge', launch, readers),
      createTranslator: () => inParagraphs(new ClaudeTranslator({ forTab: true })),
      onEvent: (event) => {
        // With the pieces '<|im_' and 'end|>', both are held back, and the rest is then stripped
        // to nothing.
        if (event.type === 'text_chunk') return void say(filter.add(event.text))
        // Text that was held back must come before the event that follows it; an answer ending in
        // 'a <turn' would otherwise lose its last word.
        say(filter.takeRest())
        if (event.type === 'error') known.forgetLatest()
        this.#push(tabId, event)
      },
      onErrorLine: (line) => log(`[ollama-bridge] stderr: ${line}`),
      // A process that ends before it has reported anything counts as a failed start. After that,
      // its end is told only if it cut off an answer; an idle session ends silently.
      describeEnd: (end, { isAtWork, hasReported }) =>
        hasReported ? (isAtWork ? [cutOff(end)] : []) : failedStart(end),
    })
  }

  /**
   * What stands before the '--' is for `ollama launch`, what follows is handed on to Claude Code,
   * so the order of the groups matters.
   */
  #argumentsFor(model: string, permissionMode: string): string[] {
    const { cliMcpConfig, accounts } = this.#dependencies
    const mcpConfig = cliMcpConfig.writeClaudeMcpConfig(accounts.getAccountUserDataRoot(), MAIN_CHAT_MCP_IDENTITY)
    return [
      ...['launch', 'claude', '--model', model, '--'],
      ...claudeStreamArguments(DISALLOWED_TOOLS),
      ...['--permission-mode', permissionMode, '--append-system-prompt', IDENTITY, '--mcp-config', mcpConfig],
    ]
  }

  #fail(tabId: string, message: string) {
    this.#dependencies.log(`[ollama-bridge] error: ${message}`)
    this.#push(tabId, { type: 'error', message, isError: true })
  }

  /**
   * Goes out on the same channel as the events of `TabPacers`, but without any pacing.
   */
  #push(tabId: string, event: NormalizedEvent) {
    this.#dependencies.pushToOverlay('tarvio:event', tabId, event)
  }
}

/**
 * Keeps the last 50 lines of the error text: of 60 lines, 11 to 60 remain. The error is followed
 * by a `task_complete` with the same message and zeros for cost, time and turns, so that the
 * failed run also has an end.
 */
function failedStart({ exitCode, errorText }: CliEnd): NormalizedEvent[] {
  const tail = errorText.trim().split('\n').slice(-50).join('\n')
  const message = `Ollama/Claude bridge exited with code ${exitCode}${tail ? `: ${tail}` : ' and no output.'}`
  return [
    { type: 'error', message, isError: true },
    { type: 'task_complete', result: message, costUsd: 0, durationMs: 0, numTurns: 0, sessionId: '', usage: {} },
  ]
}
