/** The tools that an agent's model is offered in a run. `main/services/agent-tools.ts` says what carries them out. */
import { isCoordinatorModeAgent } from '../agent-roles.ts'
import type { AgentToolCatalogue } from '../runtime/run/agent-parts.ts'
import { type AgentTool, toolTextResult } from '../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from './agent-tool-executor.ts'
import { restrictBrowsing } from './phone-channel.ts'
import { TOOL_DEFINITIONS } from './tool-definitions.ts'
import { toolFilter } from './tool-filter.ts'
import { type AgentToolName, isAgentToolName, type Offering, TOOL_TABLE, type ToolRow } from './tool-table.ts'

const DELIBERATION_TOOLS = ['post_to_channel', 'record_deliberation_position', 'propose_deliberation_conclusion']

/** Tools that the agent has written stand before this one. */
const FIRST_AFTER_CUSTOM_TOOLS: AgentToolName = 'memory_read'

export interface CustomTools {
  /** Those that were found to work when the run began, or when the agent last changed one. */
  list(setting: ToolSetting): AgentTool[]
  refresh(setting: ToolSetting): Promise<void>
}

export class AgentToolList implements AgentToolCatalogue {
  readonly #executors: AgentToolExecutors
  readonly #customTools: CustomTools

  constructor({ executors, customTools }: { executors: AgentToolExecutors; customTools: CustomTools }) {
    this.#executors = executors
    this.#customTools = customTools
  }

  refreshCustomTools(setting: ToolSetting): Promise<void> {
    return this.#customTools.refresh(setting)
  }

  buildTools(setting: ToolSetting, mode: 'current' | 'worker'): AgentTool[] {
    const offering = describeOffering(setting, mode)
    const rows = Object.entries<ToolRow>(TOOL_TABLE) as [AgentToolName, ToolRow][]
    const tools = rows.flatMap(([name, row]) => [
      ...(name === FIRST_AFTER_CUSTOM_TOOLS ? this.#listCustomTools(setting) : []),
      ...(isOffered(name, row, offering) ? this.#createTool(name, row, setting) : []),
    ])
    return keepForRun(tools, offering)
  }

  #listCustomTools(setting: ToolSetting): AgentTool[] {
    return this.#customTools.list(setting).filter(({ name }) => !isAgentToolName(name))
  }

  /** None while nothing carries it out. */
  #createTool(name: AgentToolName, { label }: ToolRow, setting: ToolSetting): AgentTool[] {
    const execute = this.#executors[name]
    const definition = TOOL_DEFINITIONS[name]
    if (!execute || !definition) return []
    const { description, parameters: properties = {}, required = [] } = definition
    return [
      {
        name,
        label,
        description,
        parameters: { type: 'object', properties, required },
        async execute(_toolCallId, params) {
          const answer = await execute(params, setting)
          return typeof answer === 'string' ? toolTextResult(answer) : answer
        },
      },
    ]
  }
}

function describeOffering(setting: ToolSetting, mode: 'current' | 'worker'): Offering {
  const { config } = setting.parts.agent
  return {
    setting,
    config,
    isCoordinator: mode === 'current' && isCoordinatorModeAgent(config),
    ownRole: setting.reviews.deriveSelfRole(),
    isToolAllowed: toolFilter(config.tools),
  }
}

function isOffered(name: AgentToolName, { offered }: ToolRow, offering: Offering): boolean {
  if (offered === 'always') return true
  return offered === 'filter' ? offering.isToolAllowed(name) : offered(offering)
}

function keepForRun(tools: AgentTool[], { setting, isCoordinator }: Offering): AgentTool[] {
  const isSlackRun = setting.run.externalContext?.connector === 'slack'
  const kept = tools.filter(({ name }) => {
    if (setting.run.isReview && name === 'review_delivery') return true // without it the delivery would wait for good
    const { kept } = isAgentToolName(name) ? (TOOL_TABLE[name] as ToolRow) : {}
    if (isSlackRun && !kept?.inSlackRuns) return false
    return !isCoordinator || kept?.forCoordinators || isAskedFor(name, setting)
  })
  return isSlackRun ? kept.map((tool) => (tool.name === 'browse_web' ? restrictBrowsing(tool) : tool)) : kept
}

/** What an agent that leads needs in this run, because others wait for it. */
function isAskedFor(name: string, { run, parts }: ToolSetting): boolean {
  const { source, requestedBy } = run.context
  switch (name) {
    case 'publish_delivery':
      // The user may wait for what colleagues have done, and reads nothing else of such a run.
      return source === 'agent_completion' || (source === 'agent_message' && requestedBy !== 'user')
    case 'file_read':
    case 'audio_transcribe':
      return run.replyToDelivery !== null // the user may have sent files
    case 'report_task_status':
      return parts.tasks.hasTaskToReport()
    case 'view_upstream_run':
      return true // it is there only when it is needed
    default:
      return source === 'channel_deliberation' && DELIBERATION_TOOLS.includes(name)
  }
}
