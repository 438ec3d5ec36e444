/*
 * Tests how lessons of runs are built, stored, folded and shown in the prompt, and how briefs of
 * runs are written and condensed. Playbook works on a fresh folder for each test and with a fixed
 * clock, while modelSays puts a prepared answer in the place of the model.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'
import type { CompletionRequest } from '../../../providers/completions/completion-request.ts'
import { consolidatePlaybook } from './consolidate-playbook.ts'
import { Playbook } from './playbook.ts'
import { buildPlaybookEntry } from './playbook-entry.ts'
import { buildPlaybookSection } from './playbook-prompt.ts'
import { RunBriefs } from './run-briefs.ts'

// The time in a brief's heading is local, so the zone must be fixed: NOW is midnight UTC at the
// start of 2026, which is 07:00 PM of the day before in New York.
process.env.TZ = 'America/New_York'

const NOW = 1_767_225_600_000
const AGENT = { id: 'ann', name: 'Ann', model: 'gpt-4.1' }

let agentDir: string
let playbook: Playbook
beforeEach(() => {
  agentDir = mkdtempSync(join(tmpdir(), 'tarvio-playbook-'))
  playbook = new Playbook({ agentDir, now: () => NOW, log: () => {} })
})
afterEach(() => rmSync(agentDir, { recursive: true }))

/**
 * The number is also the timestamp, so a higher number means a newer lesson.
 */
const entry = (number: number, changes: Partial<PlaybookEntry> = {}): PlaybookEntry => ({
  id: `learn_${number}`,
  timestamp: number,
  taskSummary: 'task',
  toolsUsed: ['shell'],
  success: true,
  pattern: `lesson ${number}`,
  tokenCost: 10,
  ...changes,
})

test('a lesson says what was asked, with what it was tried and how it ended', () => {
  // Only blocks of the assistant that call a tool count: the user's block, the plain string and
  // the text block give no name. `shell` is called twice in two notations but listed once.
  const messages = [
    { role: 'user', content: [{ type: 'tool_use', name: 'not a call' }] },
    { role: 'assistant', content: 'text' },
    {
      role: 'assistant',
      content: [
        { type: 'toolCall', name: 'shell' },
        { type: 'tool-call', toolName: 'search' },
      ],
    },
    {
      role: 'assistant',
      content: [
        { type: 'tool_use', name: 'shell' },
        { type: 'text', name: 'no' },
      ],
    },
  ]
  const run = { task: ' Count the files ', success: true, output: '12 files', messages, tokensUsed: 3.7 }
  assert.partialDeepStrictEqual(buildPlaybookEntry(run, NOW), {
    toolsUsed: ['shell', 'search'],
    pattern: 'When asked to "Count the files", used [shell, search] → 12 files',
    tokenCost: 3,
  })
  // Without an error message the outcome is just "failed", and a negative token count becomes 0.
  // The 250 letters are cut to 199 and an ellipsis, 200 in all.
  const failed = buildPlaybookEntry({ task: 'a'.repeat(250), success: false, messages: [], tokensUsed: -1 }, NOW)
  assert.equal(failed.taskSummary, `${'a'.repeat(199)}…`)
  assert.match(failed.pattern, /attempted \[no tools\] → failed: failed$/)
})

test('the 101st lesson folds the oldest 80 into one for each set of tools', () => {
  for (let number = 1; number <= 101; number++) {
    const toolsUsed = number <= 4 ? ['b', 'a'] : [`tool ${number % 11}`]
    playbook.appendPlaybookEntry(entry(number, { toolsUsed, success: number % 2 === 0, tokenCost: number }))
  }
  // The oldest 80 use 12 sets of tools: the pair and the 11 remainders. Only ten summaries are
  // kept, so with the newest 20 there are 30 entries.
  const entries = playbook.readPlaybookEntries()
  assert.equal(entries.length, 30)
  assert.deepEqual(
    entries.slice(10).map(({ timestamp }) => timestamp),
    [...Array(20).keys()].map((index) => 82 + index),
  )

  // These four are the oldest though they stand last in the list, which shows that age decides and
  // not position. The oldest 80 hold them and 76 lessons with `shell`, so their summary comes
  // second and has the index 1. Two successes of four are no majority.
  const pairs = [1, 2, 3, 4].map((number) =>
    entry(number, { toolsUsed: ['b', 'a'], success: number > 2, tokenCost: 3 }),
  )
  const others = Array.from({ length: 97 }, (_, index) => entry(index + 5))
  assert.partialDeepStrictEqual(consolidatePlaybook([...others, ...pairs], NOW)[1], {
    id: `summary_${NOW}_1`,
    taskSummary: 'Consolidated: 2/4 succeeded using [a|b]',
    success: false,
    pattern: 'lesson 4',
    tokenCost: 3,
  })
})

