/** Many open models write their calls of tools into the answer. It would be delivered as the agent's work, with nothing done. */
import { randomUUID } from 'node:crypto'
import type { StreamFn } from '@earendil-works/pi-agent-core'
import type { AssistantMessage, ToolCall } from '@earendil-works/pi-ai'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { answerIn } from '../../../model-text/answer-in.ts'
import { isQuotedFrom } from '../../../model-text/quoted-text.ts'
import { recoverTextToolCalls } from '../../../model-text/text-tool-call-recovery.ts'
import { textsOf } from './conversation/message-text.ts'

export function readWrittenCalls(callModel: StreamFn, isOffered: (toolName: string) => boolean): StreamFn {
  return async (model, context, options) => {
    const answer = await callModel(model, context, options)
    // Its own earlier words, too: of what it has written there, only calls are left that it had from others.
    const given = context.messages.flatMap(textsOf)
    const message = answer.result().then((answered) => withWrittenCalls(answered, given, isOffered))
    return Object.assign(answer, { result: () => message })
  }
}

function withWrittenCalls(
  message: AssistantMessage,
  givenTexts: string[],
  isOffered: (toolName: string) => boolean,
): AssistantMessage {
  const { content, stopReason } = message
  if (stopReason !== 'stop' || content.some(({ type }) => type === 'toolCall')) return message
  const wholeText = textsOf(message).join('\n')
  // A call of which it only thinks is none, also where the tag before the thoughts is left out.
  const text = answerIn(wholeText) || wholeText
  const isQuoted = (call: string) => isQuotedFrom(givenTexts, call)
  const written = text && recoverTextToolCalls({ rawContent: text, replyText: text, isOffered, isQuoted })
  if (!written) return message
  const calls = written.calls.map(
    ({ name, arguments: args }): ToolCall => ({
      ...{ type: 'toolCall', id: `written_${randomUUID()}`, name },
      arguments: isRecord(args) ? (args as ToolCall['arguments']) : {},
    }),
  )
  const said = content.filter(({ type }) => type !== 'text')
  if (written.replyText) said.push({ type: 'text', text: written.replyText })
  return { ...message, content: [...said, ...calls], stopReason: 'toolUse' }
}
