/**
 * Reads what Claude Code prints with `--output-format stream-json`, in a chat tab as in a single run. Where text comes in pieces
 * (`--include-partial-messages`), each block of it follows once more as a whole; tools are taken from the whole blocks.
 */
import { randomUUID } from 'node:crypto'
import type { NormalizedEvent, PlanProposal, TokenUsage } from '../../../window-bridge/chat.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import {
  type CliLine,
  type CliTranslator,
  firstText,
  inputText,
  listOf,
  readCliLine,
  recordOf,
  toolInputUpdate,
} from './cli-line.ts'

const NAME = 'claude-code'
/** In a tab, nobody can run that command. */
const RUN_LOGIN = 'Please run /login'
const SIGN_IN = 'Sign in to Claude in Settings > Connections'
const ALLOW_OR_DENY = [
  { id: 'allow', label: 'Allow', kind: 'allow' },
  { id: 'deny', label: 'Deny', kind: 'deny' },
]
const USAGE_FIELDS = [
  'input_tokens',
  'output_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
] as const

type Options = {
  /** A tab also gets plans to approve and the input of its tool cards, and sees what a command printed, not what Claude read. */
  forTab?: boolean
}

export class ClaudeTranslator implements CliTranslator {
  readonly #forTab: boolean
  sessionId: string | null = null
  model = ''
  hasCalledTool = false
  continuesText = false
  /** Commands that it has put into the background, and that end with it. */
  hasBackgroundTasks = false
  /** The lines with which its turns ended: without a message, a new one begins when a command in the background has ended. */
  readonly results: CliLine[] = []

  /** A message comes as several lines, which share its id; its blocks are counted through. */
  #messageId = ''
  #nextPosition = 0
  #isTextStreamed = false
  readonly #toolPositions = new Map<string, number>()
  #latestToolPosition = 0
  /** Claude Code may still refuse a plan, so it is proposed only when the user is asked about it, or the turn goes on. */
  #plan: PlanProposal | null = null
  /** Its card is the plan itself. */
  #planToolId = ''
  /** Claude Code keeps the plan in a file of its own, which a tab has no card for. */
  readonly #planFileToolIds = new Set<string>()

  constructor({ forTab = false }: Options = {}) {
    this.#forTab = forTab
  }

  translate(text: string): NormalizedEvent[] {
    const line = readCliLine(text)
    if (!line || line.parent_tool_use_id) return [] // what Claude's own helpers say is no part of the answer
    this.sessionId = firstText(line.session_id) || this.sessionId
    switch (line.type) {
      case 'system':
        if (line.subtype === 'background_tasks_changed') this.hasBackgroundTasks = listOf(line.tasks).length > 0
        return line.subtype === 'init' ? [this.#begin(line)] : []
      case 'assistant':
        return this.#readMessage(line)
      case 'user':
        return listOf(recordOf(line.message).content).flatMap((block) => this.#readToolResult(recordOf(block), line))
      case 'stream_event':
        return this.#readPiece(recordOf(line.event))
      case 'content_block_start':
      case 'content_block_delta':
      case 'content_block_stop':
        return this.#readLooseBlock(line)
      case 'control_request':
        return this.#readQuestion(line)
      case 'permission_request':
      case 'tool_permission_request':
        return [permissionRequest(line)]
      case 'result':
        return this.#finish(line)
      default:
        return []
    }
  }

  end(): NormalizedEvent[] {
    return this.#proposePlan()
  }

  #begin(line: CliLine): NormalizedEvent {
    this.model = firstText(line.model) || this.model
    return {
      type: 'session_init',
      sessionId: firstText(line.session_id),
      tools: listOf(line.tools).filter(isText),
      model: firstText(line.model) || NAME,
      mcpServers: listOf(line.mcp_servers),
      skills: listOf(line.slash_commands ?? line.skills),
      version: firstText(line.claude_code_version) || NAME,
      isWarmup: true,
    }
  }

  #readMessage(line: CliLine): NormalizedEvent[] {
    if (line.is_api_error_message === true) return [] // the result repeats it
    const message = recordOf(line.message)
    const id = firstText(message.id)
    if (!id || id !== this.#messageId) this.#nextPosition = 0
    this.#messageId = id
    return listOf(message.content ?? line.content).flatMap((block) => {
      const position = this.#nextPosition++
      if (!isRecord(block)) return []
      if (block.type === 'text') return this.#readText(block)
      return block.type === 'tool_use' ? this.#readToolCall(block, position, message) : []
    })
  }

  #readText({ text }: CliLine): NormalizedEvent[] {
    const isKnown = this.#isTextStreamed
    this.#isTextStreamed = false
    this.continuesText = false
    return isKnown ? [] : this.#textChunk(text)
  }

