import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import type { BuiltinTool } from './builtin-tool.ts'
import type { MainChatSession } from './main-chat-session.ts'
import { declareFurtherTools, readFurtherCall } from './tools/further-tools.ts'

/** Some services refuse a request with more. */
const MAX_TOOLS = 128

/** Their answer is a picture. */
const SCREENSHOT_TOOLS = [
  'see_screen',
  'cua_screenshot',
  'browser_screenshot',
  'eb_screenshot',
  'eb_screenshot_and_ground',
  'screenshot',
]

type Dependencies = {
  /** In the order in which the model sees them. */
  builtinTools: BuiltinTool[]
  /** Those of connected apps and MCP servers, as they are at this moment. */
  getConnectorTools(session: MainChatSession): BuiltinTool[]
  /** What answers in a tab for which none was chosen. */
  getDefaultModel(): string | undefined
}

/** Which tools the model of a tab may call now. */
export class ToolTable {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Each name once. Asked anew for every call, since connected apps come and go. */
  getToolsForSession(session: MainChatSession): BuiltinTool[] {
    const { builtinTools, getConnectorTools, getDefaultModel } = this.#dependencies
    const room = Math.max(0, MAX_TOOLS - builtinTools.length)
    const canSee = getModelCapabilities(session.model ?? getDefaultModel() ?? '').supportsVision
    const names = new Set(canSee ? [] : SCREENSHOT_TOOLS)
    return [...chooseFairly(getConnectorTools(session), room), ...builtinTools].filter(({ name }) => {
      const isNew = !names.has(name)
      names.add(name)
      return isNew
    })
  }

  /** Also one for which there was only room when the model was told of it. */
  findTool(name: string, session: MainChatSession): BuiltinTool | undefined {
    const all = [...this.getToolsForSession(session), ...this.#dependencies.getConnectorTools(session)]
    return all.find((tool) => tool.name === name)
  }
}

/**
 * Those of the connected services stay, and each MCP server keeps its first ones: a large one takes the place of no other. The
 * rest is reached through one more.
 */
function chooseFairly(tools: BuiltinTool[], count: number): BuiltinTool[] {
  if (tools.length <= count) return tools
  const counts = new Map<string, number>()
  const rankOf = ({ mcpOwner }: BuiltinTool) => {
    if (!mcpOwner) return 0
    const rank = (counts.get(mcpOwner.serverId) ?? 0) + 1
    counts.set(mcpOwner.serverId, rank)
    return rank
  }
  const ranked = tools.map((tool) => ({ tool, rank: rankOf(tool) }))
  const chosen = new Set(ranked.toSorted((one, other) => one.rank - other.rank).slice(0, count - 1))
  const listOf = (isChosen: boolean) => ranked.filter((each) => chosen.has(each) === isChosen).map(({ tool }) => tool)
  return [...listOf(true), furtherTool(listOf(false), tools)]
}

/** `all` since the order of the servers changes with their use. */
function furtherTool(leftOut: BuiltinTool[], all: BuiltinTool[]): BuiltinTool {
  const declared = declareFurtherTools(leftOut)
  return {
    ...declared,
    mcpOwner: { serverId: 'several', toolName: declared.name },
    execute(call, turn) {
      const { tool, args, told } = readFurtherCall(all, call)
      return tool ? tool.execute(args, turn) : told
    },
  }
}
