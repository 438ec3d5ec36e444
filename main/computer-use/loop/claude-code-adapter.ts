/**
 * Lets the user's own Claude Code choose the steps on the desktop, in place of a model service. It lives as long as the run and
 * keeps the conversation itself, so it is sent only what is new. Its tools are not ours: it is stopped after each answer, before
 * it finds out that it cannot carry out what it has called.
 */
import { randomUUID } from 'node:crypto'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { claudeEnvironment, WITHOUT_HISTORY } from '../../cli/claude-environment.ts'
import type { CliProcess } from '../../cli/processes/cli-process.ts'
import type { CliProcesses } from '../../cli/processes/cli-processes.ts'
import { isQuotedFrom } from '../../model-text/quoted-text.ts'
import { recoverTextToolCalls } from '../../model-text/text-tool-call-recovery.ts'
import { parseJson } from '../../parse-json.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { CuaToolCall } from '../actions/cua-action.ts'
import { buildMessageContent, MUST_CALL_TOOL } from './claude-code-messages.ts'
import type { CuaMessage, CuaModelAdapter, CuaToolDefinition } from './cua-session.ts'

const TURN_TIMEOUT_MS = 60_000
/** It tells its model after each call that it has no such tool. */
const WHO_CARRIES_OUT =
  'The tools between <available-tools> are carried out by the program that writes to you. Ignore errors that there is no such tool: what a call has come to follows as [Tool result: ...].'
/** Its user may let it work unasked. It would then carry out calls of its own tools, of which its model is told that there are none. */
const NO_OWN_TOOLS = JSON.stringify({ permissions: { ask: ['*'] } })
/** It would read each file that a text on the screen names behind an @, such as the user's keys. */
const WITHOUT_FILES = { CLAUDE_CODE_DISABLE_ATTACHMENTS: '1' }
const ARGUMENTS = [
  ...['-p', '--output-format', 'stream-json', '--input-format', 'stream-json', '--verbose'],
  ...['--max-turns', '1', '--model', 'sonnet', '--append-system-prompt', WHO_CARRIES_OUT],
  ...['--settings', NO_OWN_TOOLS],
]

type Dependencies = {
  programs: Pick<LocalPrograms, 'findWithLoginShell' | 'environmentFor'>
  cliProcesses: Pick<CliProcesses, 'start'>
  homeFolder: string
  log: (message: string) => void
}

type Answer = { toolCalls: CuaToolCall[]; text?: string }
type Turn = {
  toolCalls: CuaToolCall[]
  text: string
  resolve: (answer: Answer) => void
  reject: (error: Error) => void
}
type Conversation = {
  process: CliProcess
  /** How it ended. */
  ended: Promise<string>
  /** What Claude Code has been sent. */
  messages: WeakSet<CuaMessage>
  instructions: Set<string>
  tools: string
  turn?: Turn
}

