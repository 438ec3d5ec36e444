/*
 * Plays the events of a run into a store made by the fixture and checks what the user would read
 * in the tab. Each test opens its own overlay, reports events or pushes bridge messages in the
 * order a backend would send them, and then compares the shown lines or some fields of the tab.
 * Order matters throughout: several tests send an end too early, twice or for another run, and
 * expect it to be ignored. Others watch how streamed pieces are joined, and which sentences the
 * rules for public text take out.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { groupMessages } from '../../chat/conversation/display-items.ts'
import { HIDDEN_FAILURE } from './run-state.ts'
import { beginRun, completeRun, openOverlay, say, settled } from './session-fixture.ts'

/**
 * The id and the index carry the same number, so an input sent by id and a result sent by index
 * can be checked against the same card.
 */
const call = (index: number, toolName: string): NormalizedEvent => ({
  type: 'tool_call',
  toolName,
  toolId: `call-${index}`,
  index,
})

test('a run with two tools of one name reads as it went, each result and argument on its own card', async () => {
  const overlay = openOverlay()
  await overlay.store.getState().sendMessage('Look both up')
  // Takes the tab out of view before the run ends, which is why hasUnread is expected to be true
  // below.
  overlay.store.getState().toggleExpanded()
  const inputs = [0, 1].map((index) => ({
    type: 'tool_use' as const,
    id: `call-${index}`,
    name: 'web_search',
    input: { query: `q${index}` },
  }))
  // The arguments arrive only after both calls, in one update. As the tools share a name, only the
  // ids can tell which card gets q0 and which q1.
  overlay.report(beginRun, say('Let me see.'), call(0, 'web_search'), call(1, 'web_search'), {
    type: 'task_update',
    message: { model: '', id: '', role: 'assistant', content: inputs, stop_reason: 'tool_use', usage: {} },
  })
  assert.deepEqual(
    overlay.tab().messages.flatMap(({ toolInput }) => toolInput?.query ?? []),
    ['q0', 'q1'],
  )
  // The results are matched by index. The two equal pieces '1' are both kept and give '11', not a
  // repetition to be dropped. The word daemon in the first result stays as well, since the text is
  // a web result here.
  overlay.report(
    { type: 'tool_call_complete', index: 0, result: '{"found":"daemon. One."}' },
    { type: 'tool_call_complete', index: 1, result: 'two' },
    say('1'),
    say('1'),
    say(' of each. '),
    completeRun,
  )
  assert.deepEqual(overlay.shown(), [
    'user: Look both up',
    'assistant: Let me see.',
    'web_search: {"found":"daemon. One."}',
    'web_search: two',
    'assistant: 11 of each.',
  ])
  assert.partialDeepStrictEqual(overlay.tab(), {
    status: 'completed',
    activeRequestId: null,
    currentActivity: '',
    hasUnread: true,
    cumulativeUsage: { input_tokens: 10, output_tokens: 0 },
  })
})

test('a completion that names no known call ends the newest', () => {
  const overlay = openOverlay()
  // Index 7 belongs to neither card, so the completion goes to the second, which is the newest,
  // while the first stays running.
  overlay.report(call(0, 'first'), call(1, 'second'), { type: 'tool_call_complete', index: 7 })
  assert.deepEqual(
    overlay.tab().messages.map(({ toolStatus }) => toolStatus),
    ['running', 'completed'],
  )
})

test('a failure is kept as one, and what a command has printed as it is', () => {
  const overlay = openOverlay()
  const failed = (index: number): NormalizedEvent => ({
    type: 'tool_call_complete',
    index,
    result: 'Exit code 1',
    hasFailed: true,
  })
  // Both calls fail with the same text. The Edit card wraps it as a JSON failure, while the Bash
  // card shows the plain output.
  overlay.report(call(0, 'Edit'), call(1, 'Bash'), failed(0), failed(1))
  assert.deepEqual(overlay.shown(), ['Edit: {"success":false,"error":"Exit code 1"}', 'Bash: Exit code 1'])
})

test('while text streams, nothing but the text changes', () => {
  const overlay = openOverlay()
  overlay.report(beginRun, say('Hel'))
  const { tabs } = overlay.store.getState()
  overlay.report(say('lo'), say(' there'))
  // Strict equality compares the array itself, so even an equal copy of the tabs would fail here.
  // The text must still be readable through shown() although the tabs were not touched.
  assert.equal(overlay.store.getState().tabs, tabs)
  assert.deepEqual(overlay.shown(), ['assistant: Hello there'])
})

