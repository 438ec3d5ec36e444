/** How runs end, and what a tab says when one fails. */
import type { SessionTab, TabMessage } from '../session-tab.ts'
import { changeTab, newMessage, type SessionAccess } from './changes.ts'

export const ALREADY_RUNNING = 'Error: A request is already running in this tab.'
/** Stands for a failure whose text tells how the assistant works inside. */
export const HIDDEN_FAILURE = 'Tarvio hit an issue while working on that.'

export function endedRun({ messages }: SessionTab, status: 'completed' | 'failed' | 'dead') {
  return {
    status,
    activeRequestId: null,
    currentActivity: '',
    permissionQueue: [],
    messages: messages.map(finished),
  }
}

/** A tool that never reported back does not look busy for ever. */
export function finished(message: TabMessage): TabMessage {
  if (!message.isUnfinished && message.toolStatus !== 'running') return message
  const { isUnfinished: _, ...whole } = message
  return { ...whole, ...(whole.toolStatus && { toolStatus: 'completed' }) }
}

/** For a stored conversation that nothing works on: its last answer may have been cut off when the app ended. */
export function withInterruption(messages: TabMessage[]): TabMessage[] {
  const last = messages.at(-1)
  const answer = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
  const isCut = last?.role === 'user' || answer.some(({ isUnfinished }) => isUnfinished)
  if (!last || last.role === 'system' || !isCut) return messages
  const note = 'Interrupted before the answer was complete.'
  return [...messages, newMessage('system', note, { timestamp: last.timestamp + 1 })]
}

/** The backend tells of most failures twice; a tab tells of each once. */
export function withFailure(messages: TabMessage[], text: string): TabMessage[] {
  const last = messages.at(-1)
  const isTold =
    last?.role === 'system' &&
    last.content !== ALREADY_RUNNING &&
    (last.content.startsWith('Error:') || last.content === HIDDEN_FAILURE)
  return isTold ? messages : [...messages, newMessage('system', text)]
}

/** Fails the run of a request, unless the tab has gone on since. `text` is for the user. */
export function failRequest(access: SessionAccess, tabId: string, requestId: string, text: string): void {
  changeTab(access, tabId, (tab) => {
    if (tab.activeRequestId !== requestId) return {}
    const ended = endedRun(tab, 'failed')
    return { ...ended, messages: withFailure(ended.messages, text) }
  })
}
