/** What follows the user's decision on a plan of Claude Code. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { RunActions, SessionState } from '../session-store-types.ts'
import type { ChatMode } from '../session-tab.ts'
import { changeTab, findTab, type SessionAccess, workingFolder } from './changes.ts'
import { cliRouteOf, promptCli } from './cli-routes.ts'
import { buildConversationContextDigest } from './conversation-digest.ts'

const PROCEED = 'Approved. Proceed with the plan.'
const EXECUTE = 'Execute the approved plan above. Do NOT re-plan.'

export function createPlanDecision(access: SessionAccess, tarvio: TarvioBridge): RunActions['resolvePendingPlan'] {
  const fail = (tabId: string, message: string) =>
    access.getState().handleError(tabId, { message, stderrTail: [], exitCode: null, elapsedMs: 0, toolCallCount: 0 })

  return async (tabId, decision, { targetChatMode, targetModel } = {}) => {
    const plan = findTab(access, tabId)?.pendingPlan
    if (!plan || (decision === 'switched' && !targetChatMode)) return
    const choice = targetChatMode && decision === 'switched' ? choiceOf(targetChatMode, targetModel) : undefined
    changeTab(
      access,
      tabId,
      () => ({
        pendingPlan: null,
        currentActivity: '',
        ...(choice && { preferredModel: choice.preferredModel, lastHandledChatMode: choice.chatMode }),
      }),
      choice,
    )
    if (decision === 'approved') {
      const isSent = await tarvio.claudeCodeSend(PROCEED, tabId).catch(errorMessage)
      if (isSent !== true) fail(tabId, isSent || 'Failed to send message to Claude.')
      return
    }

    const state = access.getState()
    const tab = findTab(access, tabId)
    const route = choice && cliRouteOf(state)
    if (!tab || !route) return
    const session = {
      tab: { id: tabId, planMode: 'execute' as const },
      folder: workingFolder(state, tab),
      digest: buildConversationContextDigest(tab.messages, plan),
      models: { ...state, claudeCodePermissions: 'bypass' },
    }
    const problem = await promptCli(tarvio, route, session, { text: EXECUTE, typed: EXECUTE })
    if (problem) fail(tabId, 'error' in problem ? problem.error : 'The plan could not be handed over.')
  }
}

function choiceOf(
  chatMode: ChatMode,
  model: string | undefined,
): Partial<SessionState> & { preferredModel: string | null } {
  const isChat = chatMode === 'chat' || chatMode === 'build'
  return {
    chatMode,
    preferredModel: isChat ? (model ?? null) : null,
    ...(model && chatMode === 'code' && { claudeCodeModel: model }),
    ...(model && chatMode === 'codex' && { codexModel: model }),
    ...(model && chatMode === 'gemini' && { geminiModel: model }),
  }
}
