/** What other subsystems use of the channels. */

export { type AgentActiveTask, AgentActiveTaskStore } from './active-task-store.ts'
export { ActiveTasks, type Announcement, MAX_TASKS_PER_CHANNEL } from './active-tasks.ts'
export { isAgentInChannel } from './agent-membership.ts'
export { createChannelBridgeMethods } from './bridge-methods/channel-bridge-methods.ts'
export { createChannelDatabase } from './channel-database.ts'
export { answerChannelRequests } from './channel-requests.ts'
export { ChannelStore, type MembershipChange } from './channel-store.ts'
export { ChannelDeliberationEngine, type DeliberationRunOptions } from './deliberation/channel-deliberation-engine.ts'
export { readDeliberationSettings } from './deliberation/deliberation-settings.ts'
export { DeliberationStore } from './deliberation-store.ts'
export { ChannelDispatch } from './dispatch/channel-dispatch.ts'
export { type AwaitedMessage, ChannelWaitStore } from './dispatch/channel-waits.ts'
export type { AgentEventBus } from './events/agent-event-bus.ts'
export { AgentEventBuses } from './events/agent-event-buses.ts'
export { answerAgentEventRequests } from './events/agent-event-requests.ts'
export { ExternalChannels } from './external/external-channels.ts'
export { ChannelFileBridge } from './files/channel-file-bridge.ts'
export { answerChannelFileRequests } from './files/channel-file-requests.ts'
export { ChannelFileStore } from './files/channel-file-store.ts'
export { ChannelFileWatcher } from './files/channel-file-watcher.ts'
export { ChannelFolders } from './files/channel-folders.ts'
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
  type OneShotCliRunner,
} from './observer/classifier-transports.ts'
export { ClassifierTurns } from './observer/classifier-turns.ts'
export { ObservedMessages } from './observer/observed-messages.ts'
export { createReasoningClassifier } from './observer/reasoning-classifier.ts'
export { ResponseCoordinator } from './observer/response-coordinator.ts'
export { createRuleClassifier } from './observer/rule-classifier.ts'
export { AgentChannelPosting, type ChannelPostRefusal } from './posting/agent-channel-posting.ts'
export { ChatReadStateStore } from './read-state/chat-read-state-store.ts'
export { answerReadStateRequests } from './read-state/read-state-requests.ts'
export { ChannelSeeder } from './seeding/channel-seeder.ts'
