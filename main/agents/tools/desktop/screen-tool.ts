import type { RunLabels } from '../../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber } from '../../../../window-bridge/shapes.ts'
import type { CuaStepRecord, RunCuaSession } from '../../../computer-use/loop/cua-session.ts'
import { type DesktopAccess, findMissingAccess } from '../../../computer-use/safety/desktop-access.ts'
import { handOffScreenTask, OUTCOME_ELSEWHERE, type ScreenCli } from '../../../computer-use/screen-hand-off.ts'
import { formatAutomationToolResult, formatCuaActionLog } from '../../../computer-use/traces/automation-texts.ts'
import type { AutomationTraces } from '../../../computer-use/traces/automation-traces.ts'
import { saveTrace } from '../../../computer-use/traces/save-trace.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { pickServedModel } from '../../../providers/agent-models.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'

const MAX_STEPS = 30

type Dependencies = {
  runCuaSession: RunCuaSession
  safety: DesktopAccess
  /** That could take the task over, the preferred one first. */
  screenClis: ScreenCli[]
  automationTraces: AutomationTraces
  extractAccessibilityTree: (appName: string) => Promise<string>
  providerManager: Pick<ProviderManager, 'getClient'>
  log: (message: string) => void
}

/** Works with the programs on the user's screen: through a coding CLI that is waiting, else step by step. */
export function createScreenTool(dependencies: Dependencies) {
  return {
    async control_screen(params, setting) {
      const instruction = textOf(params['instruction']).trim()
      if (!instruction) return toolErrorResult('Missing instruction.')
      const obstacle = await findMissingAccess(
        dependencies.safety,
        (name) => `${name} permission is required. Enable Tarvio in System Settings → Privacy & Security → ${name}.`,
      )
      if (obstacle) return toolErrorResult(obstacle)
      const maxSteps = isNumber(params['max_steps']) ? params['max_steps'] : MAX_STEPS
      return (
        (await handOff(dependencies, instruction, setting)) ?? runTask(dependencies, instruction, maxSteps, setting)
      )
    },
  } satisfies AgentToolExecutors
}

/** null when none takes it. */
async function handOff(dependencies: Dependencies, instruction: string, setting: ToolSetting): Promise<string | null> {
  const cli = dependencies.screenClis.find(({ manager }) => manager.findIdleTabId() !== undefined)
  if (!cli) return null
  const { name } = setting.parts.agent.config
  const owner = { ...setting.getAutomationTraceOwner(), assistantMode: 'agent' }
  try {
    if (!(await handOffScreenTask(dependencies, cli, { instruction, mayScript: false, owner }))) return null
    return `Desktop task routed to ${cli.label}. A trace will be saved under ${name} when the session finishes. ${OUTCOME_ELSEWHERE}`
  } catch (error) {
    dependencies.log(`"${name}" control_screen session routing failed: ${errorMessage(error)}`)
    return null
  }
}

async function runTask(
  { runCuaSession, automationTraces, providerManager, log }: Dependencies,
  instruction: string,
  maxSteps: number,
  setting: ToolSetting,
): Promise<ToolAnswer> {
  const { agent, reports } = setting.parts
  const model = pickServedModel(agent.config.model, providerManager) ?? agent.config.model
  const onStep = ({ stepNumber, actions, error }: CuaStepRecord) => {
    const done = actions.map(({ type }) => type).join(', ')
    const content = `Step ${stepNumber}: ${done}${error ? ` (${error})` : ''}`
    reports.sendActivity({ type: 'tool_call', toolName: 'control_screen', content })
  }
  const { folder } = automationTraces
  try {
    const { signal } = setting.run
    const result = await runCuaSession({ instruction, model, plannerModel: model, maxSteps, signal, onStep })
    const labels: RunLabels = {
      ...setting.getAutomationTraceOwner(),
      source: 'control_screen',
      runner: 'native_cua',
      instruction,
      model,
      plannerModel: model,
      maxSteps,
      assistantMode: 'agent',
    }
    const { id, path } = saveTrace(automationTraces, result, labels, folder, log)
    const { summary, steps, metrics } = result
    return formatAutomationToolResult({
      summary,
      stepCount: steps.length,
      verificationRate: metrics.verificationRate,
      recoveryEvents: metrics.recoveryEvents,
      traceId: id ?? undefined,
      tracePath: path ?? undefined,
      actionLog: formatCuaActionLog(steps),
    })
  } catch (error) {
    return toolErrorResult(errorMessage(error))
  }
}
