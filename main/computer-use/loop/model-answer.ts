/** Asks the model for the next step. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readMeantArguments } from '../../model-text/meant-arguments.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { CuaToolCall } from '../actions/cua-action.ts'
import type { CuaMessage, CuaModelAdapter, CuaToolDefinition } from './cua-session.ts'
import { joinUserMessages } from './sent-messages.ts'

/** For a letter that the model types, and for its thoughts. */
const ANSWER_TOKENS = 4_000
/**
 * The HTTP status for an unsupported media type, compared with the `status` of the error that the
 * transport throws.
 */
const UNREADABLE_PICTURE = 415

/** What the model says and calls, and the same as a message of the conversation. */
export type CuaAnswer = { text: string; calls: CuaToolCall[]; message: CuaMessage }

type Dependencies = {
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  modelAdapter: CuaModelAdapter | undefined
  log: (message: string) => void
}
type Request = { model: string; messages: CuaMessage[]; tools: CuaToolDefinition[]; signal: AbortSignal }
type GivenCall = { name: string; args: unknown }

export class CuaModel {
  readonly #dependencies: Dependencies
  /**
   * Never reset, so that ids stay unique for as long as this object is used. Two objects feeding
   * one conversation would both begin with call_1.
   */
  #calls = 0
  /** False once a service has refused them. */
  takesPictures = true

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** null when the model has nothing to say; rejects when there is no answer. */
  async answer(request: Request): Promise<CuaAnswer | null> {
    const { modelAdapter, log } = this.#dependencies
    // An adapter takes precedence over the service and gets the messages as they stand: user
    // messages aren't joined, and a refusal of pictures isn't retried but rejects.
    if (modelAdapter) {
      const { messages, tools, signal } = request
      const { toolCalls, text = '' } = await modelAdapter.complete(messages, tools, {
        signal,
        maxTokens: ANSWER_TOKENS,
      })
      return this.#toAnswer(text, toolCalls, tools)
    }
    try {
      return await this.#askService(request)
    } catch (error) {
      const isPicture = isRecord(error) && error.status === UNREADABLE_PICTURE
      // Pictures are given up once. If the second attempt below fails as well, or a 415 comes when
      // they are already gone, the error reaches the caller.
      if (!isPicture || !this.takesPictures) throw error
      log(`${request.model} refuses pictures; going on without: ${errorMessage(error)}`)
      this.takesPictures = false
      // Changes the caller's own messages, so the pictures are gone from later requests, too. New
      // ones are not kept out here: `takesPictures` is there for the caller to ask.
      leaveOutPictures(request.messages)
      return this.#askService(request)
    }
  }

  async #askService(request: Request): Promise<CuaAnswer | null> {
    // The joined list is a new one; the conversation in `request.messages` keeps its separate
    // messages.
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      ...request,
      messages: joinUserMessages(request.messages),
      max_completion_tokens: ANSWER_TOKENS,
      temperature: 0,
      feature: 'cua',
    })
    const message = response.choices[0]?.message
    // An answer without choices, message or calls ends up as an empty list, which together with
    // empty text makes #toAnswer return null.
    const calls = message?.tool_calls?.filter((call) => call.type === 'function') ?? []
    // Some calls without parameters come with blank arguments. They are taken as an empty object
    // instead of being parsed as JSON.
    return this.#toAnswer(
      message?.content ?? '',
      calls.map(({ function: { name, arguments: args } }) => ({
        name,
        args: args.trim() ? parseToolArguments(args) : {},
      })),
      request.tools,
    )
  }

  /** Services refuse a history in which an id stands twice or arguments are no JSON, and models write both. */
  #toAnswer(text: string, given: GivenCall[], tools: CuaToolDefinition[]): CuaAnswer | null {
    if (!text && given.length === 0) return null
    const calls = given.map(({ name, args }) => {
      // Only logged. The call is kept, with arguments read from an empty object, so that the tool
      // can answer it and the model learns of its mistake.
      if (!isRecord(args)) this.#dependencies.log(`bad tool args of ${name}`)
      return { id: `call_${++this.#calls}`, name, args: readArguments({ name, args }, tools) }
    })
    // Written from the arguments as they were understood, not as the model wrote them: the history
    // is then valid JSON and agrees with what is carried out.
    const sent = calls.map(({ id, name, args }) => ({
      id,
      type: 'function' as const,
      function: { name, arguments: JSON.stringify(args) },
    }))
    // Without calls the key `tool_calls` is left out rather than sent as an empty list, and empty
    // text becomes null.
    const message = { role: 'assistant' as const, content: text || null, ...(sent.length > 0 && { tool_calls: sent }) }
    return { text, calls, message }
  }
}

/** The entries of a batch are calls, too. */
function readArguments({ name, args: given }: GivenCall, tools: CuaToolDefinition[]): Record<string, unknown> {
  // A tool that isn't among those offered has no schema here; its arguments are read against an
  // empty one and the call goes on under its name.
  const parameters = tools.find((tool) => tool.function.name === name)?.function.parameters ?? {}
  const args = readMeantArguments(isRecord(given) ? given : {}, parameters)
  if (name !== 'computer_batch' || !Array.isArray(args['actions'])) return args
  const actions = args['actions'].map((action) => {
    // An entry that names no tool is passed on untouched. Dropping it would shift the entries that
    // follow.
    if (!isRecord(action) || !isText(action['tool'])) return action
    const { tool, args: written } = action
    // Models write the arguments of an entry as an object or as JSON text; both lead to the same
    // reading, with the schema of the entry's own tool.
    return {
      ...action,
      args: readArguments({ name: tool, args: isText(written) ? parseToolArguments(written) : written }, tools),
    }
  })
  return { ...args, actions }
}

function leaveOutPictures(messages: CuaMessage[]) {
  for (const message of messages) {
    // Content that is a plain string holds no picture, and only messages of the user are searched.
    if (message.role !== 'user' || !Array.isArray(message.content)) continue
    message.content = message.content.filter(({ type }) => type === 'text')
  }
}
