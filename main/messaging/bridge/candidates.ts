/** Who answers a message from outside, in which order, and when nobody else may try any more. */
import { splitAttachmentMarkers, writeAttachmentMarker } from '../../../window-bridge/attachment-markers.ts'
import { publicTextRules, sanitizePublicAssistantText, type UserSubjects } from '../../../window-bridge/public-text.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { setAwakeTimeout } from '../../cli/processes/awake-timeout.ts'
import { type ExternalContext, SMALL_MODEL_BLOCKLIST } from '../../engine/index.ts'
import type { ExternalMessageEnvelope } from '../daemon-contract.ts'
import { answerTextOf } from './answer-text.ts'
import type { ConversationNotes } from './conversation-notes.ts'
import type { ExternalBridgeDependencies } from './external-bridge-server.ts'
import type { PreparedExternalMedia } from './external-media.ts'
import { buildExternalChannelContext, buildExternalMessageText, looksLikeDesktopControl } from './external-message.ts'

const BRIDGE_CANDIDATE_TIMEOUT_MS = 480_000
const BRIDGE_DESKTOP_CANDIDATE_TIMEOUT_MS = 180_000
/**
 * In the order in which they are asked, whatever model the user has chosen in the app.
 */
const CLI_MODELS = ['claude-code', 'codex', 'gemini-cli']
/** Its models share one conversation. */
const MAIN_CHAT = 'main-chat'

const TOOK_TOO_LONG = 'That took me too long, so I have stopped. Please check what is done before you ask again.'
const BROKE_OFF = 'I started on this but could not finish. Please check what is done before you ask again.'

export type BridgeReply = { status: number } & Record<string, unknown>

type Dependencies = Pick<
  ExternalBridgeDependencies,
  'engine' | 'cliDispatcher' | 'userFacts' | 'factExtraction' | 'findFirstUsableApiModel' | 'candidateTimeoutMs' | 'log'
>
type Message = {
  envelope: ExternalMessageEnvelope
  prepared: PreparedExternalMedia
  externalContext: ExternalContext
  tabId: string
  notes: ConversationNotes
  /** Nobody waits for the answer any more. */
  gone: AbortSignal
}
/** null: this one has neither answered nor done anything, so the next one may try. */
type Outcome = { text: string } | null

/**
 * A class of its own, so that askCandidates can tell the bridge's limit from an error that the
 * candidate itself has thrown.
 */
export class BridgeCandidateTimeoutError extends Error {
  constructor(model: string, timeoutMs: number) {
    super(`bridge candidate ${model} timed out after ${timeoutMs}ms`)
  }
}

/**
 * Asks one candidate after another until one has an outcome. Null and ordinary errors pass the
 * question on; an answer, a timeout or an error that speaks of 'aborted' or 'timeout' ends the
 * search, because work may have been done by then.
 */
export async function askCandidates(message: Message, dependencies: Dependencies): Promise<BridgeReply> {
  const { envelope, prepared, notes, gone } = message
  const { cliDispatcher, candidateTimeoutMs, log } = dependencies
  const text = buildExternalMessageText(envelope.text ?? '', prepared.media, prepared.transcripts)
  // Noted before anybody is asked, so the subjects stay known for later questions even if this one
  // gets no answer.
  notes.noteQuestion(text)
  const isForDesktop = looksLikeDesktopControl(text)
  // A configured limit replaces both defaults, which are 3 minutes for work on the desktop and 8
  // minutes for the rest.
  const timeoutMs =
    candidateTimeoutMs ?? (isForDesktop ? BRIDGE_DESKTOP_CANDIDATE_TIMEOUT_MS : BRIDGE_CANDIDATE_TIMEOUT_MS)

  const candidates = listCandidates(message.tabId, dependencies)
  for (const model of candidates) {
    // Leaves the loop for the reply without a result at the end, so no further model begins work
    // for nobody.
    if (gone.aborted) break
    const via = cliDispatcher.isCliModel(model) ? 'cli' : 'engine'
    const candidate =
      via === 'cli'
        ? cliCandidate(model, text, message, dependencies)
        : engineCandidate(model, text, message, dependencies)
    try {
      const outcome = await withCandidateTimeout(candidate, { model, timeoutMs, gone })
      if (!outcome) continue
      const answer = publicAnswerTo(text, outcome.text, notes.subjects)
      // A CLI is noted under its own name, all engine models under MAIN_CHAT. The candidates must
      // ask for news by the same names, or they would be told their own answers again.
      notes.noteAnswer(via === 'cli' ? model : MAIN_CHAT, text, answer)
      return { status: 200, ok: true, text: answer, modelUsed: model, via }
    } catch (error) {
      // Must be tested by class: the error's text says 'timed out', which the pattern further down
      // does not look for, so the next candidate would begin while the work of this one may be
      // half done.
      if (error instanceof BridgeCandidateTimeoutError) {
        const told = isForDesktop ? timeoutText(timeoutMs) : TOOK_TOO_LONG
        return { status: 200, ok: true, text: told, modelUsed: model, via, timedOut: true }
      }
      const reason = errorMessage(error)
      if (/aborted|timeout/.test(reason)) return { status: 500, ok: false, error: reason, modelTried: model }
      log(`[external-bridge] ${model} failed: ${reason}`)
    }
  }
  const error = `engine returned no result for any of: ${candidates.join(', ')}. Open Tarvio, start a chat with the model you want to use for phone bridge, then retry. (Last tried: ${candidates.at(-1)})`
  return { status: 200, ok: false, error }
}

