/** How the pages and the coding CLIs reach the subscriptions. Both may write the names of arguments in two ways. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import { type ExternalContext, isExternalContext } from '../../engine/index.ts'
import type { AccountSubscriptions } from './account-subscriptions.ts'

type Arguments = Record<string, unknown>
type Dependencies = {
  accountSubscriptions: AccountSubscriptions
  /** Of the message from outside that is being answered. */
  getExternalContext: () => ExternalContext | null
}
export type SubscriptionTools = ReturnType<typeof createSubscriptionTools>

export function createSubscriptionTools({ accountSubscriptions: subscriptions, getExternalContext }: Dependencies) {
  return {
    subscriptionCreateTool(args: Arguments) {
      const agentName = readText(args, 'agentName', 'agent_name')
      const userIntent = readText(args, 'userIntent', 'user_intent')
      // A conversation named in the arguments comes before the message being answered. If neither
      // is there, null goes on, and the subscription is made for the main chat on the desktop.
      const externalContext = readExternalContext(args) ?? getExternalContext()
      // The mode goes on as it came; create answers an unknown one with an error that lists the
      // valid modes.
      return subscriptions.create({ agentName, userIntent, mode: args['mode'] }, externalContext)
    },

    subscriptionListTool(args: Arguments) {
      const { agentId } = args
      // An agentId is matched exactly and goes straight to the service, past the search by name.
      // Before the service has been set up, the list is empty.
      if (isText(agentId)) return subscriptions.service?.list(agentId) ?? []
      return subscriptions.list(readText(args, 'agentName', 'agent_name'))
    },

    /** The id alone does as well. */
    subscriptionCancelTool(args: unknown) {
      if (isText(args)) return subscriptions.cancel({ subscriptionId: args })
      // Anything that is neither text nor a record is treated as a choice without id and name, so
      // cancel gets two empty texts.
      const choice = isRecord(args) ? args : {}
      return subscriptions.cancel({
        subscriptionId: readText(choice, 'subscriptionId', 'subscription_id'),
        agentName: readText(choice, 'agentName', 'agent_name'),
      })
    },
  }
}

export function answerSubscriptionRequests(answer: AnswerRequest, tools: SubscriptionTools): void {
  answer('dori:subscriptions:list', (filter) => tools.subscriptionListTool(filter ?? {}))
  answer('dori:subscriptions:create', (subscription) => tools.subscriptionCreateTool(subscription ?? {}))
  // Pages learn only whether something was cancelled; the count and the error text stay behind.
  answer('dori:subscriptions:cancel', (choice) => tools.subscriptionCancelTool(choice).ok)
}

/** null when it names no conversation. */
function readExternalContext(args: Arguments): ExternalContext | null {
  // When it is '', the spread below adds no key at all, so the context has no empty
  // sourceMessageId.
  const sourceMessageId = readText(args, 'sourceMessageId', 'source_message_id')
  const context = {
    connector: args['connector'],
    accountId: readText(args, 'accountId', 'account_id'),
    threadKey: readText(args, 'threadKey', 'thread_key'),
    ...(sourceMessageId && { sourceMessageId }),
  }
  // Account and thread are needed together: with one of them missing the whole context is dropped,
  // not filled up from the message being answered.
  return context.accountId && context.threadKey && isExternalContext(context) ? context : null
}

/**
 * The first name whose value passes isText wins, so the camelCase spelling goes before the one
 * with underscores. '' means that none did.
 */
function readText(args: Arguments, ...names: string[]): string {
  return names.map((name) => args[name]).find((value): value is string => isText(value)) ?? ''
}
