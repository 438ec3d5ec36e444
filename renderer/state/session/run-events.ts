/**
 * Turns what a run reports into the conversation of its tab. Streamed text touches nothing but the answer being written;
 * everything else changes the tab.
 */
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import {
  type AssistantPayload,
  type EventOfType,
  type NormalizedEvent,
  type NormalizedEventType,
  USAGE_COUNTERS,
} from '../../../window-bridge/chat.ts'
import {
  PUBLIC_INTERNAL_ANSWER,
  type PublicTextRules,
  sanitizePublicAssistantText,
} from '../../../window-bridge/public-text.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { formatCuaAction } from '../../automation/trace-texts.ts'
import type { RunActions } from '../session-store-types.ts'
import { isBusy, type SessionTab } from '../session-tab.ts'
import { AnswerWriter } from './answer-writer.ts'
import { answerOf } from './bridge-answer.ts'
import { changeTab, findTab, newMessage, type SessionAccess } from './changes.ts'
import { isServedByCli } from './cli-routes.ts'
import { ConversationRules } from './conversation-rules.ts'
import { ALREADY_RUNNING, endedRun, HIDDEN_FAILURE, withFailure } from './run-state.ts'
import { completeToolCard, newToolCard, withToolInputs } from './tool-cards.ts'

/**
 * Both texts of stopTab begin with this word, and cua_step_progress recognises a stop by it. A
 * text that starts differently would be overwritten by the next step.
 */
const STOPPING = 'Stopping'
/** For instance when a command in the background has ended. */
const WENT_ON = 'Claude went on by itself.'

type Dependencies = {
  tarvio: TarvioBridge
  persistTabTail: (tabId: string, when?: 'now') => void
  /** Called at the end of every run. */
  runCompleted: () => void
}

/**
 * What an effect needs to know beyond its tab and event. applyEvent works it out anew for each
 * event.
 */
type Surroundings = { rules: PublicTextRules; isInView: boolean }
/**
 * Ties each effect to the event of its own type. An effect returns only the fields that change and
 * leaves storing, and the text being written, to applyEvent.
 */
type Effects = {
  [Type in NormalizedEventType]?: (
    tab: SessionTab,
    event: EventOfType<Type>,
    surroundings: Surroundings,
  ) => Partial<SessionTab>
}

/** How each event changes its tab; those that are not here change nothing. */
const EFFECTS: Effects = {
  // A warm-up brings the same facts about the session, but no run begins and no queued prompt is
  // taken.
  session_init: (tab, { isWarmup, ...session }) => ({
    claudeSessionId: session.sessionId,
    sessionModel: session.model,
    sessionTools: session.tools,
    sessionMcpServers: session.mcpServers,
    sessionVersion: session.version,
    ...(!isWarmup && startedRun(tab)),
  }),
  // The card keeps both the id and the index of the call, because later events refer to it by one
  // or the other: inputs by id, completions by index.
  tool_call: ({ messages }, { toolName, toolId, index }) => ({
    currentActivity: 'Working...',
    messages: [...messages, newToolCard(toolName, 'running', { toolCall: { id: toolId, index } })],
  }),
  tool_call_complete: ({ messages }, event, { rules }) => ({
    currentActivity: 'Thinking...',
    messages: completeToolCard(messages, event, rules),
  }),
  // With step 2 and one navigation to a.b this gives 'Step 2 · Navigate a.b'. Once the user has
  // asked to stop, progress no longer touches the text.
  cua_step_progress: ({ currentActivity }, { data: { stepNumber, actions } }) =>
    currentActivity.startsWith(STOPPING)
      ? {}
      : { currentActivity: [`Step ${stepNumber}`, ...actions.map(formatCuaAction)].join(' · ') },
  automation_trace: ({ messages }, { summary }) => ({
    messages: [...messages, newToolCard('Tarvio action', 'completed', { content: summary || '' })],
  }),
  task_update: ({ messages }, { message }) => ({ messages: withToolInputs(messages, message.content) }),
  // A stopped CLI reports its end as a completion too. It must not go through completedRun, which
  // would overwrite the last result and its cost.
  task_complete: (tab, event, { isInView }) => (isStop(event) ? stoppedCli(tab) : completedRun(tab, event, isInView)),
  error: (tab, { message, isError }, { rules }) => {
    if (!isError) return stoppedRun(tab)
    // The note is added to the messages that endedRun returns, not to those of the tab, or its
    // changes to them would be lost.
    const ended = endedRun(tab, 'failed')
    const note = newMessage('system', failureText(message, rules))
    return { ...ended, messages: [...ended.messages, note], permissionDenied: null }
  },
  session_dead: (tab, { exitCode }) => {
    const ended = endedRun(tab, 'dead')
    const note = newMessage('system', `Session ended unexpectedly (exit ${exitCode})`)
    return { ...ended, messages: [...ended.messages, note], permissionDenied: null }
  },
  // A question asked again replaces its earlier entry and moves to the end, so each questionId is
  // in the queue once and one answer removes it.
  permission_request: ({ permissionQueue }, { questionId, toolName, toolDescription, toolInput, options }) => ({
    currentActivity: 'Waiting for confirmation',
    permissionQueue: [
      ...permissionQueue.filter((waiting) => waiting.questionId !== questionId), // it may be asked again
      {
        questionId,
        toolTitle: toolName,
        toolDescription: toolDescription ?? '',
        toolInput: toolInput ?? {},
        options: options.map(({ id, kind, label }) => ({ optionId: id, kind, label })),
      },
    ],
  }),
  rate_limit: ({ messages }, { status, rateLimitType, resetsAt }) => {
    // The event also comes when nothing is limited, and then the user is told nothing.
    if (status === 'allowed') return {}
    const time = new Date(resetsAt).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
    return { messages: [...messages, newMessage('system', `Rate limited (${rateLimitType}). Resets at ${time}.`)] }
  },
  plan_proposed: (_, { plan }) => ({ pendingPlan: plan, currentActivity: 'Plan ready for review' }),
  plan_resolved: () => ({ pendingPlan: null, currentActivity: '' }),
}

