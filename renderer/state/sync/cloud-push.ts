/** What the stores hand to the user's cloud after a change. What came from there is never handed back. */

export type ChatToPush = {
  /** "dm:" and an agent's id, or "channel:" and a channel's. */
  id: string
  kind: 'dm' | 'channel'
  title?: string
  agentId?: string
  metadata?: object
  createdAt?: number
  updatedAt?: number
  deletedAt?: number
}

export type MessageToPush = {
  id: string
  chatId: string
  senderKind: 'user' | 'agent'
  senderId: string
  content: string
  createdAt: number
}

export type CloudPush = { pushChat(chat: ChatToPush): void; pushMessage(message: MessageToPush): void }
