/**
 * Every request holds the whole conversation, so once a model refuses it for its length or for a picture it would refuse it
 * for ever. From then on that model gets the latest part, half as much after each refusal, or none of the earlier pictures.
 * The user's MCP servers may have more to say of their tools than a model takes; it then goes without those.
 */
import { withoutThoughts } from '../../model-text/without-thoughts.ts'
import type { BuiltinTool } from '../builtin-tool.ts'
import { EXTERNAL_TAB } from '../external-context.ts'
import type { MainChatMessage, MainChatSession } from '../main-chat-session.ts'
import { shownMessages } from './shown-messages.ts'

const LEFT_OUT = JSON.stringify({ note: 'The result was left out to make room.' })
/** Or a model that is asked how it all began answers with what it sees first. */
const EARLIER_LEFT_OUT = '[What was said before this was left out to make room. `memory_read` finds it.]'

/** On a phone there is one conversation for years, and each new message would pay for all of it again. */
const MAX_OUTSIDE_CHARACTERS = 200_000
/** What a picture costs, in characters. */
const PICTURE_COST = 5_000

type Room = { model: string; characters: number; hasPictures: boolean; hasServerTools: boolean }

export class ConversationRoom {
  readonly #rooms = new WeakMap<MainChatSession, Room>()
  /** Answers without their thoughts, worked out once. */
  readonly #answers = new WeakMap<MainChatMessage, MainChatMessage>()

  /** What the model gets of the conversation. */
  latestOf(session: MainChatSession, model: string): readonly MainChatMessage[] {
    const all = this.#withoutEarlierThoughts(shownMessages(session.messages))
    const shown = session.tabId.startsWith(EXTERNAL_TAB) ? recentPart(all) : all
    const { characters, hasPictures } = this.#roomOf(session, model)
    const seen = hasPictures ? shown : withoutEarlierPictures(shown)
    return characters < Infinity ? keepLatest(seen, characters) : seen
  }

  toolsOf(session: MainChatSession, model: string, tools: readonly BuiltinTool[]): readonly BuiltinTool[] {
    return this.#roomOf(session, model).hasServerTools ? tools : tools.filter(({ mcpOwner }) => !mcpOwner)
  }

  /** False where the conversation takes more room than they do. */
  leaveOutServerTools(session: MainChatSession, model: string, tools: readonly BuiltinTool[]): boolean {
    const ofServers = this.toolsOf(session, model, tools).filter(({ mcpOwner }) => mcpOwner)
    const size = ofServers.length && JSON.stringify(ofServers).length
    if (size <= sizeOf(this.latestOf(session, model))) return false
    this.#rooms.set(session, { ...this.#roomOf(session, model), hasServerTools: false })
    return true
  }

  /** False when nothing more can be left out. */
  shrink(session: MainChatSession, model: string): boolean {
    const refused = sizeOf(this.latestOf(session, model))
    this.#rooms.set(session, { ...this.#roomOf(session, model), characters: refused / 2 })
    return sizeOf(this.latestOf(session, model)) < refused
  }

  /** False when there are none but those of the latest prompt. */
  leaveOutPictures(session: MainChatSession, model: string): boolean {
    const refused = this.latestOf(session, model)
    if (sizeOf(withoutEarlierPictures(refused)) === sizeOf(refused)) return false
    this.#rooms.set(session, { ...this.#roomOf(session, model), hasPictures: false })
    return true
  }

  /** They were of use until the answer stood. Reasoning models think at length, and the user would pay for it with each prompt. */
  #withoutEarlierThoughts(messages: readonly MainChatMessage[]): MainChatMessage[] {
    const prompt = messages.findLastIndex(({ role }) => role === 'user')
    return messages.map((message, index) => {
      if (index > prompt || message.role !== 'assistant' || !message.content) return message
      const answer = this.#answers.get(message) ?? { ...message, content: withoutThoughts(message.content).trim() }
      this.#answers.set(message, answer)
      return answer
    })
  }

  #roomOf(session: MainChatSession, model: string): Room {
    const room = this.#rooms.get(session)
    return room?.model === model ? room : { model, characters: Infinity, hasPictures: true, hasServerTools: true }
  }
}

function withoutEarlierPictures(messages: readonly MainChatMessage[]): MainChatMessage[] {
  const prompt = messages.findLastIndex(({ role }) => role === 'user')
  return messages.map((message, index) => {
    const { imageAttachments, ...words } = message
    return imageAttachments && index !== prompt ? words : message
  })
}

/** It begins anew only once it has doubled: services charge little for what they have just read, as long as that begins alike. */
function recentPart(messages: readonly MainChatMessage[]): readonly MainChatMessage[] {
  const costOf = (message: MainChatMessage) =>
    textSize(message) + PICTURE_COST * (message.imageAttachments?.length ?? 0)
  let start = 0
  let cost = 0
  for (const [index, message] of messages.entries()) {
    const isFull = message.role === 'user' && cost > MAX_OUTSIDE_CHARACTERS
    while (isFull && start < index && (cost > MAX_OUTSIDE_CHARACTERS / 2 || messages[start]!.role !== 'user')) {
      cost -= costOf(messages[start++]!)
    }
    cost += costOf(message)
  }
  return start > 0 ? tellOfEarlier(messages.slice(start)) : messages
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
  const seen = kept.slice(kept.findIndex(({ role }) => role === 'user'))
  return seen.length === messages.length ? seen : tellOfEarlier(seen)
}

function tellOfEarlier(seen: readonly MainChatMessage[]): MainChatMessage[] {
  const first = seen[0]!
  return seen.with(0, { ...first, content: [EARLIER_LEFT_OUT, first.content].filter(Boolean).join('\n\n') })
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
