/**
 * Every request holds the whole conversation, so once a model refuses it for its length it would refuse it for ever. From
 * then on that model gets the latest part, half as much after each refusal.
 */
import type { MainChatMessage, MainChatSession } from '../main-chat-session.ts'
import { shownMessages } from './shown-messages.ts'

const LEFT_OUT = JSON.stringify({ note: 'The result was left out to make room.' })

export class ConversationRoom {
  readonly #rooms = new WeakMap<MainChatSession, { model: string; characters: number }>()

  /** What the model gets of the conversation. */
  latestOf(session: MainChatSession, model: string): readonly MainChatMessage[] {
    const room = this.#rooms.get(session)
    const shown = shownMessages(session.messages)
    return room?.model === model ? keepLatest(shown, room.characters) : shown
  }

  /** False when nothing more can be left out. */
  shrink(session: MainChatSession, model: string): boolean {
    const refused = sizeOf(this.latestOf(session, model))
    this.#rooms.set(session, { model, characters: refused / 2 })
    return sizeOf(this.latestOf(session, model)) < refused
  }
}

/**
 * The latest prompt stays as it is. So do the calls behind it, or the model would make them again; their earlier results are
 * left out. Pictures go before the words beside them.
 */
function keepLatest(messages: readonly MainChatMessage[], characters: number): MainChatMessage[] {
  const prompt = messages.findLastIndex(({ role }) => role === 'user')
  const kept: MainChatMessage[] = []
  let room = characters
  for (const [index, message] of [...messages.entries()].reverse()) {
    const { imageAttachments, ...words } = message
    room -= textSize(message)
    if (room < 0 && index < prompt) break
    if (index === prompt) {
      kept.push(message)
    } else if (pictureSize(message) <= room) {
      room -= pictureSize(message)
      kept.push(message)
    } else {
      kept.push(room < 0 && message.role === 'tool' ? { ...words, content: LEFT_OUT } : words)
    }
  }
  kept.reverse()
  return kept.slice(kept.findIndex(({ role }) => role === 'user'))
}

function sizeOf(messages: readonly MainChatMessage[]): number {
  return messages.reduce((sum, message) => sum + textSize(message) + pictureSize(message), 0)
}

function textSize({ content, tool_calls = [], documentAttachments = [] }: MainChatMessage): number {
  const texts = [
    content,
    ...tool_calls.map((call) => call.function.arguments),
    ...documentAttachments.map(({ extractedText }) => extractedText),
  ]
  return texts.reduce((sum, text) => sum + (text?.length ?? 0), 0)
}

function pictureSize({ imageAttachments = [] }: MainChatMessage): number {
  return imageAttachments.reduce((sum, { dataUrl }) => sum + (dataUrl?.length ?? 0), 0)
}
