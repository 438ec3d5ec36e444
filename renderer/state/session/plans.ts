/** What follows the user's decision on a plan of Claude Code. */
import type { PlanProposal } from '../../../window-bridge/chat.ts'
import { PROCEED_WITH_PLAN } from '../../../window-bridge/cli-sessions.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { RunActions, SessionState } from '../session-store-types.ts'
import type { ChatMode, SessionTab, TabMessage } from '../session-tab.ts'
import { changeTab, findTab, newMessage, type SessionAccess, workingFolder } from './changes.ts'
import { cliRouteOf, promptCli } from './cli-routes.ts'
import { buildConversationContextDigest } from './conversation-digest.ts'

/**
 * Takes a pending plan off its tab and passes it to whoever shall carry it out. An approved plan
 * goes to the Claude Code session of the tab, or through promptCli with a digest of the
 * conversation if that session doesn't take it. A switch to another CLI goes through promptCli
 * directly, while a switch to chat or build adds the plan to the messages for the next question.
 * Any other decision just clears the plan.
 */
const EXECUTE = 'Execute the approved plan above. Do NOT re-plan.'

type Dependencies = { tarvio: TarvioBridge; persistTabTail: (tabId: string, when?: 'now') => void }

export function createPlanDecision(
  access: SessionAccess,
  { tarvio, persistTabTail }: Dependencies,
): RunActions['resolvePendingPlan'] {
  const fail = (tabId: string, message: string) =>
    access.getState().handleError(tabId, { message, stderrTail: [], exitCode: null, elapsedMs: 0, toolCallCount: 0 })

  return async (tabId, decision, { targetChatMode, targetModel } = {}) => {
    const plan = findTab(access, tabId)?.pendingPlan
    // A second decision on the same plan ends here, because the first clears pendingPlan before it
    // waits for anything. A switch that names no chat mode leaves the plan pending.
    if (!plan || (decision === 'switched' && !targetChatMode)) return
    const choice = targetChatMode && decision === 'switched' ? choiceOf(targetChatMode, targetModel) : undefined
    changeTab(
      access,
      tabId,
      ({ messages }) => ({
        pendingPlan: null,
        currentActivity: '',
        ...(choice && { preferredModel: choice.preferredModel, lastHandledChatMode: choice.chatMode }),
        ...(choice && isForChat(choice) && withPlan(messages, plan)),
      }),
      choice,
    )
    persistTabTail(tabId, 'now')
    // Read only after changeTab, so that the route, the folder and the models follow from what
    // this decision has changed.
    const state = access.getState()
    const tab = findTab(access, tabId)
    const isApproved = decision === 'approved'
    const route = isApproved ? 'claude' : choice && cliRouteOf(state)
    if (!tab || !route) return
    changeTab(access, tabId, () => beginRun(isApproved ? 'code' : state.chatMode))
    // False and a rejected call are treated alike: both lead on to promptCli below. A switched
    // plan never tries this.
    if (isApproved && (await tarvio.claudeCodeSend(PROCEED_WITH_PLAN, tabId).catch(() => false))) return

    // Another one carries it out, or its author, whose session has ended since.
    const session = {
      tab: { ...tab, planMode: 'execute' as const },
      folder: workingFolder(state, tab),
      digest: buildConversationContextDigest(tab.messages, plan),
      models: isApproved ? state : { ...state, claudeCodePermissions: 'bypass' },
    }
    const problem = await promptCli(tarvio, route, session, { text: EXECUTE, typed: EXECUTE })
    if (!problem) return
    fail(tabId, 'error' in problem ? problem.error : 'The plan could not be handed over.')
    // The plan comes back so that the user can decide again, unless a newer one has arrived during
    // the wait.
    changeTab(access, tabId, ({ pendingPlan }) => ({ pendingPlan: pendingPlan ?? plan }))
  }
}

/** The turn that proposed the plan has ended. */
const beginRun = (askedChatMode: ChatMode): Partial<SessionTab> => ({
  status: 'running',
  currentActivity: 'Working...',
  activeRequestId: crypto.randomUUID(),
  askedChatMode,
})

/** The chat engine has not seen this conversation: the next question tells it of the plan, and has it carried out. */
const withPlan = (messages: TabMessage[], { planMarkdown }: PlanProposal): Partial<SessionTab> => ({
  planMode: 'execute',
  messages: [...messages, newMessage('assistant', planMarkdown, { isPlan: true })],
  needsContextRecovery: true,
})

const isForChat = ({ chatMode }: Pick<SessionState, 'chatMode'>) => chatMode === 'chat' || chatMode === 'build'

/**
 * For 'codex' and model 'm' this gives preferredModel null and codexModel 'm'; for 'chat' it gives
 * preferredModel 'm' and no CLI field. Without a model the CLI fields are left out rather than set
 * to undefined, so that merging the choice doesn't overwrite an earlier one.
 */
function choiceOf(
  chatMode: ChatMode,
  model: string | undefined,
): Partial<SessionState> & Pick<SessionState, 'chatMode' | 'preferredModel'> {
  return {
    chatMode,
    preferredModel: isForChat({ chatMode }) ? (model ?? null) : null,
    ...(model && chatMode === 'code' && { claudeCodeModel: model }),
    ...(model && chatMode === 'codex' && { codexModel: model }),
    ...(model && chatMode === 'gemini' && { geminiModel: model }),
  }
}
