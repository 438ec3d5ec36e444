/*
 * Lets pages read and move the reading times, answering each mark with the whole state as it then
 * stands.
 */
import { isNumber } from '../../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { ChatReadStateStore } from './chat-read-state-store.ts'

/** What is no time counts as now. */
const timeOf = (time: unknown) => (isNumber(time) && Number.isFinite(time) ? time : undefined)

export function answerReadStateRequests(answer: AnswerRequest, store: ChatReadStateStore): void {
  answer('chat:read-state-get', () => store.get())
  answer('chat:read-state-mark-channel', (channelId, time) => {
    // An undefined time makes the store's default parameter apply, which is its own clock.
    store.markChannelRead(channelId, timeOf(time))
    return store.get()
  })
  answer('chat:read-state-mark-dm', (agentId, time) => {
    store.markDmRead(agentId, timeOf(time))
    return store.get()
  })
}
