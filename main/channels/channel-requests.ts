/**
 * The pages' requests about channels. They act for the user, and see only the channels of the organisation that is shown;
 * without one, all of them. Every window hears of what has changed.
 */
import {
  type Channel,
  type ChannelDeletion,
  type ChannelMessage,
  DEFAULT_ORG_ID,
  type DeliberationSession,
  USER_MEMBER_ID,
} from '../../window-bridge/channels.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import { type ChannelStore, ProtectedChannelError } from './channel-store.ts'
import type { DeliberationStore } from './deliberation-store.ts'

/**
 * The author of each message and reaction made here. A page may send author fields of its own, but
 * they are not used.
 */
const BY_USER = { authorKind: 'user', authorId: USER_MEMBER_ID } as const

type Dependencies = {
  channelStore: ChannelStore
  deliberationStore: DeliberationStore
  /** Wakes the agents that a message is meant for. */
  channelDispatch: { dispatchChannelMessage(message: ChannelMessage): void }
  /**
   * Each returns the session as it stands after the step, and that is what the page gets as its
   * answer.
   */
  channelDeliberationEngine: {
    pauseSession(sessionId: string, reason: string): DeliberationSession
    resumeSession(sessionId: string, reason: string): DeliberationSession
    closeSession(sessionId: string): DeliberationSession
  }
  /**
   * Undefined for an agent that is not known.
   */
  getAgentConfig: (agentId: string) => { orgId?: string } | undefined
  /** The organisation that the pages show. */
  getActiveOrgIdHint: () => string | null
  broadcastToWindows: PushToPages
  logMain: (message: string) => void
}

/**
 * Registers one handler for each request name. A handler runs inside a guard, asks the view
 * whether its subject is shown, changes the store and only then tells the windows. As the push
 * comes last, a change that failed is not announced. A new request about a channel or message
 * needs the same question to the view, since most calls of the store get only an id and no
 * organisation.
 */
