/*
 * Checks which family a model name leads to, and that the five names yield three different blocks
 * with the same heading and the same four ids in one order. The Set folds equal blocks together,
 * and the empty environment keeps the settings of the real process out of the result.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildBrowserFewShotBlock, type FewShotFamily, fewShotModelFamily } from './browser-few-shot.ts'

/**
 * The s flag lets the dots run across the line breaks between the ids.
 */
const IDS = /form-fill-with-batch.*price-lookup-with-extract.*dismiss-then-click.*failure-recovery-unintended-mutation/s

test('each family of models gets the same four examples in its own words', () => {
  const families: [model: string | undefined, family: FewShotFamily][] = [
    [' Claude-sonnet', 'claude'],
    ['o4-mini', 'gemini-gpt'],
    ['gemini-2.5-pro', 'gemini-gpt'],
    ['sonnet', 'other'],
    [undefined, 'other'],
  ]
  for (const [model, family] of families) assert.equal(fewShotModelFamily(model), family, model)
  const blocks = new Set(families.map(([, family]) => buildBrowserFewShotBlock(family, {})))
  assert.equal(blocks.size, 3)
  for (const block of blocks) {
    assert(block.startsWith('\nExample trajectories — follow these patterns.\n\n'))
    assert.match(block, IDS)
  }
  assert.equal(buildBrowserFewShotBlock('claude', { TARVIO_DISABLE_FEWSHOT: '1' }), '')
})
