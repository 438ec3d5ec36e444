/**
 * Some services want to see what they gave with their answers again, and refuse the conversation without it, also where
 * another model has answered. Other services refuse these fields.
 */
type Answer = { role: string; tool_calls?: object[] }

/** Google's own word for a call that has no signature. */
const NO_SIGNATURE = { google: { thought_signature: 'skip_thought_signature_validator' } }
/** Gemini, from its third generation on, signs the first call of each round. */
const SIGNS_CALLS = /^(?:models\/)?gemini-(?![12]\b)/i
/** DeepSeek keeps its thoughts in a field of their own, which may be empty. */
const WANTS_THOUGHTS = /^deepseek-(?:chat|reasoner|v\d)/i

export function withWantedFields<Message extends Answer>(message: Message, model: string): Message {
  if (message.role !== 'assistant') return message
  const tool_calls = message.tool_calls?.map((call: { extra_content?: object }, index) => {
    const { extra_content: given, ...plain } = call
    const signature = SIGNS_CALLS.test(model) && (given ?? (index === 0 && NO_SIGNATURE))
    return signature ? { ...plain, extra_content: signature } : plain
  })
  return {
    ...(WANTS_THOUGHTS.test(model) && { reasoning_content: '' }),
    ...message,
    ...(tool_calls && { tool_calls }),
  }
}
