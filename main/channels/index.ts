/** What other subsystems use of the channels. */

export { AgentActiveTaskStore } from './active-task-store.ts'
export type { AgentEventBus } from './agent-event-bus.ts'
export { AgentEventBuses } from './agent-event-buses.ts'
export { ChannelStore, type MembershipChange } from './channel-store.ts'
export { DeliberationStore } from './deliberation-store.ts'
export { createChannelTables } from './schema.ts'
