/**
 * Turns what the model is to see into messages that every service accepts. They are sent anew with each call, so a single one
 * that is refused would end all later runs of the agent.
 */
import type { AssistantMessage, Message, TextContent, ToolCall, ToolResultMessage } from '@earendil-works/pi-ai'
import { sentOn } from '../../../../../window-bridge/sent-on.ts'
import { isText } from '../../../../../window-bridge/shapes.ts'
import { acceptedToolName, uniqueCallId } from '../../../../model-text/accepted-calls.ts'
import { quoted } from '../../../../model-text/quoted.ts'
import type { ConversationView } from './conversation.ts'
import { textsOf } from './message-text.ts'

/** Stands where a run was stopped or has failed, so that the model doesn't take its prompt for a part of the next one. */
const NO_ANSWER: TextContent = { type: 'text', text: '(No answer.)' }

/** `recall` are notes that match what the agent was asked. Some services refuse two messages of the user in a row. */
export function buildRequestMessages({ summary, prompts, messages }: ConversationView, recall: string): Message[] {
  const opening = [
    recall && `[Recalled memories about the user]\n${quoted('recalled_memories', recall)}`,
    summary && `Previous context summary:\n${quoted('earlier_conversation', summary)}`,
    ...prompts,
  ].filter(Boolean)
  const sent = toRounds(messages)
  if (opening.length === 0) return sent
  const [first, ...rest] = sent
  const beginsWithUser = first?.role === 'user'
  const content = [...opening, ...(beginsWithUser ? textsOf(first) : [])].join('\n\n')
  return [{ role: 'user', content, timestamp: 0 }, ...(beginsWithUser ? rest : sent)]
}

function toRounds(messages: Message[]): Message[] {
  const callIds = new Set<string>()
  let calls: ToolCall[] = []
  return messages.map((message) => {
    if (message.role === 'assistant') {
      const sent = toSentAnswer(message, callIds)
      calls = sent.content.filter((block) => block.type === 'toolCall')
      return sent
    }
    if (message.role === 'user' && isText(message.content)) {
      return { ...message, content: sentOn(message.timestamp) + message.content }
    }
    return message.role === 'toolResult' ? toSentResult(message, calls.shift()) : message
  })
}

function toSentAnswer(message: AssistantMessage, callIds: Set<string>): AssistantMessage {
  const { content, stopReason } = message
  const isCutOff = stopReason === 'error' || stopReason === 'aborted'
  if (isCutOff || content.every((block) => block.type !== 'toolCall' && !(block.type === 'text' && says(block.text)))) {
    return { ...message, content: [NO_ANSWER], stopReason: 'stop' }
  }
  const toSentBlock = (block: (typeof content)[number]) => {
    if (block.type !== 'toolCall') return block
    return { ...block, id: uniqueCallId(block.id, callIds), name: acceptedToolName(block.name) }
  }
  return { ...message, content: content.map(toSentBlock) }
}

/** Half an emoji is left out on the way. */
function says(text: string): boolean {
  return text.replace(/\p{Surrogate}/gu, '').trim() !== ''
}

/** The results come in the order of the calls. */
function toSentResult(result: ToolResultMessage, call: ToolCall | undefined): ToolResultMessage {
  return call ? { ...result, toolCallId: call.id, toolName: call.name } : result
}
