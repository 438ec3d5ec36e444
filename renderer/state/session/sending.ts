/*
 * Takes a prompt from the active tab to whatever answers it: a coding CLI, the engine, or the orb
 * builder. The message is put into the tab and the tab marked as busy before the first wait. After
 * that come the choice of backend, the organisation and the packing of the prompt, and the tab is
 * looked at again before the request id is set, as the user may have changed their mind meanwhile.
 * Sending again runs through the same function, with the files of the old prompt as its third
 * argument.
 */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { activeTab, openPanel } from '../session-selectors.ts'
import type { SendingActions } from '../session-store-types.ts'
import { type SessionTab, sentFiles, type TabMessage } from '../session-tab.ts'
import { answerOf } from './bridge-answer.ts'
import { changeTab, newMessage, type SessionAccess, workingFolder } from './changes.ts'
import { type CliProblem, type CliRoute, cliRouteOf } from './cli-routes.ts'
import { promptForEngine } from './engine-request.ts'
import { isOrbWish, type SendOrbWish } from './orb-building.ts'
import { deliverPrompt, isStillWanted, packPrompt, prepareMemory } from './outgoing-prompt.ts'
import { ALREADY_RUNNING, failRequest } from './run-state.ts'
import { deriveTabTitle } from './tab-title.ts'

type Dependencies = {
  tarvio: TarvioBridge
  persistTabTail: (tabId: string, when?: 'now') => void
  persistMessage: (tabId: string, message: TabMessage) => void
  /** The organisation that the user looks at. */
  activeOrgId: () => string | null
  sendOrbWish: SendOrbWish
  /** While what answers by default is still being looked for. */
  whenBackendChosen: () => Promise<void> | undefined
}

/**
 * `sentAgain` holds the files of a prompt that is sent a second time. An empty list still counts
 * as sending again; only `undefined` means a new prompt.
 */
export function createSendMessage(
  access: SessionAccess,
  { tarvio, persistTabTail, persistMessage, activeOrgId, sendOrbWish, whenBackendChosen }: Dependencies,
): SendingActions['sendMessage'] {
  return async (typed, projectPath, sentAgain) => {
    // A snapshot: windows, tabs and settings picked during the waits below do not change this
    // request, except for the mode and model read again further down.
    let chosen = access.getState()
    const tab = activeTab(chosen)
    if (!tab || tab.status === 'connecting') return
    if (tab.status === 'running') return chosen.addSystemMessage(ALREADY_RUNNING)

    // Stays undefined when something other than plain notes followed the old prompt. The text is
    // then added at the end like a new one.
    const unanswered = sentAgain && unansweredPrompt(tab.messages)
    // On a repeat the memory is prepared from the messages before the old prompt, so that the
    // prompt is not part of its own history.
    const before = prepareMemory(tarvio, chosen, unanswered ? { ...tab, messages: unanswered.earlier } : tab)
    const tabId = before.id
    const requestId = crypto.randomUUID()
    const folder = projectPath || workingFolder(chosen, before)
    const attachments = sentAgain ?? before.attachments
    const { selectedWindowContexts: windows, selectedTabContexts: tabs } = chosen
    // The fields of the old prompt come first, so files, windows and tabs of now replace them. An
    // empty list spreads a 0, which adds nothing and leaves the old field in place.
    const message = newMessage('user', typed, {
      ...unanswered?.prompt,
      ...(attachments.length && { attachments: [...attachments] }),
      ...(windows.length && {
        connectedWindows: windows.map(({ ownerName, iconBase64 }) => ({ name: ownerName, iconBase64 })),
      }),
      ...(tabs.length && { connectedTabs: tabs.map(({ tabId: _, ...tab }) => tab) }),
    })
    // Nothing is awaited before this, so a second Enter finds the tab busy.
    const asked = ({ messages, title }: SessionTab) => ({
      status: 'connecting' as const,
      currentActivity: 'Sending...',
      messages: [...(unanswered?.earlier ?? messages), message],
      title: messages.some(({ role }) => role === 'user') ? title : deriveTabTitle(typed),
      activeRequestId: null,
      needsContextRecovery: false,
      isAnswerUnwanted: false,
      ...(!sentAgain && { attachments: [] }),
    })
    changeTab(access, tabId, asked, openPanel(chosen) ? {} : { isExpanded: true }) // or the answer would come unseen
    persistTabTail(tabId, 'now')
    // These notes have just left the tab. They are saved once more with a mark, or their stored
    // rows would still count as part of the conversation.
    for (const note of unanswered?.notes ?? []) persistMessage(tabId, { ...note, isWithdrawn: true })

    const choice = whenBackendChosen()
    if (choice) {
      await choice // or the prompt would go elsewhere than the picker says
      if (!isStillWanted(access, { before, message })) return
      const { chatMode, preferredModel } = access.getState()
      // Only mode and model can depend on what was waited for; the selected windows and tabs stay
      // those of the moment of sending.
      chosen = { ...chosen, chatMode, preferredModel }
    }
    const outgoing = { chosen, before, requestId, folder, message }
    // An orb wish leaves here, with the tab still connecting and without an active request id.
    if (isOrbWish(outgoing)) return sendOrbWish(outgoing)
    const orgId = activeOrgId()
    if (orgId) await answerOf(tarvio.setBrainActiveOrg(orgId))
    const packed = await packPrompt(tarvio, outgoing)
    // One check covers both waits above, and it must come before the tab gets its request id.
    if (!isStillWanted(access, outgoing)) return

    const isForCli = cliRouteOf(chosen) !== undefined
    // A CLI counts as running from here on. For the engine the status stays 'connecting', and a
    // tab without a chosen folder is now bound to the one this prompt uses.
    changeTab(access, tabId, ({ hasChosenDirectory }) => ({
      activeRequestId: requestId,
      lastHandledChatMode: chosen.chatMode,
      askedChatMode: chosen.chatMode,
      preferredModel: chosen.preferredModel,
      ...(isForCli
        ? { status: 'running', currentActivity: 'Thinking...' }
        : { currentActivity: 'Starting...', queuedPrompts: [] }),
      ...(!isForCli && !hasChosenDirectory && { workingDirectory: folder, hasChosenDirectory: true }),
    }))
    persistTabTail(tabId)
    const text = isForCli ? packed.text : promptForEngine(packed.text, before, chosen)
    const problem = await deliverPrompt(access, tarvio, outgoing, { ...packed, text })
    // Empty in two cases: nothing went wrong, or the problem is one that needs no words, such as a
    // busy Codex.
    const failure = problem && problemText(problem)
    if (!failure) return
    failRequest(access, tabId, requestId, failure)
    persistTabTail(tabId)
  }
}