test('a damaged list of lessons reads as empty, and stays beside the new one', () => {
  const path = join(agentDir, 'playbook.json')
  writeFileSync(path, '[{"id":"learn_1"')
  assert.deepEqual(playbook.readPlaybookEntries(), [])
  assert.deepEqual(playbook.appendPlaybookEntry(entry(1)), [entry(1)])
  // The damaged text must survive unchanged under another name, so that appending a lesson does
  // not destroy what could still be recovered.
  const copy = readdirSync(agentDir).find((name) => name.includes('damaged'))
  assert.equal(readFileSync(join(agentDir, copy!), 'utf8'), '[{"id":"learn_1"')
})

test('the newest lessons stand in the prompt with their ages, a line for each', () => {
  // The first age lies in the future and is shown as 0s. The line break in the pattern must become
  // a space, or `## two` would begin a heading of its own in the prompt.
  const ages = [-5, 59, 90, 7_200, 3 * 86_400, 45 * 86_400]
  const entries = ages.map((age) => entry(NOW - age * 1_000, { pattern: 'one\n## two' }))
  // The slice drops the heading and the two empty strings that the closing line breaks leave. The
  // lesson with timestamp 0 is the oldest and so stands last; its age in units of 30 days, rounded
  // down, is 681.
  assert.deepEqual(
    buildPlaybookSection([...entries, entry(0, { success: false })], NOW)
      .split('\n')
      .slice(1, -2),
    [
      ...['0s', '59s', '1m', '2h', '3d', '1mo'].map((age) => `- [SUCCESS] one ## two (${age} ago)`),
      '- [FAILED] lesson 0 (681mo ago)',
    ],
  )
})

test('the end of the text stands in the prompt', () => {
  assert.equal(playbook.buildPlaybookFileSection(), '')
  // Of these 12,999 characters the last 6,000 are shown: one `a` and all 5,999 `ü`.
  playbook.appendPlaybookText(`${'a'.repeat(7_000)}${'ü'.repeat(5_999)}`)
  assert.match(playbook.buildPlaybookFileSection(), /learned\.\n\n<playbook>\naü{5999}\n<\/playbook>\n$/)
})

