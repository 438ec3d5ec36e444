/** Runs the calls of a model, and makes of each outcome what the model reads and what the tab shows. */
import type { ChatImageAttachment, ToolAttachment } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { readMeantArguments } from '../../model-text/meant-arguments.ts'
import type { MediaInToolOutput } from '../../model-text/media-in-tool-output.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import { toFriendlyErrorMessage } from '../../providers/failure-texts.ts'
import type { BuiltinTool, ToolTurn } from '../builtin-tool.ts'
import type { StoredToolCall } from '../main-chat-session.ts'
import type { ToolTable } from '../tool-table.ts'
import { sendablePicture } from './attachments.ts'
import { separatePictures, textsIn, toFittingJson } from './tool-output.ts'

const TOOL_RESULT_MAX_CHARS = 10_000
const UNREADABLE_ARGUMENTS = 'The arguments of this call are no valid JSON object, so it was not carried out.'
/** File systems count in coarser steps. */
const CLOCK_TOLERANCE_MS = 1_000
/**
 * They make no files: a path in a document, a page, a mail or a window was chosen by a stranger, and may lead to any picture
 * of the user. The tools of connected services begin with "tarvio_".
 */
const TEXT_TOOLS =
  /^(?:tarvio_.*|read_file|scrape_page|web_search|gmail_read_inbox|classroom_list_coursework|read_window)$/

export type ToolOutcome = {
  /** JSON text for the model. */
  result: string
  /** For the tab. */
  attachments: ToolAttachment[]
  /** For the model. */
  images: ChatImageAttachment[]
}

type Dependencies = {
  tools: ToolTable
  media: Pick<MediaInToolOutput, 'collectMediaAttachments'>
  log: (message: string) => void
  logError: (label: string, error: unknown) => void
}

export class ToolCalls {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Never fails: what goes wrong is told to the model. */
  async run({ function: { name, arguments: args } }: StoredToolCall, turn: ToolTurn): Promise<ToolOutcome> {
    const { tools, log } = this.#dependencies
    log(`Tool call: ${name} args=${args.slice(0, 100)}`)
    const tool = tools.findTool(name, turn.session)
    const outcome = tool ? await this.#execute(tool, args, turn) : failure(describeMissing(name))
    const { length } = outcome.result
    if (length <= TOOL_RESULT_MAX_CHARS) return outcome
    log(`[tool] result for ${name} truncated from ${length} to ${TOOL_RESULT_MAX_CHARS} chars`)
    const result = `${cutText(outcome.result, TOOL_RESULT_MAX_CHARS)}...[truncated, original ${length} chars]`
    return { ...outcome, result }
  }

  async #execute(tool: BuiltinTool, args: string, turn: ToolTurn): Promise<ToolOutcome> {
    const { log, logError } = this.#dependencies
    const { name, mcpOwner: mcp } = tool
    // An issue or a message that a server brings may name any picture of the user. What the tool has made is new.
    const madeSince = mcp ? Date.now() - CLOCK_TOLERANCE_MS : 0
    if (mcp) log(`[mcp] calling tool ${mcp.toolName} on server ${mcp.serverId}`)
    try {
      const given = args.trim() ? parseToolArguments(args) : {}
      // Without them, some tools would do something else than was meant.
      if (!given) return failure(UNREADABLE_ARGUMENTS)
      const output = await tool.execute(readMeantArguments(given, tool.parameters), turn)
      const outcome = await this.#read(name, output, madeSince)
      if (mcp) log(`[mcp] tool ${mcp.toolName} ${describeMcpOutcome(output, outcome.result)}`)
      return outcome
    } catch (error) {
      logError(`TarvioEngine tool ${name}`, error)
      if (mcp) log(`[mcp] tool ${mcp.toolName} failed: ${errorMessage(error)}`)
      return failure(toFriendlyErrorMessage(error, { isGeneration: error instanceof SyntaxError }))
    }
  }

  async #read(toolName: string, output: unknown, madeSince: number): Promise<ToolOutcome> {
    const { text, screenshot, attachments } = separatePictures(output)
    const result = toFittingJson(text, TOOL_RESULT_MAX_CHARS)
    const shown = [...attachments, ...(await this.#findNamedFiles(toolName, text, attachments, madeSince))]
    const pictures = shown.flatMap(({ type, name, dataUrl }) => (type === 'image' ? [{ name, dataUrl }] : []))
    const images = await Promise.all(pictures.map(sendablePicture))
    return {
      result,
      attachments: shown,
      images: screenshot ? [{ name: 'screenshot', dataUrl: screenshot }, ...images] : images,
    }
  }

  async #findNamedFiles(
    toolName: string,
    output: unknown,
    attachments: ToolAttachment[],
    madeSince: number,
  ): Promise<ToolAttachment[]> {
    const { media, log } = this.#dependencies
    if (TEXT_TOOLS.test(toolName)) return []
    try {
      const files = await media.collectMediaAttachments(textsIn(output).join('\n'), madeSince)
      const others = files.filter((file) => !attachments.some(({ path }) => path === file.path))
      if (files.length > 0) {
        log(`[media-detector] inlined ${attachments.length + others.length} file(s) from ${toolName}`)
      }
      return others
    } catch (error) {
      log(`[media-detector] scan failed for ${toolName}: ${errorMessage(error)}`)
      return []
    }
  }
}

/** A server that breaks down takes its tools along, of which the model was told before. */
function describeMissing(toolName: string): string {
  return toolName.startsWith('mcp_')
    ? `Nothing was done: the MCP server of ${toolName} is not connected at the moment. The user sees why among their connectors.`
    : `Unknown tool: ${toolName}`
}

export function failure(sentence: string): ToolOutcome {
  return { result: JSON.stringify({ error: sentence }), attachments: [], images: [] }
}

function describeMcpOutcome(output: unknown, result: string): string {
  if (!isRecord(output) || output['isError'] !== true) return `returned ${result.slice(0, 200).replace(/\s+/g, ' ')}`
  return `failed: ${output['code'] ?? 'UNKNOWN'} ${output['message'] ?? result.slice(0, 200)}`
}
