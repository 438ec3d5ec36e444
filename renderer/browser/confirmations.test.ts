/*
 * Runs the queue of confirmations against a fake bridge whose callbacks the test keeps, so that it
 * can play the requests and agent updates itself. The steps build on each other: requests queue
 * up, an answer fails, answers succeed, and at last a status update clears what is left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserConfirmationRequest } from '../../window-bridge/browser.ts'
import { createConfirmations, reasonLabel } from './confirmations.ts'

test('each request is asked once, and stays until its answer has arrived', async () => {
  let ask = (_request: BrowserConfirmationRequest) => {}
  let tell = (_agents: object[]) => {}
  // While true, both ways of answering reject.
  let fails = true
  const answers: unknown[] = []
  const answer = async (given: object) => {
    if (fails) throw new Error('gone')
    answers.push(given)
    return { ok: true as const, token: {} }
  }
  const useConfirmations = createConfirmations({
    onBrowserConfirmationRequired(run) {
      ask = run as typeof ask
      return () => {}
    },
    issueBrowserConfirmationToken: answer,
    cancelBrowserConfirmation: answer,
    onAgentStatusUpdate(run) {
      tell = run as typeof tell
      return () => {}
    },
  })
  const request = { agentId: 'ada', targetFingerprint: 'b', actionType: 'click', reason: 'purchase', signals: [] }
  ask(request as never)
  // Has the same key as the first, since signals don't count towards it, and is dropped. Only the
  // other actionType below makes a second entry.
  ask({ ...request, signals: ['again'] } as never)
  ask({ ...request, targetFingerprint: 'refused', cancelled: true } as never)
  ask({ ...request, actionType: 'press_enter' } as never)
  const { getState } = useConfirmations
  assert.equal(getState().waiting.length, 2)
  await getState().answer(true)
  assert.deepEqual([getState().waiting.length, getState().isBusy], [2, false])
  fails = false
  // The second call finds isBusy set and returns at once, so "press_enter" is still waiting for
  // the refusal that follows.
  await Promise.all([getState().answer(true), getState().answer(true)])
  await getState().answer(false)
  const action = { agentId: 'ada', targetFingerprint: 'b' }
  assert.deepEqual(answers, [
    { ...action, actionType: 'click', reason: 'purchase' },
    { ...action, actionType: 'press_enter', reason: 'User cancelled the confirmation request.' },
  ])

  // Stays although neither status update lists it, as the main chat is exempt from that check.
  ask({ ...request, agentId: 'mcp-agent' } as never)
  ask(request as never)
  tell([{ id: 'ada', status: 'idle' }])
  assert.equal(getState().waiting.length, 2)
  tell([{ id: 'ada', status: 'stopped' }])
  assert.deepEqual(
    getState().waiting.map(({ agentId }) => agentId),
    ['mcp-agent'],
  )
  assert.equal(reasonLabel('submit_authenticated_form'), 'Submit Authenticated Form')
})
