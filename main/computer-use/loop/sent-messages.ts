import type { CuaMessage, CuaMessagePart } from './cua-session.ts'

/** Some services refuse two messages of the user in a row, and a run has such: a warning, and then the screen. */
export function joinUserMessages(messages: CuaMessage[]): CuaMessage[] {
  const joined: CuaMessage[] = []
  for (const message of messages) {
    const last = joined.at(-1)
    if (message.role === 'user' && last?.role === 'user') {
      joined[joined.length - 1] = { role: 'user', content: [...partsOf(last.content), ...partsOf(message.content)] }
    } else {
      joined.push(message)
    }
  }
  return joined
}

function partsOf(content: string | CuaMessagePart[]): CuaMessagePart[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content
}
