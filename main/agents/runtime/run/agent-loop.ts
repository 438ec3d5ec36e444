/** Lets an agent's model work on a prompt until it calls no more tools. The library that does so is loaded at the first run. */
import type { AgentTool as LoopTool, StreamFn } from '@earendil-works/pi-agent-core'
import type { AssistantMessage, ToolResultMessage, TranscriptContext } from '@earendil-works/pi-ai'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { answerIn } from '../../../model-text/answer-in.ts'
import { ActsOfAnswer } from '../../../model-text/repeated-acts.ts'
import { parseJson } from '../../../parse-json.ts'
import { plainFailure } from '../../../plain-failure.ts'
import { OLLAMA_ADDRESS } from '../../../providers/builtin-providers.ts'
import {
  BROKEN_OFF_TEXT,
  CUT_OFF_NOTE,
  describeServiceAnswer,
  FILTERED_ANSWER_TEXT,
} from '../../../providers/failure-texts.ts'
import type { AgentRun } from './agent-run.ts'
import type { Conversation, ConversationView } from './conversation/conversation.ts'
import { MessageRoom } from './conversation/message-room.ts'
import { buildRequestMessages } from './conversation/request-messages.ts'
import type { LoopModel, ModelCalls } from './model-calls.ts'
import type { RunTools } from './tools/run-tools.ts'
import { readWrittenCalls } from './written-calls.ts'

/** One call of the model, with the results of the tools that it has called. */
export type LoopTurn = { message: AssistantMessage; toolResults: ToolResultMessage[] }

/** What the model works with in a run. */
export type LoopSetting = {
  run: AgentRun
  agent: { id: string; model: string }
  instructions: string
  tools: RunTools
  /** Notes that match what the run is about. */
  recall: string
}

type Dependencies = {
  conversation: Conversation
  modelCalls: ModelCalls
  /** Before each call of the model. */
  onCall: (run: AgentRun) => void
  onTurnEnd: (turn: LoopTurn, run: AgentRun) => void
}

export class AgentLoop {
  readonly #dependencies: Dependencies
  readonly #room = new MessageRoom()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * `said` is the part of the text that later runs are told of. Rejects when the model could not be called or has failed, and
   * when the run was ended from outside.
   */
  async prompt({ run, agent, instructions, tools, recall }: LoopSetting, text: string, said = text): Promise<void> {
    const { conversation, modelCalls, onCall, onTurnEnd } = this.#dependencies
    const { runAgentLoop } = await import('@earendil-works/pi-agent-core')
    const { createInitialSystemMessage, normalizeContext, toToolDeclaration } = await import('@earendil-works/pi-ai')
    run.signal.throwIfAborted()
    const model = modelCalls.getLoopModel(agent.model)
    const instruct = () => createInitialSystemMessage(instructions, tools.list.map(toToolDeclaration))!
    const listMessages = (view = conversation.look()) => {
      const messages = this.#room.fit(view.messages, model.contextWindow)
      return [instruct(), ...buildRequestMessages({ ...view, messages }, recall)]
    }
    const isOffered = (name: string) => tools.list.some((tool) => tool.name === name)
    const callModel = readWrittenCalls(modelCalls.forRun(run, agent), isOffered)
    let lastMessage: AssistantMessage | undefined
    try {
      await runAgentLoop(
        [{ role: 'user', content: text, timestamp: Date.now() }],
        { messages: [instruct()], tools: tools.list as LoopTool[] },
        {
          model,
          // One call of an answer may need what the one before it has done.
          toolExecution: 'sequential',
          finishTurn: () => (run.contributions.size === 2 ? { action: 'end' } : undefined),
          // The agent may have written one.
          prepareNextTurn: ({ context }) => ({ context: { ...context, tools: tools.list as LoopTool[] } }),
          convertToLlm: () => {
            const messages = listMessages()
            onCall(run)
            run.acts = new ActsOfAnswer()
            return messages
          },
        },
        (event) => {
          if (event.type !== 'message_end' && event.type !== 'turn_end') return
          const message = event.message.role === 'assistant' ? withPlainText(event.message) : event.message
          if (event.type === 'message_end' && message.role !== 'system') {
            conversation.add(message, message.role === 'user' ? said : undefined)
          }
          if (event.type !== 'turn_end' || message.role !== 'assistant') return
          lastMessage = message
          onTurnEnd({ message, toolResults: event.toolResults }, run)
        },
        run.signal,
        this.#leavingOut(callModel, (view) => normalizeContext({ messages: listMessages(view) })),
      )
      if (conversation.runMessages.at(-1)?.role === 'toolResult') conversation.add(missingAnswer(model))
    } catch (error) {
      conversation.add(missingAnswer(model))
      throw error
    }
    if (lastMessage?.stopReason === 'error') {
      const { errorMessage = 'The model has failed' } = lastMessage
      throw new Error(inPlainWords(errorMessage, model))
    }
    run.signal.throwIfAborted()
  }