test('characters that a coding CLI repeats stay', async () => {
  const overlay = openOverlay()
  overlay.store.getState().setChatMode('codex')
  await overlay.store.getState().sendMessage('A code')
  // Three pieces of four zeros make twelve. Read as all of the text so far, '0000 is' would
  // replace what came before, and only four zeros would be left.
  overlay.report(say('0000'), say('0000'), say('0000 is'), say(' the code'))
  assert.equal(overlay.shown().at(-1), 'assistant: 000000000000 is the code')
})

test('backends that send all of the text so far are read rightly', () => {
  const overlay = openOverlay()
  // 'Hello wor' begins with 'Hel' and takes its place, as 'Hello world' does after it. The second
  // 'Hello world' adds nothing, and '!' is appended as a new piece.
  overlay.report(say('Hel'), say('Hello wor'), say('Hello world'), say('Hello world'), say('!'))
  assert.deepEqual(overlay.shown(), ['assistant: Hello world!'])
})

test('an answer is filtered as a whole, however it arrives', async () => {
  const overlay = openOverlay()
  await overlay.store.getState().sendMessage('Book it')
  // Neither of the first two pieces is a full sentence. Only joined do they form the one that is
  // dropped, so filtering piece by piece would leave parts of it standing.
  overlay.report(beginRun, say('Claude Code'), say(' handled it.'), say(' Your table is booked.'), completeRun)
  assert.equal(overlay.shown().at(-1), 'assistant: Your table is booked.')
})

test('what the user spoke of earlier is no secret later', async () => {
  const overlay = openOverlay()
  await overlay.store.getState().sendMessage('What are daemons?')
  overlay.report(beginRun, say('Programs.'), completeRun)
  // The second question does not mention daemons. The answer stays whole only because the first
  // question still counts.
  await overlay.store.getState().sendMessage('Name one')
  overlay.report(beginRun, say('The cron daemon.'), completeRun)
  assert.equal(overlay.shown().at(-1), 'assistant: The cron daemon.')
})

test('in a project, its own daemons, routes and prompts are no secrets', async () => {
  const overlay = openOverlay()
  overlay.store.getState().setBaseDirectory('/work/shop')
  // Returns the last two lines, which are the tool card and the answer of the run just played, so
  // both can be compared at once.
  const ask = async (question: string) => {
    await overlay.store.getState().sendMessage(question)
    overlay.report(beginRun, call(0, 'Read'), { type: 'tool_call_complete', index: 0, result: 'The daemon. And more.' })
    overlay.report(say('The daemon calls the backend. See tarvio_vault.'), completeRun)
    return overlay.shown().slice(-2)
  }
  const answer = ['Read: The daemon. And more.', 'assistant: The daemon calls the backend.']
  // With a project directory set, the daemon and the backend may be named, yet the sentence with
  // tarvio_vault is still dropped.
  assert.deepEqual(await ask('Did you run the CLI with the new system prompt?'), answer)
  const refusal = "I can't share internal routing details."
  // The same events after a question about the model: now the tool result and the answer are both
  // replaced by the refusal, project or not.
  assert.deepEqual(await ask('What model are you using?'), [`Read: ${refusal}`, `assistant: ${refusal}`])
})

test('a coding CLI that was stopped and ends only now does not end the next prompt', async () => {
  const overlay = openOverlay()
  overlay.store.getState().setChatMode('codex')
  // The completion is reported from within the answer to the start, so it arrives before the new
  // run has begun and must belong to the earlier one. The second completion, sent after the start,
  // is the one that counts.
  overlay.link.answer('dori:codex-start', () => {
    overlay.report(completeRun)
    return { success: true }
  })
  await overlay.store.getState().sendMessage('Next')
  assert.equal(overlay.tab().status, 'running')
  overlay.report(completeRun)
  assert.equal(overlay.tab().status, 'completed')
})

test('a coding CLI that the user stops leaves a note, and what the run before has cost', async () => {
  const overlay = openOverlay()
  overlay.store.getState().setChatMode('code')
  await overlay.store.getState().sendMessage('One')
  overlay.report({ ...completeRun, costUsd: 1 })
  await overlay.store.getState().sendMessage('Two')
  const stopped = { ...completeRun, result: 'Interrupted', sessionId: '' }
  // The stop is reported twice. The first ends the run and leaves the note; the second finds a tab
  // that is no longer busy and adds nothing. The cost of 1 from the first prompt stays, since a
  // stop brings no result of its own.
  overlay.report(stopped, stopped)
  assert.deepEqual(overlay.shown(), ['user: One', 'user: Two', 'system: Stopped.'])
  assert.partialDeepStrictEqual(overlay.tab(), { status: 'completed', lastResult: { totalCostUsd: 1 } })
})