/** A file is sent whatever its path says: the writer does not see that. */
function publicAnswerTo(question: string, answer: string, subjects: UserSubjects): string {
  const rules = publicTextRules(question, subjects)
  // On a refusal the answer goes through whole, with its markers still in it, and none is put back
  // afterwards. Otherwise a file would be sent along with the refusal.
  if (rules.refuses) return sanitizePublicAssistantText(answer, rules)
  const { text, references } = splitAttachmentMarkers(answer)
  const shown = sanitizePublicAssistantText(text, rules)
  return [shown, ...references.map(writeAttachmentMarker)].filter(Boolean).join('\n')
}

/** The coding CLIs first, and last the models that are too small for the work. */
export function listCandidates(
  tabId: string,
  { engine, findFirstUsableApiModel }: Pick<Dependencies, 'engine' | 'findFirstUsableApiModel'>,
): string[] {
  const firstTabId = engine.getFirstTabId()
  // The order of preference: the model of this conversation, that of the first tab, then the first
  // usable API model.
  const models = [
    engine.getTabModel(tabId),
    firstTabId ? engine.getTabModel(firstTabId) : null,
    findFirstUsableApiModel(),
  ].filter((model) => model !== null)
  const isSmall = (model: string) => SMALL_MODEL_BLOCKLIST.test(model)
  // The Set keeps the first place of a name that comes twice. With 'qwen3' in the tab and
  // 'claude-sonnet-4-6' as API model, the list is the three CLIs, 'claude-sonnet-4-6' and then
  // 'qwen3', as that one is small.
  return [...new Set([...CLI_MODELS, ...models.filter((model) => !isSmall(model)), ...models.filter(isSmall)])]
}

/** `onTurn` is called when it begins, where it has to wait for others. */
type Candidate = { ask: (onTurn: () => void) => Promise<Outcome>; stop: () => void }

function cliCandidate(
  model: string,
  text: string,
  { envelope, externalContext, tabId, notes }: Message,
  { cliDispatcher, userFacts, factExtraction }: Dependencies,
): Candidate {
  // An envelope without a peer counts as the user's own chat.
  const isOfUser = !envelope.peer?.isGroup
  const question = buildExternalChannelContext(withNews(envelope, notes, model), text, 'subscription_create')
  const prompt = isOfUser ? userFacts.getUserMemoryCliPrefix() + question : question
  return {
    async ask(onTurn) {
      const answer = await cliDispatcher.send(model, prompt, tabId, externalContext, onTurn)
      // Not awaited, so the answer does not wait for it. Only the writer's text is read for facts,
      // not the prompt with its context.
      if (answer && isOfUser) void factExtraction.extractUserMemoryFromText(text)
      // Has to come before the text is read: an empty text would become the line that all is done.
      if (answer?.brokeOff) return { text: BROKE_OFF }
      // Null is passed on so that the next one may try, while an empty text is an answer.
      return answer && { text: answerTextOf(answer.text) }
    },
    stop: () => cliDispatcher.abort(model, tabId),
  }
}

function engineCandidate(
  model: string,
  text: string,
  { envelope, prepared, externalContext, tabId, notes }: Message,
  { engine }: Dependencies,
): Candidate {
  const { imageAttachments: images, documentAttachments: documents } = prepared
  return {
    // Takes no onTurn, so the time limit runs from the call on.
    async ask() {
      let hasUsedTools = false
      const answer = await engine.sendMessage({
        text: buildExternalChannelContext(withNews(envelope, notes, MAIN_CHAT), text, 'notify_me_when_agent_finishes'),
        tabId,
        model,
        ...(images.length > 0 && { images }),
        ...(documents.length > 0 && { documents }),
        externalContext,
        onToolCall: () => {
          hasUsedTools = true
        },
      })
      if (answer) return { text: answerTextOf(answer.result) }
      // Without an answer, a single tool call decides: something may have changed already, and
      // another model could do it a second time.
      return hasUsedTools ? { text: BROKE_OFF } : null
    },
    stop: () => engine.abort(tabId),
  }
}

/** What others have answered since this one did, such as while its limit was reached. */
function withNews(envelope: ExternalMessageEnvelope, notes: ConversationNotes, partner: string) {
  // A partner that has not answered yet gets all exchanges still kept. They come before what the
  // envelope itself brings along.
  return { ...envelope, earlier: [...notes.newsFor(partner), ...(envelope.earlier ?? [])] }
}

/**
 * Lets the candidate race against a time limit. Waiting for its turn and the turn itself each get
 * the full limit, since onTurn starts the timer anew.
 */
async function withCandidateTimeout(
  { ask, stop }: Candidate,
  { model, timeoutMs, gone }: { model: string; timeoutMs: number; gone: AbortSignal },
): Promise<Outcome> {
  // Can only be rejected, so the race is won by an answer, by the candidate's own error or by the
  // limit.
  const late = Promise.withResolvers<never>()
  const startTimer = () =>
    setAwakeTimeout(() => {
      stop()
      late.reject(new BridgeCandidateTimeoutError(model, timeoutMs))
    }, timeoutMs)
  let stopTimer = startTimer()
  const restartTimer = () => {
    stopTimer()
    stopTimer = startTimer()
  }
  // This only stops the candidate; the race still ends through the candidate itself or the limit.
  // A signal that was aborted earlier would not fire here, which is why askCandidates looks at it
  // right before.
  gone.addEventListener('abort', stop)
  try {
    return await Promise.race([ask(restartTimer), late.promise])
  } finally {
    // A timer left running would later stop another run in the same conversation.
    stopTimer()
    gone.removeEventListener('abort', stop)
  }
}

function timeoutText(timeoutMs: number): string {
  return `I tried to handle that through Tarvio's desktop automation, but the run timed out after ${Math.round(timeoutMs / 1_000)} seconds. I stopped it so the chat does not hang.`
}