/**
 * Does nothing in a tab without a prompt. The folder is left undefined, so it is worked out anew
 * from the current state.
 */
export function createRetryPrompt({ getState }: SessionAccess): SendingActions['retryPrompt'] {
  return async () => {
    const state = getState()
    const prompt = activeTab(state)?.messages.findLast(({ role }) => role === 'user')
    if (prompt) await state.sendMessage(prompt.content, undefined, sentFiles(prompt))
  }
}

/** The last prompt, when nothing but notes on its failure came after it: sent again, it takes its own place. */
function unansweredPrompt(messages: TabMessage[]) {
  // For user, assistant, user, system this gives 2: the first two messages are `earlier` and the
  // last is the only note. Without a user message it is -1, `messages[-1]` is undefined and so is
  // the result.
  const at = messages.findLastIndex(({ role }) => role === 'user')
  const prompt = messages[at]
  const notes = messages.slice(at + 1)
  if (!prompt || notes.some(({ role, isNews }) => role !== 'system' || isNews)) return undefined
  return { prompt, notes, earlier: messages.slice(0, at) }
}

const REFUSALS: Record<CliRoute, string> = {
  ollama: 'Failed to send message to Ollama Code session.',
  claude: 'Failed to send message to Claude.',
  codex: 'Failed to send message to ChatGPT.',
  gemini:
    'Failed to send message to Gemini. Sign in with Google in Settings > Connections, or add a Google API key in Settings > AI Providers.',
}
const CODEX_REFUSALS = {
  /** It is at work in this tab already, and its events go on. */
  busy: undefined,
  not_installed:
    'ChatGPT is not available. Sign in with ChatGPT in Settings > Connections, or add an OpenAI API key in Settings > AI Providers.',
  no_auth:
    'ChatGPT is not authenticated. Sign in with ChatGPT in Settings > Connections, or add an OpenAI API key in Settings > AI Providers.',
}

/**
 * An error text wins over a reason, and a reason over the general refusal of the route.
 */
function problemText(problem: CliProblem): string | undefined {
  if ('error' in problem) return problem.error
  return problem.reason ? CODEX_REFUSALS[problem.reason] : REFUSALS[problem.refusedBy]
}
