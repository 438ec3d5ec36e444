/** How an agent's judgement of a message is asked for, whatever the question is. No failure reaches the channel. */
import type { ChannelMessage } from '../../../window-bridge/channels.ts'
import { cutText } from '../../cut-text.ts'
import { type ClassifierDecision, parseClassifierDecision } from './classifier-decision.ts'
import {
  ClassifierCliError,
  type ClassifierPrompt,
  type ClassifierTransport,
  type ClassifierTransports,
} from './classifier-transports.ts'

const MAX_HISTORY_TEXT_LENGTH = 400
/** The beginning of a message tells what it is about, and every agent of the channel pays for reading it. */
const MAX_READ_TEXT_LENGTH = 20_000
const MAX_REASON_LENGTH = 80
const MAX_LOGGED_ANSWER_LENGTH = 200

export type ClassifierInput = {
  agent: { id: string; name: string; role: string; goal: string }
  channel: { id: string; name: string; topic: string | null }
  observed: ChannelMessage
  /** The oldest first. */
  lastMessages: readonly ChannelMessage[]
  threadContext: { inThread: boolean; agentHasParticipated: boolean }
  authorDisplayName: string
  /** Agents that answer in the channel right now. */
  currentlyResponding: readonly { name: string }[]
  youAreTheOnlyOtherMember: boolean
  /** The agent itself, the user, then the other agents. */
  members: readonly string[]
}

type Options = { transport: ClassifierTransport; timeoutMs: number; signal?: AbortSignal }

export type ClassifyChannelMessage = (
  input: ClassifierInput,
  options: Options,
  log: (line: string) => void,
) => Promise<ClassifierDecision>

type Question = {
  prompt: ClassifierPrompt
  /** What is said of a model inside the app that answers nothing. */
  emptyAnswerReason: string
  /** Begins the log lines. */
  tag: string
}

export async function askForDecision(
  transports: Pick<ClassifierTransports, 'ask'>,
  { prompt, emptyAnswerReason, tag }: Question,
  { agent }: ClassifierInput,
  { transport, timeoutMs, signal }: Options,
  log: (line: string) => void,
): Promise<ClassifierDecision> {
  const ignore = (reason: string): ClassifierDecision => ({ decision: 'ignore', reason })
  let answer: string
  try {
    answer = await withinTime(timeoutMs, signal, (ending) => transports.ask(transport, prompt, agent, ending))
  } catch (error) {
    const message = error instanceof ClassifierCliError ? error.message : String(error)
    log(`${tag} transport failed: ${message}`)
    return ignore(`classifier-failed: ${cutText(message, MAX_REASON_LENGTH)}`)
  }
  if (!answer) {
    log(`${tag} transport failed: ${emptyAnswerReason}`)
    return ignore(`classifier-failed: ${emptyAnswerReason}`)
  }
  const decision = parseClassifierDecision(answer)
  if (decision) return decision
  log(`${tag} parse failed: ${cutText(answer, MAX_LOGGED_ANSWER_LENGTH)}`)
  return ignore('classifier-parse-failed')
}

export function isClassifierFailure({ decision, reason }: ClassifierDecision): boolean {
  return decision === 'ignore' && (reason.startsWith('classifier-failed') || reason === 'classifier-parse-failed')
}

/** As it stands in a prompt. */
export function observedText({ body }: ChannelMessage): string {
  return stripObservedTags(cutText(body, MAX_READ_TEXT_LENGTH)).trim()
}

/** One line of a prompt. */
export function historyText({ body }: Pick<ChannelMessage, 'body'>): string {
  const text = cutText(body, MAX_READ_TEXT_LENGTH).replace(/\s+/g, ' ').trim()
  return text.length > MAX_HISTORY_TEXT_LENGTH ? `${cutText(text, MAX_HISTORY_TEXT_LENGTH)}…` : text
}

/** The tags mark where a message begins and ends. What is left of two may make a new one, so it is looked at again. */
export function stripObservedTags(text: string): string {
  const stripped = text.replace(/<\/?observed>/g, '')
  return stripped === text ? text : stripObservedTags(stripped)
}

/** Fails in time, also when what it waits for does not listen to the signal. */
async function withinTime<Value>(
  timeoutMs: number,
  stopped: AbortSignal | undefined,
  run: (signal: AbortSignal) => Promise<Value>,
): Promise<Value> {
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(new Error(`no answer within ${timeoutMs} ms`)), timeoutMs)
  const signal = AbortSignal.any(stopped ? [stopped, timeout.signal] : [timeout.signal])
  const ended = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
  try {
    signal.throwIfAborted()
    return await Promise.race([run(signal), ended])
  } finally {
    clearTimeout(timer)
  }
}
