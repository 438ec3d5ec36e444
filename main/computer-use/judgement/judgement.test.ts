/*
 * Puts made-up observations through the judgement of a step: verifyStateChange compares before and
 * after, classifyStepOutcome names the failure from that, and buildSituationAdvice turns the name
 * into a message. judge runs this chain for one change to a plain observation, and two tables feed
 * it, one with rules of verification and one with kinds of failure. The other tests call single
 * functions directly, where they need a series of turns, an old picture, another program or
 * system, the action ladder or the notes on a run.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CuaActionType } from '../actions/cua-action.ts'
import type { WindowInfo } from '../desktop/desktop.ts'
import type { ObservationInput } from '../observation/build-observation.ts'
import { observe, windowOf } from '../observation/observation-fixture.ts'
import { buildActionLadder } from './perception-hints.ts'
import { buildSituationAdvice } from './situation-advice.ts'
import { type CuaFailureKind, classifyStepOutcome } from './step-outcome.ts'
import { summarizeTierReliability } from './tier-reliability.ts'
import { verifyStateChange } from './verify-state-change.ts'

type Change = Partial<ObservationInput>

/** One turn in a text editor. */
function judge(
  change: Change,
  { type = 'click', keys, stepError }: { type?: CuaActionType; keys?: string[]; stepError?: string } = {},
) {
  // The plain observation is the common ground of the tables: TextEdit in front with the window
  // Notes.txt. Whatever `change` leaves out is the same before and after.
  const before = observe()
  const after = observe({ previousObservation: before, ...change })
  const actions = [{ type, ...(keys && { keys }) }]
  // Each result goes into the next call, so the three can not change places.
  const verification = verifyStateChange({ before, after, actions })
  const outcome = classifyStepOutcome({ before, after, actions, verification, stepError })
  return { verification, outcome, advice: buildSituationAdvice(outcome, after, true) }
}

/**
 * `seen` holds the expected confidence and then the changed signals, joined by commas; an empty
 * text means that no signal changed.
 */
const changes: { rule: string; change: Change; type?: CuaActionType; keys?: string[]; seen: [string, string] }[] = [
  { rule: 'a click that changes nothing has failed', change: {}, seen: ['high', ''] },
  { rule: 'waiting need not change anything', change: {}, type: 'wait', seen: ['low', ''] },
  { rule: 'nor does copying', change: {}, type: 'key_combo', keys: ['cmd', 'c'], seen: ['low', ''] },
  {
    rule: 'a picture alone is a weak sign',
    change: { screenshotDataUrl: 'data:image/png;base64,AA==' },
    seen: ['medium', 'screenshot'],
  },
  {
    rule: 'a field that is filled in is a change, although the elements are the same',
    change: { a11yText: '[0] AXWindow "Notes.txt" (val="Hello")' },
    type: 'type',
    seen: ['high', 'a11y_tree'],
  },
]
for (const { rule, change, type, keys, seen } of changes) {
  test(rule, () => {
    const { confidence, changedSignals, verified } = judge(change, { type, keys }).verification
    assert.deepEqual([confidence, changedSignals.join()], seen)
    // Only a confident finding of no change counts as failed. So `['high', '']` is not verified,
    // while `['low', '']` is, because waiting or copying may leave no trace, and `['high',
    // 'a11y_tree']` is, because a signal changed.
    assert.equal(verified, seen[0] !== 'high' || seen[1] !== '')
  })
}

test('a click that changes nothing has failed also when the window has just got another title', () => {
  const actions = [{ type: 'click' as const }]
  const visibleWindows = [windowOf('TextEdit', 'Notes.txt — Edited')]
  let before = observe()
  // Each turn is compared with the one before it. The first sees the title go from "Notes.txt" to
  // "Notes.txt — Edited" and passes; the second and third find that same title on both sides, so
  // an earlier change must not count again.
  const judged = [1, 2, 3].map(() => {
    const after = observe({ previousObservation: before, visibleWindows })
    const verification = verifyStateChange({ before, after, actions })
    const { kind } = classifyStepOutcome({ before, after, actions, verification, stepError: undefined })
    before = after
    return verification.verified || kind
  })
  assert.deepEqual(judged, [true, 'no_state_change', 'no_state_change'])
})

test('a picture is not compared with one from several turns ago, and scrolling may be seen in nothing else', () => {
  const picture = (data: string) => ({ screenshotDataUrl: `data:image/png;base64,${data}` })
  // `isScreenshotNew: false` marks this picture as left from an earlier turn. That it differs from
  // the next one therefore proves nothing for a click, while a scroll is let through without
  // proof.
  const before = observe({ ...picture('AAAA'), isScreenshotNew: false })
  const after = observe({ ...picture('BBBB'), previousObservation: before })
  const isVerified = (type: CuaActionType) => verifyStateChange({ before, after, actions: [{ type }] }).verified
  assert.deepEqual([isVerified('click'), isVerified('scroll')], [false, true])
})

test('a window that is in front already need not change to be chosen', () => {
  // Both observations are alike, so only the window asked for decides: the one in front passes,
  // the other does not.
  const isVerified = ({ id: windowId }: WindowInfo) =>
    verifyStateChange({ before: observe(), after: observe(), actions: [{ type: 'focus_window', windowId }] }).verified
  assert.equal(isVerified(windowOf('TextEdit', 'Notes.txt')), true)
  assert.equal(isVerified(windowOf('TextEdit', 'Letter.txt')), false)
})

