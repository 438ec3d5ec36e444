/** The chat between the user and one agent, as the agent's transcript tells it. */
import type { AgentTranscriptLine } from '../../window-bridge/agent-data.ts'
import { splitAttachmentMarkers } from '../../window-bridge/attachment-markers.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'

/** What a message answers. */
export type Quote = { senderName: string; preview: string }
/** `{type: 'text', text}`, a tool's call, and whatever else a transcript may hold. */
export type MessageBlock = Record<string, unknown>

export type ChatPageMessage = {
  id: string
  senderId: string
  senderName: string
  isUser: boolean
  content: string
  timestamp: number
  replyTo?: Quote
  blocks?: MessageBlock[]
  /** What the agent said on the way to its answer. */
  narrationContent?: string
}

/** Runs that nobody in the chat has asked for. */
const BACKGROUND_SOURCES = ['cron', 'catch_up', 'heartbeat']
const REPLY_PREFIX_REGEX = /^> Replying to ([^:\n]+): ([^\n]*)\n\n([\s\S]+)$/

export function transcriptToMessages(lines: AgentTranscriptLine[]): ChatPageMessage[] {
  const messages: ChatPageMessage[] = []
  for (const [index, line] of lines.entries()) {
    const message = toMessage(line, index)
    const last = messages.at(-1)
    // What the user says stays apart: an agent's 👍 to one message would stand below the next, as if it agreed to that.
    if (message && last && !last.isUser && !message.isUser) append(last, message)
    else if (message) messages.push(message)
  }
  return messages
}

function toMessage(line: AgentTranscriptLine, index: number): ChatPageMessage | null {
  const { role, displayMode, source, timestamp } = line
  if (displayMode !== 'chat' || role === 'tool' || role === 'system') return null
  if (BACKGROUND_SOURCES.includes(`${source}`) || !isText(line.content)) return null
  const isUser = role === 'user'
  const said = withoutPreface(line.content.trim())
  const { content, replyTo } = readBody(isUser ? said : cleanAgentText(said), isUser)
  if (!content) return null
  const own = isText(line.narrationContent) ? line.narrationContent : ''
  const narration = isUser ? own.trim() : stripAttachMarkers(own)
  const blocks = Array.isArray(line.blocks) ? line.blocks.filter(isRecord) : undefined
  return {
    id: `t-${index}`,
    senderId: isUser ? 'user' : 'agent',
    senderName: isUser ? 'You' : 'Agent',
    isUser,
    content,
    timestamp: toTime(timestamp),
    ...(replyTo && { replyTo }),
    ...(blocks && { blocks: isUser ? blocks : stripAttachMarkersInBlocks(changeTexts(blocks, withoutReflection)) }),
    ...(narration && { narrationContent: narration }),
  }
}

/** In place: an agent that works by itself may say thousands of things in a row. */
function append(message: ChatPageMessage, next: ChatPageMessage) {
  if (message.blocks || next.blocks) {
    message.blocks = blocksOf(message)
    message.blocks.push({ type: 'text', text: '\n\n' }, ...blocksOf(next))
  }
  message.content += `\n\n${next.content}`
  message.timestamp = next.timestamp
  if (!next.narrationContent) return
  const before = message.narrationContent ? `${message.narrationContent}\n\n` : ''
  message.narrationContent = before + next.narrationContent
}

/** Where there are any, the chat shows nothing but them. */
function blocksOf({ blocks, content }: ChatPageMessage): MessageBlock[] {
  return blocks ?? [{ type: 'text', text: content }]
}

/** What the user has written of a message to an agent. */
export function userTextOf(content: string): string {
  return readBody(withoutPreface(content.trim()), true).content
}

/** The main process tells the agent where a message comes from; the user has written only what follows. */
function withoutPreface(content: string): string {
  const end = content.startsWith('[Chat message from the user') ? content.indexOf('\n\n') : -1
  return end === -1 ? content : content.slice(end).trim()
}

function readBody(text: string, isUser: boolean): { content: string; replyTo?: Quote } {
  const content = joinParagraphs(text)
  return isUser ? extractReplyRef(content) : { content }
}

