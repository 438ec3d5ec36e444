/**
 * Where agents, channels and runs hear of each other. An event reaches its listeners before the call that publishes it
 * returns, in the order in which they subscribed; what a listener throws reaches the publisher, so each guards itself.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { AgentBusEvent, AgentBusEventContent } from '../../../window-bridge/agent-events.ts'
import { EventStore } from './event-store.ts'

const DEFAULT_LIST_LENGTH = 100

type Listener<Event = AgentBusEvent> = (event: Event) => void
type EventOf<Type extends AgentBusEvent['type']> = Extract<AgentBusEvent, { type: Type }>

type Dependencies = { databasePath: string; now: () => number; log: (message: string) => void }

export class AgentEventBus {
  readonly #dependencies: Dependencies
  readonly #store: EventStore
  /** All agents listen to what is said to a department, and there may be thousands. */
  readonly #topics = new EventEmitter().setMaxListeners(0)

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#store = new EventStore(dependencies.databasePath, dependencies.log)
  }

  /** Answers whether anybody listens to events of this type. A failure to store it keeps it from nobody. */
  emitEvent(fromAgentId: string, content: AgentBusEventContent): boolean {
    const event = this.#stamp(fromAgentId, content)
    try {
      this.#store.insert(event)
    } catch (error) {
      this.#dependencies.log(`[agent-event-bus] persist failed: ${error}`)
    }
    return this.#fanOut(event)
  }

  /** The same for what is not kept. */
  emitEphemeral(fromAgentId: string, content: AgentBusEventContent): boolean {
    return this.#fanOut(this.#stamp(fromAgentId, content))
  }

  sendTo(fromAgentId: string, toAgentId: string, { content }: { content: string }): void {
    this.emitEvent(fromAgentId, { type: 'direct.message', toAgentId, content })
  }

  broadcastToDepartment(fromAgentId: string, departmentId: string, { content }: { content: string }): void {
    this.emitEvent(fromAgentId, { type: 'department.broadcast', departmentId, content })
  }

  /** Each of these answers the function that ends the subscription. */
  subscribe<Type extends AgentBusEvent['type']>(type: Type, listener: Listener<EventOf<Type>>): () => void {
    return this.#listen(type, listener as Listener)
  }

  subscribeDirect(agentId: string, listener: Listener): () => void {
    return this.#listen(`to:${agentId}`, listener)
  }

  subscribeChannel(channelId: string, listener: Listener): () => void {
    return this.#listen(`channel:${channelId}`, listener)
  }

  getHistory(agentId: string, limit = DEFAULT_LIST_LENGTH): AgentBusEvent[] {
    return this.#store.getHistory(agentId, limit)
  }

  getRecent(limit = DEFAULT_LIST_LENGTH): AgentBusEvent[] {
    return this.#store.getRecent(limit)
  }

  /** From then on nobody hears anything, but a run that still ends is written down. */
  close(): void {
    this.#topics.removeAllListeners()
    this.#store.close()
  }

  #stamp(fromAgentId: string, content: AgentBusEventContent): AgentBusEvent {
    return { ...content, fromAgentId, id: randomUUID(), timestamp: this.#dependencies.now() }
  }

  #fanOut(event: AgentBusEvent): boolean {
    const hasListeners = this.#topics.emit(event.type, event)
    if ('toAgentId' in event && event.toAgentId) this.#topics.emit(`to:${event.toAgentId}`, event)
    if ('channelId' in event && event.channelId) this.#topics.emit(`channel:${event.channelId}`, event)
    return hasListeners
  }

  #listen(topic: string, listener: Listener): () => void {
    this.#topics.on(topic, listener)
    return () => void this.#topics.off(topic, listener)
  }
}
