/**
 * Reads what `gemini --output-format stream-json` prints in one run. The answer comes in pieces, between calls of tools. Whether a
 * piece was only about what comes next shows when the run is over, so its blocks are kept until then.
 */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import {
  type CliLine,
  type CliRunTranslator,
  firstNumber,
  firstText,
  inputText,
  listOf,
  readCliLine,
  recordOf,
} from './cli-line.ts'
import { type CliTokenUsage, combineUsage, hasTokens, NO_TOKENS } from './cli-token-usage.ts'

/**
 * Serves as the version, and as the model while none has been told.
 */
const NAME = 'gemini-cli'
const TEXT_TYPES = ['output_text', 'text', 'content']
/**
 * In lower case, since types are compared that way: 'functionCall' is found as 'functioncall'.
 */
const TOOL_TYPES = ['tool_use', 'tool_call', 'function_call', 'functioncall', 'tool']
/**
 * Under these keys a part may hold its call as a record; the first that does wins.
 */
const TOOL_KEYS = [
  'tool',
  'tool_use',
  'toolUse',
  'tool_call',
  'toolCall',
  'function_call',
  'functionCall',
  'call',
] as const

/**
 * Text goes two ways: out at once as events, and into the open block. A call of a tool or the end
 * of the run closes that block and moves it to `blocks`, from which the outcome is made.
 */
export class GeminiTranslator implements CliRunTranslator {
  sessionId: string | null = null
  model = ''
  hasCalledTool = false
  continuesText = false
  /**
   * Kept for the whole run; nothing that follows clears them.
   */
  readonly errors: string[] = []
  costUsd: number | null = null
  /** What the model said between two calls of tools is one block. */
  readonly blocks: string[] = []

  /**
   * What was said since the last call of a tool, not yet in `blocks`.
   */
  #openBlock = ''
  #isInPieces = false
  /** The sums that results tell, and the highest counts of all other lines. */
  #statistics = NO_TOKENS
  /**
   * Each count keeps its own maximum, so a line that repeats a count does not add to it.
   */
  #highestUsage = NO_TOKENS
  readonly #toolPositions = new Map<string, number>()
  readonly #toolsAtWork = new Set<unknown>()

  get usage(): CliTokenUsage {
    // One or the other, not both together, or the same tokens would be counted twice.
    return hasTokens(this.#statistics) ? this.#statistics : this.#highestUsage
  }

  /**
   * Follows only the `tool_use` and `tool_result` lines; calls inside whole messages do not change
   * it.
   */
  get isToolAtWork(): boolean {
    return this.#toolsAtWork.size > 0
  }

  translate(text: string): NormalizedEvent[] {
    const line = readCliLine(text)
    if (!line) return []
    // Before the line is read, so that the events made from it already carry the id. A line
    // without one keeps the id known so far.
    this.sessionId = conversationOf(line) || this.sessionId
    switch (firstText(line.type).trim()) {
      case 'init':
        this.#readModel(line)
        return [this.#sessionInit(line)]
      case 'message':
        // Messages of other roles, such as the prompt of the user, are not part of the answer.
        return firstText(line.role).trim() === 'assistant' ? this.#say(line.content, line.delta === true) : []
      case 'system':
        return this.#readSystem(line)
      case 'assistant':
        return this.#readAssistant(line)
      case 'tool_use':
        // Closes the block first: 'Looking.', a call and 'Found it.' must give two blocks, or the
        // narration would run into the answer.
        this.#callTool()
        this.#toolsAtWork.add(line.tool_id)
        return []
      case 'tool_result':
        this.#toolsAtWork.delete(line.tool_id)
        return []
      case 'result':
        return this.#finish(line)
      case 'error':
        return line.severity === 'warning' ? [] : this.#fail(line.error, line.message, line.detail)
      default:
        // Lines of other types may still tell counts and costs.
        this.#readUsage(line)
        return []
    }
  }

  end(): NormalizedEvent[] {
    // The events of this text went out when it was said; only the block is still to be kept.
    this.#closeBlock()
    return []
  }

  #readModel(line: CliLine) {
    this.model = firstText(line.model).trim() || this.model
  }

  #sessionInit(line: CliLine): NormalizedEvent {
    return {
      type: 'session_init',
      sessionId: conversationOf(line) || (this.sessionId ?? ''),
      tools: [],
      model: this.model || NAME,
      mcpServers: [],
      skills: [],
      version: NAME,
      isWarmup: true,
    }
  }

