/*
 * Runs createSpeech against a fake bridge and fake players, so that each test decides when a
 * speech arrives, fails or ends. createPage keeps the open promises and the listeners by text and
 * address, and records in one list what was played and stopped. The tests then compare that list
 * with the speaking message after steps that overtake one another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createStore } from 'zustand'
import { createSpeech } from './speech.ts'

/** The speech of each text arrives when the test says so. */
function createPage() {
  const asked = new Map<string, PromiseWithResolvers<string>>()
  const heard: string[] = []
  const endings = new Map<string, () => void>()
  const sessions = createStore(() => ({ tabs: [{ messages: [{ id: 'a' }] }, { messages: [{ id: 'b' }] }] }))
  const speech = createSpeech({
    sessions,
    bridge: {
      textToSpeech(text) {
        // Kept by text, so asking for the same text again puts a new promise in place of the old
        // one.
        asked.set(text, Promise.withResolvers())
        return asked.get(text)!.promise
      },
    },
    createPlayer: (address) => ({
      play: async () => void heard.push(`play ${address}`),
      pause: () => void heard.push(`stop ${address}`),
      addEventListener: (event: string, run: unknown) => {
        endings.set(`${event} ${address}`, run as () => void)
      },
    }),
  })
  // The steps of speak after its await run as microtasks; setImmediate comes after them, so the
  // assertions see their outcome.
  const settle = () => new Promise((resolve) => setImmediate(resolve))
  return {
    heard,
    speaking: () => speech.getState().speakingMessageId,
    failure: () => speech.getState().failure,
    // The id is the text as well, and arrive answers with it as the address: hence "play a" for
    // message "a".
    speak: (id: string) => void speech.getState().speak(id, id),
    closeLastTab: () => sessions.setState(({ tabs }) => ({ tabs: tabs.slice(0, -1) })),
    stop: () => speech.getState().stop(),
    end: (id: string, how = 'ended') => endings.get(`${how} ${id}`)!(),
    async arrive(id: string) {
      asked.get(id)!.resolve(id)
      await settle()
    },
    async fail(id: string) {
      asked.get(id)!.reject(new Error('no key'))
      await settle()
    },
  }
}

test('only the message asked for last is heard', async () => {
  const page = createPage()
  page.speak('a')
  await page.arrive('a')
  page.speak('b')
  assert.equal(page.speaking(), 'b')
  await page.arrive('b')
  // Speaking "b" has already replaced the request of "a", so this late event must not stop "b".
  page.end('a')
  assert.deepEqual([page.heard, page.speaking()], [['play a', 'stop a', 'play b'], 'b'])
  page.end('b')
  assert.equal(page.speaking(), null)
})

test('with its tab a speech ends, which nobody could stop any more', async () => {
  const page = createPage()
  page.speak('a')
  page.closeLastTab()
  // The closed tab held only "b"; "a" is still in an open one.
  assert.equal(page.speaking(), 'a')
  await page.arrive('a')
  page.closeLastTab()
  assert.deepEqual([page.heard, page.speaking()], [['play a', 'stop a'], null])
})

test('a speech that comes too late is not heard, and its failure changes nothing', async () => {
  const page = createPage()
  page.speak('a')
  page.stop()
  await page.arrive('a')
  page.speak('b')
  page.speak('c')
  // By now "c" is the current request, so the rejection of "b" returns early in end.
  await page.fail('b')
  assert.deepEqual([page.heard, page.speaking()], [[], 'c'])
  assert.equal(page.failure(), null)
  await page.fail('c')
  assert.equal(page.speaking(), null)
  assert.deepEqual(page.failure(), { messageId: 'c', reason: 'no key' })
  page.speak('a')
  await page.arrive('a')
  // An error of the player after a successful play is kept as a failure too.
  page.end('a', 'error')
  assert.equal(page.failure()?.messageId, 'a')
})
