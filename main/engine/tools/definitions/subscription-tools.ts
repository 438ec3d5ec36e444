import type { ToolDefinition } from './tool-definition.ts'

export const SUBSCRIPTION_TOOLS = {
  notify_me_when_agent_finishes: {
    description:
      'MUST USE THIS whenever the user wants to be told when a specific agent finishes, delivers or has news: "notify me when … is done", "tell me every time … finishes", "ping me when … delivers", "subscribe me to …". NEVER use `set_reminder`, `send_notification`, a scheduled job or a polling loop for that. The user is told on the channel from which they ask (Telegram, WhatsApp, Slack or the desktop chat): each time the agent completes, the main chat reviews the result and sends a tailored summary to that thread. The schedule of the agent stays as it is.',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent, in any case; a part of it is enough.' },
      userIntent: { type: 'string', description: "What the user cares about, in the user's own words when possible." },
      mode: {
        type: 'string',
        description:
          '`once`: the next completion only; the default, for "next time" and the like. `always`: every completion, for "every time", "always" or "each run". `when_important`: a reviewer filters out the noise, for "only if interesting", "if material" or "when worth flagging".',
        enum: ['once', 'always', 'when_important'],
      },
    },
    required: ['agentName', 'userIntent', 'mode'],
  },
  list_subscriptions: {
    description:
      'Lists the active notification subscriptions. You MUST use it when the user asks which pings are active, or complains that you "never woke up", "never pinged", "did not notify" or "forgot to wake me".',
    parameters: {
      agentName: { type: 'string', description: 'Name of the agent.' },
    },
  },
  cancel_subscription: {
    description: "Cancels a notification subscription by its id, or all those of an agent by the agent's name.",
    parameters: {
      subscriptionId: { type: 'string', description: 'Id of the subscription.' },
      agentName: { type: 'string', description: 'Name of the agent.' },
    },
  },
} satisfies Record<string, ToolDefinition>
