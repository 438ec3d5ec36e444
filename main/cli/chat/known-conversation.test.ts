/*
 * Checks what a `KnownConversation` hands to its session before each prompt. The table plays
 * several `takeNews` calls on one instance, where each step builds on what the earlier ones made
 * known. Two more tests cover a prompt that is forgotten and a digest whose beginning is cut off.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { KnownConversation } from './known-conversation.ts'

/** Each prompt with its answers, as the pages tell them: `one` is the earlier wording or answer of `one/1`. */
const digestOf = (ids: string[]) =>
  ids.map((id) => `User: ${id}\n\n[Tool: Bash → ok]\n\nAssistant: to ${id}`).join('\n\n')
const many = Array.from({ length: 20 }, (_, at) => `${at}`)

/**
 * `shown` lists the prompts whose turns the digest holds, and `asked` the one that follows.
 * Without `asked`, `takeNews` gets an empty last prompt and treats the message as a plan.
 */
type Told = { shown: string[]; asked?: string; news: string[]; hasGoneBack?: true }
const conversations: Record<string, { before: string[]; told: Told[] }> = {
  'its own answers are no news, and what another model said since is': {
    before: ['one'],
    told: [
      { shown: ['one'], asked: 'two', news: [] },
      { shown: ['one', 'two'], asked: 'three', news: [] },
      { shown: ['one', 'two', 'three', 'four', 'five'], asked: 'six', news: ['four', 'five'] },
    ],
  },
  'one that has not been asked yet hears of all that was said since it began': {
    before: ['one'],
    told: [{ shown: ['one', 'two'], asked: 'three', news: ['two'] }],
  },
  'it hears when the user has gone back, and to where': {
    before: [],
    told: [
      { shown: [], asked: 'one', news: [] },
      { shown: [], asked: 'one/1', news: [], hasGoneBack: true },
      { shown: ['one'], asked: 'two', news: ['one'], hasGoneBack: true },
      { shown: ['one', 'two'], asked: 'three', news: [] },
    ],
  },
  'also when it began with an answer that the user has had replaced': {
    before: ['one'],
    told: [{ shown: [], asked: 'one/1', news: [], hasGoneBack: true }],
  },
  'a plan is always told with all that led to it': {
    before: ['one'],
    told: [
      { shown: ['one'], news: ['one'] },
      { shown: ['one'], asked: 'two', news: [] },
    ],
  },
}
for (const [rule, { before, told }] of Object.entries(conversations)) {
  test(`a session that lives on: ${rule}`, () => {
    // The constructor leaves out the last prompt, so the empty one keeps all of `before` known.
    const known = new KnownConversation([...before, ''])
    for (const { shown, asked = '', news, hasGoneBack = false } of told) {
      const text = known.takeNews(digestOf(shown), [...shown, asked])
      assert.equal(text.startsWith('The user has gone back'), hasGoneBack)
      // Any text ends with an empty string, so where no news is expected after going back, only
      // the check of the beginning tells something.
      assert.ok(text.endsWith(digestOf(news)))
      if (!hasGoneBack) assert.equal(text, digestOf(news))
    }
  })
}

test('a session hears what another model has answered to a prompt that it failed on itself', () => {
  const known = new KnownConversation([''])
  known.takeNews('', ['one'])
  // `takeNews` has already marked `one` as known. Without this call, its turn would be filtered
  // out below.
  known.forgetLatest()
  assert.equal(known.takeNews(digestOf(['one']), ['one', 'two']), digestOf(['one']))
})

test('a session knows what is news also where the oldest messages are told no more', () => {
  const known = new KnownConversation([...many, ''])
  // The cut leaves a rest of turn 15 in front, so the digest splits into 6 turns. With 21 earlier
  // prompts, the first turn belongs to index 21 - 6 = 15, and `new` is matched at index 20.
  const digest = digestOf([...many.slice(15), 'new']).replace('User: 15\n\n', '')
  assert.equal(known.takeNews(digest, [...many, 'new', 'next']), digestOf(['new']))
})
