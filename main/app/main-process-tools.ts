import { isNumber } from '../../window-bridge/shapes.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import type { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import type { SubscriptionTools } from '../deliveries/subscriptions/subscription-tools.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { LocalMethods } from '../local-bridge/local-methods.ts'
import type { MainProcessTools } from './main-process-tool-server.ts'

type Dependencies = {
  localMethods: LocalMethods
  subscriptionTools: SubscriptionTools
  agentManager: AgentManager
  desktopController: DesktopController
  tarvioEngine: TarvioEngine
}

export function createMainProcessTools(dependencies: Dependencies): MainProcessTools {
  const { localMethods, desktopController, tarvioEngine } = dependencies
  const tools: MainProcessTools = {
    ...Object.fromEntries(
      localMethods.listNames().map((name) => [name, (...call) => localMethods.invokeLocalMethod(name, ...call)]),
    ),
    ...offerSubscriptionTools(dependencies),
    control_computer: async ({ task, returnScreenshot, timeoutMs }, signal) =>
      desktopController.getComputerUseDispatcher()?.dispatch(typeof task === 'string' ? task : '', {
        returnScreenshot: !!returnScreenshot,
        timeoutMs: isNumber(timeoutMs) ? timeoutMs : undefined,
        signal,
      }) ?? CLAUDE_CODE_IS_MISSING,
  }
  return Object.fromEntries(
    Object.entries(tools).map(([name, call]) => [
      name,
      (args, signal) => tarvioEngine.inCliTurn(args['chat_tab_id'], () => call(args, signal)),
    ]),
  )
}

function offerSubscriptionTools({ subscriptionTools, agentManager }: Dependencies): MainProcessTools {
  return {
    subscription_create: async (args) => subscriptionTools.subscriptionCreateTool(args),
    subscription_list: async (args) => ({
      ok: true,
      subscriptions: subscriptionTools.subscriptionListTool(args).map((subscription) => ({
        ...subscription,
        agentName: agentManager.getAgentConfig(subscription.agentId)?.name || subscription.agentId,
      })),
    }),
    subscription_cancel: async (args) => subscriptionTools.subscriptionCancelTool(args),
  }
}

const CLAUDE_CODE_IS_MISSING = {
  success: false,
  result: '',
  errors: [
    'Claude Code is not installed; control_computer is unavailable. Install with: npm install -g @anthropic-ai/claude-code',
  ],
  durationMs: 0,
  costUsd: null,
  taskId: '',
}
