import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBrowserTool } from './browser-tool.ts'

type Dependencies = Parameters<typeof createBrowserTool>[0]

/** A model that types a text and is done. Pages tell whether it went into a field for passwords. */
async function typeText(page: object, more: Partial<Dependencies> = {}) {
  // Each completion takes the next call from this list, so the task has to end with the second. A
  // third request would find the list empty and fail.
  const calls = [
    ['browser_type', '{"text":"hunter2"}'],
    ['done', '{}'],
  ]
  // `logged` gathers what the tool writes to the log and `told` what it emits to the tab, since a
  // text could leak through either.
  const logged: string[] = []
  const told: unknown[] = []
  const { control_browser } = createBrowserTool({
    chromeExtensionBridge: {
      ensureConnected: async () => {},
      getDomSnapshot: async () => null,
      type: async () => page,
    },
    safety: { registerActiveAutomation: () => () => {} },
    completionTransport: {
      async resilientCompletion() {
        const [name, args] = calls.shift()!
        const tool_calls = [{ id: '1', type: 'function', function: { name, arguments: args } }]
        return { response: { choices: [{ message: { role: 'assistant', tool_calls } }] } }
      },
    },
    chatModels: { pickAutomationModel: () => 'm' },
    automationTraces: { save: () => ({ id: 'run', path: '/run' }) },
    getExtensionFolder: () => '',
    log: (message: string) => logged.push(message),
    ...more,
  } as unknown as Dependencies)
  const turn = {
    session: { tabId: '1' },
    signal: new AbortController().signal,
    emitEvent: (event: object) => told.push(event),
  }
  const answer = await control_browser({ instruction: 'Sign in' }, turn as never)
  // As one JSON text, the events can be searched for a word however deep it lies in them.
  return { answer: answer as Record<string, unknown>, logged: logged.join('\n'), told: JSON.stringify(told) }
}

test('what is typed into a field for passwords is neither shown nor noted', async () => {
  const secret = await typeText({ isSecret: true })
  // `hunter2` has seven characters, and seven asterisks stand in its place in the action log.
  assert.match(`${secret.answer.action_log}`, /browser_type \("\*{7}"\)/)
  assert.doesNotMatch(secret.told, /hunter2/)
  // The counterpart: an ordinary field does show the text. Without this, the checks above would
  // also pass if typed text were missing from the log altogether.
  assert.match(`${(await typeText({ isSecret: false })).answer.action_log}`, /hunter2/)
})

test('who has not loaded the extension yet is told where it lies', async () => {
  // This replaces the whole bridge, so it has no `type` or `getDomSnapshot`. The tool returns
  // before it would need them.
  const chromeExtensionBridge = { ensureConnected: () => Promise.reject(new Error('timeout')) }
  const more = { chromeExtensionBridge, getExtensionFolder: () => '/extension' } as unknown as Partial<Dependencies>
  const { error, hint } = (await typeText({}, more)).answer
  // Error and hint are joined so that one pattern covers both, and `$` makes the folder the very
  // end of the hint.
  assert.match(`${error} ${hint}`, /^Chrome extension not connected.* from: \/extension$/)
})

test('a task stands although its trace cannot be saved; keys in errors do not reach the log', async () => {
  const save = () => {
    throw new Error('ENOSPC')
  }
  const { answer, logged } = await typeText({}, { automationTraces: { save, folder: '' } })
  // The run keeps its success; only the id and path of the trace are null.
  assert.partialDeepStrictEqual(answer, { success: true, trace_id: null, trace_path: null })
  assert.match(logged, /ENOSPC/)
  // 39 characters is the least that `withoutKeys` replaces. A key one shorter would stay in the
  // log.
  const key = 'a'.repeat(39)
  const resilientCompletion = () => Promise.reject(new Error(`Wrong key ${key}`))
  const failed = await typeText({}, { completionTransport: { resilientCompletion } })
  assert.match(failed.logged, /Wrong key \[REDACTED\]/)
})
