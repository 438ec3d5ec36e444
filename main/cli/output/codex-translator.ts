/**
 * Reads what `codex exec --json` prints. It numbers its items from zero in every run, so each run needs a translator of its own.
 * The end of a run is the end of the process; `task_complete` only tells that Codex has done its part by then.
 */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import {
  type CliLine,
  type CliRunTranslator,
  firstNumber,
  firstText,
  inputText,
  listOf,
  readCliLine,
  recordOf,
  toolInputUpdate,
} from './cli-line.ts'
import { type CliTokenUsage, combineUsage, hasTokens, NO_TOKENS } from './cli-token-usage.ts'

const TOOL_NAMES: Record<string, string> = {
  command_execution: 'shell',
  file_change: 'file_write',
  web_search: 'browse_web',
}

type Options = {
  /** A tab also gets the input of its tool cards, and learns nothing of how the thread begins. */
  forTab?: boolean
  /** What the thread has used before this run, since Codex counts all of it. */
  usedBefore?: CliTokenUsage
  /** Gives what the model thinks as text between `<thinking>` tags. */
  showsThoughts?: boolean
  /** What commands print is cut to so many characters. Other tools name the files that they have made, and get more room. */
  longestResult?: number
}

export class CodexTranslator implements CliRunTranslator {
  readonly #options: Options
  sessionId: string | null = null
  model = ''
  hasCalledTool = false
  continuesText = false
  /** Those that stand: whatever went wrong before a turn was completed has been overcome. */
  errors: string[] = []
  /** Of the whole thread; null until Codex has told. */
  threadUsage: CliTokenUsage | null = null

  /** By the id of the item. */
  readonly #texts = new Map<string, string>()
  readonly #toolPositions = new Map<string, number>()
  readonly #toolsWithInput = new Set<string>()
  readonly #toolsAtWork = new Set<string>()
  #countedUsage = NO_TOKENS
  #hasEnded = false

  constructor(options: Options = {}) {
    this.#options = options
  }

  /** Of this run. */
  get usage(): CliTokenUsage {
    const { usedBefore = NO_TOKENS } = this.#options
    if (!this.threadUsage) return this.#countedUsage
    return combineUsage(this.threadUsage, usedBefore, (total, before) => (total < before ? total : total - before))
  }

  get isToolAtWork(): boolean {
    return this.#toolsAtWork.size > 0
  }

  translate(text: string): NormalizedEvent[] {
    const line = readCliLine(text)
    if (!line) return []
    this.continuesText = false
    switch (line.type) {
      case 'thread.started':
      case 'session_init':
      case 'session.init':
        return this.#begin(line)
      case 'item.started':
      case 'item.updated':
      case 'item.completed':
        return this.#readItem(recordOf(line.item), line.type)
      case 'turn.completed':
        return this.#completeTurn(line)
      case 'turn.failed':
        return this.#fail(firstText(recordOf(line.error).message, line.message))
      case 'error':
        this.#keepError(line)
        return []
      default:
        return this.#readPlainLine(line)
    }
  }

  end(): NormalizedEvent[] {
    return this.#hasEnded || !this.errors.length ? [] : this.#fail(this.errors.at(-1)!)
  }

  #begin(line: CliLine): NormalizedEvent[] {
    this.#readSession(line)
    if (this.#options.forTab) return []
    const session = { sessionId: this.sessionId ?? '', model: this.model || 'codex', version: 'codex' }
    return [{ type: 'session_init', ...session, tools: [], mcpServers: [], skills: [], isWarmup: true }]
  }