  #readPiece({ type, delta }: CliLine): NormalizedEvent[] {
    // The message before may have been cut off.
    if (type === 'message_start' || type === 'content_block_start') this.#isTextStreamed = false
    const { type: kind, text } = recordOf(delta)
    if (type !== 'content_block_delta' || kind !== 'text_delta') return []
    this.continuesText = this.#isTextStreamed
    this.#isTextStreamed ||= Boolean(text) // the first piece may be empty
    return this.#textChunk(text)
  }

  #textChunk(text: unknown): NormalizedEvent[] {
    return isText(text) && text ? [{ type: 'text_chunk', text }] : []
  }

  #readToolCall(block: CliLine, position: number, message: CliLine): NormalizedEvent[] {
    this.hasCalledTool = true
    const toolId = firstText(block.id) || `tool-${Date.now()}-${position}`
    const toolName = firstText(block.name) || 'tool'
    if (this.#forTab && toolName === 'ExitPlanMode') {
      this.#plan = planProposal(recordOf(block.input), toolId, this.model)
      this.#planToolId = toolId
      return []
    }
    if (this.#forTab && /\/\.claude\/plans\//.test(firstText(recordOf(block.input).file_path))) {
      this.#planFileToolIds.add(toolId)
      return []
    }
    this.#toolPositions.set(toolId, position)
    this.#latestToolPosition = position
    const events: NormalizedEvent[] = [{ type: 'tool_call', toolName, toolId, index: position }]
    const partialInput = inputText(block.input)
    if (partialInput) events.push({ type: 'tool_call_update', toolId, partialInput })
    if (this.#forTab) {
      const { model, usage } = message
      const source = { id: this.#messageId, model: firstText(model), usage: tokenUsage(recordOf(usage)) }
      events.push(toolInputUpdate({ id: toolId, name: toolName, input: block.input }, source))
    }
    return events
  }

  #readToolResult(block: CliLine, line: CliLine): NormalizedEvent[] {
    if (block.type !== 'tool_result') return []
    const toolId = firstText(block.tool_use_id)
    if (toolId && toolId === this.#planToolId) {
      if (block.is_error === true) this.#plan = null
      return this.#proposePlan()
    }
    if (this.#planFileToolIds.has(toolId)) return []
    const printed = firstText(recordOf(line.tool_use_result).stdout)
    const read = resultText(block.content)
    const unknownPosition = this.#forTab ? this.#latestToolPosition : 0
    const index = this.#toolPositions.get(toolId) ?? unknownPosition
    const result = this.#forTab ? printed || read : read || printed
    return [{ type: 'tool_call_complete', index, result, ...(block.is_error === true && { hasFailed: true }) }]
  }

  /** Other versions print the pieces of a message on lines of their own, without the whole blocks. */
  #readLooseBlock(line: CliLine): NormalizedEvent[] {
    const text = this.#readPiece(line)
    if (text.length) return text
    const index = isNumber(line.index) ? line.index : 0
    const block = recordOf(line.content_block)
    const delta = recordOf(line.delta)
    if (line.type === 'content_block_stop') return [{ type: 'tool_call_complete', index }]
    if (line.type === 'content_block_start' && block.type === 'tool_use') {
      this.hasCalledTool = true
      const toolId = firstText(block.id) || `tool-${Date.now()}`
      this.#toolPositions.set(toolId, index)
      return [{ type: 'tool_call', toolName: firstText(block.name) || 'tool', toolId, index }]
    }
    const partialInput = delta.type === 'input_json_delta' ? firstText(delta.partial_json) : ''
    return partialInput ? [{ type: 'tool_call_update', toolId: firstText(line.id), partialInput }] : []
  }

  #readQuestion(line: CliLine): NormalizedEvent[] {
    const request = recordOf(line.request)
    if (request.subtype !== 'can_use_tool') return []
    const questionId = firstText(line.request_id)
    if (request.tool_name !== 'ExitPlanMode') return [permissionRequest({ ...request, id: questionId })]
    this.#plan = null
    const plan = planProposal(recordOf(request.input), firstText(request.tool_use_id), this.model)
    return [{ type: 'plan_proposed', plan: { ...plan, id: questionId } }]
  }

  #proposePlan(): NormalizedEvent[] {
    const plan = this.#plan
    this.#plan = null
    return plan ? [{ type: 'plan_proposed', plan }] : []
  }

  #finish(line: CliLine): NormalizedEvent[] {
    this.results.push(line)
    this.#isTextStreamed = false
    this.#toolPositions.clear()
    const events = this.#proposePlan()
    const sessionId = firstText(line.session_id)
    const wasStopped = firstText(line.terminal_reason).startsWith('aborted')
    if (line.is_error === true && !wasStopped) {
      const told = firstText(line.result, errorTexts(line).join('\n')) || 'Claude Code error'
      const message = this.#forTab ? told.replace(RUN_LOGIN, SIGN_IN) : told
      return [...events, { type: 'error', message, isError: true, ...(sessionId && { sessionId }) }]
    }
    return [
      ...events,
      {
        type: 'task_complete',
        result: firstText(line.result),
        costUsd: turnCostUsd(line) ?? 0,
        durationMs: isNumber(line.duration_ms) ? line.duration_ms : 0,
        numTurns: isNumber(line.num_turns) ? line.num_turns : 1,
        usage: tokenUsage(recordOf(line.usage)),
        sessionId,
      },
    ]
  }
}

