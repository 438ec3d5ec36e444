import type { PromptPlace } from '../../../window-bridge/chat.ts'
import type { MainChatMessage } from '../main-chat-session.ts'

/** A prompt and what followed it. */
type Turn = { place: PromptPlace; messages: MainChatMessage[] }

/**
 * The conversation as its tab shows it. The engine keeps all that was ever said, but where the user has edited a prompt, sent
 * it again or gone back to an earlier version, the model is not told of the others. What came before the first prompt that has
 * a place always stays: no edit can have replaced it.
 */
export function shownMessages(messages: readonly MainChatMessage[]): readonly MainChatMessage[] {
  const withoutPlace: MainChatMessage[] = []
  const turns: Turn[] = []
  for (const message of messages) {
    if (message.place) turns.push({ place: message.place, messages: [] })
    const { messages: told } = turns.at(-1) ?? { messages: withoutPlace }
    told.push(message)
  }
  const shown: Turn[] = []
  for (let turn = turns.pop(); turn; turn = takeTurnBefore(turn, turns)) shown.push(turn)
  return [...withoutPlace, ...shown.reverse().flatMap((turn) => turn.messages)]
}

function takeTurnBefore({ place }: Turn, earlier: Turn[]): Turn | undefined {
  if (place.after === null) return undefined
  const at = earlier.findLastIndex((turn) => turn.place.id === place.after)
  if (at >= 0) return earlier.splice(at)[0]
  // The prompt before may never have come here. Then the latest one before all versions of this one stands for it.
  const firstVersion = earlier.findIndex((turn) => isVersionOf(turn.place, place))
  if (firstVersion >= 0) earlier.splice(firstVersion)
  return earlier.pop()
}

export function isVersionOf(one: PromptPlace, other: PromptPlace): boolean {
  const [id, otherId] = [one, other].map((place) => place.id.replace(/\/\d+$/, ''))
  return id === otherId
}
