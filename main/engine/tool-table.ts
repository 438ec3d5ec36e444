import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import type { BuiltinTool } from './builtin-tool.ts'
import type { MainChatSession } from './main-chat-session.ts'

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

  findTool(name: string, session: MainChatSession): BuiltinTool | undefined {
    return this.getToolsForSession(session).find((tool) => tool.name === name)
  }
}

/**
 * MCP servers may have a hundred tools each. Those of the connected services stay, and each server keeps its first ones: a
 * large one takes the place of no other.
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
  const chosen = new Set(ranked.toSorted((one, other) => one.rank - other.rank).slice(0, count))
  return ranked.filter((each) => chosen.has(each)).map(({ tool }) => tool)
}