/**
 * Decides three things: the answer is ended instead of paused, the tab is stored at once, and the
 * event may be held back as the end of an earlier run.
 */
const ENDS_OF_RUNS: ReadonlySet<NormalizedEventType> = new Set(['task_complete', 'error', 'session_dead'])
/** What they change is not stored. */
const UNSAVED: ReadonlySet<NormalizedEventType> = new Set(['permission_request', 'plan_proposed', 'plan_resolved'])

/**
 * Takes one queued prompt for each run that starts. With a and b waiting, a becomes a user message
 * and b stays for the next start; with an empty queue the messages are left alone.
 */
function startedRun({ queuedPrompts, messages }: SessionTab): Partial<SessionTab> {
  const [next, ...later] = queuedPrompts
  return {
    status: 'running',
    currentActivity: 'Thinking...',
    needsContextRecovery: false,
    ...(next !== undefined && { queuedPrompts: later, messages: [...messages, newMessage('user', next)] }),
  }
}

function completedRun(
  tab: SessionTab,
  { usage, ...event }: EventOfType<'task_complete'>,
  isInView: boolean,
): Partial<SessionTab> {
  // The counters add up over the runs of the tab: 10 input tokens before and 5 now make 15, and a
  // counter missing on either side counts as 0. hasUnread is only ever set here, never cleared, so
  // a run that ends in view does not hide an earlier unread answer.
  return {
    ...endedRun(tab, 'completed'),
    lastResult: {
      totalCostUsd: event.costUsd,
      durationMs: event.durationMs,
      numTurns: event.numTurns,
      usage,
      sessionId: event.sessionId,
    },
    cumulativeUsage: Object.fromEntries(
      USAGE_COUNTERS.map((counter) => [counter, (tab.cumulativeUsage[counter] ?? 0) + (usage[counter] ?? 0)]),
    ),
    hasUnread: tab.hasUnread || !isInView,
    permissionDenied: event.permissionDenials?.length ? { tools: event.permissionDenials } : null,
  }
}

/** The user wanted it so: nothing has failed. */
function stoppedRun(tab: SessionTab): Partial<SessionTab> {
  const ended = endedRun(tab, 'completed')
  return { ...ended, messages: [...ended.messages, newMessage('system', 'Stopped.')], permissionDenied: null }
}

/** What the latest run has cost stays known. The CLI may only have waited in the tab. */
function stoppedCli(tab: SessionTab): Partial<SessionTab> {
  // An idle tab is left unchanged, so a stop that is reported twice leaves one note.
  return isBusy(tab) ? stoppedRun(tab) : {}
}

