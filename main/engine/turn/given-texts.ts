import type { MainChatMessage } from '../main-chat-session.ts'

/** Not what the model has said itself. */
export function textsGivenIn(messages: readonly MainChatMessage[]): string[] {
  return messages.flatMap(({ role, content, documentAttachments = [] }) =>
    role === 'assistant' ? [] : [content ?? '', ...documentAttachments.map(({ extractedText }) => extractedText ?? '')],
  )
}