  #readSession(line: CliLine) {
    this.sessionId = firstText(line.thread_id, line.session_id, line.sessionId) || this.sessionId
    this.model = firstText(line.model) || this.model
  }

  #readItem(item: CliLine, stage: string): NormalizedEvent[] {
    const type = firstText(item.type)
    const isOver = stage === 'item.completed'
    if (type === 'agent_message') return this.#readMessage(item, isOver)
    if (type === 'reasoning') {
      const thoughts = isOver && this.#options.showsThoughts ? firstText(item.text) : ''
      return thoughts ? [{ type: 'text_chunk', text: `<thinking>${thoughts}</thinking>` }] : []
    }
    if (type === 'error') {
      if (isOver) this.#keepError(item)
      return []
    }
    return type ? this.#readTool(item, type, isOver) : []
  }

  /** Codex repeats a message as it grows. */
  #readMessage(item: CliLine, isOver: boolean): NormalizedEvent[] {
    const id = firstText(item.id)
    const known = this.#texts.get(id) ?? ''
    const text = firstText(item.text)
    const isLonger = text.length > known.length && text.startsWith(known)
    this.continuesText = isLonger && known !== ''
    const news = isLonger ? text.slice(known.length) : text === known ? '' : text
    if (isOver) this.#texts.delete(id)
    else this.#texts.set(id, text || known)
    return news ? [{ type: 'text_chunk', text: news }] : []
  }

  #readTool(item: CliLine, type: string, isOver: boolean): NormalizedEvent[] {
    this.hasCalledTool = true
    const toolName = codexToolName(item)
    const toolId = firstText(item.tool_use_id, item.id) || `${toolName}-0`
    if (item.status === 'in_progress' && !isOver) this.#toolsAtWork.add(toolId)
    else this.#toolsAtWork.delete(toolId)
    const events: NormalizedEvent[] = []
    let index = this.#toolPositions.get(toolId)
    if (index === undefined) {
      index = this.#toolPositions.size
      this.#toolPositions.set(toolId, index)
      events.push({ type: 'tool_call', toolName, toolId, index })
    }
    if (!this.#toolsWithInput.has(toolId)) events.push(...this.#toolInput(item, toolName, toolId))
    const { longestResult = Number.POSITIVE_INFINITY } = this.#options
    const output = cutText(toolOutput(item, type), type === 'mcp_tool_call' ? 4 * longestResult : longestResult)
    const result = this.#options.forTab ? withExitCode(item, output) : output
    // A tool that is at work has a status, and what it has printed so far is not all.
    if (isOver || (result && !item.status)) {
      const hasFailed = item.status === 'failed' && type !== 'command_execution'
      events.push({ type: 'tool_call_complete', index, ...(result && { result }), ...(hasFailed && { hasFailed }) })
    }
    return events
  }

  /** The input of some tools is known only when they have ended. */
  #toolInput(item: CliLine, toolName: string, toolId: string): NormalizedEvent[] {
    const { command, query, input = item.arguments ?? changedFiles(item) } = item
    const partialInput = inputText(input) || firstText(command, query)
    if (!partialInput) return []
    this.#toolsWithInput.add(toolId)
    const update: NormalizedEvent = { type: 'tool_call_update', toolId, partialInput }
    if (!this.#options.forTab) return [update]
    const call = { id: toolId, name: toolName, input: input ?? (command ? { command } : { query }) }
    return [update, toolInputUpdate(call, { id: toolId, model: this.model, usage: {} })]
  }

  #completeTurn(line: CliLine): NormalizedEvent[] {
    this.errors = []
    this.#hasEnded = true
    const threadUsage = readUsage(line.usage)
    if (hasTokens(threadUsage)) this.threadUsage = threadUsage
    return [this.#taskComplete('')]
  }

  #taskComplete(result: string): NormalizedEvent {
    const { inputTokens, outputTokens, cachedInputTokens } = this.usage
    const usage = { input_tokens: inputTokens, output_tokens: outputTokens, cache_read_input_tokens: cachedInputTokens }
    const sessionId = this.sessionId ?? ''
    return { type: 'task_complete', result, costUsd: 0, durationMs: 0, numTurns: 1, usage, sessionId }
  }

  #keepError(line: CliLine) {
    const text = firstText(line.message, line.error, recordOf(line.error).message)
    if (text) this.errors.push(text)
  }

  #fail(text: string): NormalizedEvent[] {
    this.#hasEnded = true
    const message = text || this.errors.at(-1) || 'Unknown codex error'
    if (!this.errors.includes(message)) this.errors.push(message)
    return [{ type: 'error', message, isError: true, ...(this.sessionId && { sessionId: this.sessionId }) }]
  }

  /** Older versions print messages, counts and the result on lines of their own. */
  #readPlainLine(line: CliLine): NormalizedEvent[] {
    switch (line.type) {
      case 'message':
      case 'assistant': {
        this.#readSession(line)
        const blocks = listOf(recordOf(line.message).content).filter((block) => recordOf(block).type === 'text')
        const texts = [firstText(line.content, line.text), ...blocks.map((block) => firstText(recordOf(block).text))]
        return texts.filter((text) => text.trim()).map((text) => ({ type: 'text_chunk', text }))
      }
      case 'usage':
      case 'token_usage':
        this.#countedUsage = combineUsage(this.#countedUsage, readUsage(line), (sum, count) => sum + count)
        return []
      case 'result':
      case 'exec_result':
      case 'completion': {
        this.#readSession(line)
        const total = readUsage(line.usage)
        this.#countedUsage = combineUsage(total, this.#countedUsage, (told, counted) => told || counted)
        return [this.#taskComplete(firstText(line.result, line.output))]
      }
      default:
        return []
    }
  }
}

export function codexToolName(item: CliLine): string {
  const type = firstText(item.type)
  return firstText(item.name, item.tool_name, item.tool) || (TOOL_NAMES[type] ?? type)
}

function toolOutput(item: CliLine, type: string): string {
  const { content } = recordOf(item.result)
  const contentText = listOf(content)
    .map((part) => firstText(recordOf(part).text))
    .join('\n')
  const texts = [
    item.aggregated_output,
    item.output,
    item.result,
    item.content,
    contentText,
    recordOf(item.error).message,
  ]
  return firstText(...texts) || (type === 'file_change' ? changesText(item) : '')
}

/** In the words of Claude Code. */
function withExitCode({ exit_code: code }: CliLine, output: string): string {
  return isNumber(code) && code !== 0 ? `Exit code ${code}\n${output}`.trimEnd() : output
}

function changedFiles({ changes }: CliLine): { files: string[] } | undefined {
  const files = listOf(changes).map((change) => firstText(recordOf(change).path))
  return files.length ? { files } : undefined
}

function changesText({ changes }: CliLine): string {
  const texts = listOf(changes)
    .filter(isRecord)
    .map(({ kind, path }) => `${isText(kind) ? kind : 'update'} ${firstText(path) || 'unknown'}`)
  return texts.join(', ') || 'file change'
}

function readUsage(value: unknown): CliTokenUsage {
  const usage = recordOf(value)
  return {
    inputTokens: firstNumber(usage.input_tokens, usage.prompt_tokens),
    outputTokens: firstNumber(usage.output_tokens, usage.completion_tokens),
    cachedInputTokens: firstNumber(usage.cached_input_tokens),
  }
}
