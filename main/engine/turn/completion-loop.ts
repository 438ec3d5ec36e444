/**
 * The rounds of one turn: asks the model with the whole conversation, runs the tools that it calls, and asks again with their
 * results until it answers without a call. Every message is stored as soon as it stands, so that nothing is lost or done
 * twice, whatever ends the turn.
 */
import { randomUUID } from 'node:crypto'
import type { AssistantPayload, TokenUsage } from '../../../window-bridge/chat.ts'
import { wordsOfUser } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { isQuotedFrom } from '../../model-text/quoted-text.ts'
import { ActsOfAnswer, DONE_ONCE } from '../../model-text/repeated-acts.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import { withoutThoughts } from '../../model-text/without-thoughts.ts'
import { CUT_OFF_NOTE, EMPTY_ANSWER_TEXT, FILTERED_ANSWER_TEXT, FILTERED_NOTE } from '../../providers/failure-texts.ts'
import type { BuiltinTool, ToolTurn } from '../builtin-tool.ts'
import type { ChatMemory } from '../chat-memory.ts'
import type { MainChatMessage, MainChatSession, StoredToolCall } from '../main-chat-session.ts'
import type { ToolTable } from '../tool-table.ts'
import { textsGivenIn } from './given-texts.ts'
import type { ModelRequest, ModelRequests } from './model-requests.ts'
import { ModelRound } from './model-round.ts'
import { mergeUsage } from './token-usage.ts'
import { failure, type ToolCalls } from './tool-calls.ts'

const MAX_COMPLETION_ROUNDS = 15
const STOP_NOTE = '\n\n[Reached maximum tool call rounds. Stopping.]'
const CUT_OFF_CALL = "This call was cut off at the model's length limit. Send it in smaller parts."

const SUMMARY_REQUEST =
  "Briefly tell me what you just did, in 1-2 plain-language sentences. Cover what worked, what didn't (if anything), and " +
  'the outcome. Do not call any more tools.'
const MAX_SUMMARY_LENGTH = 10_000
const NO_SUMMARY =
  "I ran some actions for you but couldn't compose a reply. Open Tarvio to see exactly what happened — the tool history is there."

type Dependencies = {
  tools: ToolTable
  toolCalls: ToolCalls
  modelRequests: ModelRequests
  memory: ChatMemory
  now: () => number
  log: (message: string) => void
}

/** What a loop needs of its turn; its tools are handed the same. */
export type LoopTurn = ToolTurn & {
  session: MainChatSession
  /** The one that answers, which is not always the one that the user chose. */
  activeModel: string
  /** What the model's answers have cost so far. */
  costUsd: number
  /** Stores the conversation. Never fails. */
  save(): void
}

export type LoopResult = { result: string; usage: TokenUsage; numTurns: number }

