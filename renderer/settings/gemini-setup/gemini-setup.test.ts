import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { GeminiMcpCheck } from '../../../window-bridge/cli-sessions.ts'
import { createGeminiSetup } from './gemini-setup.ts'

const snippet = { settingsPath: '/home/ada/.gemini/settings.json', jsonSnippet: '{}' }
const check = (fields: Partial<GeminiMcpCheck>): GeminiMcpCheck => ({
  ...{ ok: false, settingsPath: snippet.settingsPath, present: [], missing: [] },
  ...fields,
})

function openSetup(verify: () => Promise<GeminiMcpCheck>) {
  return createGeminiSetup({
    geminiMcpEnable: async () => ({ ok: true, settingsPath: snippet.settingsPath }),
    geminiMcpVerify: verify,
    geminiMcpFallbackSnippet: async () => snippet,
  })
}

test('a setup that is not proved ends with the reason and a way to do it by hand', async () => {
  const cases: [found: Partial<GeminiMcpCheck>, error: string][] = [
    [{ missing: ['tarvio_cua'] }, 'Settings file did not contain Tarvio MCP entries. Missing: tarvio_cua.'],
    [{ error: 'settings.json not found', missing: ['a', 'b'] }, 'settings.json not found Missing: a, b.'],
  ]
  for (const [found, error] of cases) {
    const setup = openSetup(async () => check(found))
    await setup.getState().run()
    assert.partialDeepStrictEqual(setup.getState(), { stage: 'error', error, fallback: snippet })
  }
})

test('what a closed setup still learns does not show in the next one', async () => {
  const first = Promise.withResolvers<GeminiMcpCheck>()
  const answers = [first.promise, Promise.resolve(check({ ok: true }))]
  const setup = openSetup(() => answers.shift()!)
  const closed = setup.getState().run()
  await Promise.resolve()
  setup.getState().cancel()
  await setup.getState().run()
  first.resolve(check({ error: 'too late' }))
  await closed
  assert.equal(setup.getState().stage, 'success')
})
