/*
 * Drives one FactExtraction with numbered words and reads back from the prompts which of them the
 * model was asked about. Each step adds messages, starts a flush, lets it end and empties the list
 * of prompts. The order of the steps matters, since what still waits after one counts in the next.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Message } from '@earendil-works/pi-ai'
import type { StagedMemoryService } from '../../../../memory/index.ts'
import { createTestMemories } from '../../../../memory/memory-fixture.ts'
import { NOOP_SPAN } from '../../tracing/trace-span.ts'
import { FactExtraction } from './fact-extraction.ts'

test('each message that leaves the view is asked about once, and again after a failure', async (t) => {
  const { service } = createTestMemories(t)
  const staged: string[] = []
  const prompts: string[] = []
  let isBroken = false
  const extraction = new FactExtraction({
    agent: { id: 'ann', model: 'gpt-4o' },
    providerManager: { getClient: () => null },
    completionTransport: {
      async resilientCompletion({ messages }) {
        prompts.push(String(messages[0]!.content))
        if (isBroken) throw new Error('busy')
        // The prompts are emptied after each step, so the count is 1 again and both successful
        // flushes stage "fact 1".
        const content = `[{"key": "fact ${prompts.length}", "value": "Roses need water"}]`
        return { response: { choices: [{ message: { content } }] }, model: '', providerId: '' } as never
      },
    },
    closing: new AbortController().signal,
    log() {},
  })
  let said = 0
  const leaveView = async (count: number) => {
    for (let index = 0; index < count; index++) {
      extraction.add({ role: 'user', content: `word${said++}.`, timestamp: 1 } satisfies Message)
    }
    const store = { setStaged: (_scope: string, _id: string, key: string) => staged.push(key) }
    extraction.flushBeforeCompaction(service, store as unknown as StagedMemoryService, NOOP_SPAN)
    // The flush hands back no promise; this turn of the event loop lets it finish.
    await nextTurn()
    return prompts.splice(0).flatMap((prompt) => prompt.match(/(?<=word)\d+/g)!.map(Number))
  }
  assert.deepEqual(await leaveView(9), [])
  assert.deepEqual(await leaveView(1), [0, 1, 2, 3, 4, 5, 6, 7, 8, 9])
  isBroken = true
  assert.equal((await leaveView(10))[0], 10)
  // The failure has put ten back and raised the mark to 20: 11 wait here, and nine more make it
  // due.
  assert.deepEqual(await leaveView(1), [])
  isBroken = false
  assert.deepEqual(
    await leaveView(9),
    Array.from({ length: 20 }, (_, index) => index + 10),
  )
  assert.deepEqual(staged, ['flush:fact 1', 'flush:fact 1'])
})