export function answerChannelRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { channelStore, broadcastToWindows, getAgentConfig, getActiveOrgIdHint } = dependencies
  const { read, write } = createGuards('[channel-store]', dependencies.logMain)
  const view = createOrganisationView(dependencies)

  // ---- channels and their members
  answer('tarvio:channels-create', (input) =>
    write('createChannel', () => channelStore.createChannel({ ...input, orgId: getActiveOrgIdHint() ?? input.orgId })),
  )
  // The store does the filtering here: it gets the organisation that is shown, or null for all.
  answer('tarvio:channels-list', () => read('listChannels', [], () => channelStore.listChannels(getActiveOrgIdHint())))
  answer('tarvio:channels-list-for-agent', (agentId) =>
    read('listChannelsForAgent', [], () => {
      // An agent works in one organisation. If another is shown, the list is empty even though the
      // agent has channels: Ada of 'garden' has none while 'default-org' is shown.
      const orgId = getAgentConfig(agentId)?.orgId ?? DEFAULT_ORG_ID
      return view.shows({ orgId }) ? channelStore.listChannelsForAgent(agentId, orgId) : []
    }),
  )
  answer('tarvio:channels-get', (channelId) =>
    read('getChannel', null, () => {
      // A hidden channel and a missing one both give null, so the page cannot tell them apart.
      const channel = channelStore.getChannel(channelId)
      return channel && view.shows(channel) ? channel : null
    }),
  )
  answer('tarvio:channels-update', (channelId, patch) =>
    write('updateChannel', () => {
      if (!view.showsChannel(channelId)) return null
      return channelStore.updateChannel(channelId, patch)
    }),
  )
  // The page gets a description of the failure instead of an error. `write` logs the failure and
  // throws it on, and the catch around it turns it into an answer. A hidden channel is answered
  // without a throw and so leaves no line in the log.
  answer('tarvio:channels-delete', (channelId, options): ChannelDeletion => {
    try {
      return write('deleteChannel', () => {
        if (!view.showsChannel(channelId)) return { ok: false, reason: 'error', detail: 'channel not found' }
        // Only a literal true forces; other values that merely count as true do not override the
        // protection.
        channelStore.deleteChannel(channelId, { force: options?.force === true })
        return { ok: true }
      })
    } catch (error) {
      // Tells a protected channel, which `force` can still delete, from failures where asking
      // again with it would not help.
      const isProtected = error instanceof ProtectedChannelError
      return { ok: false, reason: isProtected ? 'protected' : 'error', detail: errorMessage(error) }
    }
  })
  answer('tarvio:channels-add-member', (channelId, agentId, addedBy) =>
    write('addChannelMember', () => {
      if (!view.showsChannel(channelId)) return null
      // Null for an unknown agent or one without an organisation; the default is not filled in
      // here, the store gets to see the difference.
      const agentOrgId = getAgentConfig(agentId)?.orgId ?? null
      const member = channelStore.addChannelMember(channelId, agentId, addedBy, agentOrgId)
      broadcastToWindows('channel:member-added', member)
      return member
    }),
  )
  answer('tarvio:channels-remove-member', (channelId, agentId) =>
    read('removeChannelMember', undefined, () => {
      // Removal runs under `read`, so a failure shows only in the log and in the missing push; the
      // page gets undefined either way.
      if (!view.showsChannel(channelId)) return
      channelStore.removeChannelMember(channelId, agentId)
      broadcastToWindows('channel:member-removed', { channelId, agentId })
    }),
  )
  answer('tarvio:channels-list-members', (channelId) =>
    read('listChannelMembers', [], () =>
      view.showsChannel(channelId) ? channelStore.listChannelMembers(channelId) : [],
    ),
  )

  // ---- messages
  answer('tarvio:channels-post-message', ({ channelId, body, parentMessageId }) => {
    // Only storing is guarded. If it throws, the request ends here, and no agent is woken for a
    // message that does not exist.
    const message = write('postMessage', () => {
      if (!view.showsChannel(channelId)) throw new Error('channel not found')
      // One comparison covers three cases: a parent that does not exist, one that is hidden and
      // one from another channel. The first two give undefined, which never equals the channel id.
      if (parentMessageId && view.findMessage(parentMessageId)?.channelId !== channelId) {
        throw new Error('thread parent not found')
      }
      // An empty parent id is stored as null, as a message outside any thread. The author is
      // spread in last.
      return channelStore.postMessage({ channelId, body, parentMessageId: parentMessageId || null, ...BY_USER })
    })
    // The message is already stored, so a failure from here on must not reach the page: it would
    // take the message for lost and might send it again.
    try {
      dependencies.channelDispatch.dispatchChannelMessage(message)
    } catch (error) {
      dependencies.logMain(`[channel-dispatcher] dispatch failed: ${errorMessage(error)}`)
    }
    broadcastToWindows('channel:message-posted', message)
    return message
  })
  answer('tarvio:channels-list-messages', (channelId, selection) =>
    read('listMessages', [], () =>
      view.showsChannel(channelId) ? channelStore.listMessages(channelId, selection ?? {}) : [],
    ),
  )
  // The request brings only a message id, so the view finds the channel by way of the parent.
  answer('tarvio:channels-list-thread', (parentMessageId) =>
    read('listThreadReplies', [], () =>
      view.findMessage(parentMessageId) ? channelStore.listThreadReplies(parentMessageId) : [],
    ),
  )
  answer('tarvio:channels-edit-message', (messageId, body) =>
    write('editMessage', () => {
      // For a missing or hidden message the kind is undefined, which differs from 'user' as well,
      // so one line refuses those and the messages of agents.
      if (view.findMessage(messageId)?.authorKind !== 'user') return null
      const message = channelStore.editMessage(messageId, body)
      broadcastToWindows('channel:message-edited', message)
      return message
    }),
  )
  answer('tarvio:channels-delete-message', (messageId) =>
    read('deleteMessage', undefined, () => {
      // Fetched before the deletion, because the push needs the channel id, and afterwards the
      // message can no longer be asked for it.
      const message = view.findMessage(messageId)
      if (message?.authorKind !== 'user') return
      channelStore.deleteMessage(messageId)
      broadcastToWindows('channel:message-deleted', { channelId: message.channelId, messageId })
    }),
  )
  answer('tarvio:channels-list-last-message-timestamps', () =>
    read('listChannelLastMessageTimestamps', [], () => {
      // The store returns the times of channels regardless of organisation; the set of visible ids
      // sorts out the rest.
      const shown = new Set(channelStore.listChannels(getActiveOrgIdHint()).map(({ id }) => id))
      return channelStore.listChannelLastMessageTimestamps().filter(({ channelId }) => shown.has(channelId))
    }),
  )

  // ---- reactions
  answer('tarvio:channels-add-reaction', ({ messageId, emoji }) =>
    write('addReaction', () => {
      // Throws where editing answers null: the page expects a reaction, and the rejection tells it
      // that there is none.
      if (!view.findMessage(messageId)) throw new Error('message not found')
      const reaction = channelStore.addReaction({ messageId, emoji, ...BY_USER })
      broadcastToWindows('channel:reaction-added', reaction)
      return reaction
    }),
  )
  // The author that the page names is ignored. Only the user's own reaction can be removed, and
  // the push names the user too.
  answer('tarvio:channels-remove-reaction', (messageId, _authorId, emoji) =>
    read('removeReaction', undefined, () => {
      const message = view.findMessage(messageId)
      if (!message) return
      channelStore.removeReaction(messageId, USER_MEMBER_ID, emoji)
      const { channelId } = message
      broadcastToWindows('channel:reaction-removed', { channelId, messageId, authorId: USER_MEMBER_ID, emoji })
    }),
  )
  answer('tarvio:channels-list-reactions', (messageId) =>
    read('listReactions', [], () => (view.findMessage(messageId) ? channelStore.listReactions(messageId) : [])),
  )
  answer('tarvio:channels-list-channel-reactions', (channelId) =>
    read('listChannelReactions', [], () =>
      view.showsChannel(channelId) ? channelStore.listChannelReactions(channelId) : [],
    ),
  )

  answerDeliberationRequests(answer, dependencies)
}