  /** Pieces join as they are; whole messages stand apart. */
  #say(content: unknown, isPiece: boolean): NormalizedEvent[] {
    // Worked out before the next line overwrites the flag. After a call of a tool the open block
    // is empty, so the next piece starts a text of its own.
    this.continuesText = isPiece && this.#isInPieces && this.#openBlock !== ''
    this.#isInPieces = isPiece
    // A piece is kept even if it is only a space or a line break, since dropping it would glue two
    // words together. In whole messages blank texts are left out.
    const segments = isPiece && isText(content) ? [content].filter(Boolean) : collectTextSegments(content)
    for (const segment of segments) {
      // The pieces 'Let me look.' and ' The meeting' join as they are, while the whole messages
      // 'A' and 'B' become 'A', a blank line, 'B'.
      this.#openBlock += (this.#openBlock && !this.continuesText ? '\n\n' : '') + segment
    }
    return segments.map((text) => ({ type: 'text_chunk', text }))
  }

  #closeBlock() {
    const block = this.#openBlock.trim()
    // Two calls in a row leave no empty block between them.
    if (block) this.blocks.push(block)
    this.#openBlock = ''
  }

  #callTool() {
    this.hasCalledTool = true
    this.#closeBlock()
  }

  #readSystem(line: CliLine): NormalizedEvent[] {
    this.#readModel(line)
    // A system line that names no conversation, while no model is known either, starts no session.
    const events = conversationOf(line) || this.model ? [this.#sessionInit(line)] : []
    const isError = firstText(line.subtype).toLowerCase() === 'error'
    return isError ? [...events, ...this.#fail(line.error, line.message, line.detail)] : events
  }

  /** Other versions print whole messages, with the calls of tools in them. */
  #readAssistant(line: CliLine): NormalizedEvent[] {
    // Called only to fill the open block; its events are dropped, because those below keep texts
    // and calls in their order and would otherwise repeat the text. It has to run before the calls
    // are read, as the first of them closes the block.
    this.#say(line.message, false)
    return listOf(recordOf(line.message).content)
      .filter(isRecord)
      .flatMap((part): NormalizedEvent[] => {
        const call = toolCallOf(part)
        if (call) return this.#readToolCall(call)
        const text = isTextPart(part) ? firstText(part.text, part.content) : ''
        return text.trim() ? [{ type: 'text_chunk', text }] : []
      })
  }

  #readToolCall(call: CliLine): NormalizedEvent[] {
    this.#callTool()
    const { name, tool_name, toolName: title, function_name, functionName, type } = call
    const toolName = firstText(name, tool_name, title, function_name, functionName, type) || 'tool'
    // A call without an id gets one from its name and the number of calls known: the first
    // 'search' becomes 'search-1'.
    const toolId = firstText(call.id, call.call_id, call.toolCallId) || `${toolName}-${this.#toolPositions.size + 1}`
    const events: NormalizedEvent[] = []
    let index = this.#toolPositions.get(toolId)
    // The same id may come again, say with the result. It keeps its index and is not announced
    // twice.
    if (index === undefined) {
      index = this.#toolPositions.size
      this.#toolPositions.set(toolId, index)
      events.push({ type: 'tool_call', toolName, toolId, index })
    }
    const partialInput = inputText(call.input ?? call.args ?? call.arguments ?? call.parameters ?? call.params)
    if (partialInput) events.push({ type: 'tool_call_update', toolId, partialInput })
    const result = firstText(call.output, call.result)
    if (result) events.push({ type: 'tool_call_complete', index, result })
    return events
  }

  #finish(line: CliLine): NormalizedEvent[] {
    const stats = line.stats
    if (isRecord(stats)) {
      const { input_tokens, output_tokens, cached } = stats
      const told = {
        inputTokens: firstNumber(input_tokens),
        outputTokens: firstNumber(output_tokens),
        cachedInputTokens: firstNumber(cached),
      }
      // Results add up: 12 and then 8 output tokens make 20. These sums then take the place of the
      // highest counts.
      this.#statistics = combineUsage(this.#statistics, told, (sum, count) => sum + count)
    } else this.#readUsage(line)
    this.#readCost(line)

    const result = firstText(line.result, line.text, line.response).trim()
    // The result stands in for the answer only if no block has been kept, as it may repeat what
    // was said.
    if (result && this.blocks.length === 0) this.blocks.push(result)
    const status = firstText(line.status).toLowerCase()
    // Any one of the three signs is enough.
    const hasFailed =
      line.is_error === true || firstText(line.subtype).toLowerCase() === 'error' || /^(error|failure)$/.test(status)
    // A failed run ends with an error instead of `task_complete`; its counts and cost have been
    // read by now.
    if (hasFailed) return this.#fail(line.error, line.message, line.result)
    const { inputTokens, outputTokens, cachedInputTokens } = this.usage
    return [
      {
        type: 'task_complete',
        result,
        costUsd: this.costUsd ?? 0,
        durationMs: firstNumber(recordOf(stats).duration_ms),
        numTurns: 1,
        usage: {
          ...(inputTokens && { input_tokens: inputTokens }),
          ...(outputTokens && { output_tokens: outputTokens }),
          ...(cachedInputTokens && { cache_read_input_tokens: cachedInputTokens }),
        },
        sessionId: this.sessionId ?? '',
      },
    ]
  }

  #readUsage(line: CliLine) {
    const { usage = line.usageMetadata } = line
    const told = readCliUsage(usage)
    if (!told) return
    // 100 in and 5 out, followed by 100 in and 12 out, gives 100 and 12.
    this.#highestUsage = combineUsage(this.#highestUsage, told, Math.max)
    this.#readCost(line)
  }

  #readCost(line: CliLine) {
    // The fallback is no number, so a line without a cost leaves the known one as it is. A later
    // cost replaces an earlier one.
    const cost = Number(line.total_cost_usd ?? line.cost_usd ?? line.cost ?? Number.NaN)
    if (Number.isFinite(cost)) this.costUsd = cost
  }

  #fail(...causes: unknown[]): NormalizedEvent[] {
    // The first cause that holds any text wins, so callers pass the most telling one first.
    const message = causes.map((cause) => extractCliText(cause).trim()).find(Boolean) ?? 'Gemini CLI error'
    this.errors.push(message)
    return [{ type: 'error', message, isError: true, ...(this.sessionId && { sessionId: this.sessionId }) }]
  }
}

