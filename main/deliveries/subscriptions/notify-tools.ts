import { textOf } from '../../engine/tools/argument-values.ts'
import type { ToolExecutors } from '../../engine/tools/index.ts'
import type { AccountSubscriptions } from './account-subscriptions.ts'

/**
 * Lets the user ask the main chat for news of an agent. They go to where the request came from, which only its turn knows:
 * several may be answered at once.
 */
export function createNotifyTools(subscriptions: Pick<AccountSubscriptions, 'create' | 'list' | 'cancel'>) {
  return {
    async notify_me_when_agent_finishes(args, { externalContext }) {
      return subscriptions.create(args, externalContext)
    },

    async list_subscriptions(args) {
      return { ok: true, subscriptions: subscriptions.list(textOf(args['agentName'])) }
    },

    async cancel_subscription(args) {
      return subscriptions.cancel({
        subscriptionId: textOf(args['subscriptionId']),
        agentName: textOf(args['agentName']),
      })
    },
  } satisfies ToolExecutors
}