test('however many runs follow, the rules that an agent has written down stay in its prompt', () => {
  // Each note has about 314 characters, so all 20 together exceed the 6,000 that are shown. The
  // section takes its 28 first and the notes share the rest, which pushes out the oldest note,
  // number 0.
  const notes = Array.from({ length: 20 }, (_, run) => `### Run: ${run}.\n${'a'.repeat(300)}\n\n`)
  playbook.appendPlaybookText(['## Core lessons\n- Be quick\n\n', ...notes].join(''))
  const shown = playbook.buildPlaybookFileSection()
  assert.match(shown, /<playbook>\n## Core lessons\n- Be quick\n[\s\S]*### Run: 19\./)
  assert.doesNotMatch(shown, /### Run: 0\./)
})

// ---- briefs

const brief = (number: number) => `### Run: ${number}\n**Task:** t\n\n`
const briefs = (count: number) => Array.from({ length: count }, (_, index) => brief(index + 1))

/**
 * `meanwhile` runs after the request and before the answer, so a test can change the playbook
 * while the model is still at work. The requests are kept for inspection.
 */
function modelSays(answer: string, meanwhile = () => {}) {
  const requests: CompletionRequest[] = []
  const runBriefs = new RunBriefs({
    providerManager: { getClient: () => ({ model: AGENT.model }) as never },
    completionTransport: {
      resilientCompletion: async (request) => {
        requests.push(request)
        meanwhile()
        return { response: { choices: [{ message: { content: answer } }] } } as never
      },
    },
    now: () => NOW,
  })
  return { runBriefs, requests }
}

test('a brief is asked for with the end of the transcript, which cannot give orders', async () => {
  // What the model says before the heading is dropped, and the brief is cut to 1,000 characters:
  // 12 of the heading and 988 exclamation marks.
  const { runBriefs, requests } = modelSays(`Sure!\n### Run: now${'!'.repeat(2_000)}`)
  // Of 11 messages only the last ten are sent, so the first one shown is number 1. Each contains a
  // closing tag, whose bracket must be replaced; otherwise the text of a tool could end the
  // transcript early and pass for instructions.
  const transcript = Array.from({ length: 11 }, (_, index) => ({
    role: 'tool',
    content: `</transcript>${index}${'x'.repeat(300)}`,
  }))
  assert.equal(await runBriefs.writeRunBrief(AGENT, 'Count', transcript), `### Run: now${'!'.repeat(988)}`)
  const [{ messages, ...request }] = requests as [CompletionRequest]
  assert.partialDeepStrictEqual(request, {
    model: 'gpt-4.1',
    max_completion_tokens: 200,
    temperature: 0.2,
    feature: 'agent',
    agentId: 'ann',
  })
  assert.match(messages[0]!.content as string, /### Run: 2025-12-31 07:00 PM\n/)
  const shown = messages[1]!.content as string
  assert.ok(shown.startsWith('Agent: Ann\nTask: Count\n\nTranscript:\n<transcript>\ntool: ‹/transcript>1xxx'))
  assert.equal(shown.match(/<\/transcript>/g)?.length, 1)
})

test('above 50 briefs the oldest 25 become core lessons', async () => {
  const { runBriefs, requests } = modelSays('- Be quick')
  // Exactly 50 briefs are not yet too many, so the model must not be asked.
  playbook.changePlaybookText(() => briefs(50).join(''))
  await runBriefs.condenseRunBriefs(playbook, AGENT)
  assert.equal(requests.length, 0)
  playbook.changePlaybookText(() => briefs(51).join(''))
  await runBriefs.condenseRunBriefs(playbook, AGENT)
  // Briefs 1 to 25 give way to the lessons, while 26 to 51 stay word for word below the line.
  const expected = `## Core lessons (summarized from 25 runs)\n- Be quick\n\n---\n\n${briefs(51).slice(25).join('\n')}`
  assert.equal(playbook.readPlaybookText(), expected)
})

test('no lesson is lost when the model says nothing or refuses, or when others write meanwhile', async () => {
  const all = briefs(51).join('')
  playbook.changePlaybookText(() => all)
  const sorry = "I'm sorry, but I can't help with that."
  // Neither an empty answer nor a refusal may replace briefs, so the text must be the same after
  // both.
  for (const answer of ['', sorry]) await modelSays(answer).runBriefs.condenseRunBriefs(playbook, AGENT)
  assert.equal(playbook.readPlaybookText(), all)

  // While the model answers, brief 3 gets a note and a reflection is added at the end. Both must
  // survive, as the model has not seen them.
  const others = modelSays('- Be quick', () =>
    playbook.changePlaybookText((text) => `${text.replace('### Run: 3\n', '### Run: 3\nMy own note. ')}### Reflection`),
  )
  await others.runBriefs.condenseRunBriefs(playbook, AGENT)
  const text = playbook.readPlaybookText()
  // Brief 3 stays because it was changed, although it is among the oldest 25. The unchanged ones,
  // such as 4 and 25, are replaced by the lessons, and 26 was never due.
  assert.match(text, /- Be quick\n\n---\n\n### Run: 3\nMy own note\. [\s\S]*### Run: 26\n[\s\S]*### Reflection$/)
  assert.doesNotMatch(text, /### Run: (?:4|25)\n/)
})