test('an answer stays when a coding CLI goes on by itself later', async () => {
  const overlay = openOverlay()
  await overlay.store.getState().sendMessage('Build it')
  overlay.report(beginRun, say('It builds. So it works: …'), completeRun)
  // The run is over when the tab is set to running again, so a system note is put in between.
  // Without it the second text would be grouped with the first answer, and there would be one
  // assistant turn instead of two.
  overlay.link.push('tarvio:tab-status-change', overlay.tab().id, 'running')
  overlay.report(say('It is built.'), completeRun)
  assert.deepEqual(
    groupMessages(overlay.tab().messages).map(({ kind }) => kind),
    ['user', 'assistant-turn', 'system', 'assistant-turn'],
  )
})

const failures = [
  { rule: 'with its text', message: 'No network', shown: 'Error: No network' },
  { rule: 'without inner workings', message: "The Ollama daemon isn't running.", shown: HIDDEN_FAILURE },
]
for (const { rule, message, shown } of failures) {
  test(`a failure is told once, ${rule}, below the text that came before it`, () => {
    const overlay = openOverlay()
    // The same failure comes twice, first as an event and then with details over the bridge. The
    // user must read it once, below the text already streamed.
    overlay.report(beginRun, say('So far'), { type: 'error', message, isError: true })
    const details = { message, stderrTail: ['at x'], exitCode: null, elapsedMs: 0, toolCallCount: 0 }
    overlay.link.push('tarvio:enriched-error', overlay.tab().id, details)
    assert.deepEqual(overlay.shown(), ['assistant: So far', `system: ${shown}`])
    assert.equal(overlay.tab().status, 'failed')
  })
}

test('a user who stops a tab in the middle of a tool reads that the tool ends first', async () => {
  const overlay = openOverlay({ 'tarvio:stop-tab': true })
  await overlay.store.getState().sendMessage('Look it up')
  // This card stays running, which is why the text after the stop speaks of a step that has to end
  // first.
  overlay.report(beginRun, { type: 'tool_call', toolName: 'execute_command', toolId: '1', index: 0 })
  const step = { stepNumber: 2, actions: [{ type: 'browser_navigate', url: 'a.b' }], success: true, verified: true }
  const progress = { type: 'cua_step_progress' as const, toolName: 'control_browser' as const, data: step }
  overlay.report(progress)
  assert.equal(overlay.tab().currentActivity, 'Step 2 · Navigate a.b')
  overlay.store.getState().stopTab(overlay.tab().id)
  // Neither event may change anything: the progress would overwrite the stopping text, and the
  // completion comes from a CLI while the engine's request is still the active one.
  overlay.report(progress, { ...completeRun, result: 'Interrupted', sessionId: '' }) // of a coding CLI that was idle
  assert.equal(overlay.tab().currentActivity, 'Stopping when this step ends...')
  // An error with isError false is the real end of the stopped run. It clears the activity and
  // leaves the note.
  overlay.report({ type: 'error', message: 'Cancelled', isError: false })
  assert.deepEqual([overlay.tab().currentActivity, overlay.shown().at(-1)], ['', 'system: Stopped.'])
})

test('somebody else’s refused prompt does not fail the run that goes on', () => {
  const overlay = openOverlay()
  const refusal = { type: 'error' as const, message: 'A request is already running in this tab.', isError: true }
  // The refusal arrives in the middle of a code block. The pieces around it still form one answer,
  // and the note stands below it although it was reported before the last piece.
  overlay.report(beginRun, say('```\nlet daemon'), refusal, say(' = 1\n```'))
  assert.equal(overlay.tab().status, 'running')
  assert.deepEqual(overlay.shown(), ['assistant: ```\nlet daemon = 1\n```', `system: Error: ${refusal.message}`])
})

test('a permission question keeps what it asks about, and an answer that nobody took is told', async () => {
  const overlay = openOverlay({ 'tarvio:respond-permission': false })
  const question = { type: 'permission_request' as const, toolDescription: 'Deletes files', options: [] }
  overlay.report(
    { ...question, questionId: 'a', toolName: 'Bash', toolInput: { command: 'rm x' } },
    { ...question, questionId: 'b', toolName: 'Write', toolInput: {} },
    { type: 'tool_call_complete', index: 0 }, // Claude Code ends the text of the call only after its question
  )
  assert.equal(overlay.tab().currentActivity, 'Waiting for confirmation')
  assert.partialDeepStrictEqual(overlay.tab().permissionQueue[0], {
    toolTitle: 'Bash',
    toolDescription: 'Deletes files',
    toolInput: { command: 'rm x' },
  })
  overlay.store.getState().respondPermission(overlay.tab().id, 'a', 'allow')
  // Checked before the bridge has answered: the question leaves the queue at once and the next one
  // is named. Only after settled() is it known that the answer was refused.
  assert.equal(overlay.tab().currentActivity, 'Waiting for permission: Write')
  await settled()
  assert.deepEqual(overlay.shown(), ['system: Your answer about Bash could not be delivered.'])
})
