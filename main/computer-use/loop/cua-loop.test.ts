import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findHistoryFault } from '../../../test/fakes/strict-history.ts'
import { createFakeDesktop, createWindow, node } from '../actions/desktop-fixture.ts'
import { TieredExecutor } from '../actions/tiered-executor.ts'
import type { WindowInfo } from '../desktop/desktop.ts'
import type { AccessibilityReading } from '../desktop/elements.ts'
import { TurnObserver } from '../observation/turn-observer.ts'
import { type LoopDependencies, runCuaLoop } from './cua-loop.ts'
import type { CuaMessage, CuaSessionOptions } from './cua-session.ts'

type Call = [name: string, args?: object]
/** Calls, words, or what happens instead of an answer. */
type Turn = Call[] | string | (() => never)

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** An editor in which each click changes the screen, and a model that answers as told. */
async function runTask(
  turns: Turn[],
  options: Partial<CuaSessionOptions> & { plan?: string[]; windows?: WindowInfo[]; limitedUntil?: number } = {},
) {
  const { plan, windows, limitedUntil = 0, ...sessionOptions } = options
  const desktop = createFakeDesktop({
    ...(windows && { windows }),
    bridge: { click: { success: true }, getState: { success: true } },
  })
  const told: CuaMessage[][] = []
  const asked = new Set<string>()
  const readAccessibilityTree = async (): Promise<AccessibilityReading> => {
    const tree = [node('0', 'AXButton', `Save ${desktop.done.filter((line) => line.startsWith('ax click')).length}`)]
    return {
      ...{ tree, llmText: `[0] AXButton "${tree[0]!.name}"`, nodeCount: 9, appPid: 7 },
      ...{ appName: 'Editor', parseOk: true },
    }
  }
  const apps = {
    getFrontmostApp: async () => 'Editor',
    listRunningApps: async () => ['Editor'],
    listInstalledApps: async () => [],
  }
  const observing = { ...desktop.dependencies, apps }
  Object.assign(observing.screen, { captureRegion: async () => PICTURE })
  Object.assign(observing.windows, { hideOtherApps: async () => [], restoreHiddenApps: async () => {} })
  const dependencies = {
    ...observing,
    reader: { readAccessibilityTree },
    executeTieredAction: new TieredExecutor(desktop.dependencies).executeTieredAction,
    createTurnObserver: (run: Parameters<typeof TurnObserver.create>[1]) =>
      TurnObserver.create(observing as never, run),
    patterns: { listPatternLines: () => ['- Editor: click gently'], saveObservation() {} },
    providerManager: {
      getClient: (model: string) => ({ model }),
      diagnoseUnavailable: () => ({ retryAtIso: new Date(limitedUntil).toISOString() }),
    },
    platform: 'linux',
    log: () => {},
    completionTransport: {
      async resilientCompletion(
        request: Record<'model' | 'feature', string> & { messages: CuaMessage[]; max_completion_tokens: number },
      ) {
        const { model, messages, feature } = request
        assert.ok(request.max_completion_tokens >= 4_000, 'thoughts and letters need room')
        const reply = (message: object) => ({ response: { choices: [{ message }] } })
        if (Date.now() < limitedUntil) throw new Error('Rate limit reached')
        if (feature === 'cua-planner') return reply({ content: JSON.stringify(plan) })
        assert.equal(findHistoryFault({ messages: messages as never }), null)
        told.push(structuredClone(messages))
        asked.add(model)
        const turn = turns.shift() ?? [['fail', { reason: 'The script has ended' }]]
        if (typeof turn === 'function') turn()
        if (typeof turn === 'string') return reply({ content: turn })
        const tool_calls = (turn as Call[]).map(([name, args = {}]) => ({
          id: 'call_0',
          type: 'function',
          function: { name, arguments: JSON.stringify(args) },
        }))
        return reply({ content: null, tool_calls })
      },
    },
  } as unknown as LoopDependencies
  const result = await runCuaLoop(
    dependencies,
    { instruction: 'Save it', model: 'm', screenshotHandler: async () => ({ dataUrl: PICTURE }), ...sessionOptions },
    sessionOptions.signal ?? new AbortController().signal,
  )
  return { result, told, asked: [...asked], done: desktop.done }
}

const click: Call = ['click_element', { element_id: '0' }]
const clicksIn = (done: string[]) => done.filter((line) => line.startsWith('ax click')).length
const textsOf = (messages: CuaMessage[] = []) => JSON.stringify(messages)

test('a model that claims to be done has to do something first', async () => {
  const { result, told, done } = await runTask([[['done']], 'Done.', [click, ['done', { summary: 'Saved.' }]]])
  assert.partialDeepStrictEqual(result, { success: true, summary: 'Saved.' })
  assert.equal(clicksIn(done), 1)
  assert.match(
    textsOf(told[0]),
    /click gently.*<session-context>.*Task: Save it.*The picture is 1456x819, the display \d/,
  )
  assert.match(textsOf(told[1]), /REJECTED: You have not performed any actions yet\. Do NOT call done\(\)/)
})

test('the entries of a batch are read as they are meant, like any call', async () => {
  const actions = [
    { tool: 'type_text', args: { text: 90210, clear_first: 'true' } },
    { tool: 'press_key', args: '{"keys":"enter"}' },
  ]
  const { done } = await runTask([[['computer_batch', { actions }]]])
  assert.deepEqual(done.slice(1), ['keyCombo ["cmd","a"]', 'typeTextFast "90210"', 'keyPress "enter"'])
})

