/** The messages of an open channel, changed in place. A list in which nothing matches comes back as it is. */
type Listed = { id: string; content: string }

/** How many are fetched when a channel opens. */
export const INITIAL_LIMIT = 50

export function applyEdited<Message extends Listed>(messages: Message[], edited: Listed): Message[] {
  const index = messages.findIndex(({ id }) => id === edited.id)
  return index === -1 ? messages : messages.with(index, { ...messages[index]!, content: edited.content })
}

export function applyDeleted<Message extends Listed>(messages: Message[], messageId: string): Message[] {
  const index = messages.findIndex(({ id }) => id === messageId)
  return index === -1 ? messages : messages.toSpliced(index, 1)
}
