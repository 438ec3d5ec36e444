/*
 * Describes to the model the four tools by which an agent reaches the user outside its answers. It
 * is data alone: createUserMessageTools returns the executors under the same keys.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Some limits appear only in what the executors answer. The first two tools are refused during
 * review requests, message_main passes on no more than 500 characters, and react_to_message is
 * refused unless the run replies to the user's chat. Urgency may be left out, and request_help
 * then takes medium, as its description promises.
 */
export const USER_MESSAGE_TOOL_DEFINITIONS = {
  notify_user: {
    description: 'Send a desktop notification to the user.',
    parameters: {
      title: { type: 'string', description: 'Notification title' },
      body: { type: 'string', description: 'Notification body text' },
    },
    required: ['title', 'body'],
  },
  message_main: {
    description:
      'Send a message to the user that requires their attention or response. Use ONLY for things the user needs to see/answer (questions, blockers, important alerts). For routine task results, use publish_delivery instead.',
    parameters: { message: { type: 'string', description: "The message to show in the user's inbox" } },
    required: ['message'],
  },
  request_help: {
    description:
      'Ask the user for help when you are stuck, when a human decision is needed, or for something outside your capabilities.',
    parameters: {
      message: { type: 'string', description: 'What help you need' },
      urgency: { type: 'string', enum: ['low', 'medium', 'high'], description: 'How urgent it is (default medium)' },
    },
    required: ['message'],
  },
  react_to_message: {
    description:
      "Place an emoji reaction on the user's latest chat message. ALWAYS use it, with no text reply, when the user asks for a reaction or the message only needs acknowledgement: thanks, ok, a greeting, a yes/no confirmation. Never both react and reply: the emoji IS the response.",
    parameters: {
      emoji: { type: 'string', description: 'One emoji character, such as 👍 ❤️ 🎉 🙏 👀 🔥 😂 😮 😢' },
    },
    required: ['emoji'],
  },
} satisfies AgentToolDefinitions
