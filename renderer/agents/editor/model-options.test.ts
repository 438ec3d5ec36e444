import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { groupModels } from './model-options.ts'

test('an agent is offered no model of an account that the user does not have', () => {
  const missing = { authenticated: false }
  const accounts = { ollama: missing, claude: missing, codex: { authenticated: true }, gemini: {} }
  const apis = [{ name: 'Home', modelId: 'mine' }] as CustomApi[]
  assert.deepEqual(
    groupModels([], apis, accounts).map(({ label }) => label),
    ['Custom (your API keys)', 'Gemini (free via your Google account)', 'ChatGPT (your ChatGPT plan)'],
  )
})
