/** Changes to the messages of an open channel. A list in which nothing changes comes back as it is. */
import type { ChannelMessage } from '../../window-bridge/channels.ts'

/** How many are fetched when a channel opens. */
export const INITIAL_LIMIT = 50

/** By their time; the same message may be told of twice. */
export function applyPosted(messages: ChannelMessage[], message: ChannelMessage): ChannelMessage[] {
  if (messages.some(({ id }) => id === message.id)) return messages
  const before = messages.findLastIndex(({ createdAt }) => createdAt <= message.createdAt)
  return messages.toSpliced(before + 1, 0, message)
}

export function applyEdited(messages: ChannelMessage[], edited: ChannelMessage): ChannelMessage[] {
  const index = messages.findIndex(({ id }) => id === edited.id)
  return index === -1 ? messages : messages.with(index, { ...messages[index]!, body: edited.body })
}

export function applyDeleted(messages: ChannelMessage[], messageId: string): ChannelMessage[] {
  const index = messages.findIndex(({ id }) => id === messageId)
  return index === -1 ? messages : messages.toSpliced(index, 1)
}
