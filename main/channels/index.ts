/** What other subsystems use of the channels. */

export { AgentActiveTaskStore } from './active-task-store.ts'
export type { AgentEventBus } from './agent-event-bus.ts'
export { AgentEventBuses } from './agent-event-buses.ts'
export { answerAgentEventRequests } from './agent-event-requests.ts'
export { createChannelBridgeMethods } from './bridge-methods/channel-bridge-methods.ts'
export { createChannelDatabase } from './channel-database.ts'
export { ChannelFileBridge } from './channel-file-bridge.ts'
export { answerChannelFileRequests } from './channel-file-requests.ts'
export { ChannelFileStore } from './channel-file-store.ts'
export { ChannelFileWatcher } from './channel-file-watcher.ts'
export { ChannelFolders } from './channel-folders.ts'
export { answerChannelRequests } from './channel-requests.ts'
export { ChannelStore, type MembershipChange } from './channel-store.ts'
export { ChatReadStateStore } from './chat-read-state-store.ts'
export { ChannelDeliberationEngine, type DeliberationRunOptions } from './deliberation/channel-deliberation-engine.ts'
export { readDeliberationSettings } from './deliberation/deliberation-settings.ts'
export { DeliberationStore } from './deliberation-store.ts'
export { ChannelDispatch } from './dispatch/channel-dispatch.ts'
export { ChannelWaitStore } from './dispatch/channel-waits.ts'
export { ExternalChannels } from './external-channels.ts'
export {
  ChannelObserver,
  type ObserverServices,
  type ObservingAgent,
} from './observer/channel-observer.ts'
export { readChannelClassifierSettings } from './observer/classifier-settings.ts'
export {
  ClassifierCliError,
  ClassifierTransports,
  type CliOutputParsers,
  type LocalCliRunner,
} from './observer/classifier-transports.ts'
export { ClassifierTurns } from './observer/classifier-turns.ts'
export { ObservedMessages } from './observer/observed-messages.ts'
export { createReasoningClassifier } from './observer/reasoning-classifier.ts'
export { ResponseCoordinator } from './observer/response-coordinator.ts'
export { createRuleClassifier } from './observer/rule-classifier.ts'
export { AgentChannelPosting } from './posting/agent-channel-posting.ts'
export { answerReadStateRequests } from './read-state-requests.ts'
export { ChannelSeeder } from './seeding/channel-seeder.ts'
