/** Sends the conversation of a turn to its model: all of it, or as much as the model takes. */
import type { ChatCompletionFunctionTool } from 'openai/resources/chat/completions'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { tooMuchText, unreadablePictureText } from '../../providers/failure-texts.ts'
import { addUsd } from '../../providers/usage/usd.ts'
import type { BuiltinTool } from '../builtin-tool.ts'
import { EXTERNAL_TAB } from '../external-context.ts'
import type { MainChatMessage, MainChatSession } from '../main-chat-session.ts'
import type { PromptSubject, SystemPrompt } from '../prompt/system-prompt.ts'
import type { ImageBlocks } from './attachments.ts'
import type { LoopTurn } from './completion-loop.ts'
import { ConversationRoom } from './conversation-room.ts'
import type { RequestMessages } from './request-messages.ts'

const REQUEST_TOO_LARGE = 413
const UNREADABLE_PICTURE = 415

type Dependencies = {
  completionTransport: Pick<CompletionTransport, 'streamChatCompletion'>
  systemPrompt: SystemPrompt
  requestMessages: RequestMessages
  images: ImageBlocks
  log: (message: string) => void
}

export type ModelRequest = {
  /** What the model is told in the instructions. */
  subject: Pick<PromptSubject, 'tools' | 'recall' | 'facts'>
  /** What it may call. */
  tools: readonly BuiltinTool[]
  /** Asked behind the conversation, and not kept in it. */
  question?: MainChatMessage
}

export class ModelRequests {
  readonly #dependencies: Dependencies
  /**
   * What a model has refused in one turn stays left out in the next. The limits are kept for one
   * model of a session at a time: once another has been limited too, the first begins with
   * everything again.
   */
  readonly #room = new ConversationRoom()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** When the first message was written that the model still gets. What came before, it can only recall. */
  findStart(session: MainChatSession, model: string): number {
    return this.#room.latestOf(session, model)[0]?.timestamp ?? 0
  }

  /**
   * Repeats the request until the model takes it. After each refusal `#makeAcceptable` changes
   * what is sent, or throws and so ends the loop. A failure while the returned stream is read
   * reaches its reader and is not tried again here.
   */
  async startAnswer(turn: LoopTurn, { subject, tools, question }: ModelRequest) {
    const { completionTransport, images } = this.#dependencies
    const { session, activeModel: model, signal, emitEvent } = turn
    await images.turnUpright(picturesOf(this.#room.latestOf(session, model)))
    for (let notice = ''; ; ) {
      // Worked out anew in each round, since a refusal changes what may be sent. The question is
      // added behind the cut, so its length is not counted and it cannot be left out.
      const latest = this.#room.latestOf(session, model)
      try {
        const { stream } = await completionTransport.streamChatCompletion({
          model,
          messages: this.#buildMessages(turn, question ? [...latest, question] : latest, subject),
          tools: this.#room.toolsOf(session, model, tools).map(toApiTool),
          stream_options: { include_usage: true },
          signal,
          onCost: (costUsd) => {
            turn.costUsd = addUsd(turn.costUsd, costUsd)
          },
        })
        // Shown only once a request is accepted, and before any of the answer. If that took
        // several refusals, the last notice stands.
        if (notice) emitEvent({ type: 'text_chunk', text: `\n${notice}\n` })
        return stream
      } catch (error) {
        notice = await this.#makeAcceptable(session, model, tools, error)
      }
    }
  }

  /** Leaves out what the model has refused, and answers what to tell the user, if anything. Throws when that is not possible. */
  async #makeAcceptable(
    session: MainChatSession,
    model: string,
    tools: readonly BuiltinTool[],
    error: unknown,
  ): Promise<string> {
    const status = isRecord(error) && error['status']
    if (status !== REQUEST_TOO_LARGE && status !== UNREADABLE_PICTURE) throw error
    this.#dependencies.log(`[chat] refused by ${model}: ${errorMessage(error)}`)
    const pictures = picturesOf(this.#room.latestOf(session, model))
    // Tried first for both refusals, as it takes no message away. The empty text means another
    // request without a word to the user.
    if (await this.#dependencies.images.makeSmaller(pictures)) return ''
    if (status === UNREADABLE_PICTURE) {
      // With a picture in the first prompt and one in the latest, the first refusal that gets here
      // leaves out the earlier one. The next finds only the latest prompt's, which always stays,
      // and throws.
      if (this.#room.leaveOutPictures(session, model)) {
        return `[${model} cannot read a picture of this conversation, and no longer sees the earlier ones.]`
      }
      throw new Error(unreadablePictureText(model))
    }
    // The larger of the two gives way. With 80,000 characters of server tools and 100,000 of
    // conversation, the conversation is cut to 50,000 first; if that is refused too, the tools are
    // now the larger and go.
    if (this.#room.leaveOutServerTools(session, model, tools)) {
      return `[You have connected more tools by MCP than ${model} can take, so it answers without them.]`
    }
    // False once halving takes nothing more away, because the latest prompt and the calls behind
    // it stay however long they are.
    if (this.#room.shrink(session, model)) {
      return `[This conversation is too long for ${model}, which now sees only its latest part.]`
    }
    throw new Error(tooMuchText(model))
  }

  #buildMessages(
    { session, activeModel }: LoopTurn,
    messages: readonly MainChatMessage[],
    subject: ModelRequest['subject'],
  ) {
    const { systemPrompt, requestMessages } = this.#dependencies
    const { assistantMode: mode, connectedConnectors: connectors, projectPath } = session
    const isOutside = session.tabId.startsWith(EXTERNAL_TAB)
    const systemText = systemPrompt.build({ mode, connectors, projectPath, isOutside, ...subject })
    return requestMessages.buildMessagesForApi(systemText, messages, activeModel)
  }
}

function picturesOf(messages: readonly MainChatMessage[]) {
  return messages.flatMap(({ imageAttachments = [] }) => imageAttachments)
}

function toApiTool({ name, description, parameters }: BuiltinTool): ChatCompletionFunctionTool {
  // `mcpOwner` does not get through here, so `toolsOf` has to filter before the tools are mapped.
  return { type: 'function', function: { name, description, parameters } }
}