/** What the turn itself cost; `total_cost_usd` also counts what was said in the session before. */
export function turnCostUsd(result: CliLine): number | null {
  const { model_usage_since_last_result: byModel, total_cost_usd: total } = result
  if (isRecord(byModel)) {
    const costs = Object.values(byModel).map((usage) => recordOf(usage).costUSD)
    if (costs.every(isNumber)) return costs.reduce((sum, cost) => sum + cost, 0)
  }
  return Number.isFinite(total) ? (total as number) : null
}

/** The errors that a result lists, as texts. */
export function errorTexts(result: CliLine): string[] {
  return listOf(result.errors)
    .map((error) => firstText(error, recordOf(error).message, recordOf(error).error))
    .filter(Boolean)
}

function permissionRequest(line: CliLine): NormalizedEvent {
  const options = listOf(line.options)
    .filter(isRecord)
    .map(({ id, label, kind }) => ({ id: firstText(id), label: firstText(label), kind: firstText(kind) }))
  return {
    type: 'permission_request',
    questionId: firstText(line.id, line.question_id) || `perm-${Date.now()}`,
    toolName: firstText(line.tool_name, line.tool) || 'Unknown tool',
    toolDescription: firstText(line.description, line.message),
    toolInput: recordOf(line.input ?? line.tool_input),
    options: options.length ? options : ALLOW_OR_DENY,
  }
}

function planProposal({ plan }: CliLine, toolUseId: string, model: string): PlanProposal {
  return {
    id: randomUUID(),
    planMarkdown: isText(plan) ? plan : plan === undefined ? '' : JSON.stringify(plan),
    authorModel: model || NAME,
    authorChatMode: 'code',
    proposedAt: Date.now(),
    toolUseId,
    source: 'native',
  }
}

function resultText(content: unknown): string {
  if (isText(content)) return content.replace(/^<tool_use_error>([\s\S]*)<\/tool_use_error>$/, '$1')
  const texts = listOf(content).map((part) => firstText(part, recordOf(part).text))
  return texts.filter(Boolean).join('\n')
}

function tokenUsage(usage: CliLine): TokenUsage {
  return Object.fromEntries(
    USAGE_FIELDS.filter((field) => usage[field] && isNumber(usage[field])).map((field) => [field, usage[field]]),
  )
}