test('a batch is recorded as what it did, and nothing is called after one that has failed', async () => {
  const actions = [{ tool: 'press_key', args: { keys: 'tab' } }, { tool: 'drag' }]
  const { result, done } = await runTask([
    [
      ['computer_batch', { actions }],
      ['press_key', { keys: 'enter' }],
    ],
  ])
  assert.deepEqual(done.slice(1), ['keyPress "tab"'])
  assert.partialDeepStrictEqual(result.steps[0], { success: false, actions: [{ type: 'key' }, { type: 'drag' }] })
})

test('a key is for the window that the model has seen, not for one that came up or is left while it was thinking', async () => {
  const text = createWindow(1, 'Editor', 7)
  const question = { ...createWindow(2, 'Editor', 7), isModal: true }
  const changes = [
    { before: [text], after: [createWindow(2, 'Backup', 8), text] },
    { before: [text], after: [question, text] },
    { before: [question, text], after: [text] },
  ]
  for (const { before, after } of changes) {
    const windows = [...before]
    const { done, told } = await runTask([[click], [['press_key', { keys: 'enter' }]], [click]], {
      windows,
      onStep: () => windows.splice(0, Infinity, ...after),
    })
    assert.ok(!done.includes('keyPress "enter"'))
    assert.match(textsOf(told[2]), /Nothing was done: another window has come to the front \(\w+ — \w+ \d\)/)
  }
})

test('what the user stops does not click any more', async () => {
  const user = new AbortController()
  const { result, done } = await runTask([[click], [click, click], [click]], {
    signal: user.signal,
    onStep: () => user.abort(new Error('User pressed escape')),
  })
  assert.partialDeepStrictEqual(result, { success: false, summary: 'Cancelled.' })
  assert.equal(clicksIn(done), 1)
})

test('a model is not sent back from the window that it has chosen', async () => {
  const windows = [createWindow(1, 'Maps', 7), createWindow(2, 'Notes', 8)]
  const focusNotes: Call = ['focus_window', { owner_name: 'Notes' }]
  const { told } = await runTask([[focusNotes], [click], [click]], { windows })
  assert.match(textsOf(told[0]?.slice(-1)), /Attention: Maps/)
  for (const messages of told.slice(1, 3)) assert.match(textsOf(messages.slice(-1)), /Attention: Notes .*\(primary\)/)
})

test('copying or reading something is not being stuck, nor is going on with what works', async () => {
  const copy = ['a', 'c', 'a', 'c'].map((key): Call[] => [['press_key', { keys: `cmd+${key}` }]])
  const read = Array.from({ length: 3 }, (): Call[] => [['zoom_region', { x: 0, y: 0, width: 9, height: 9 }]])
  const { told } = await runTask([[click], ...copy, ...read, [click], [click], [click]])
  assert.equal(told.length, 12)
  assert.doesNotMatch(textsOf(told.flat()), /UI has NOT changed|repeated the exact same action/)
})

test('a subtask learns what was read and what has failed before it, and who reads the result of failures, too', async () => {
  const { result, told } = await runTask(
    [
      [['request_screenshot']],
      [['done', { summary: 'It is 42.' }]],
      [['fail', { reason: 'No such file' }]],
      [click, ['done', { summary: 'Sent.' }]],
    ],
    {
      instruction: 'Open the mail, write the total, attach the file and press send',
      plan: ['Read the total', 'Attach the file', 'Send the mail'],
    },
  )
  const failure = /These earlier steps have failed: \\*"Attach the file\\*": No such file/
  assert.match(
    textsOf(told[2]),
    /whole task.*: Open the mail, .*earlier steps are done: \\*"Read the total\\*": It is 42\./,
  )
  assert.match(textsOf(told[3]), failure)
  assert.equal(result.success, true)
  assert.match(result.summary!, failure)
})

test('who reads that the steps were too few learns what is done', async () => {
  const plan = ['Attach the file', 'Send the mail']
  const instruction = 'Open the mail, attach the file and press send'
  const { result } = await runTask([[click, ['done', { summary: 'It is there' }]], [click]], {
    instruction,
    plan,
    maxSteps: 2,
  })
  const done = 'These earlier steps are done: "Attach the file": It is there.'
  assert.equal(result.summary, `Max steps (2) reached. ${done}`)
})

test('a service that takes no request for a moment does not cost the run', async () => {
  const { result } = await runTask([[click, ['done']]], { limitedUntil: Date.now() + 500 })
  assert.equal(result.success, true)
})

test('a run goes on without pictures when its model refuses them, and ends when nothing moves', async () => {
  const refuse = () => {
    throw Object.assign(new Error('no pictures'), { status: 415 })
  }
  const look: Call = ['press_key', { keys: 'tab' }]
  const { result, told, asked } = await runTask([refuse, ...Array.from({ length: 20 }, () => [look])])
  assert.match(textsOf(told[0]), /image_url/)
  assert.doesNotMatch(textsOf(told.slice(1).flat()), /image_url/)
  assert.equal(result.summary, 'Stuck: UI unchanged after persistent retries.')
  assert.match(
    textsOf(told.at(-1)),
    /repeated the exact same action.*The UI has NOT changed after your last 12 actions/,
  )
  assert.deepEqual(asked, ['m', 'claude-sonnet-4-6'], 'the best one there is')
})