function conversationOf(line: CliLine): string {
  const names = [line.session_id, line.sessionId, line.checkpoint_id, line.thread_id]
  // Trimmed before the choice, so that a blank id does not hide a usable one behind it.
  return firstText(...names.filter(isText).map((name) => name.trim()))
}

/** What a program says of an error may be text, or a record that holds some. */
function extractCliText(value: unknown): string {
  if (isText(value)) return value
  if (typeof value === 'number') return String(value)
  if (!isRecord(value)) return ''
  const { text, content, message, error, detail } = value
  // Looks only one level deep: `{ message: 'Quota' }` gives 'Quota', but a record inside `error`
  // is shown as JSON together with all around it.
  return firstText(text, content, message, error, detail) || JSON.stringify(value)
}

/** null for what is no record; the first count other than zero wins. */
function readCliUsage(value: unknown): CliTokenUsage | null {
  if (!isRecord(value)) return null
  // The counts may lie one level deeper, under `usageMetadata`.
  const usage = isRecord(value.usageMetadata) ? value.usageMetadata : value
  return {
    inputTokens: firstNumber(usage.input_tokens, usage.inputTokens, usage.promptTokenCount),
    outputTokens: firstNumber(usage.output_tokens, usage.outputTokens, usage.candidatesTokenCount),
    cachedInputTokens: firstNumber(usage.cached_input_tokens, usage.cachedInputTokens, usage.cachedContentTokenCount),
  }
}

function collectTextSegments(value: unknown): string[] {
  // `content` is either a text, which is taken below as it is, or a list, whose text parts are
  // taken here; so nothing is collected twice.
  const parts = isRecord(value) ? listOf(value.content).filter(isRecord).filter(isTextPart) : []
  const texts = isRecord(value)
    ? [value.text, value.content, ...parts.map((part) => firstText(part.text, part.content))]
    : [value]
  return texts.filter(isText).filter((text) => text.trim())
}

function isTextPart({ type }: CliLine): boolean {
  return TEXT_TYPES.includes(firstText(type).trim().toLowerCase())
}

function toolCallOf(part: CliLine): CliLine | null {
  // Only a record counts as a call: with `tool: 'search'` the type of the part decides, and the
  // part itself is then the call.
  const inner = TOOL_KEYS.map((key) => part[key]).find(isRecord)
  return inner ?? (TOOL_TYPES.includes(firstText(part.type).toLowerCase()) ? part : null)
}