export class CompletionLoop {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Fails when the model's service does, and when the turn is stopped. */
  async runCompletionLoop(turn: LoopTurn): Promise<LoopResult> {
    const { tools, memory, modelRequests, log } = this.#dependencies
    const { session, activeModel, emitEvent } = turn
    const offered = tools.getToolsForSession(session)
    const names = offered.map(({ name }) => name)
    log(`runCompletionLoop: model=${activeModel} mode=${session.assistantMode} tools=[${names.join(', ')}]`)
    const start = modelRequests.findStart(session, activeModel)
    const asked = session.messages.filter(({ role, timestamp }) => role === 'user' && timestamp >= start)
    const questions = asked.map(({ content }) => wordsOfUser(content ?? ''))
    const question = questions.pop() ?? ''
    const subject = { tools: offered, recall: memory.recall(question, questions), facts: memory.listNewestFacts() }

    let usage: TokenUsage = {}
    let finalText = ''
    let numTurns = 0
    while (numTurns < MAX_COMPLETION_ROUNDS) {
      numTurns++
      const round = await this.#askModel(turn, subject)
      const calls = round.toolCalls.list()
      const storedCalls = calls.map(({ call }) => call)
      this.#store(turn, {
        role: 'assistant',
        content: round.replyText || null,
        ...(calls.length > 0 && { tool_calls: storedCalls }),
      })
      usage = mergeUsage(usage, round.usage)
      finalText = round.replyText
      emitEvent({ type: 'task_update', message: assistantPayload(activeModel, finalText, storedCalls, usage) })
      if (calls.length === 0) {
        const note = round.isCutOff ? CUT_OFF_NOTE : round.isFiltered && hasAnswer(finalText) ? FILTERED_NOTE : ''
        if (note) emitEvent({ type: 'text_chunk', text: note })
        if (!hasAnswer(finalText)) {
          if (numTurns === 1) throw new Error(round.isFiltered ? FILTERED_ANSWER_TEXT : EMPTY_ANSWER_TEXT)
          finalText = await this.#recoverEmptyReply(turn, offered)
        }
        // After a stop, the memories may be those of another account.
        if (question && !turn.signal.aborted) memory.saveExchange(question, withoutThoughts(finalText).trim())
        return { result: finalText + note, usage, numTurns }
      }
      await this.#runCalls(turn, calls, round.isCutOff)
    }
    if (!hasAnswer(finalText)) finalText = await this.#recoverEmptyReply(turn, offered)
    emitEvent({ type: 'text_chunk', text: STOP_NOTE })
    return { result: finalText + STOP_NOTE, usage, numTurns }
  }

  async #askModel(turn: LoopTurn, subject: ModelRequest['subject']): Promise<ModelRound> {
    turn.signal.throwIfAborted()
    const stream = await this.#dependencies.modelRequests.startAnswer(turn, { subject, tools: subject.tools })
    const round = new ModelRound({
      emit: turn.emitEvent,
      log: this.#dependencies.log,
      isOffered: (name) => subject.tools.some((tool) => tool.name === name),
      isQuoted: (text) =>
        isQuotedFrom([...textsGivenIn(turn.session.messages), subject.recall, ...subject.facts], text),
    })
    try {
      for await (const chunk of stream) round.take(chunk)
    } catch (error) {
      round.close()
      // The user has read it and may speak of it next. Calls that were not complete are as if they had never been made.
      if (hasAnswer(round.replyText)) this.#store(turn, { role: 'assistant', content: round.replyText })
      throw error
    }
    round.finish()
    return round
  }

  /** One after another. After a stop, each call that has not begun is answered all the same, and then the turn ends. */
  async #runCalls(turn: LoopTurn, calls: { index: number; call: StoredToolCall }[], isCutOff: boolean): Promise<void> {
    const acts = new ActsOfAnswer()
    const answer = async (call: StoredToolCall) => {
      if (turn.signal.aborted) return failure('Cancelled')
      const args = parseToolArguments(call.function.arguments)
      if (isCutOff && !args) return failure(CUT_OFF_CALL)
      if (args && acts.isRepeated(call.function.name, args)) return failure(DONE_ONCE)
      return this.#dependencies.toolCalls.run(call, turn)
    }
    for (const { index, call } of calls) {
      const { result, attachments, images } = await answer(call)
      this.#store(turn, {
        role: 'tool',
        content: result,
        tool_call_id: call.id,
        ...(images.length > 0 && { imageAttachments: images }),
      })
      turn.emitEvent({ type: 'tool_call_complete', index, result, ...(attachments.length > 0 && { attachments }) })
    }
    turn.signal.throwIfAborted()
  }

  /** When the model has worked but says nothing, it is asked what it did. Never fails, not even when it is stopped. */
  async #recoverEmptyReply(turn: LoopTurn, offered: readonly BuiltinTool[]): Promise<string> {
    const { modelRequests, log, now } = this.#dependencies
    const { activeModel, signal, emitEvent } = turn
    log(
      `runCompletionLoop: empty assistant reply after tool calls — running recovery summary turn (model=${activeModel})`,
    )
    const question: MainChatMessage = { role: 'user', content: SUMMARY_REQUEST, timestamp: now() }
    const request = { subject: { tools: [], recall: '', facts: [] }, tools: [], question }
    let reply = ''
    let hasFailed = false
    try {
      const stream = await modelRequests.startAnswer(turn, request).catch((error) => {
        signal.throwIfAborted()
        log(`recoverEmptyReply: some services want the tools of the calls; ${errorMessage(error)}`)
        return modelRequests.startAnswer(turn, { ...request, tools: offered })
      })
      for await (const chunk of stream) {
        const text = chunk.choices?.[0]?.delta?.content
        if (!isText(text) || !text) continue
        reply += text
        emitEvent({ type: 'text_chunk', text })
        if (reply.length > MAX_SUMMARY_LENGTH) break
      }
    } catch (error) {
      log(`recoverEmptyReply failed: ${errorMessage(error)}`)
      hasFailed = true
    }
    if (hasFailed || !hasAnswer(reply)) {
      emitEvent({ type: 'text_chunk', text: reply ? `\n\n${NO_SUMMARY}` : NO_SUMMARY })
      reply = NO_SUMMARY
    }
    this.#store(turn, { role: 'assistant', content: reply })
    return reply
  }

  #store({ session, save }: LoopTurn, message: Omit<MainChatMessage, 'timestamp'>) {
    session.messages.push({ ...message, timestamp: this.#dependencies.now() })
    save()
  }
}

/** Thoughts are folded away, so they are none. */
function hasAnswer(text: string): boolean {
  return withoutThoughts(text).trim() !== ''
}

export function assistantPayload(
  model: string,
  text: string,
  calls: readonly StoredToolCall[],
  usage: TokenUsage,
): AssistantPayload {
  return {
    model,
    id: `assistant_${randomUUID()}`,
    role: 'assistant',
    content: [
      ...(text ? [{ type: 'text' as const, text }] : []),
      ...calls.map(({ id, function: { name, arguments: args } }) => ({
        type: 'tool_use' as const,
        id,
        name,
        input: parseToolArguments(args) ?? {},
      })),
    ],
    stop_reason: calls.length > 0 ? 'tool_use' : 'stop',
    usage,
  }
}
