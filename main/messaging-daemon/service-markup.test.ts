/*
 * Runs samples of markdown through writeServiceMarkup with two sets of marks and compares each
 * result with the exact text expected.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SINGLE_STARS, writeServiceMarkup } from './service-markup.ts'
import { TELEGRAM_MARKS } from './telegram.ts'

/**
 * Each row holds the markdown, its form with single stars and its form for Telegram. Only the last
 * has & and < escaped, as SINGLE_STARS leaves readsTags unset. Stars inside code must survive in
 * both.
 */
const texts = [
  ['## The **plan**\n- **Mon**: 2 ** 3', '*The plan*\n- *Mon*: 2 ** 3', '<b>The plan</b>\n- <b>Mon</b>: 2 ** 3'],
  [
    '1. **[Roses](https://a.example/?a=1&b=2)**',
    '1. *Roses (https://a.example/?a=1&b=2)*',
    '1. <b>Roses (https://a.example/?a=1&amp;b=2)</b>',
  ],
  ['![A rose](https://a.example/)', 'A rose (https://a.example/)', 'A rose (https://a.example/)'],
  ['**`a**b` < 3**', '*`a**b` < 3*', '<b><code>a**b</code> &lt; 3</b>'],
  ['```ts\n# **a** < b\n```\nEnd', '```\n# **a** < b\n```\nEnd', '<pre># **a** &lt; b</pre>\nEnd'],
] as const

test('markdown reaches each service with the marks that it shows, and code as it is', () => {
  for (const [markdown, withStars, forTelegram] of texts) {
    assert.equal(writeServiceMarkup(markdown, SINGLE_STARS), withStars)
    assert.equal(writeServiceMarkup(markdown, TELEGRAM_MARKS), forTelegram)
  }
})