/**
 * Kept apart from the channels because of its log tags: pausing, resuming and closing are logged
 * as '[channel-deliberation]', a failed listing as '[channel-store]'.
 */
function answerDeliberationRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { deliberationStore, channelDeliberationEngine: engine, logMain } = dependencies
  const view = createOrganisationView(dependencies)
  const { read } = createGuards('[channel-store]', logMain)
  const { write } = createGuards('[channel-deliberation]', logMain)

  answer('tarvio:channels-list-deliberations', (channelId, selection) =>
    read('listDeliberationSessions', [], () =>
      view.showsChannel(channelId) ? deliberationStore.listDeliberationSessions(channelId, selection ?? {}) : [],
    ),
  )
  // Finds the channel through the session. An unknown session is not shown either, even when no
  // organisation is set, so the engine does not get an id that the store does not know.
  const isShown = (sessionId: string) => {
    const session = deliberationStore.getDeliberationSession(sessionId)
    return session !== null && view.showsChannel(session.channelId)
  }
  // A hidden session gives null without a log line; a failure in the engine is logged and thrown
  // on to the page.
  answer('tarvio:channels-pause-deliberation', (id) =>
    write('pause', () => (isShown(id) ? engine.pauseSession(id, 'paused by user') : null)),
  )
  answer('tarvio:channels-resume-deliberation', (id) =>
    write('resume', () => (isShown(id) ? engine.resumeSession(id, 'resumed by user') : null)),
  )
  answer('tarvio:channels-close-deliberation', (id) =>
    write('close', () => (isShown(id) ? engine.closeSession(id) : null)),
  )
}

/** Decides at every call what the pages may see: the organisation that they show can change at any time. */
function createOrganisationView({ channelStore, getActiveOrgIdHint }: Dependencies) {
  function shows({ orgId }: Pick<Channel, 'orgId'>): boolean {
    const shown = getActiveOrgIdHint()
    // A channel without an organisation counts as part of the default one: with null stored and
    // 'default-org' shown, this is true, with 'garden' shown, false.
    return !shown || (orgId ?? DEFAULT_ORG_ID) === shown
  }
  /** Without an organisation also true for a channel that does not exist. */
  function showsChannel(channelId: string): boolean {
    // Saves the lookup when nothing is filtered; what then happens with an unknown id is up to the
    // store.
    if (!getActiveOrgIdHint()) return true
    const channel = channelStore.getChannel(channelId)
    return channel !== null && shows(channel)
  }
  function findMessage(messageId: string): ChannelMessage | null {
    // Unlike `showsChannel`, this gives null for something that does not exist even without an
    // organisation, so callers can use it to test for existence.
    const message = channelStore.getMessage(messageId)
    return message && showsChannel(message.channelId) ? message : null
  }
  return { shows, showsChannel, findMessage }
}

/** Both log a failure. After `read` the page goes on without an answer, after `write` it learns that nothing was done. */
function createGuards(tag: string, log: (message: string) => void) {
  // Throws the same error on, not a new one, so a caller can still ask for its class, as the
  // deletion does. It covers only what `run` does before it returns: the rejection of a promise
  // would pass by unlogged.
  function write<Value>(operation: string, run: () => Value): Value {
    try {
      return run()
    } catch (error) {
      log(`${tag} ${operation} failed: ${errorMessage(error)}`)
      throw error
    }
  }
  function read<Value>(operation: string, otherwise: Value, run: () => Value): Value {
    try {
      // Goes through `write` for the log line, which is why the catch below adds none. `otherwise`
      // should be what the page takes for nothing: an empty list, null or undefined.
      return write(operation, run)
    } catch {
      return otherwise
    }
  }
  return { read, write }
}
