import assert from 'node:assert/strict'
import { test } from 'node:test'
import { KnownConversation } from './known-conversation.ts'

const digest = (...messages: string[]) => messages.join('\n\n')
const own = ['User: Go on', 'Assistant: I did.\n\nAll of it.', '[Tool: Bash → ok]', 'Assistant: Done.']
const others = ['User: Go on', 'Assistant: The other did.']
const many = Array.from({ length: 40 }, (_, at) => `User: Question ${at}`)

const conversations = [
  { rule: 'its own answers are no news', before: [], now: own, news: [] },
  { rule: 'what another model said since is', before: [], now: [...own, ...others], news: others },
  {
    rule: 'also when the oldest messages have dropped out',
    before: many.slice(0, 30),
    now: [...many.slice(6, 30), ...own, ...others],
    news: others,
  },
  {
    rule: 'a conversation that it does not know is told whole',
    before: others,
    now: many.slice(0, 3),
    news: many.slice(0, 3),
  },
]
for (const { rule, before, now, news } of conversations) {
  test(`a session that lives on: ${rule}`, () => {
    const known = new KnownConversation(digest(...before))
    assert.equal(known.takeNews(digest(...before)), '')
    assert.equal(known.takeNews(digest(...now)), digest(...news))
  })
}

test('a session that has not been asked yet hears of all that was said since it began', () => {
  const known = new KnownConversation(digest(...own))
  assert.equal(known.takeNews(digest(...own, ...others)), digest(...others))
})

test('a session hears when the user has gone back, and to where', () => {
  const known = new KnownConversation('')
  assert.equal(known.takeNews(''), '')
  assert.equal(known.takeNews(digest(...own)), '')
  assert.match(known.takeNews(digest(...own)), /^The user has gone back [\s\S]*All of it\.[\s\S]*Assistant: Done\.$/) // tried again
  assert.match(known.takeNews(''), /^The user has gone back .*\n\n\(It begins anew/)
  assert.equal(known.takeNews(digest(...others)), '')
  assert.match(known.takeNews(digest(own[0]!, 'Assistant: Another version.')), /Another version\.$/)
})
