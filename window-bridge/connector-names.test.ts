import assert from 'node:assert/strict'
import { test } from 'node:test'
import { connectorsMatch } from './connector-names.ts'

const matches: [one: string, other: string, areSame: boolean][] = [
  ['pd:google_calendar', 'calendar', true],
  ['slack_v2', 'slack', true],
  ['notion_api_key', 'Notion', true],
  ['gmail', 'drive', false],
  ['', '', false],
]
test('a connector is found by each of its names', () => {
  for (const [one, other, areSame] of matches) assert.equal(connectorsMatch(one, other), areSame, `${one} ${other}`)
})
