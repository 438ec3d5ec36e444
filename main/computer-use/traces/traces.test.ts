/*
 * Checks the path of a run from the events of a coding CLI to its file and back into lists and
 * figures. The tests work through the real store and `AutomationTraces` on a temporary folder,
 * with a made-up desktop and clock. Some read the saved file as plain text, since what must not be
 * kept could turn up in any field. Others put damaged files beside good ones, or change the
 * account while a run is going on.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { windowOf } from '../observation/observation-fixture.ts'
import { AutomationTraces } from './automation-traces.ts'
import { CuaTraceStore } from './trace-store.ts'

function openStore(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-traces-'))
  t.after(() => rmSync(folder, { recursive: true }))
  // The clock moves on by 1 with each reading, so runs saved one after the other differ in time
  // and "newest first" has a single right answer.
  let now = 1_000
  // Kept in an object that the store reads anew at each call, so a test can switch the account by
  // setting `folder`.
  const account = { folder }
  const traceStore = new CuaTraceStore({ locateFolder: () => account.folder, now: () => now++, log: () => {} })
  const window = windowOf('Editor', 'Notes')
  const desktop = {
    windows: { listVisibleWindows: async () => ({ activeWindow: window, visibleWindows: [window] }) },
    screen: { getTargetDisplay: async () => ({ id: '2', originX: 1920, originY: 0, width: 800, height: 600 }) },
  }
  const traces = new AutomationTraces({ traceStore, desktop })
  return { folder, account, traceStore, traces }
}

/**
 * The tool id is made from the index, because updates refer to a call by its id and completions by
 * its index.
 */
const call = (index: number, toolName: string): NormalizedEvent => ({
  type: 'tool_call',
  toolName,
  toolId: `call-${index}`,
  index,
})
/**
 * 600 characters are more than the recorder keeps of a result.
 */
const complete = (index: number): NormalizedEvent => ({ type: 'tool_call_complete', index, result: 'x'.repeat(600) })

test('what a coding CLI types is not recorded: it may be a password', (t) => {
  const recording = openStore(t).traces.begin(
    { source: 'control_screen', instruction: 'Sign in', model: 'claude', assistantMode: 'agent' },
    'codex',
  )
  // The name ends in `_type`, so the input that follows in the update must not be kept.
  recording.record(call(0, 'mcp__tarvio-cua__cua_type'))
  recording.record({ type: 'tool_call_update', toolId: 'call-0', partialInput: '{"text":"s3cret"}' })
  // The result repeats the typed text, which has to be taken out separately from the input.
  recording.record({ ...complete(0), result: 'Typed "s3cret" — text appeared. (9ms)' } as NormalizedEvent)
  recording.record(call(1, 'mcp__tarvio-browser__eb_batch'))
  recording.record({ type: 'tool_call_update', toolId: 'call-1', partialInput: '{"actions":[{"text":"s3cret"}]}' })
  // Turning this into JSON puts a backslash before each inner quote. The recorder's pattern has to
  // find the typed text in this form too.
  const result = JSON.stringify({ results: [{ data: 'Typed "s3cret" into ax_1: textbox "Password"' }] })
  recording.record({ ...complete(1), result } as NormalizedEvent)
  const record = readFileSync(recording.save('').tracePath, 'utf8')
  // The words after the typed text are still there, so the result was not simply dropped.
  assert.match(record, /Typed — text appeared/)
  assert.doesNotMatch(record, /s3cret/)
})

test('a run of a coding CLI becomes steps; what an error has cut off is told as failed', (t) => {
  const { traces, traceStore } = openStore(t)
  const request = { source: 'control_screen', instruction: 'Tidy up', model: 'claude', assistantMode: 'agent' } as const
  const recording = traces.begin({ ...request, windowOwner: 'TextEdit', windowTitle: 'Save As', tabId: 'tab' }, 'codex')
  assert.equal(recording.isEmpty, true)
  // The last completion has no call with index 7 and must not make a step.
  const events = [call(0, 'Read'), complete(0), call(1, 'Take Screenshot'), complete(1), complete(7)]
  // Uses index 1 a second time, after the first call with it was completed.
  const missed = { ...complete(1), result: 'The button is disabled.', hasFailed: true } as const
  // The click gets no completion. It becomes a step only because of the error that follows.
  for (const event of [...events, call(1, 'press'), missed, call(2, 'click')]) recording.record(event)
  recording.record({ type: 'error', message: 'Screen recording is not allowed', isError: true })
  const { traceId, tracePath, summary } = recording.save('')
  // The summary given to `save` is empty and no text came, so the error takes its place.
  assert.equal(summary, 'Screen recording is not allowed')
  assert.equal(statSync(tracePath).mode & 0o777, 0o600)

  const record = traceStore.read(traceId)!
  // 'read' succeeds without being verified, as it is a reading tool. 'take_screenshot' is not in
  // that list and counts as verified.
  assert.deepEqual(
    record.steps.map(({ actions, success, verified }) => [actions[0]!.type, success, verified]),
    [
      ['read', true, false],
      ['take_screenshot', true, true],
      ['press', false, false],
      ['click', false, false],
    ],
  )
  // The tab id makes the owner a tab. One of four steps is verified, hence 1/4. The disabled
  // button and the refused screen recording each give one failure kind.
  assert.partialDeepStrictEqual(record, {
    ...{ runner: 'codex', ownerKind: 'tab', appFamily: 'editor', success: false },
    metrics: { failureKinds: { target_unavailable: 1, permission_prompt: 1 }, verificationRate: 1 / 4 },
  })
  // Only the names of the window were given, so its title is enough to make it a modal one.
  assert.equal(record.interactionTrace[0]!.modalWindow?.title, 'Save As')
})

