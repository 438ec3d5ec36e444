/** What leaves a run while it goes on: its transcript for later, and what the pages show of it now. */
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { NewTranscriptRecord, RunTranscriptLog } from '../transcripts/run-transcript-log.ts'
import { iconsForTool, mergeActivityIcons } from './activity-icons.ts'
import type { LoopTurn } from './agent-loop.ts'
import type { AgentRun } from './agent-run.ts'
import { textsOf } from './conversation/message-text.ts'
import { readEmojiReply } from './emoji-reply.ts'

const SHOWN_OF_THOUGHT = 300
const SHOWN_OF_TOOL_RESULT = 200

type Activity = AgentActivityEvent extends infer Event
  ? Event extends AgentActivityEvent
    ? Omit<Event, 'agentId' | 'agentName' | 'color' | 'timestamp'>
    : never
  : never

type Dependencies = {
  config: AgentConfig
  transcriptLog: RunTranscriptLog
  broadcastToWindows: PushToPages
  now: () => number
}

type RunRecord = Omit<NewTranscriptRecord, 'source' | 'requestedBy'>

export class RunReports {
  readonly #dependencies: Dependencies
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The agent is deleted, or its account left: what is still told goes nowhere. */
  close(): void {
    this.#isClosed = true
  }

  appendTranscript(run: AgentRun, record: RunRecord): void {
    if (!this.#isClosed) this.#dependencies.transcriptLog.append({ ...originOf(run), ...record }, run.id ?? undefined)
  }

  /** What the run is to do. */
  appendTask(run: AgentRun, record: RunRecord): void {
    if (this.#isClosed) return
    this.#dependencies.transcriptLog.appendTask({ ...originOf(run), ...record }, run.id, run.firstAskedAt)
  }

  sendActivity(activity: Activity): void {
    if (this.#isClosed) return
    const { config, broadcastToWindows, now } = this.#dependencies
    const { id, name, color } = config
    const event = { agentId: id, agentName: name, color, timestamp: now(), ...activity }
    broadcastToWindows('tarvio:agent-activity', event as AgentActivityEvent)
  }

  reportTurn({ message, toolResults }: LoopTurn, run: AgentRun): void {
    const { isUserChatReply } = run
    const texts = textsOf(message)
    const text = texts.join('\n')
    if (message.content.length > 0) {
      this.appendTranscript(run, {
        role: 'assistant',
        content: text,
        blocks: message.content,
        model: this.#dependencies.config.model,
        ...(isUserChatReply && { displayMode: 'hidden' as const }),
      })
    }
    if (isUserChatReply) run.chatTurnTexts.push(...texts)
    if (text) {
      const content = isUserChatReply ? text : cutText(text, SHOWN_OF_THOUGHT)
      this.sendActivity({ type: 'thought', content, ...(isUserChatReply && { fullText: true }) })
    }
    for (const { toolName, toolCallId, ...result } of toolResults) {
      const content = textsOf(result).join('\n')
      this.appendTranscript(run, { role: 'tool', content, toolName, toolCallId })
      this.sendActivity({
        type: 'tool_call',
        content: cutText(content, SHOWN_OF_TOOL_RESULT),
        toolName,
        activityIcons: mergeActivityIcons(run.getToolCallIcons(toolCallId), iconsForTool(toolName)),
      })
    }
  }

  /** Answers what the run gives back: nothing when the reply became a reaction to the user's message. */
  endChatTurn(run: AgentRun, reply: string): string {
    const emoji = readEmojiReply(reply)
    if (emoji) this.react(run, emoji)
    else this.tellReply(run, reply)
    this.sendActivity({ type: 'run_done' })
    return emoji ? '' : reply
  }

  /** To the user's message. The agent need not say anything more. */
  react(run: AgentRun, emoji: string): void {
    const { config, broadcastToWindows, now } = this.#dependencies
    run.hasReacted = true
    if (this.#isClosed) return
    broadcastToWindows('tarvio:agent-reaction', {
      agentId: config.id,
      agentName: config.name,
      emoji,
      targetPromptSnippet: run.promptSnippet,
      timestamp: now(),
    })
  }

  /** The answer to the user, with what was said on the way to it. */
  tellReply(run: AgentRun, reply: string): void {
    const content = reply.trim()
    if (!content) return
    const narration = run.chatTurnTexts.map((text) => text.trim()).filter((text) => text !== content)
    this.appendTranscript(run, {
      role: 'assistant',
      content,
      ...(narration.length > 0 && { narrationContent: narration.join('\n\n') }),
      model: this.#dependencies.config.model,
      displayMode: 'chat',
    })
  }
}

/** What is asked in the inbox is answered there, and is no part of the chat with the agent. */
function originOf({ context, replyToDelivery }: AgentRun) {
  const { source, requestedBy } = context
  return { source, requestedBy, ...(replyToDelivery && { displayMode: 'hidden' as const }) }
}
