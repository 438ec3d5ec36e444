/*
 * Holds the two wordings of an age against each other: the legend rounds to the nearest unit,
 * while the lint panel counts only units that have fully passed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatAge, formatRecencyLabel } from './ages.ts'

/**
 * A fixed present, so that the results do not depend on the day of the run.
 */
const NOW = Date.parse('2026-06-01')
/**
 * 359 days are 11.97 months of 30 days: rounded 12, passed 11. At 364 days twelve such months have
 * passed but no year of 365 days, and the lint panel says at least "1y ago".
 */
const ages: [days: number, inLegend: string, inLintPanel: string][] = [
  [-3, 'today', 'today'],
  [0.5, 'today', 'today'],
  [1, '1d ago', 'yesterday'],
  [6.5, '7d ago', '6d ago'],
  [10.5, '2w ago', '10d ago'],
  [29, '4w ago', '29d ago'],
  [45, '2mo ago', '1mo ago'],
  [359, '12mo ago', '11mo ago'],
  [364, '12mo ago', '1y ago'],
  [730, '2y ago', '2y ago'],
]
for (const [days, inLegend, inLintPanel] of ages) {
  test(`${days} days ago is "${inLegend}" in the legend and "${inLintPanel}" in the lint panel`, () => {
    const time = NOW - days * 86_400_000
    assert.deepEqual([formatRecencyLabel(time, NOW), formatAge(time, NOW)], [inLegend, inLintPanel])
  })
}

test('a missing time has no age', () => assert.deepEqual([formatRecencyLabel(0), formatAge(0)], ['—', '']))
