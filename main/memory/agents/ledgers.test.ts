/*
 * Drives the two ledgers through their writers and prompt builders, and checks the file, the
 * memory stored beside it and the section for the next prompt. Every test has its own folder and a
 * clock that stands still until the test moves it, so times can be compared exactly. The order of
 * writing matters, since each entry is put on top of what the file held before. The last test
 * writes no ledger and shows what is read in its place.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { buildDeliveryThreadPrompt } from '../../deliveries/delivery-texts.ts'
import { FileMemory } from '../notes/file-memory.ts'
import { createTestAgent } from './agent-fixture.ts'
import { buildContinuityMemorySection, writeContinuityLedger } from './continuity-ledger.ts'
import { dropRunAt } from './ledger-file.ts'
import { buildResearchMemorySection, writeResearchLedger } from './research-ledger.ts'

/**
 * Counts lines that begin with "### " and a digit, so a heading like "### Cheapest" in an output
 * is no run.
 */
const headings = (text: string) => text.match(/^### \d.*/gm) ?? []
const file = '/home/ann/agents/ann-1/workspace/offers.csv'

test('a run tells the next one how it ended, what it asked and what it made', (t) => {
  const { agentDir, run, service, clock } = createTestAgent(t)
  assert.equal(buildContinuityMemorySection(agentDir, 'go on'), '')
  // Read's input arrives in two pieces that make a path only when joined. Write then takes over
  // index 0, so the later completions at 0 belong to it, and index 7 was never announced. Counted
  // by completion, that gives Write=2, Read=1 and tool_index_7=1.
  const events: NormalizedEvent[] = [
    { type: 'tool_call', toolName: 'Read', toolId: 'a', index: 0 },
    { type: 'tool_call_update', toolId: 'a', partialInput: '{"path":"/home/ann/agents/ann-1/work' },
    { type: 'tool_call_update', toolId: 'a', partialInput: 'space/notes.md"}' },
    { type: 'tool_call_complete', index: 0, result: 'see https://a.example/x\\nNext' },
    { type: 'tool_call', toolName: 'Write', toolId: 'b', index: 0 },
    { type: 'tool_call_complete', index: 0 },
    { type: 'tool_call_complete', index: 7 },
    { type: 'tool_call_complete', index: 0 },
  ]
  const output = `# Offers\n### Cheapest\nI compared them in ${file}.\nWhich company is this for?`
  const entry = writeContinuityLedger(
    run({ task: 'Which of these offers is cheapest?', output, source: 'agent_message', requestedBy: 'user', events }),
  )
  // The result holds a backslash and an n, not a line break, and the address has to end before
  // them. The offers file comes from the output and so stands ahead of the notes file from a
  // tool's input. The question in the task is not listed.
  assert.deepEqual(entry, {
    wrote: true,
    urls: ['https://a.example/x'],
    artifacts: [file, '/home/ann/agents/ann-1/workspace/notes.md'],
    openQuestions: ['Which company is this for?'],
  })
  const section = buildContinuityMemorySection(agentDir, '<b>Go</b> on')
  for (const text of [
    '\n\nCurrent task: Go on\n\n',
    '### Open Questions From Recent Runs\n- Which company is this for?\n\n',
    `### Recent Files / Artifacts\n- ${file}`,
    '### Recent Continuity Runs\n### 2001-09-09T01:46:40.000Z - Ann\n\nRun: run-1\n\nSource: agent_message requestedBy=user\n\nStatus: success\n\n',
    'Tools used:\n- Write=2\n- Read=1\n- tool_index_7=1\n\n',
    `Outcome:\n${output}`,
  ]) {
    assert.ok(section.includes(text), text)
  }
  assert.doesNotMatch(section, /continuity rule/) // with ten runs, a quarter of it would say the same
  const memory = service.get('agent', 'ann-1', 'continuity-ledger:run-1')
  assert.deepEqual(memory?.tags, ['continuity-ledger', 'run-history', 'agent:ann-1', 'open-question', 'user-context'])
  assert.ok(section.includes(memory.value))
  assert.doesNotMatch(memory.value, /continuity rule/) // or every search for a company would find it

  // However much the runs have read, the end of the latest remains in sight.
  clock.now += 1
  // Sixteen links in three runs make 48 different addresses of at least 175 characters, 8,400 in
  // all and more than the whole section may hold. Addresses therefore have to give way before the
  // outcome of run-4 does.
  const links = Array.from({ length: 16 }, (_, number) => `https://a.example/${number}/${'x'.repeat(150)}`)
  for (const runId of ['run-2', 'run-3', 'run-4']) {
    const read = links.map((link) => `${link}${runId}`).join('\n')
    writeContinuityLedger(run({ runId, task: read, output: `${runId} is done` }))
  }
  const full = buildContinuityMemorySection(agentDir, '')
  assert.ok(full.includes('Outcome:\nrun-4 is done') && full.length <= 7_515, full)
})

test('each run has one entry, whatever its texts hold, and the oldest leave', (t) => {
  const { agentDir, run, clock } = createTestAgent(t)
  const path = join(agentDir, 'memory', 'continuity-ledger.md')
  const ledger = () => readFileSync(path, 'utf8')
  for (let number = 1; number <= 41; number++) {
    clock.now += 1_000
    // Each output quotes the newest real heading. enterRun puts a space before it, so it no longer
    // begins a line; otherwise the file would split there and the count of 40 would be wrong. The
    // quoted "Run: run-2" must not be taken for the run's own id either, which is the first such
    // line in a block.
    const earlier = existsSync(path) ? headings(ledger())[0] : ''
    writeContinuityLedger(run({ runId: `run-${number}`, output: `## Runs\n${earlier}\n### More\nRun: run-2` }))
  }
  assert.equal(headings(ledger()).length, 40)
  assert.doesNotMatch(ledger(), /^Run: run-1$/m)
  // A time of 0 is a given time and not a missing one, so the heading shows 1970. The entry still
  // goes on top, because the order is that of writing and not of the times.
  writeContinuityLedger(run({ runId: 'run-4', output: 'Error: no key', completedAt: 0 }))
  assert.match(
    ledger(),
    /## Runs\n### 1970-01-01T00:00:00\.000Z - Ann\n\nRun: run-4\n\nStatus: failed\n\nTask \/ trigger:\n\[empty task\]/,
  )
  assert.equal(ledger().match(/^Run: run-4\d?$/gm)?.length, 3) // 4, 41 and 40

  const before = ledger()
  // Blank task and output are trimmed to nothing, and the file is left as it was.
  assert.equal(writeContinuityLedger(run({ task: ' ', output: '\n' })).reason, 'empty_run')
  assert.equal(ledger(), before)
  // An empty file has no runs, so the section falls back on the agent's files; there are none
  // here, and nothing is said.
  writeFileSync(path, '')
  assert.equal(buildContinuityMemorySection(agentDir, ''), '')
  // With the folder gone, enterRun has to stop before it saves, or a late run would bring a
  // deleted agent's folder back.
  rmSync(agentDir, { recursive: true })
  assert.equal(writeContinuityLedger(run({ output: 'late' })).reason, 'agent_closed')
  assert.equal(existsSync(agentDir), false)
})

test('however often the same task fails, the other runs stay', (t) => {
  const { agentDir, run, clock } = createTestAgent(t)
  const answer = { task: 'Which company?', output: 'Roses Ltd' }
  writeContinuityLedger(run(answer))
  // These 49 runs differ in time, id and outcome, which the comparison leaves out, so each failure
  // replaces the one before. Kept apart, they would fill the forty places and push out run-1,
  // which has no source that would protect it.
  for (let number = 2; number <= 50; number++) {
    clock.now += 1_000
    const failed = { runId: `run-${number}`, source: 'cron', status: 'failed' }
    writeContinuityLedger(run({ ...failed, task: 'Read the news', output: `Error: try again in ${number}s` }))
  }
  const ledger = readFileSync(join(agentDir, 'memory', 'continuity-ledger.md'), 'utf8')
  assert.deepEqual(ledger.match(/^Run: .*/gm), ['Run: run-50', 'Run: run-1'])
})

test('however often an agent works, it knows what the user has told it', (t) => {
  const { agentDir, run, clock } = createTestAgent(t)
  const fromUser = { source: 'agent_message', requestedBy: 'user' }
  const current = { id: '2', title: 'Re: Sales', content: '' } as DeliveryRecord
  // The report has 99 times 15 characters, 1,485 in all, while a task is cut to 1,000. The user's
  // sentence behind it survives because the latest message is taken out of the thread first.
  const report = { ...current, id: '1', content: 'We sold roses. '.repeat(99), timestamp: 1 }
  const userBody = 'Our company is Roses Ltd'
  const inThread = buildDeliveryThreadPrompt({ thread: [report], current, userBody, isReply: true })
  for (const [number, text] of ['Write in German.\n\nAlways:\n- be short', inThread].entries()) {
    writeContinuityLedger(run({ ...fromUser, runId: `chat-${number}`, task: text, output: 'Yes' }))
  }
  // Sixty runs exceed the forty places, so older ones stay only if they come from the user or mark
  // a forgetting. Their outputs differ and none failed, so they don't replace one another.
  const work = () => {
    for (let number = 1; number <= 60; number++) {
      clock.now += 1_000
      const runId = `run-${clock.now}`
      writeContinuityLedger(run({ runId, source: 'cron', task: 'Work', output: `${number} roses` }))
    }
  }
  work()
  // The newer message comes first, and the paragraphs and list of the older one are drawn into one
  // line.
  assert.match(
    buildContinuityMemorySection(agentDir, 'Work'),
    /From The User\n- 2001-09-09: Our company is Roses Ltd\n- 2001-09-09: Write in German\. Always: - be short\n\n/,
  )
  // This run is now the newest, so no message lies after it, and its own task isn't quoted either.
  writeContinuityLedger(run({ runId: 'last', task: 'Forget the company', output: 'Yes', hasForgotten: true }))
  assert.doesNotMatch(buildContinuityMemorySection(agentDir, 'Work'), /From The User|Roses Ltd/)
  // After sixty more runs the mark lies beyond the forty places. If that run were dropped while
  // the older chat runs stayed, the prompt would name the company again.
  work()
  assert.doesNotMatch(buildContinuityMemorySection(agentDir, 'Work'), /From The User|Roses Ltd/)
})

test('what an agent forgets takes the run out in which it wrote that down, and no other', (t) => {
  const { agentDir, run, clock, memorySync, now, service } = createTestAgent(t)
  for (const runId of ['run-1', 'run-2', 'run-3']) {
    clock.now += 1_000
    writeContinuityLedger(run({ runId, output: 'Done' }))
  }
  const notes = new FileMemory({ dir: join(agentDir, 'memory'), memorySync, now })
  // The first time lies 500 ms before the end of run-2 and 1,500 ms before that of run-3. Both
  // would fit, and the lower block, which ended sooner, is taken. For the second time, even run-1
  // ended almost two days later, beyond the limit of one day, so nothing is removed.
  for (const writtenAt of [clock.now - 1_500, clock.now - 2 * 24 * 60 * 60_000]) {
    dropRunAt(writtenAt, 'ann-1', notes, service)
  }
  const ledger = readFileSync(join(agentDir, 'memory', 'continuity-ledger.md'), 'utf8')
  assert.deepEqual(ledger.match(/^Run: .*/gm), ['Run: run-3', 'Run: run-1'])
})

test('research is entered with its sources and reviews, and other runs only when they have some', (t) => {
  const { agentDir, run, writeFile, now, service } = createTestAgent(t)
  const config = { id: 'ann-1', name: 'Ann', role: 'Baker' }
  assert.equal(writeResearchLedger(run({ config, task: 'Bake', output: 'Done' })).reason, 'not_research_like')
  // The same role counts as research once a browsing tool is allowed, and the run is entered even
  // without task or output.
  assert.equal(writeResearchLedger(run({ config: { ...config, tools: { allow: ['browse_web'] } } })).wrote, true)
  // The run starts at now(), and recordings count from five seconds before that: 5,001 ms is too
  // early, 5,000 ms is not. An entry without an action counts as unknown, about:blank is no
  // source, and the unfinished last line is passed over.
  writeFile('browser-recordings/index.jsonl', [
    { ts: now() - 5_001, action: 'open', pageUrl: 'https://old.example' },
    { ts: now() - 5_000, action: 'open', pageUrl: 'https://b.example/', params: { url: 'https://b.example' } },
    { ts: now(), action: 'click', pageUrl: 'about:blank' },
    { ts: now() },
    '{"ts": 1',
  ])
  const task =
    'Your submission "Rolls" was rejected by your reviewer with feedback: Name the flour.\n\nWhat you handed in:\nRolls'
  const entry = writeResearchLedger(run({ config, runId: 'run-2', task, output: 'From https://c.example/a.' }))
  // Addresses are compared as text, so the forms with and without the final slash both stay. The
  // full stop that ends the sentence is not part of the third one.
  assert.deepEqual(entry.urls, ['https://b.example/', 'https://b.example', 'https://c.example/a'])
  assert.deepEqual(entry.feedback, ['Name the flour.'])
  const ledger = readFileSync(join(agentDir, 'memory', 'research-ledger.md'), 'utf8')
  assert.match(ledger, /\n\n## Runs\n### 2001-09-09T01:46:40\.000Z — Ann\n\nRun: run-2\n\nTask: Your submission/)
  assert.match(ledger, /\n\nBrowser actions: open=1, click=1, unknown=1\n\nOutcome:\nFrom https/)
  assert.ok(service.get('agent', 'ann-1', 'research-ledger:run-2')?.tags?.includes('review-feedback'))
  const section = buildResearchMemorySection(agentDir, '')
  assert.match(
    section,
    /### Latest Review Feedback\n- Name the flour\.\n\n### Prior Source Coverage\n- https:\/\/b\.example\//,
  )
  assert.deepEqual(section.match(/^Run: .*/gm), ['Run: run-2'], 'the other looked nothing up')
})

test('before there is a ledger, the files of an agent tell of its runs', (t) => {
  const { agentDir, writeFile } = createTestAgent(t)
  // The number serves as timestamp in milliseconds and as text, so a line in the section can be
  // traced to its entry.
  const entry = (number: number, more = {}) => ({
    timestamp: number,
    role: 'user',
    content: `message ${number}`,
    source: 'cron',
    ...more,
  })
  // Seventeen messages and the later one without a role make 18 entries beside the tool's. The
  // last sixteen begin with message 2, whose time is 2 ms after 1970 began. 1e300 is beyond what a
  // Date can hold and becomes unknown-time; a missing role becomes "entry".
  writeFile('transcript.jsonl', [
    ...Array.from({ length: 17 }, (_, number) => entry(number)),
    entry(20, { role: 'tool', content: 'https://tool.example' }),
    entry(21, {
      content: 'Feedback: say "why"\nWhich client?',
      role: undefined,
      timestamp: 1e300,
      requestedBy: 'user',
    }),
    '{"role": "user", "content": "cut o',
  ])
  // The ending in capitals still counts as text, so its address is found, while the picture is
  // neither listed nor read.
  writeFile('workspace/Report.MD', ['see https://file.example'])
  writeFile('workspace/picture.png', ['https://picture.example'])
  const report = join(agentDir, 'workspace', 'Report.MD')

  const continuity = buildContinuityMemorySection(agentDir, '')
  assert.match(
    continuity,
    /### Recent Transcript \/ Workspace Context\n.*backfilled.*\n\n- \[1970-01-01T00:00:00\.002Z\] user source=cron: message 2\n/,
  )
  assert.match(
    continuity,
    /\n- \[unknown-time\] entry source=cron requestedBy=user: Feedback: say "why" Which client\?$/,
  )
  assert.ok(
    continuity.includes(`### Recent Files / Artifacts\n- ${report}\n\n### Referenced URLs\n- https://file.example\n\n`),
  )
  // Each entry is longer than the 520 characters shown of it, and sixteen of those come to 8,320,
  // too many for the section. The oldest entries leave first, so the report and the latest entry
  // remain.
  writeFile(
    'transcript.jsonl',
    Array.from({ length: 16 }, (_, number) => entry(number, { content: `${number} `.repeat(300) })),
  )
  const long = buildContinuityMemorySection(agentDir, '')
  assert.ok(long.includes(report))
  assert.match(long, /: 15 [15 ]+\.\.\.\[truncated\]$/, 'the latest words remain')
  // Feedback ends with its line, so the address below it is no part of it. In the research section
  // the file's address stands before the transcript's.
  writeFile('transcript.jsonl', [entry(0, { content: 'Feedback: say "why"\nhttps://tool.example' })])
  const research = buildResearchMemorySection(agentDir, '')
  assert.match(
    research,
    /### Latest Review Feedback\n- Feedback: say "why"\n\n### Prior Source Coverage\n- https:\/\/file\.example\n- https:\/\/tool\.example\n/,
  )
})
