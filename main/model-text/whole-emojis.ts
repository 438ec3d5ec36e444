import type { ChatCompletionMessageParam } from 'openai/resources/chat/completions'

/** Pages, programs and models cut their texts anywhere, and strict services refuse a conversation that holds half an emoji. */
export function withWholeEmojis(message: ChatCompletionMessageParam): ChatCompletionMessageParam {
  const { content } = message
  if (typeof content === 'string') return { ...message, content: content.toWellFormed() }
  const parts = content?.map((part) => (part.type === 'text' ? { ...part, text: part.text.toWellFormed() } : part))
  return { ...message, ...(parts && { content: parts }) } as ChatCompletionMessageParam
}
