/** What the pages show of an agent while a coding CLI works for it, read from the lines that the CLI prints. */
import { type CliLine, firstText, listOf, readCliLine, recordOf } from '../../../cli/output/cli-line.ts'
import { codexToolName } from '../../../cli/output/codex-translator.ts'
import { cutText } from '../../../cut-text.ts'

export type CliActivityItem =
  { kind: 'thought' | 'error'; content: string } | { kind: 'tool_call'; content: string; toolName: string }

const SHOWN_OF_TEXT = 300
const SHOWN_OF_TOOL_INPUT = 200

/** Each process needs one of its own. */
export class CliActivity {
  /** Gemini prints its texts word by word. */
  #words = ''

  /** Nothing for what says nothing to the user. */
  translate(text: string): CliActivityItem[] {
    const line = readCliLine(text)
    if (!line) return []
    if (line.delta === true && isAssistantMessage(line)) {
      this.#words += firstText(line.content)
      return []
    }
    return [...this.end(), ...readItems(line)].filter(({ content }) => content.trim())
  }

  /** To be called when the process has ended. */
  end(): CliActivityItem[] {
    const words = this.#words
    this.#words = ''
    return words.trim() ? [thought(words)] : []
  }
}

function readItems(line: CliLine): CliActivityItem[] {
  const type = firstText(line.type).toLowerCase()
  switch (type) {
    case 'assistant':
      return listOf(recordOf(line.message).content).flatMap((block) => readBlock(recordOf(block)))
    case 'message':
      return firstText(line.role).toLowerCase() === 'user' ? [] : [thought(line.content)]
    case 'text':
      return [thought(line.text)]
    case 'tool_call':
    case 'tool_use':
    case 'tool':
    case 'function_call':
      return [toolCall(firstText(line.name, line.tool_name, line.toolName), inputOf(line))]
    case 'item.started':
    case 'item.completed':
      return readCodexItem(recordOf(line.item), type === 'item.completed')
    case 'error':
    case 'turn.failed':
      return [failure(recordOf(line.error).message, line.message, line.detail)]
    case 'result':
      if (line.status !== 'error' && line.is_error !== true) return []
      return [failure(recordOf(line.error).message, line.error, line.message, 'Task failed')]
    default:
      return []
  }
}

function isAssistantMessage({ type, role }: CliLine): boolean {
  return type === 'message' && role === 'assistant'
}

function readBlock({ type, text, name, tool_name, input }: CliLine): CliActivityItem[] {
  if (type === 'text') return [thought(text)]
  return type === 'tool_use' ? [toolCall(firstText(name, tool_name), input)] : []
}

/** Told when it begins, except for a message, which is whole only at its end. */
function readCodexItem(item: CliLine, isOver: boolean): CliActivityItem[] {
  if (item.type === 'agent_message') return isOver ? [thought(item.text)] : []
  if (isOver || item.type === 'reasoning') return []
  return [toolCall(codexToolName(item), item.command ?? item.changes ?? item.query ?? inputOf(item))]
}

function inputOf(call: CliLine): unknown {
  return call.arguments ?? call.input ?? call.args ?? call.parameters
}

function thought(text: unknown): CliActivityItem {
  return { kind: 'thought', content: cutText(firstText(text), SHOWN_OF_TEXT) }
}

function toolCall(toolName: string, input: unknown): CliActivityItem {
  const text = typeof input === 'string' ? input : (JSON.stringify(input) ?? '')
  return { kind: 'tool_call', content: cutText(text, SHOWN_OF_TOOL_INPUT), toolName: toolName || 'tool' }
}

function failure(...texts: unknown[]): CliActivityItem {
  return { kind: 'error', content: cutText(firstText(...texts).trim(), SHOWN_OF_TEXT) }
}