test('a run is kept for the user who has begun it, also when another one is signed in by its end', (t) => {
  const { folder, account, traces, traceStore } = openStore(t)
  const request = { source: 'control_screen', instruction: 'Tidy up', model: 'claude', assistantMode: 'agent' } as const
  const recording = traces.begin(request, 'codex')
  // Another user signs in between the beginning and the end of the run. This folder doesn't exist,
  // which the store treats as having no runs.
  account.folder = join(folder, 'bob')
  // The file still goes to the folder that was current at `begin`, while the list below looks in
  // the new one.
  assert.equal(dirname(recording.save('Done').tracePath), folder)
  assert.deepEqual(traceStore.list(), [])
})

test('a run says on which display and in which window it began', async (t) => {
  const { traces } = openStore(t)
  // The origin of the display comes back as `x` and `y`, and the windows are reduced to their two
  // names.
  assert.deepEqual(await traces.buildAutomationTraceContext('control_screen', {}), {
    ...{ frontmostApp: 'Editor', windowOwner: 'Editor', windowTitle: 'Notes', browserTabId: null },
    ...{ displayId: '2', displayOrigin: { x: 1920, y: 0 }, displaySize: { width: 800, height: 600 } },
    visibleWindows: [{ ownerName: 'Editor', title: 'Notes' }],
  })
})

test('no picture of the screen is kept with a run', (t) => {
  const { traces } = openStore(t)
  // A picture is no part of a step's type, hence the cast below. The store has to take it out when
  // it saves.
  const step = { stepNumber: 1, actions: [], success: true, screenshot: 'data:image/png;base64,AAAA' }
  const run = { success: true, steps: [step], interactionTrace: [], metrics: {} }
  const { path } = traces.save(run as never, { instruction: 'Look' })
  assert.doesNotMatch(readFileSync(path, 'utf8'), /AAAA/)
})

test('the lists hold what can be read, the newest first, and each agent its own', async (t) => {
  const { folder, traces, traceStore } = openStore(t)
  const run = { success: true, steps: [], interactionTrace: [] }
  const metrics = { verificationRate: 0.5, recoveryEvents: 1, failureKinds: { auth_wall: 1 } }
  const save = (labels: object) => traces.save({ ...run, metrics } as never, { instruction: 'Do it', ...labels })
  // No runner is known for this model name, so it becomes 'native_cua'. It has an agent and a tab,
  // and the agent must win as owner.
  save({ model: 'gpt-4o', agentId: 'ada', agentName: 'Ada', tabId: 'tab' })
  const { id, path } = save({ source: 'control_browser', model: 'claude-sonnet' })
  // Broken off in the middle, so it is no JSON and must be missing from the lists without stopping
  // them.
  writeFileSync(join(folder, 'torn.json'), '{"id":')
  // Has an id and a time and is therefore a record, though several of its fields are of the wrong
  // kind. Its time of 1 makes it the oldest.
  writeFileSync(
    join(folder, 'odd.json'),
    `{"id":"odd","createdAt":1,"steps":{},"source":"control_browser","summary":{},"metrics":{"verificationRate":"all"},
      "interactionTrace":[7,{"windowOwner":[],"attentionWindow":{"title":{}},"actions":[{}]}]}`,
  )
  // Files with other names are opened first, as their names tell no time. The odd one must still
  // not push out the two newer runs.
  assert.deepEqual(
    traceStore.list(2).map(({ runner, ownerKind }) => [runner, ownerKind]),
    [
      ['claude_code', undefined],
      ['native_cua', 'agent'],
    ],
  )
  // Neither runner nor model is stored in the odd file, so its source decides.
  assert.equal(traceStore.list()[2]?.runner, 'browser_use')
  assert.deepEqual([traceStore.listByAgent('ada').length, traceStore.listByAgent('')], [1, []])
  // The torn file is not counted. The odd one counts as a run but has no rate, so the average
  // stays at 0.5; the two saved runs bring one `auth_wall` each.
  assert.partialDeepStrictEqual(traceStore.analytics(), {
    totalRuns: 3,
    avgVerificationRate: 0.5,
    topFailureKinds: [{ label: 'auth_wall', count: 2 }],
    topAgents: [{ label: 'Ada', count: 1 }],
  })
  // The store answers at once with the summaries it has and may work out new ones meanwhile. So
  // this asks again, with a turn in between, until the expected total appears; if it never did,
  // the loop would not end.
  const sumUp = async (totalRuns: number) => {
    for (;;) {
      const summaries = traceStore.automationSummaryByAgent()
      if (summaries.get('ada')?.totalRuns === totalRuns) return [...summaries]
      await nextTurn()
    }
  }
  const ofAda = {
    successRate: 1,
    avgVerificationRate: 0.5,
    recoveryEvents: 1,
    topFailureKind: 'auth_wall',
  }
  assert.partialDeepStrictEqual(await sumUp(1), [['ada', ofAda]])
  // One success in two runs of this agent gives the rate of 0.5 below.
  traces.save({ ...run, metrics, success: false } as never, { instruction: 'Again', agentId: 'ada' })
  assert.partialDeepStrictEqual(await sumUp(2), [['ada', { successRate: 0.5 }]])
  // An id with a path in it is no file name and gives null, even though its last part is the id of
  // a saved run.
  assert.equal(traceStore.read(`../${id}`), null)
  assert.deepEqual([traceStore.holds(path), traceStore.holds('/etc/hosts')], [true, false])
})
