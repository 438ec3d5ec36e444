/*
 * Runs the writing and the telling of transcripts against real files in a temporary folder that is
 * new for each test. The first tests write through RunTranscriptLog and read the lines back; the
 * later ones mostly lay files down by hand and compare what formatRecentRuns makes of them. The
 * helpers share `agentDir` and `log`, so they work only inside a test, once beforeEach has set
 * both.
 */
import assert from 'node:assert/strict'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { formatRecentRuns } from './recent-runs.ts'
import { RunTranscriptLog } from './run-transcript-log.ts'

let agentDir: string
let log: string[]
beforeEach(() => {
  agentDir = mkdtempSync(join(tmpdir(), 'tarvio-transcripts-'))
  log = []
})
afterEach(() => rmSync(agentDir, { recursive: true, force: true }))

/**
 * The clock stands still at 1,000 ms, so ids begin with `run-1000-` and each record is stamped
 * 1970-01-01T00:00:01.000Z.
 */
const openLog = () => new RunTranscriptLog({ agentDir, now: () => 1_000, log: (line) => log.push(line) })
const linesOf = (path: string) => readFileSync(path, 'utf8').trimEnd().split('\n')

/**
 * `shown` is the display mode to expect. A tool's record stays hidden even where the user has
 * asked, and a `displayMode` given with the record wins over the derived one.
 */
const visibilities = [
  { role: 'system', source: 'cron', shown: 'background_marker' },
  { role: 'assistant', source: 'cron', shown: 'hidden' },
  { role: 'assistant', source: 'agent_message', requestedBy: 'user', shown: 'chat' },
  { role: 'tool', source: 'agent_message', requestedBy: 'user', shown: 'hidden' },
  { role: 'assistant', source: 'agent_message', requestedBy: 'user', displayMode: 'hidden', shown: 'hidden' },
] as const

test('what a run says is kept among all that the agent has said, and by itself', () => {
  const transcript = openLog()
  const sessionId = transcript.createSession()
  assert.match(sessionId, /^run-1000-[0-9a-z]{6}$/)
  for (const { shown, ...record } of visibilities) transcript.append({ content: 'Hi', ...record }, sessionId)
  const lines = linesOf(transcript.getSessionPath(sessionId))
  assert.deepEqual(lines, linesOf(transcript.transcriptPath))
  assert.deepEqual(
    lines.map((line) => JSON.parse(line).displayMode),
    visibilities.map(({ shown }) => shown),
  )
  assert.partialDeepStrictEqual(JSON.parse(lines[0]!), { timestamp: '1970-01-01T00:00:01.000Z', content: 'Hi' })
})

test('what could not be written, as on a full disk, comes with the next line', () => {
  const transcript = openLog()
  // A folder in the file's place makes the append fail. `one` then waits in memory and goes ahead
  // of `two` once the path is free.
  mkdirSync(transcript.transcriptPath)
  transcript.append({ role: 'user', content: 'one', source: 'agent_message' })
  rmSync(transcript.transcriptPath, { recursive: true })
  transcript.append({ role: 'assistant', content: 'two', source: 'agent_message' })
  const said = linesOf(transcript.transcriptPath).map((line) => JSON.parse(line).content)
  assert.deepEqual(said, ['one', 'two'])
})

test('the task of a run that was cut off and begins anew stands once among all that was said', () => {
  const transcript = openLog()
  const task = { role: 'user', content: 'Hi', source: 'agent_message', requestedBy: 'user' } as const
  transcript.appendTask(task, 'first')
  // The first record is stamped 1,000, which is not before 900, so the search finds it and only
  // the run's own file gets the task. For `third` the search meets a stamp before 1,100 and ends
  // at once, so that task is written again.
  transcript.appendTask(task, 'second', 900)
  assert.equal(linesOf(transcript.transcriptPath).length, 1)
  assert.equal(linesOf(transcript.getSessionPath('second')).length, 1)
  transcript.appendTask(task, 'third', 1_100) // that one had not come so far
  transcript.appendTask(task, 'fourth')
  assert.equal(linesOf(transcript.transcriptPath).length, 3)
})

test('a line that was cut off spoils no other', () => {
  const transcript = openLog()
  appendFileSync(transcript.transcriptPath, '{"role":"us')
  transcript.append({ role: 'user', content: 'Hi', source: 'direct' })
  assert.equal(JSON.parse(linesOf(transcript.transcriptPath)[1]!).content, 'Hi')
})

