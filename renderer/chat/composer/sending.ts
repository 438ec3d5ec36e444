/** What Enter and the send button do: the text goes to the main chat, to an agent or into a channel. */
import { settle } from '../../../window-bridge/result.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { isBusy } from '../../state/session-tab.ts'
import { isModelSwitch } from './commands.ts'
import type { ComposerAccess, ComposerDependencies } from './composer.ts'
import { type Draft, EMPTY_DRAFT, joinDrafts } from './draft.ts'
import { serializeForSend } from './mentions.ts'
import { highlightedRow } from './typeahead.ts'

const FILES_STAY = 'Files only go to the main chat, so they stay here.'

export type SendingActions = {
  /** With a list open, it chooses the highlighted row instead. */
  send(): Promise<void>
  /** Ends everything that is at work for the user, in other tabs too. */
  stop(): Promise<void>
}

export function createSendingActions(
  { getState, setState }: ComposerAccess,
  { tarvio, sessions, team }: Pick<ComposerDependencies, 'tarvio' | 'sessions' | 'team'>,
): SendingActions {
  const currentTab = () => activeTab(sessions.getState())
  let waitingIn: string | undefined

  async function postToChannel(channelId: string, draft: Draft, body: string) {
    const posted = await settle(team.channelsPostMessage({ channelId, authorKind: 'user', authorId: 'user', body }))
    if (posted.ok) {
      team.publishLocalChannelMessagePosted(posted.value)
      return setState({ channelSendError: null })
    }
    // The user may have gone on writing.
    const whole = joinDrafts(draft, getState(), getState().text && '\n\n')
    setState({ ...whole, caret: { at: whole.text.length }, typeahead: null, channelSendError: posted.error })
  }

  return {
    async send() {
      const { typeahead, choose, closeTypeahead, switchModel, filesRead } = getState()
      if (typeahead?.rows.length && currentTab()?.status !== 'connecting') {
        const row = highlightedRow(typeahead)
        if (row) choose(row)
        return
      }
      if (typeahead?.rows.length === 0) closeTypeahead()
      if (isModelSwitch(getState().text)) return switchModel()

      const { activeTabId } = sessions.getState()
      if (waitingIn === activeTabId) return // a second Enter would send the files that the first one leaves behind
      waitingIn = activeTabId
      await filesRead // what was just dropped or chosen goes along
      waitingIn = undefined
      if (sessions.getState().activeTabId !== activeTabId) return // it was meant for the tab that has the files
      const { text, mentions, pill } = getState()
      const prompt = text.trim()
      const tab = currentTab()
      if (!tab || isBusy(tab) || !(prompt || tab.attachments.length)) return
      const isForMainChat = !pill.pillKind || (pill.pillKind === 'agent' && !prompt) // an agent takes no files
      const filesStay = !isForMainChat && tab.attachments.length > 0
      setState({ fileProblem: filesStay ? FILES_STAY : null })
      if (!isForMainChat && !prompt) return

      setState({ ...EMPTY_DRAFT, caret: { at: 0 }, typeahead: null })
      const outgoing = serializeForSend(prompt, mentions)
      if (pill.pillKind === 'channel') await postToChannel(pill.pillId, { text, mentions }, outgoing)
      else if (isForMainChat) await sessions.getState().sendMessage(outgoing || 'See attached files')
      else await team.chat.getState().sendAgentMessage(outgoing)
    },
    async stop() {
      const { activeTabId, stopTab } = sessions.getState()
      const stopped = await settle(tarvio.stopAutomation())
      if (!stopped.ok) console.warn('stopAutomation failed', stopped.error)
      stopTab(activeTabId)
      getState().focusField()
    },
  }
}
