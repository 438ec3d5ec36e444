/**
 * Turns a stored conversation into the messages of a request. Every request holds the whole conversation, so one message that
 * a service refuses would end it for good. The files stay as they are; whatever a crash, a stop or a careless model has left
 * in them is put right here.
 */
import type { ChatCompletionContentPart, ChatCompletionMessageParam } from 'openai/resources/chat/completions'
import { sentOn } from '../../../window-bridge/sent-on.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { acceptedToolName, uniqueCallId } from '../../model-text/accepted-calls.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import { parseJson } from '../../parse-json.ts'
import type { MainChatMessage, StoredToolCall } from '../main-chat-session.ts'
import { buildDocumentBlocks, describeDroppedAttachments, type ImageBlocks } from './attachments.ts'

const INTERRUPTED = JSON.stringify({ error: 'Interrupted before a result was returned.' })
/** Stands where a turn was stopped or has failed: some servers want an answer before the next message of the user. */
const NO_ANSWER = { role: 'assistant' as const, content: '(No answer.)' }

type Dependencies = { images: ImageBlocks; now: () => number; log: (message: string) => void }

export class RequestMessages {
  readonly #dependencies: Dependencies
  /** What can be sent of each call, worked out once. */
  readonly #functions = new WeakMap<StoredToolCall, StoredToolCall['function']>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  buildMessagesForApi(
    systemText: string,
    messages: readonly MainChatMessage[],
    activeModel: string,
  ): ChatCompletionMessageParam[] {
    const request: ChatCompletionMessageParam[] = [{ role: 'system', content: systemText.toWellFormed() }]
    const callIds = new Set<string>()
    for (let next = 0; next < messages.length; ) {
      const message = messages[next++]!
      if (message.role === 'user') {
        const content = this.#userContent(message, activeModel)
        const isUnanswered = request.length > 1 && request.at(-1)?.role !== 'assistant'
        if (content.length > 0 && isUnanswered) request.push(NO_ANSWER)
        if (content.length > 0) request.push({ role: 'user', content })
      } else if (message.role === 'assistant' && message.tool_calls?.length) {
        const results: MainChatMessage[] = []
        while (messages[next]?.role === 'tool') results.push(messages[next++]!)
        request.push(...this.#toolRound(saidIn(message), message.tool_calls, results, activeModel, callIds))
      } else if (message.role !== 'tool' && saidIn(message)) {
        request.push({ role: message.role, content: saidIn(message) })
      }
      // What is left is a result without its call, or a message without content: services refuse both.
    }
    return request
  }

  #userContent(message: MainChatMessage, activeModel: string): string | ChatCompletionContentPart[] {
    const { textBlocks } = buildDocumentBlocks(message.documentAttachments ?? [])
    const said = saidIn(message)
    const datedText = said && sentOn(message.timestamp, this.#dependencies.now()) + said
    const images = message.imageAttachments ?? []
    const { blocks, dropped } = this.#dependencies.images.buildImageBlocks(images, activeModel)
    // Another model may have seen them.
    const texts = [...textBlocks, datedText, describeDroppedAttachments(dropped)]
    const text = texts.filter(Boolean).join('\n\n').toWellFormed()
    if (images.length === 0) return text

    this.#dependencies.log(
      `[attachments] buildMessagesForApi: user message has ${images.length} stored image(s), ` +
        `encoded=${blocks.length} for activeModel=${activeModel}`,
    )
    if (blocks.length === 0) return text
    return text ? [{ type: 'text', text }, ...blocks] : blocks
  }

  /** Each call gets its result, and only then come the pictures: no other message may stand between the results. */
  #toolRound(
    content: string,
    calls: StoredToolCall[],
    results: MainChatMessage[],
    activeModel: string,
    callIds: Set<string>,
  ): ChatCompletionMessageParam[] {
    const resultOf = new Map(results.map((result) => [result.tool_call_id, result]))
    const sent = calls.map((call) => ({
      call: {
        id: uniqueCallId(call.id, callIds),
        type: 'function' as const,
        function: this.#functionOf(call),
        extra_content: call.extra_content,
      },
      result: resultOf.get(call.id),
    }))
    const pictures = sent.flatMap(({ result }) => this.#picturesOf(result?.imageAttachments, activeModel))
    return [
      { role: 'assistant', content, tool_calls: sent.map(({ call }) => call) },
      ...sent.map(({ call, result }) => ({
        role: 'tool' as const,
        tool_call_id: call.id,
        content: result ? (result.content ?? '').toWellFormed() : INTERRUPTED,
      })),
      ...(pictures.length > 0 ? [{ role: 'user' as const, content: asPlainAsPossible(pictures) }] : []),
    ]
  }

  #picturesOf(images: MainChatMessage['imageAttachments'], activeModel: string): ChatCompletionContentPart[] {
    if (!images?.length) return []
    const label = images.some(({ name }) => name === 'screenshot') ? 'Screenshot captured' : 'Image attached'
    const { blocks, dropped } = this.#dependencies.images.buildImageBlocks(images, activeModel)
    const outcome = blocks.length > 0 ? ' — see image below' : ` but not shown — ${dropped[0]?.reason}`
    return [{ type: 'text', text: `[${label}${outcome}]` }, ...blocks]
  }

  #functionOf(call: StoredToolCall): StoredToolCall['function'] {
    const known = this.#functions.get(call)
    if (known) return known
    const { name, arguments: args } = call.function
    const accepted = {
      name: acceptedToolName(name),
      arguments: isRecord(parseJson(args)) ? args.toWellFormed() : JSON.stringify(parseToolArguments(args) ?? {}),
    }
    this.#functions.set(call, accepted)
    return accepted
  }
}

/** White space alone counts as nothing. */
function saidIn({ content }: MainChatMessage): string {
  return content?.trim() ? content.toWellFormed() : ''
}

/** Text-only servers may know no other content than text. */
function asPlainAsPossible(parts: ChatCompletionContentPart[]): string | ChatCompletionContentPart[] {
  const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : []))
  return texts.length === parts.length ? texts.join('\n') : parts
}