export function toTime(timestamp: unknown): number {
  if (isNumber(timestamp)) return timestamp
  return (isText(timestamp) && Date.parse(timestamp)) || Date.now()
}

export function extractReplyRef(text: string): { content: string; replyTo?: Quote } {
  const [, senderName, preview, body] = REPLY_PREFIX_REGEX.exec(text) ?? []
  if (senderName === undefined) return { content: text }
  return { content: body!.trim(), replyTo: { senderName: senderName.trim(), preview: preview!.trim() } }
}

export function stripAttachMarkers(text: string): string {
  return joinParagraphs(splitAttachmentMarkers(text).text).trim()
}

/** Agents note what they have learnt at the end of a run, and sometimes tell of it. The rest of such an answer is for nobody. */
const REFLECTIONS = [/Recorded reflection via the \*{0,2}reflect\*{0,2} tool:/i, /Got it — I recorded a reflection/i]

function withoutReflection(text: string): string {
  const starts = REFLECTIONS.map((reflection) => text.search(reflection)).filter((index) => index !== -1)
  return text.slice(0, Math.min(text.length, ...starts))
}

/** What an agent has said to the user, as the chat shows it. */
export function cleanAgentText(text: string): string {
  return stripAttachMarkers(withoutReflection(text))
}

export function stripAttachMarkersInBlocks(blocks: MessageBlock[]): MessageBlock[] {
  return changeTexts(blocks, (text) => splitAttachmentMarkers(text).text)
}

function changeTexts(blocks: MessageBlock[], change: (text: string) => string): MessageBlock[] {
  return blocks.map((block) =>
    block.type === 'text' && isText(block.text) ? { ...block, text: change(block.text) } : block,
  )
}

function joinParagraphs(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n')
}

// ---- what is already stored; both may have said the same before

/** `known` are those that were found before, by their stored ones: of two that say the same, the second may still wait. */
export function findSentMessage(
  stored: ChatPageMessage[],
  sent: ChatPageMessage,
  known: ReadonlyMap<string, string> = new Map(),
): ChatPageMessage | undefined {
  const text = onOneLine(userTextOf(sent.content))
  return stored.find(
    ({ id, isUser, timestamp, content }) =>
      isUser && timestamp >= sent.timestamp && (known.get(id) ?? sent.id) === sent.id && onOneLine(content) === text,
  )
}

/** `messages` are the stored ones, and what the user has sent since. */
export function hasReply(messages: ChatPageMessage[], reply: ChatPageMessage): boolean {
  const question = messages.findLast(({ isUser, timestamp }) => isUser && timestamp <= reply.timestamp)
  const askedAt = question?.timestamp ?? 0
  return messages.some((message) => !message.isUser && message.timestamp >= askedAt && saysTheSame(message, reply))
}

function saysTheSame(one: ChatPageMessage, other: ChatPageMessage): boolean {
  const [first, second] = [onOneLine(one.content), onOneLine(other.content)]
  return first !== '' && second !== '' && (first.includes(second) || second.includes(first))
}

const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

// ---- when something was last said

/** 0 where nothing was. */
export type AgentDmMeta = { lastMessageAt: number; lastAgentMessageAt: number }

export function extractAgentDmMeta(lines: AgentTranscriptLine[], now = Date.now()): AgentDmMeta {
  const newest = (messages: ChatPageMessage[]) =>
    messages.reduce((latest, { timestamp }) => Math.max(latest, timestamp), 0)
  // What a wrong clock has dated ahead would be new until that day, however often it is read.
  const messages = transcriptToMessages(lines).filter(({ timestamp }) => timestamp <= now)
  return {
    lastMessageAt: newest(messages),
    lastAgentMessageAt: newest(messages.filter(({ isUser }) => !isUser)),
  }
}

export function isAgentDmUnread(lastAgentMessageAt = 0, readAt = 0): boolean {
  return lastAgentMessageAt > readAt
}

/** Agents with whom nobody has talked yet stand by their age. */
export function agentDmSortKey(agent: { createdAt?: number | undefined }, lastMessageAt = 0): number {
  return Math.max(lastMessageAt, agent.createdAt ?? 0)
}
