/*
 * Feeds the fact parser a table of model replies and compares what it makes of them; the rule in
 * each row doubles as the message of a failed assertion. An empty list gives `[]`, whereas a reply
 * without a list gives null.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseDreamFacts } from './learned-facts.ts'

const cat = { key: 'pet', value: 'a cat' }
/**
 * In the last row, the comma in `home, garden` becomes a space, 3 is no text, two tags contain an
 * excluded word and one is empty. Six remain, of which the first five are kept.
 */
const replies: [rule: string, reply: string, facts: object[] | null][] = [
  ['nothing worth remembering', '[]', []],
  ['a list', JSON.stringify([cat, { key: 'no value' }, null, { ...cat, value: 7 }]), [cat]],
  ['a list in a fence, within prose', `Here:\n\`\`\`json\n${JSON.stringify([cat])}\n\`\`\`\nDone.`, [cat]],
  ['a list behind thoughts', `<think>[or {"key":1}]</think>\n${JSON.stringify([cat])}`, [cat]],
  ['a list that was cut off', `${JSON.stringify([cat, cat]).slice(0, -1)},{"key":"car","val`, [cat, cat]],
  ['one object with a list', JSON.stringify({ ...cat, tags: ['home'] }), null],
  ['one object', JSON.stringify(cat), null],
  ['prose', 'There is nothing.', null],
  [
    'long texts',
    JSON.stringify([{ key: 'k'.repeat(101), value: 'v'.repeat(501) }]),
    [{ key: 'k'.repeat(100), value: 'v'.repeat(500) }],
  ],
  ['a key that would end a link', JSON.stringify([{ ...cat, key: ' the]]\npet ' }]), [{ ...cat, key: 'the pet' }]],
  [
    'tags that would be several, or hide the fact',
    JSON.stringify([{ ...cat, tags: ['home, garden', 3, 'archived', 'x,dream:staged', '', 'b', 'c', 'd', 'e', 'f'] }]),
    [{ ...cat, tags: ['home garden', 'b', 'c', 'd', 'e'] }],
  ],
]
test('facts are read from whatever a model answers', () => {
  for (const [rule, reply, facts] of replies) assert.deepEqual(parseDreamFacts(reply), facts, rule)
})