export class ClaudeCodeCuaAdapter implements CuaModelAdapter {
  readonly #dependencies: Dependencies
  #conversation: Conversation | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What was sent before is known by its object, so a message that was shortened since is not sent again. */
  async complete(
    messages: CuaMessage[],
    tools: CuaToolDefinition[],
    { signal }: { signal: AbortSignal },
  ): Promise<Answer> {
    const earlier = this.#conversation
    const conversation = earlier ?? (await this.#start())
    const { promise, resolve, reject } = Promise.withResolvers<Answer>()
    const ended = new AbortController()
    const timer = setTimeout(() => reject(new Error('Claude Code CUA adapter timeout (60s)')), TURN_TIMEOUT_MS)
    const abort = () => reject(new Error('Aborted'))
    signal.addEventListener('abort', abort, { once: true, signal: ended.signal })
    conversation.ended.then((end) => reject(new Error(end)))
    conversation.turn = { toolCalls: [], text: '', resolve, reject }
    try {
      if (signal.aborted) abort()
      else conversation.process.write(userLine(takeNews(conversation, messages, tools)))
      return withWrittenCalls(await promise, messages, tools)
    } catch (error) {
      // It may still be answering, and nobody could tell that answer from the next one.
      this.dispose()
      if (earlier && error instanceof FullConversation) return this.complete(messages, tools, { signal })
      throw error
    } finally {
      clearTimeout(timer)
      ended.abort()
      conversation.turn = undefined
    }
  }

  dispose(): void {
    const process = this.#conversation?.process
    this.#conversation = undefined
    if (!process?.isRunning) return
    this.#dependencies.log('Disposing Claude Code CUA adapter process')
    process.stop()
  }

  async #start(): Promise<Conversation> {
    const { programs, cliProcesses, homeFolder, log } = this.#dependencies
    const program = (await programs.findWithLoginShell('claude')) ?? 'claude'
    log(`Spawning Claude Code CLI: ${program}`)
    // With `--bare` it knows no sign-in but this key.
    const hasKey = !!programs.environmentFor(program).ANTHROPIC_API_KEY
    const args = hasKey ? [...ARGUMENTS, '--bare'] : ARGUMENTS
    const environment = { ...claudeEnvironment(), ...WITHOUT_HISTORY, ...WITHOUT_FILES, HOME: homeFolder }
    const process = cliProcesses.start(
      'computer-use-model',
      { program, args, folder: homeFolder, environment },
      { onLine: (line) => readLine(conversation, line) },
    )
    const ended = process.ended.then(({ exitCode, startFailure }) => {
      const end = startFailure ?? `Claude Code process exited (code=${exitCode})`
      log(startFailure ? `Claude Code process error: ${startFailure}` : end)
      if (this.#conversation === conversation) this.#conversation = undefined
      return end
    })
    const conversation: Conversation = { process, ended, messages: new WeakSet(), instructions: new Set(), tools: '' }
    this.#conversation = conversation
    return conversation
  }
}

/** It would go on with a summary, and know neither the tools nor its task any more. */
class FullConversation extends Error {}

/** Its own answers it knows. */
function takeNews(known: Conversation, messages: CuaMessage[], tools: CuaToolDefinition[]): object[] {
  const isFirst = known.tools === ''
  const news = messages.filter((message) => {
    if (message.role === 'system') return !known.instructions.has(message.content)
    return !known.messages.has(message) && (isFirst || message.role !== 'assistant')
  })
  const offered = JSON.stringify(tools)
  const parts = buildMessageContent(news, offered === known.tools ? [] : tools)
  for (const message of news) {
    known.messages.add(message)
    if (message.role === 'system') known.instructions.add(message.content)
  }
  known.tools = offered
  return parts.length > 0 ? parts : [{ type: 'text', text: MUST_CALL_TOOL }]
}

function userLine(content: object[]): string {
  const message = { role: 'user', content }
  return `${JSON.stringify({ type: 'user', session_id: '', message, parent_tool_use_id: null })}\n`
}

function readLine({ turn }: Conversation, text: string) {
  const line = parseJson(text)
  if (!turn || !isRecord(line) || line.parent_tool_use_id) return // what it asks its own helpers is none of ours
  if (line.type === 'assistant') {
    const { content } = isRecord(line.message) ? line.message : line
    for (const block of Array.isArray(content) ? content.filter(isRecord) : []) readBlock(turn, block)
  } else if (line.type === 'system' && line.status === 'compacting') {
    turn.reject(new FullConversation('Claude Code has no room for the conversation'))
  } else if (line.type === 'result') {
    const { toolCalls, text: said } = turn
    // It wanted to go on with what it has called.
    const isGood = line.is_error !== true || line.subtype === 'error_max_turns'
    if (isGood) turn.resolve({ toolCalls, ...(said && { text: said }) })
    else turn.reject(new Error(describeFailure(line, said)))
  }
}

function readBlock(turn: Turn, { type, id, name, input, text }: Record<string, unknown>) {
  if (type === 'tool_use' && isText(name)) {
    turn.toolCalls.push({
      id: isText(id) && id ? id : `tool-${randomUUID()}`,
      name,
      args: isRecord(input) ? input : {},
    })
  } else if (type === 'text' && isText(text)) {
    turn.text += text
  }
}

function describeFailure({ result, errors, subtype }: Record<string, unknown>, said: string): string {
  const told = Array.isArray(errors) ? errors.filter(isText).join(' ') : ''
  return (isText(result) && result) || told || said || `Claude Code has failed (${subtype})`
}

/** The tools stand in the prompt alone, so a model may write its calls as text. */
function withWrittenCalls(answer: Answer, messages: CuaMessage[], tools: CuaToolDefinition[]): Answer {
  const { text } = answer
  if (!text || answer.toolCalls.length > 0) return answer
  const written = recoverTextToolCalls({
    rawContent: text,
    replyText: text,
    isOffered: (name) => tools.some((tool) => tool.function.name === name),
    isQuoted: (call) => isQuotedFrom(messages.flatMap(textsOfOthers), call),
  })
  if (!written) return answer
  const toolCalls = written.calls.map(({ name, arguments: args }) => ({
    id: `tool-${randomUUID()}`,
    name,
    args: isRecord(args) ? args : {},
  }))
  return { toolCalls, ...(written.replyText && { text: written.replyText }) }
}

function textsOfOthers({ role, content }: CuaMessage): string[] {
  if (role === 'assistant' || role === 'system') return []
  return typeof content === 'string'
    ? [content]
    : (content ?? []).flatMap((part) => (part.type === 'text' ? part.text : []))
}
