/*
 * Checks what answers the next prompts on a freshly started device, and what the picker shows for
 * it. Each test builds an overlay from canned bridge answers, then runs the real stores, model
 * choice and labels together. Several tests leave chooseDefault pending and act before it ends,
 * since a choice made in that gap has to win.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProviderModel } from '../../../window-bridge/providers.ts'
import type { CliProvider } from '../../onboarding/cli-accounts.ts'
import { createCliAccounts } from '../../onboarding/cli-accounts.ts'
import { createAvailableModels } from '../../state/available-models.ts'
import { openOverlay } from '../../state/session/session-fixture.ts'
import { createModelChoice } from './model-choice.ts'
import { describeBackend } from './model-names.ts'

const ollama = (model: string): ProviderModel => ({
  model,
  provider: 'Ollama',
  providerId: 'tarvio-ollama',
  type: 'ollama',
})
/**
 * With a provider id other than Ollama's, such a model is a default only if it was saved or if no
 * selectable Ollama model is there.
 */
const own = (model: string): ProviderModel => ({
  model,
  provider: 'Mine',
  providerId: `custom-api:${model}`,
  type: 'openai-compatible',
})

type Device = { ready?: CliProvider[]; models?: ProviderModel[]; saved?: string | null }

/** An overlay that has just started on a device with these programs and models. */
function start({ ready = [], models = [], saved = null }: Device) {
  // Each program counts as installed, so readiness hangs on the sign-in alone.
  const check = (program: CliProvider) => ({ installed: true, authenticated: ready.includes(program) })
  const { tarvio, store: sessions } = openOverlay({
    'dori:get-available-models': models,
    'dori:get-saved-model': saved,
    'dori:claude-code-check': check('claude'),
    'dori:codex-check': check('codex'),
    'dori:gemini-check': check('gemini'),
    'dori:ollama-check': check('ollama'),
  })
  const available = createAvailableModels(tarvio)
  const cliAccounts = createCliAccounts(tarvio, async (id) => ({ id, status: 'idle' }))
  const choice = createModelChoice({
    bridge: tarvio,
    sessions,
    models: available,
    cliAccounts,
    // Runs the change at once, as these tests do not look at syncing.
    withoutPushing: (run) => run(),
  })
  return {
    sessions,
    choice,
    // One value for both kinds of choice: the chat model if one is set, else the mode. A chosen
    // Codex thus reads 'codex', and a chosen chat model 'm'.
    chosen: () => sessions.getState().preferredModel ?? sessions.getState().chatMode,
    shown: () =>
      describeBackend({
        session: sessions.getState(),
        ...available.getState(),
        localModels: [],
        cliAccounts: cliAccounts.getState(),
      }).label,
  }
}

/**
 * In the third case 'gpt-5.4-mini' is barred as a default, and 'gemma4:31b-cloud' beats 'x',
 * although listed after it, because it is in the priority list. In the last case no model is
 * preferred, so chosen() falls back to the mode.
 */
const defaults: { rule: string; device: Device; chosen: string; shown: string }[] = [
  {
    rule: 'the first coding CLI that is ready answers',
    device: { ready: ['gemini', 'codex'], models: [own('m')], saved: 'm' },
    chosen: 'codex',
    shown: 'ChatGPT · GPT-5.5',
  },
  {
    rule: 'without one, the model chosen last answers',
    device: { models: [ollama('qwen3.5:cloud'), own('m')], saved: 'm' },
    chosen: 'm',
    shown: 'M',
  },
  {
    rule: 'a saved model that is gone, or that old versions took by themselves, gives way to the list',
    device: { models: [own('gpt-5.4-mini'), ollama('x'), ollama('gemma4:31b-cloud')], saved: 'gpt-5.4-mini' },
    chosen: 'gemma4:31b-cloud',
    shown: 'Gemma 4 31B',
  },
  {
    rule: 'a model that cannot chat is never taken',
    device: { models: [own('text-embedding-3-small'), own('m')], saved: 'text-embedding-3-small' },
    chosen: 'm',
    shown: 'M',
  },
  {
    rule: 'an OpenAI key answers unnamed where there is nothing else, and is shown to',
    device: { models: [{ ...own('gpt-5.4'), providerId: 'user-openai' }] },
    chosen: 'chat',
    shown: 'GPT-5.4',
  },
]

for (const { rule, device, chosen, shown } of defaults) {
  test(`with nothing chosen: ${rule}`, async () => {
    const overlay = start(device)
    await overlay.choice.chooseDefault(new AbortController().signal)
    assert.deepEqual([overlay.chosen(), overlay.shown()], [chosen, shown])
  })
}

test('the choice that a user makes during the start stays', async () => {
  const { choice, chosen, shown } = start({ models: [ollama('qwen3.5:cloud')] })
  assert.equal(shown(), 'Claude · Sonnet 4.6', 'expected until the programs were looked for')
  // Not awaited, so that the pick below lands while findDefault still waits for the program
  // checks. After them it sees a preferred model and returns without a change.
  const starting = choice.chooseDefault(new AbortController().signal)
  choice.pick({ chatMode: 'chat', modelId: 'glm-5:cloud' })
  await starting
  assert.equal(chosen(), 'glm-5:cloud')
})

test('an orb that the user orders during the start is still built', async () => {
  const { choice, sessions, chosen } = start({ ready: ['codex'] })
  const starting = choice.chooseDefault(new AbortController().signal)
  // Build mode counts as a chosen backend, so the ready Codex must not replace it. Back in chat
  // mode nothing is chosen, and the second run takes Codex.
  sessions.getState().setChatMode('build')
  await starting
  assert.equal(sessions.getState().chatMode, 'build')
  sessions.getState().setChatMode('chat')
  await choice.chooseDefault(new AbortController().signal)
  assert.equal(chosen(), 'codex')
})

test('a model that nobody serves makes way for the first that the user connects', async () => {
  const { choice, chosen } = start({ models: [own('m')] })
  choice.pick({ chatMode: 'chat', modelId: 'glm-5:cloud' })
  // Without this call chooseDefault would change nothing, since even a preferred model that nobody
  // serves counts as chosen. The later call finds 'm' served and leaves it.
  choice.dropUnserved()
  await choice.chooseDefault(new AbortController().signal)
  assert.equal(chosen(), 'm')
  choice.dropUnserved()
  assert.equal(chosen(), 'm')
})

test('a model whose key is refused makes way for one of a new key, also at the next start', async () => {
  const { choice, sessions, chosen } = start({
    models: [{ ...own('refused'), isRefused: true }, own('new')],
    saved: 'refused',
  })
  // The saved model is taken despite its refused key, as pickFallbackChatModel does not look at
  // isRefused. Only dropUnserved does.
  await choice.chooseDefault(new AbortController().signal)
  assert.equal(chosen(), 'refused')
  choice.dropUnserved()
  assert.equal(sessions.getState().preferredModel, 'new')
})

test('a CLI keeps its model when a chat model takes over, and the other way round', () => {
  const { choice, sessions, chosen, shown } = start({})
  choice.pick({ chatMode: 'code', modelId: 'haiku' })
  assert.deepEqual([chosen(), shown()], ['code', 'Claude · Haiku 4.5'])
  // Picking a chat model leaves the CLI's mode but not its stored model, so 'haiku' is still there
  // afterwards. No list has 'removed-model', so its id serves as the label.
  choice.pick({ chatMode: 'chat', modelId: 'removed-model' })
  assert.deepEqual([sessions.getState().chatMode, shown()], ['chat', 'removed-model'])
  assert.equal(sessions.getState().claudeCodeModel, 'haiku')
})