  /** What a service refuses, it gets again without what may be the cause. It would end this run, and all those after it. */
  #leavingOut(callModel: StreamFn, listMessages: (view: ConversationView) => TranscriptContext): StreamFn {
    const { conversation } = this.#dependencies
    return async (model, context, options) => {
      const ask = async (given: TranscriptContext) => {
        const answer = await callModel(model, given, options)
        return { answer, ...(await answer.result()) }
      }
      let asked = await ask(context)
      while (asked.stopReason === 'error' && this.#room.makeRoom(asked.errorMessage ?? '')) {
        asked = await ask(listMessages(conversation.look()))
      }
      const isRefused = asked.stopReason === 'error' && /^400\b/.test(asked.errorMessage ?? '')
      if (!isRefused || !conversation.showsEarlierRuns) return asked.answer
      // One of them may have read a page that breaks the rules of the service. Otherwise they are not forgotten.
      const askedAnew = await ask(listMessages(conversation.lookAtRun()))
      if (askedAnew.stopReason === 'error') return asked.answer
      if (askedAnew.stopReason !== 'aborted') conversation.forgetEarlierRuns()
      return askedAnew.answer
    }
  }
}

/**
 * Whoever reads of an agent's work, in the inbox, a channel or on the phone, would read what its model thought before, and
 * take half an answer for the whole.
 */
function withPlainText(message: AssistantMessage): AssistantMessage {
  const content = message.content.flatMap((block, index) => {
    if (block.type !== 'text') return block
    const text = answerIn(block.text)
    const isCutOff = message.stopReason === 'length' && index === message.content.length - 1
    return text ? { ...block, text: isCutOff ? text + CUT_OFF_NOTE : text } : []
  })
  return { ...message, content }
}

/** A wait that it has asked for, the status and all that it has said, as the client library writes them. */
const SERVICE_ANSWER = /^(?:Server requested \d+s retry delay \(max: \d+s\)\. )?(\d{3}):? (.*)$/s

/** As the client libraries say it, behind which the system may tell why. */
const BROKEN_OFF = /^(?:terminated\b|Stream ended without finish_reason)/

/** The status stands first: by that, others know whether the agent is to blame. */
function inPlainWords(error: string, { baseUrl }: LoopModel): string {
  if (error.startsWith('Connection error') && baseUrl.startsWith(OLLAMA_ADDRESS)) {
    return 'Connection error: Ollama is not running. Start it, or give the agent another model.'
  }
  if (error.includes('finish_reason: content_filter')) return FILTERED_ANSWER_TEXT
  if (BROKEN_OFF.test(error)) return BROKEN_OFF_TEXT
  const [, status, said = ''] = SERVICE_ANSWER.exec(error) ?? []
  if (status === undefined) return plainFailure(error.replace('Connection error.:', 'Connection error:'))
  const answer = parseJson(said)
  const reason = isRecord(answer) && isText(answer['message']) ? answer['message'] : said
  return `${status}: ${describeServiceAnswer(Number(status), reason)}`
}

/** Each prompt has an answer, or the next one would follow it as if both were one. Some services refuse that. */
function missingAnswer({ api, provider, id }: LoopModel): AssistantMessage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 }
  return {
    role: 'assistant',
    content: [],
    api,
    provider,
    model: id,
    usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost },
    stopReason: 'error',
    timestamp: Date.now(),
  }
}
