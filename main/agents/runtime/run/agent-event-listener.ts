/** What an agent hears of the others, as long as it is loaded. While it is stopped, it hears nothing. */
import type { AgentBusEvent } from '../../../../window-bridge/agent-events.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentEventBus, ChannelObserver, MembershipChange, ObservingAgent } from '../../../channels/index.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { appendInboxMessage, makeInboxMessage } from '../tasks/inbox.ts'
import type { RuntimeAgent } from './agent-runtime.ts'

type Dependencies = {
  agent: RuntimeAgent
  eventBus: Pick<AgentEventBus, 'subscribe' | 'subscribeDirect' | 'subscribeChannel'>
  createChannelObserver: (agent: ObservingAgent) => ChannelObserver
  now: () => number
  log: (message: string) => void
}

/**
 * Listens from its construction on. Only `close` takes its handlers off the bus and stops the
 * channel observer.
 */
export class AgentEventListener {
  readonly #dependencies: Dependencies
  readonly #channelObserver: ChannelObserver
  readonly #unsubscribe: (() => void)[]

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    const { agent, eventBus, createChannelObserver, log } = dependencies
    const { config, hooks } = agent
    // The status is looked at for each event, so an agent that is started again hears without
    // subscribing anew. What came while it was stopped is dropped, not kept for later. An error in
    // a handler is logged and does not reach the bus.
    const listen = (handlerName: string, handle: (event: AgentBusEvent) => void) => (event: AgentBusEvent) => {
      if (config.status === 'stopped') return
      try {
        handle(event)
      } catch (error) {
        log(`[agent-event-bus] ${handlerName} failed: ${errorMessage(error)}`)
      }
    }
    // Both direct subscriptions use the same agent id, so each handler checks the event's type
    // first and ignores what is meant for the other.
    this.#unsubscribe = [
      eventBus.subscribeDirect(
        config.id,
        listen('onBusDirectMessage', (event) => this.#onBusDirectMessage(event)),
      ),
      eventBus.subscribeDirect(
        config.id,
        listen('onBusChannelMention', (event) => this.#onBusChannelMention(event)),
      ),
      eventBus.subscribe(
        'department.broadcast',
        listen('onBusBroadcast', (event) => this.#onBusBroadcast(event)),
      ),
    ]
    this.#channelObserver = createChannelObserver({
      config,
      wakeAgent: (agentId, text, wake) => hooks.wakeAgent(agentId, text, wake),
      agentRunningLookup: () => [],
      eventBus: {
        // The observer's handlers go through `listen` as well, so the rules for a stopped agent
        // and for errors hold for channels too.
        subscribeChannel: (channelId, hear) => eventBus.subscribeChannel(channelId, listen('channel observer', hear)),
      },
      log,
    })
    this.#channelObserver.start()
  }

  onChannelMembershipChanged(channelId: string, change: MembershipChange): void {
    this.#channelObserver.onMembershipChanged(channelId, change)
  }

  close(): void {
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
    this.#channelObserver.stop()
  }

  #onBusChannelMention(event: AgentBusEvent) {
    const { config, hooks } = this.#dependencies.agent
    if (event.type !== 'channel.message' || event.toAgentId !== config.id) return
    // An agent that mentions itself must not wake itself, or it could go on without end.
    if (event.authorKind === 'agent' && event.fromAgentId === config.id) return
    const { channelId, messageId, parentMessageId, channelName, authorKind, authorDisplayName, content } = event
    // A mention in a thread differs in two places: the first line says 'thread', and the parent's
    // id is added at the end.
    const text = [
      `[#${channelName}] ${authorDisplayName} mentioned you in a ${parentMessageId ? 'thread' : 'channel'} message:`,
      authorKind === 'agent' ? quoted('message', content) : content, // an agent may repeat a page or a mail
      '',
      ...this.#channelObserver.describeHistory(event),
      `channelId: ${channelId}`,
      `messageId: ${messageId}`,
      ...(parentMessageId ? [`parentMessageId: ${parentMessageId}`] : []),
    ].join('\n')
    const channelContext = { channelId, messageId, parentMessageId, channelName }
    // Empty for an author who is not an agent, and then `mentionedBy` is left out of the options
    // altogether.
    const mentionedBy = authorKind === 'agent' ? event.fromAgentId : ''
    hooks.wakeAgent(config.id, text, { source: 'channel_mention', channelContext, ...(mentionedBy && { mentionedBy }) })
  }

  #onBusDirectMessage(event: AgentBusEvent) {
    const { id } = this.#dependencies.agent.config
    // The sender is compared as well, so a message from the agent to itself is neither stored nor
    // answered with a run.
    if (event.type !== 'direct.message' || event.toAgentId !== id || event.fromAgentId === id) return
    this.#receive(event.fromAgentId, event.content, `Direct message from ${event.fromAgentId}`)
  }

  /** The agent may have moved to another department since it began to listen. */
  #onBusBroadcast(event: AgentBusEvent) {
    const { id, departmentId } = this.#dependencies.agent.config
    if (event.type !== 'department.broadcast' || event.fromAgentId === id) return
    // The subscription is for broadcasts as such, not for one department, so those of the others
    // are sorted out here.
    if (event.departmentId !== departmentId) return
    this.#receive(event.fromAgentId, `[broadcast] ${event.content}`, 'Department broadcast')
  }

  /**
   * Shared by direct messages and broadcasts. The content goes to the inbox, while the wake text
   * only says what has come.
   */
  #receive(from: string, content: string, wakeText: string) {
    const { agent, now } = this.#dependencies
    const { id } = agent.config
    const message = makeInboxMessage({ from, fromName: from, to: id, type: 'message', content }, now())
    // Stored before the agent is woken, so that the message is there when the run begins. If
    // storing throws, the agent is not woken, and `listen` logs the error.
    appendInboxMessage(agent.agentDir, message)
    // What is kept from somebody who writes from Slack is kept from those whom the agent then asks.
    const externalContext = agent.hooks.getExternalContextOf(from)
    // Without an external context the spread adds nothing, and `wakeAgent` gets two arguments.
    agent.hooks.wakeAgent(id, wakeText, ...(externalContext ? [{ externalContext }] : []))
  }
}
