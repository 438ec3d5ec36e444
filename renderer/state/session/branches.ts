/** Versions of a user's message. Each keeps what followed it, and the user can go back to any of them. */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { activeTab } from '../session-selectors.ts'
import type { SendingActions } from '../session-store-types.ts'
import { isBusy, type SessionTab, type TabMessage } from '../session-tab.ts'
import { changeTab, type SessionAccess, UNDATED, workingFolder } from './changes.ts'
import { type CliProblem, type CliRoute, cliRouteOf, isServedByCli } from './cli-routes.ts'
import { isOrbWish, type SendOrbWish } from './orb-building.ts'
import { deliverPrompt, followsCli, isStillWanted, packPrompt, prepareMemory } from './outgoing-prompt.ts'
import { ALREADY_RUNNING, failRequest } from './run-state.ts'

type Dependencies = {
  tarvio: TarvioBridge
  persistTabTail: (tabId: string, when?: 'now') => void
  sendOrbWish: SendOrbWish
}

/**
 * Both actions work alike: `findMessage` splits the active tab at the message, `versionsWithShown`
 * puts the text and the messages now on screen into the list of versions, and `changeTab` swaps in
 * the other version. Only `editAndResend` goes on to `resend`.
 */
export function createBranchActions(
  access: SessionAccess,
  { tarvio, persistTabTail, sendOrbWish }: Dependencies,
): Pick<SendingActions, 'editAndResend' | 'switchBranch'> {
  /** An answer that is still coming would go on under the other version. */
  function findMessage(messageId: string) {
    const state = access.getState()
    const tab = activeTab(state)
    // With no active tab or an unknown id this is -1, and `messages[-1]` is undefined, so both
    // cases end at the check below without a note to the user.
    const at = tab?.messages.findIndex(({ id }) => id === messageId) ?? -1
    const message = tab?.messages[at]
    if (!tab || !message) return undefined
    if (!isBusy(tab)) return { tab, message, before: tab.messages.slice(0, at), after: tab.messages.slice(at + 1) }
    state.addSystemMessage(ALREADY_RUNNING)
    return undefined
  }

  /** `tab` is without the message and what followed it. */
  async function resend(tab: SessionTab, message: TabMessage) {
    const requestId = crypto.randomUUID()
    // Taken once, so that a change of mode or model during the waits below does not split one
    // prompt between two settings. The window and tab contexts selected at this moment are left
    // out.
    const chosen = { ...access.getState(), selectedWindowContexts: [], selectedTabContexts: [] }
    if (isOrbWish({ chosen, before: tab })) return sendOrbWish({ before: tab, message })
    const prepared = prepareMemory(tarvio, chosen, tab)
    // Matters only for modes of the main engine: a tab with no `claudeSessionId`, or whose latest
    // prompt went to a CLI, needs its context recovered.
    const isNewToEngine = !cliRouteOf(chosen) && (!prepared.claudeSessionId || isServedByCli(tab) || followsCli(tab))
    const before = { ...prepared, needsContextRecovery: prepared.needsContextRecovery || isNewToEngine }
    const outgoing = { chosen, before, requestId, folder: workingFolder(chosen, before), message }
    const packed = await packPrompt(tarvio, outgoing)
    // Packing takes time and the tab may have moved on meanwhile; going on would put this
    // request's id over newer state.
    if (!isStillWanted(access, outgoing)) return
    const { chatMode } = chosen
    changeTab(access, before.id, () => ({
      activeRequestId: requestId,
      lastHandledChatMode: chatMode,
      askedChatMode: chatMode,
    }))
    const problem = await deliverPrompt(access, tarvio, outgoing, packed)
    if (problem) failRequest(access, before.id, requestId, `Error: ${problemText(problem)}`)
  }

  return {
    editAndResend(messageId, newContent) {
      const found = findMessage(messageId)
      if (!found) return
      const { tab, message, before, after } = found
      // Must be taken from the old message, before its content is replaced. After a first edit of
      // A to B the list is [A] and `activeBranch` is 1, one past its end: the shown B joins the
      // list only at the next edit or switch.
      const branches = versionsWithShown(message, after)
      const edited = { ...message, content: newContent, branches, activeBranch: branches.length, timestamp: UNDATED }
      changeTab(access, tab.id, () => ({
        messages: [...before, edited],
        status: 'connecting',
        activeRequestId: null,
        currentActivity: 'Starting...',
        needsContextRecovery: false,
        isAnswerUnwanted: false,
      }))
      persistTabTail(tab.id, 'now') // what the user wrote is safe whatever becomes of the prompt
      // Not awaited, so the edit shows at once. `tab` is the copy from before the change, so
      // `resend` still sees the `needsContextRecovery` that was just reset in the store.
      resend({ ...tab, messages: before }, edited)
    },
    switchBranch(messageId, index) {
      const found = findMessage(messageId)
      if (!found) return
      const { tab, message, before, after } = found
      const branches = versionsWithShown(message, after)
      const chosen = branches[index]
      // A message that was never edited counts as showing version 0, so index 0 changes nothing
      // there; nor does an index outside the list.
      if (index === (message.activeBranch ?? message.branches?.length ?? 0) || !chosen) return
      const switched = { ...message, content: chosen.content, branches, activeBranch: index }
      changeTab(access, tab.id, () => ({ messages: [...before, switched, ...chosen.continuation] }))
    },
  }
}

/** The shown version takes its own place among the versions where it has one, else the last. */
function versionsWithShown(
  { content, branches = [], activeBranch = branches.length }: TabMessage,
  after: TabMessage[],
) {
  const shown = { content, continuation: after }
  // With [A, B, C] and `activeBranch` 0, the shown A is written back at 0 with what follows it
  // now. With [A] and `activeBranch` 1, the shown version is added as the second.
  return activeBranch < branches.length ? branches.with(activeBranch, shown) : [...branches, shown]
}

const REFUSALS: Record<CliRoute, string> = {
  ollama: 'Failed to send message to Ollama Code session.',
  claude: 'Failed to send message to Claude.',
  codex: 'Failed to send message to Codex session.',
  gemini: 'Failed to send message to Gemini CLI session.',
}

const problemText = (problem: CliProblem) => ('error' in problem ? problem.error : REFUSALS[problem.refusedBy])
