/*
 * Compares the vendors found for a table of model ids with those expected, all at once. The table
 * holds near misses too, such as `codex-mini` beside `codex`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { vendorOfModel } from './vendors.ts'

const vendors = {
  ' CLAUDE-sonnet-4-6 ': 'claude',
  'o3-mini': 'openai',
  'gpt-oss:20b': 'openai',
  codex: 'openai',
  'codex-mini': undefined,
  'gemini-2.5-pro': 'gemini',
  gemini: undefined,
  'gemma4:31b': 'gemma',
  'z-1': 'glm',
  'llama3.2:3b': 'meta',
  'codellama:7b': undefined,
  ministral: 'mistral',
  'phi4:latest': 'microsoft',
  'orca-mini': undefined,
  '  ': undefined,
}

test('a model shows the mark of the company whose name its id begins with', () => {
  // Ids without a vendor keep their key with the value undefined, which the strict comparison
  // expects on both sides.
  const found = Object.keys(vendors).map((modelId) => [modelId, vendorOfModel(modelId)])
  assert.deepEqual(Object.fromEntries(found), vendors)
})