/** Follows at once when the user has stopped a coding CLI. */
function isStop(event: NormalizedEvent): boolean {
  // All three must hold, so a completion with a session id counts as an ordinary end even when its
  // result reads the same.
  return event.type === 'task_complete' && event.result === 'Interrupted' && !event.sessionId
}

function textOf({ content }: AssistantPayload): string {
  // Blocks of other kinds, such as tool calls, count as empty text, and the text blocks are joined
  // with nothing between them.
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('')
}

function failureText(message: string, rules: PublicTextRules): string {
  const text = sanitizePublicAssistantText(message, rules)
  // When the rules replace the whole message with the public refusal, that sentence would make no
  // sense as an error, so a general failure text is shown instead.
  return text === PUBLIC_INTERNAL_ANSWER ? HIDDEN_FAILURE : `Error: ${text}`
}

export function createRunActions(
  access: SessionAccess,
  { tarvio, persistTabTail, runCompleted }: Dependencies,
): Omit<RunActions, 'resolvePendingPlan'> {
  // Shared by all actions below, so that the text being written and the messages around it are
  // filtered by the same rules.
  const conversationRules = new ConversationRules(access)
  const answers = new AnswerWriter(access, conversationRules)

  function applyEvent<Type extends NormalizedEventType>(tabId: string, event: EventOfType<Type>) {
    const effect = EFFECTS[event.type as Type]
    if (!effect) return
    // Must come before the tab is changed: the text streamed so far gets its place first, and a
    // card or note that the effect appends then stands below it.
    if (ENDS_OF_RUNS.has(event.type)) answers.end(tabId)
    else answers.pause(tabId)
    const { activeTabId, isExpanded } = access.getState()
    const isInView = isExpanded && tabId === activeTabId
    // The effect runs on the tab as it is at the moment of the change, and the rules are drawn
    // from that same tab. While a question waits, everything else in the effect is applied and
    // just the activity text is put back, unless the effect brings a queue of its own.
    changeTab(access, tabId, (tab) => {
      const changed = effect(tab, event, { rules: conversationRules.of(tab), isInView })
      // What else the run reports must not hide that it waits for the user.
      const isAsking = tab.permissionQueue.length > 0 && !changed.permissionQueue
      return isAsking ? { ...changed, currentActivity: tab.currentActivity } : changed
    })
    if (!UNSAVED.has(event.type)) persistTabTail(tabId, ENDS_OF_RUNS.has(event.type) ? 'now' : undefined)
    if (event.type === 'task_complete') runCompleted()
  }

  // Swallows what is left of an answer nobody wants any more. The end of that run is swallowed
  // too, but it clears the mark, so the events after it count again. A warm-up passes, as it
  // belongs to no answer.
  function isOfUnwantedAnswer(tabId: string, event: NormalizedEvent): boolean {
    if (!findTab(access, tabId)?.isAnswerUnwanted || (event.type === 'session_init' && event.isWarmup)) return false
    if (ENDS_OF_RUNS.has(event.type)) changeTab(access, tabId, () => ({ isAnswerUnwanted: false }))
    return true
  }

  /** The next prompt is on its way, and its own run has not begun. */
  function isOfEarlierRun(tabId: string, event: NormalizedEvent): boolean {
    const tab = findTab(access, tabId)
    if (!tab || !ENDS_OF_RUNS.has(event.type)) return false
    // While a CLI is starting, an end is taken for the earlier run's unless it is a stop, which is
    // meant for the start itself. Otherwise an end is too early while the tab is connecting and
    // has no request yet.
    return tab.isCliStarting ? !isStop(event) : tab.status === 'connecting' && tab.activeRequestId === null
  }

  /** Stop also ends a coding CLI that only waited in the tab, while the engine may have to wait for a tool. It tells its own end. */
  function isOfIdleCli(tabId: string, event: NormalizedEvent): boolean {
    if (!isStop(event)) return false
    const tab = findTab(access, tabId)
    // With a request of the engine active in a tab that no CLI serves, the stop cannot be about
    // the run on show. Letting it through would end the tab while the engine is still at work.
    return tab !== undefined && tab.activeRequestId !== null && !isServedByCli(tab)
  }

  return {
    handleNormalizedEvent(tabId, event: NormalizedEvent) {
      // The order matters, because isOfUnwantedAnswer may clear its mark. It is asked first and
      // sees each event, and the other two only test.
      if (isOfUnwantedAnswer(tabId, event) || isOfEarlierRun(tabId, event) || isOfIdleCli(tabId, event)) return
      // The update carries the full text of the message. The writer gets it before applyEvent
      // pauses the answer, so the text is completed while it is still being written.
      if (event.type === 'task_update') answers.complete(tabId, textOf(event.message))
      // Text goes to the writer and not through applyEvent, so the list of tabs stays the same
      // object while an answer streams.
      if (event.type === 'text_chunk') {
        answers.write(tabId, event.text)
        persistTabTail(tabId)
      } else if (event.type === 'error' && `Error: ${event.message}` === ALREADY_RUNNING) {
        // Somebody else's prompt was refused; the run that is going on has not failed.
        const note = newMessage('system', ALREADY_RUNNING)
        // Neither pause nor end is called here, so the text that follows goes on in the same
        // answer, above this note.
        changeTab(access, tabId, ({ messages }) => ({ messages: [...messages, note] }))
      } else applyEvent(tabId, event)
    },
    handleStatusChange(tabId, status, note = WENT_ON) {
      // Clears what would still wait for the user, as an idle tab has nobody left to take an
      // answer.
      const idle = { currentActivity: '', permissionQueue: [], permissionDenied: null }
      changeTab(access, tabId, (tab) => ({
        status,
        ...(status === 'idle' && idle),
        // Or what it says now would count as the answer, and fold the one before away.
        ...(status === 'running' && !isBusy(tab) && { messages: [...tab.messages, newMessage('system', note)] }),
      }))
    },
    handleError(tabId, { message, stderrTail }) {
      answers.end(tabId)
      changeTab(access, tabId, (tab) => {
        const rules = conversationRules.of(tab)
        // The last five lines are cut first and filtered afterwards, so fewer may remain; a line
        // held back is not made up for by an older one. With none left, the failure text stands
        // alone.
        const tail = stderrTail.slice(-5).filter((line) => !rules.disclosure.test(line))
        const ended = endedRun(tab, 'failed')
        const text = [failureText(message, rules), tail.join('\n')].filter(Boolean).join('\n\n')
        // An error event may have told the same failure already, so the text is merged by
        // withFailure and not simply appended.
        return { ...ended, messages: withFailure(ended.messages, text) }
      })
      persistTabTail(tabId, 'now')
    },
    // Ends the run without a note. The status comes from the caller, and the text written so far
    // is kept and stored at once.
    endLostRun(tabId, status) {
      answers.end(tabId)
      changeTab(access, tabId, (tab) => endedRun(tab, status))
      persistTabTail(tabId, 'now')
    },
    stopTab(tabId) {
      withoutWaiting(tarvio.stopTab(tabId))
      changeTab(access, tabId, (tab) => {
        if (!isBusy(tab)) return {}
        // Before a request exists no event would report the end, so the tab is ended here. In the
        // other cases only the activity changes, and the run stays busy until its own end arrives.
        if (tab.status === 'connecting' && !tab.activeRequestId) return stoppedRun(tab)
        const isToolAtWork = tab.messages.some(({ toolStatus }) => toolStatus === 'running')
        return { currentActivity: isToolAtWork ? `${STOPPING} when this step ends...` : `${STOPPING}...` }
      })
    },
    respondPermission(tabId, questionId, optionId) {
      // Kept from before the change, because its title is needed for the note once the entry has
      // left the queue. For an unknown or already answered id nothing is sent, so a second click
      // has no effect.
      const question = findTab(access, tabId)?.permissionQueue.find((waiting) => waiting.questionId === questionId)
      if (!question) return
      // The queue moves on without waiting for the delivery. With Bash and Write waiting, an
      // answer to Bash shows 'Waiting for permission: Write' at once.
      changeTab(access, tabId, (tab) => {
        const permissionQueue = tab.permissionQueue.filter((waiting) => waiting.questionId !== questionId)
        const next = permissionQueue[0]
        return {
          permissionQueue,
          currentActivity: next ? `Waiting for permission: ${next.toolTitle}` : 'Working...',
        }
      })
      // A refusal and a missing answer are treated alike. The question is not put back into the
      // queue; the user only reads that the answer did not arrive.
      answerOf(tarvio.respondPermission(tabId, questionId, optionId)).then((isDelivered) => {
        if (isDelivered) return
        const note = `Your answer about ${question.toolTitle} could not be delivered.`
        changeTab(access, tabId, ({ messages }) => ({ messages: [...messages, newMessage('system', note)] }))
      })
    },
  }
}
