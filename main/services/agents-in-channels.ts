/** How agents take part in the channels: what they hear and may post, when they answer, and how they decide together. */
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { readRunTaskOptions } from '../agents/manager/pipeline/read-run-task-options.ts'
import {
  ActiveTasks,
  type AgentActiveTaskStore,
  AgentChannelPosting,
  type AgentEventBuses,
  ChannelDeliberationEngine,
  ChannelDispatch,
  type ChannelFileBridge,
  ChannelObserver,
  type ChannelStore,
  ChannelWaitStore,
  ClassifierTransports,
  ClassifierTurns,
  type CliOutputParsers,
  createChannelBridgeMethods,
  createReasoningClassifier,
  type DeliberationStore,
  ObservedMessages,
  type ObserverServices,
  type ObservingAgent,
  type OneShotCliRunner,
  ResponseCoordinator,
  readChannelClassifierSettings,
  readDeliberationSettings,
} from '../channels/index.ts'
import type { ModelServices } from './model-services.ts'

type Dependencies = {
  channelStore: ChannelStore
  deliberationStore: DeliberationStore
  agentActiveTaskStore: AgentActiveTaskStore
  agentEventBuses: AgentEventBuses
  channelFileBridge: ChannelFileBridge
  agentManager: AgentManager
  getAgentConfig: (agentId: string) => { name: string; orgId?: string } | undefined
  getActiveOrgId: () => string | null
  localCliRunner: OneShotCliRunner
  cliOutputParsers: CliOutputParsers
  models: Pick<ModelServices, 'providerManager' | 'completionTransport' | 'creditTracker'>
  environment: NodeJS.ProcessEnv
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export function createAgentsInChannels(dependencies: Dependencies) {
  const { agentManager, agentEventBuses, models, environment, log } = dependencies
  const getAgentName = (agentId: string) => dependencies.getAgentConfig(agentId)?.name ?? null
  const getAgentEventBus = () => agentEventBuses.getAgentEventBus()
  const common = { ...dependencies, getAgentName, getAgentEventBus }

  const channelDeliberationEngine = new ChannelDeliberationEngine({
    ...common,
    listAgents: () => agentManager.listAgents(),
    executeAgent: (agentId, task, options) => agentManager.executeAgent(agentId, task, options),
    settings: readDeliberationSettings(environment),
  })
  const channelDispatch = new ChannelDispatch({ ...common, channelDeliberationEngine })
  const agentChannelPosting = new AgentChannelPosting({
    ...common,
    dispatchChannelMessage: (message) => channelDispatch.dispatchChannelMessage(message),
    hasUserEndedTalk(agentId, channelId) {
      const run = agentManager.agents.get(agentId)?.queue.getActiveRun()
      const { channelContext } = run ? readRunTaskOptions(run) : {}
      const sessionId = channelContext?.channelId === channelId ? channelContext.deliberationSessionId : undefined
      return sessionId !== undefined && channelDeliberationEngine.wasStopped(sessionId)
    },
  })
  const channelWaitStore = new ChannelWaitStore(common)
  const activeTasks = new ActiveTasks({
    ...common,
    agentChannelPosting,
    scheduleTaskCheckin: (taskId) => agentManager.scheduleTaskCheckin(taskId),
    cancelTaskCheckin: (taskId) => agentManager.cancelTaskCheckin(taskId),
    log,
  })

  const settings = readChannelClassifierSettings(environment)
  const observerServices: ObserverServices = {
    ...common,
    agentChannelPosting,
    observedMessages: new ObservedMessages(common),
    responseCoordinator: new ResponseCoordinator(dependencies.now),
    classifierTurns: new ClassifierTurns(),
    classifyChannelMessage: createReasoningClassifier({
      transports: new ClassifierTransports({ ...dependencies, ...models }),
      classifierModel: settings.classifierModel,
      isServed: (model) => models.providerManager.getClient(model) !== null,
      getDefaultModel: () => models.providerManager.getDefaultModel(),
      getAgentName,
    }),
    settings,
  }

  return {
    channelDeliberationEngine,
    channelDispatch,
    agentChannelPosting,
    channelWaitStore,
    activeTasks,
    /** Each agent's runtime has one. */
    createChannelObserver: (agent: ObservingAgent) => new ChannelObserver(agent, observerServices),
    channelBridgeMethods: createChannelBridgeMethods({
      ...common,
      agentChannelPosting,
      channelWaitStore,
      activeTasks,
      channelDeliberationEngine,
    }),
  }
}
