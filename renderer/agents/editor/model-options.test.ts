/*
 * Checks which models an agent is offered for a given set of accounts and keys, and when it counts
 * as running on the user's own key.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { findUnlisted, groupModels, runsOnKey } from './model-options.ts'

test('an agent is offered no model of an account that the user does not have', () => {
  const missing = { authenticated: false }
  // Only `authenticated: false` hides a group. Gemini's state is not known here, so its group
  // stays, while the cloud models go with the `ollama` account.
  const accounts = { ollama: missing, claude: missing, codex: { authenticated: true }, gemini: {} }
  const apis = [{ name: 'Home', modelId: 'mine' }] as CustomApi[]
  assert.deepEqual(
    groupModels([], apis, accounts).map(({ label }) => label),
    ['Custom (your API keys)', 'Gemini (free via your Google account)', 'ChatGPT (your ChatGPT plan)'],
  )
})

test('each model stands once, where it runs, and the own one stays while another is chosen', () => {
  const plan = { authenticated: true }
  const accounts = { ollama: plan, claude: plan, codex: {}, gemini: {} }
  // Two endpoints serve `llama`, so they share one entry with both names. The Claude model leaves
  // the custom group because the signed-in plan has it.
  const served = [
    ['Home', 'llama'],
    ['Work', 'llama'],
    ['Key', 'claude-opus-4-7'],
  ]
  const apis = served.map(([name, modelId]) => ({ name, modelId })) as CustomApi[]
  const groups = groupModels([], apis, accounts)
  const custom = groups.find(({ label }) => label.startsWith('Custom'))
  assert.deepEqual(custom?.models, [{ id: 'llama', label: 'Home, Work — Llama' }])
  assert.deepEqual(
    findUnlisted(groups, ['gone', 'llama']).map(({ id }) => id),
    ['gone'],
  )
  // Needs both the in-process adapter and a model listed under a plan, so `llama`, from the custom
  // group, gives false twice.
  const waysOf = (model: string) =>
    (['openai_inprocess', 'claude_local'] as const).map((adapterType) => runsOnKey({ adapterType, model }, groups))
  assert.deepEqual(
    [waysOf('claude-opus-4-7'), waysOf('llama')],
    [
      [true, false],
      [false, false],
    ],
  )
})