const screen = (text: string): Change => ({ a11yText: text })
/**
 * Several rows hold more than one clue, and so fix which one wins: "is stale" in the error
 * outweighs the AXDialog on the screen. The error "Oh" says nothing by itself, so the kind has to
 * come from the observation or fall back to `tool_error`. The tab "Sheet1" makes sure that "sheet"
 * alone is not taken for a dialog. Some patterns match the general advice, others the text for
 * editors, the family of TextEdit.
 */
const failures: { kind: string; change?: Change; stepError?: string; type?: CuaActionType; advice: RegExp }[] = [
  { kind: 'stale_target', change: screen('AXDialog'), stepError: 'Element 0.1 is stale', advice: /went stale/ },
  { kind: 'download_prompt', change: screen('AXMenuItem "Keep in Dock"'), advice: /save prompt is blocking/ },
  { kind: 'permission_prompt', stepError: 'Access denied', advice: /trust, workspace/ },
  { kind: 'auth_wall', change: screen('AXTextField "Password"'), advice: /require authentication/ },
  { kind: 'modal_blocking', change: screen('AXSheet'), advice: /Command\+P/ },
  { kind: 'window_focus_lost', type: 'focus_window', advice: /appears to be TextEdit \(Notes\.txt\)\./ },
  { kind: 'target_unavailable', stepError: 'Element not found', advice: /gone or invalid/ },
  {
    kind: 'app_switched',
    change: { visibleWindows: [windowOf('Music', 'Songs')] },
    stepError: 'Oh',
    advice: /switch back to "TextEdit" before/,
  },
  { kind: 'sparse_perception', change: { a11yNodeCount: 2 }, advice: /Request a screenshot/ },
  { kind: 'tool_error', change: screen('AXTab "Sheet1"'), stepError: 'Oh', advice: /Change strategy/ },
  { kind: 'no_state_change', advice: /UI did not change.* Editors usually respond/ },
]
for (const { kind, change = {}, stepError, type, advice } of failures) {
  test(`a step that failed with ${kind} is told as such`, () => {
    const judged = judge(change, { stepError, type })
    assert.equal(judged.outcome.kind, kind)
    assert.match(judged.advice.message, advice)
  })
}

test('pictures alone are trusted only where neither pages nor elements can be worked with', () => {
  // The summary is left empty, as the switch is to follow from the kind, the program and the
  // system alone. Few elements lead to pictures in TextEdit but not in Firefox, even on a Mac; a
  // file picker does so on a Mac only.
  const switches = (kind: CuaFailureKind, app: string, isMac: boolean) =>
    buildSituationAdvice({ kind, summary: '' }, observe({ frontmostApp: app }), isMac).switchToScreenshotOnlyMode
  assert.equal(switches('sparse_perception', 'TextEdit', false), true)
  assert.equal(switches('sparse_perception', 'Firefox', true), false)
  assert.equal(switches('file_picker', 'TextEdit', true), true)
  assert.equal(switches('file_picker', 'TextEdit', false), false)
})

test('the ladder begins with the windows when there are several', () => {
  // As `.` stops at a line break and `$` ends the text, this allows exactly three steps under the
  // heading. A second window puts `window_control` first and moves `a11y` to 2.
  assert.match(buildActionLadder(observe()), /^## Action Ladder\n1\. a11y: .*\n2\. coordinates: .*\n3\. pixels: .*$/)
  const visibleWindows = [windowOf('TextEdit', 'a'), windowOf('Mail', 'b')]
  assert.match(
    buildActionLadder(observe({ visibleWindows })),
    /\n1\. window_control: Multiple visible windows .*\n2\. a11y/,
  )
})

test('a run leaves notes on how well the program could be worked with', () => {
  // Both runs write to this one list, so the expected notes stand in the order of the two calls.
  const noted: string[] = []
  const patterns = { saveObservation: (app: string, text: string) => noted.push(`${app}: ${text}`) }
  // Each step also presses a key in tier 3, which the counts must leave out: the second run is
  // expected to give 3/4 for its clicks, where counting the keys would give 7/8.
  const step = (tier: 1 | 3, success = true) => ({
    actions: [
      { type: 'click' as const, tier },
      { type: 'key' as const, tier: 3 as const },
    ],
    success,
  })
  const summarize = (steps: ReturnType<typeof step>[], history: string[]) =>
    summarizeTierReliability({ patterns, log: () => {} }, 'Mail', steps, history)
  summarize([step(1), step(1, false)], [])
  // All four steps succeed while the history tells of three failures. The two are counted apart,
  // which is why "0 failures" and "Experienced 3 failures" are both expected.
  summarize([step(1), step(3), step(3), step(3)], Array(3).fill('1. click [FAILED]'))
  assert.deepEqual(noted, [
    'Mail: AX reliable — all 2 actions succeeded via Tier 1',
    'Mail: Task completed in 2 steps (1 failures)',
    'Mail: AX unreliable — 3/4 actions used coordinate fallback (Tier 3)',
    'Mail: Task completed in 4 steps (0 failures)',
    'Mail: Experienced 3 failures — prefer keyboard shortcuts for dialogs',
  ])
})
