/*
 * Checks that `stripMd` makes one plain line of markdown and leaves alone what only looks like it,
 * such as underscores in a file name or emphasis that is never closed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { stripMd } from './plain-text.ts'

test('markdown reads as one line of plain text', () => {
  const cases: [string, string][] = [
    ['**[Sales](https://a.b/c)**', 'Sales'],
    ['# Report\n\n- one\n* two\n> said', 'Report · - one - two said'],
    ['sales_report_2024.csv and _this_ and __that__', 'sales_report_2024.csv and this and that'],
    ['Sold:\n\n| Item | Count |\n|:--|--:|\n| Rolls | 3 |\n\n| a', 'Sold: · Item, Count; Rolls, 3; · | a'],
    ['Run:\n```sh\nls -a\n```\n```js\nlet a\n```', 'Run: ls -a let a'],
    ['отчёт_за_год.csv', 'отчёт_за_год.csv'],
    ['a `b` *c* **d** ***e*** --- f', 'a b c d e — f'],
    ['2 * 3 and [no link] (here)', '2 * 3 and [no link] (here)'],
    ['_open and **never closed', '_open and **never closed'],
  ]
  for (const [markdown, plain] of cases) assert.equal(stripMd(markdown), plain)
  // The results are not compared; a slow pattern would show as a hanging test. Searching to the
  // end from each of 200,000 openings would take some 20 billion steps.
  for (const odd of ['[', '](', '*', '**a', '_', '](x)', '\n ', '```\n']) stripMd(odd.repeat(200_000)) // ends at once
})
