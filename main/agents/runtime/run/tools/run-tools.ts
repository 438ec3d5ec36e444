import { errorMessage } from '../../../../../window-bridge/result.ts'
import { keepSendableTools } from '../../../tools/tool-limits.ts'
import { type AgentTool, toolErrorResult } from './agent-tool.ts'
import { createToolWrapper } from './tool-execution.ts'
import type { ToolSetting } from './tool-setting.ts'

/** What the model of a run is offered. */
export class RunTools {
  readonly #setting: ToolSetting
  readonly #wrap: (tool: AgentTool) => AgentTool
  #list: AgentTool[] = []

  constructor(setting: ToolSetting) {
    this.#setting = setting
    this.#wrap = createToolWrapper(setting.run, setting.parts.reports)
  }

  /** Another list after each refresh. */
  get list(): AgentTool[] {
    return this.#list
  }

  /** For the start of the run, and when the agent has changed a tool of its own. The model's next turn sees it. */
  async refresh(): Promise<void> {
    const { agent, services } = this.#setting.parts
    if (!services.modelCalls.takesTools(agent.config.model)) return
    await services.agentTools.refreshCustomTools(this.#setting)
    const own = services.agentTools.buildTools(this.#setting, 'current')
    // Whoever may use the user's connected services may use these, too.
    const ofUser = own.some(({ name }) => name === 'pipedream_api') ? services.listUserMcpTools() : []
    const log = (message: string) => services.log(`[${agent.config.name}] ${message}`)
    this.#list = keepSendableTools([...own, ...(await this.#listMcpTools())], ofUser, log).map(this.#wrap)
  }

  /**
   * A server of the user that doesn't answer does not keep the agent from its work. What the user changes or takes away meanwhile
   * holds for the next call.
   */
  async #listMcpTools(): Promise<AgentTool[]> {
    const { agent, services } = this.#setting.parts
    const section = agent.hooks.getSection()
    const servers = section?.powerups?.mcpServers ?? []
    if (!section || servers.length === 0) return []
    const known = JSON.stringify(servers)
    const isUnchanged = () => JSON.stringify(agent.hooks.getSection()?.powerups?.mcpServers) === known
    try {
      const tools = await services.agentMcpTools.getAgentMcpTools(section.id, servers)
      return tools.map((tool) => ({
        ...tool,
        execute: async (...call) => {
          const current = isUnchanged() ? tool : (await this.#listMcpTools()).find(({ name }) => name === tool.name)
          return current ? current.execute(...call) : toolErrorResult(`The tool "${tool.name}" is no longer there.`)
        },
      }))
    } catch (error) {
      services.log(`[${agent.config.name}] no tools of MCP servers: ${errorMessage(error)}`)
      return []
    }
  }
}
