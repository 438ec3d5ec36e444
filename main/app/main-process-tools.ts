import { isBuilt } from '../not-built-yet.ts'
import type { AgentManager } from '../services/agent-services.ts'
import type { ChromeExtensionBridge } from '../services/browser-services.ts'
import type { ComputerUseDispatcher } from '../services/computer-use-services.ts'
import type { LocalBridgeMethods, SubscriptionTools } from '../services/organisation-services.ts'

type Dependencies = {
  localBridgeMethods: LocalBridgeMethods
  chromeExtensionBridge: ChromeExtensionBridge
  subscriptionTools: SubscriptionTools
  agentManager: AgentManager
  computerUseDispatcher: ComputerUseDispatcher | null
}

type Tool = (args: Record<string, unknown>) => Promise<unknown>

/** The tools that programs beside the app, such as the MCP servers of the coding CLIs, may call in this process. */
export function createMainProcessTools(dependencies: Dependencies): Record<string, Tool> {
  const { localBridgeMethods, chromeExtensionBridge, subscriptionTools, agentManager } = dependencies
  // The other tools are served without the browser extension's methods, too.
  const bridgeTools = (isBuilt(localBridgeMethods) ? localBridgeMethods.names() : []).map((name): [string, Tool] => [
    name,
    (args) => chromeExtensionBridge.invokeLocalMethod(name, args),
  ])
  return {
    ...Object.fromEntries(bridgeTools),
    subscription_create: async (args) => subscriptionTools.subscriptionCreateTool(args),
    subscription_list: async (args) => ({
      ok: true,
      subscriptions: subscriptionTools.subscriptionListTool(args).map((subscription) => ({
        ...subscription,
        agentName: agentManager.getAgentConfig(subscription.agentId)?.name || subscription.agentId,
      })),
    }),
    subscription_cancel: async (args) => subscriptionTools.subscriptionCancelTool(args),
    control_computer: async ({ task, returnScreenshot, timeoutMs }) =>
      dependencies.computerUseDispatcher?.dispatch(typeof task === 'string' ? task : '', {
        returnScreenshot,
        timeoutMs,
      }) ?? CLAUDE_CODE_IS_MISSING,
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