test('a run that outlives its agent does not bring the folder back', () => {
  const transcript = openLog()
  rmSync(agentDir, { recursive: true })
  transcript.append({ role: 'user', content: 'Hi', source: 'direct' }, 'run-1')
  assert.equal(existsSync(agentDir), false)
  // One for the file of all runs and one for the run's own: the folder of the runs is made without
  // `recursive`, which fails when the agent's is gone.
  assert.equal(log.length, 2)
})

const record = (role: string, content: string, more: object = {}) => JSON.stringify({ role, content, ...more })
/** Writes down a run that has ended at this time. */
function write(name: string, time: number, ...lines: string[]) {
  const path = join(agentDir, 'transcripts', `${name}.jsonl`)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, lines.join('\n'))
  utimesSync(path, time, time)
}

test('the last runs are told, the newest last, each cut short', async () => {
  // With a limit of 4, `run-old` is one too many. `run-empty` takes one of the four places but has
  // no record to tell, so three runs remain.
  write('run-old', 1, record('user', 'forgotten'))
  write('run-c', 2, record('system', 'woken'))
  write('run-b', 3, record('user', 'x'.repeat(501)), 'damaged {', record('tool', 'y'.repeat(201), { toolName: 'read' }))
  write(
    'run-a',
    4,
    '{"role":"tool"}',
    '[]',
    record('assistant', ''),
    record('assistant', 'Done\nwell'),
    record('assistant', 'Done\nwell'),
  )
  write('run-empty', 5, '')
  const text = `
--- Run 1 (run-c) ---

--- Run 2 (run-b) ---
Task: ${'x'.repeat(500)}
[Tool: read] ${'y'.repeat(200)}

--- Run 3 (run-a) ---
[Tool: unknown]${' '}
Response: Done
well`
  assert.equal(await formatRecentRuns(agentDir, 4), text)
  // One id more than the limit is fetched, so leaving `begun` out still gives the same four.
  write('begun', 99, record('user', 'Now'))
  assert.equal(await formatRecentRuns(agentDir, 4, 'begun'), text)
})

test('of a run with thousands of tool calls, the task and its end are told', async () => {
  const transcript = openLog()
  const calls = Array.from({ length: 3_000 }, (_, index) => record('tool', `${index}`, { toolName: 'read' }))
  writeFileSync(transcript.getSessionPath('run-1'), [record('user', 'Read all'), ...calls].join('\n'))
  // The text begins with a line break and a head line, which makes two entries to drop. The 100
  // that are left are the task and the calls 2901 to 2999.
  const lines = (await formatRecentRuns(agentDir)).split('\n').slice(2)
  assert.deepEqual([lines.length, lines[0], lines.at(-1)], [100, 'Task: Read all', '[Tool: read] 2999'])
})

test('what came before an agent has forgotten something is not told', async () => {
  const toolName = 'forget'
  write('run-1', 1, record('user', 'Remember 7'), record('tool', '7', { toolName: 'remember' }))
  write(
    'run-2',
    2,
    record('user', 'Forget 7'),
    record('tool', 'a.md deleted.', { toolName }),
    record('assistant', 'Ok'),
  )
  // A failed call has forgotten nothing, so the telling begins at `run-2`, and there only with the
  // tool's answer.
  write('run-3', 3, record('tool', 'Error: Could not delete memory.', { toolName }))
  const told = await formatRecentRuns(agentDir)
  assert.match(told, /^\n--- Run 1 \(run-2\) ---\n\[Tool: forget\] .*\nResponse: Ok\n\n--- Run 2 \(run-3\)/)
})

test('without a file for each run, the last runs are found in the one for all', async () => {
  assert.equal(await formatRecentRuns(agentDir), '')
  const path = join(agentDir, 'transcript.jsonl')
  const runs = Array.from({ length: 8 }, (_, index) => [
    record('user', `task ${index}`, { timestamp: index }),
    record('assistant', 'z'.repeat(40_000)),
  ])
  const told = (first: number) =>
    runs
      .slice(first)
      .map(
        (_, index) =>
          `\n--- Run ${index + 1} (${first + index}) ---\nTask: task ${first + index}\nResponse: ${'z'.repeat(500)}`,
      )
      .join('\n')
  writeFileSync(path, runs.flat().join('\n'))
  // The limit is 5: the sixth user record from the end, `task 2`, stops the reading, and its
  // answer, read just before, is dropped again.
  assert.equal(await formatRecentRuns(agentDir), told(3))
  // With five tasks the reading gets to the start of the file, and the answer that has no task
  // before it is kept without a head line.
  writeFileSync(path, [record('assistant', 'first'), ...runs.slice(3).flat()].join('\n'))
  assert.equal(await formatRecentRuns(agentDir), `Response: first\n${told(3)}`)
})
