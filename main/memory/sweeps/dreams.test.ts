/*
 * Runs dream cycles on test memories, with a clock that is moved by hand and prepared answers in
 * place of the two models. A test writes notes, lets a day pass with dream(), and then looks at
 * the themes, the recorded prompts and log lines, and the diary, audit and lock files in the user
 * folder. Timers are mocked where the scheduler itself has to start a cycle; elsewhere tick is
 * called and awaited directly. The promoter is called without the scheduler in one test, which has
 * to change a theme between verdict and deed.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { backgroundWork, createTestMemories } from '../memory-fixture.ts'
import { promoteDreamThemes } from './dream-promoter.ts'
import { DreamScheduler } from './dream-scheduler.ts'

const DAY_MS = 86_400_000

type Answer = (prompt: string) => unknown
type Options = { rem?: Answer; diary?: Answer; environment?: NodeJS.ProcessEnv }

/** Names all conversations that it was given. */
const unify: Answer = (prompt) => ({
  title: 'Moving To Lisbon',
  synthesis: 'Ada is about to move.',
  entities: ['Lisbon', 'Acme ]]\n\nSources: [[x'],
  source_keys: keysIn(prompt),
})

function createDreamer(
  t: TestContext,
  { rem = unify, diary = () => 'Tarvio learned.', environment = {} }: Options = {},
) {
  const { service: memories, clock, folder } = createTestMemories(t, async (text) => [1, text.length % 7])
  const asked = { rem: [] as string[], diary: [] as string[] }
  const logged: string[] = []
  const model = (prompts: string[], answer: Answer) => ({
    async complete(prompt: string) {
      // Recorded before the answer is awaited, so a test can see that the question was put while
      // the answer is still pending.
      prompts.push(prompt)
      const reply = await answer(prompt)
      // Text goes back untouched, which lets a test answer with something that is no JSON.
      return typeof reply === 'string' ? reply : JSON.stringify(reply)
    },
  })
  const scheduler = new DreamScheduler({
    accounts: { getAccountTarvioPath: () => join(folder, 'user') },
    organisationMemories: { memoryService: memories },
    models: { rem: model(asked.rem, rem), diary: model(asked.diary, diary) },
    environment: { TARVIO_DREAM_ENABLED: '1', ...environment },
    now: () => clock.now,
    log: (line) => logged.push(line),
  })
  // Warnings land in the same list as the scheduler's own lines, so the last entry may come from
  // either.
  t.mock.method(console, 'warn', (line: string) => logged.push(line))
  t.after(() => scheduler.stopDreamScheduler())
  // Needed even where a test calls tick itself, because tick does nothing before the scheduler was
  // started.
  scheduler.startDreamScheduler()
  const note = (name: string, value: string) =>
    memories.set('user', 'user', `conversation:${name}`, value, { createdBy: 'distiller', tags: ['distill'] })
  return {
    ...{ memories, clock, scheduler, asked, logged, note, folder },
    file: (name: string) => join(folder, 'user', name),
    themes: () => memories.listByTag('user', 'user', 'theme'),
    /** The next day. */
    dream() {
      clock.now += DAY_MS
      return scheduler.tick()
    },
  }
}

const keysIn = (prompt: string) => Array.from(prompt.matchAll(/^conversation_key: (.*)$/gm), ([, key]) => key!)

test('three conversations become a theme; it stays when it proves useful, and the diary tells of that once', async (t) => {
  const { memories, note, dream, themes, asked, file, clock } = createDreamer(t, {
    diary: () => '"```markdown\n# Diary\nTarvio learned of Lisbon.\n```"',
    environment: { TARVIO_DREAM_PROMOTE_THRESHOLD: '0.3' },
  })
  // The first and the last share no link; the middle one joins them, as it shares two with each.
  // The note added next has just one link in common with the others and stays out.
  const sources = ['[[Lisbon]] [[Ada]]', '[[Ada]] [[Lisbon]] [[Acme]] [[Tram]]', '[[Acme]] [[Tram]]'].map(
    (text, index) => note(`${index}`, text),
  )
  note('alone', 'Something else about [[Lisbon]]')
  await backgroundWork()
  await dream()
  assert.deepEqual(keysIn(asked.rem[0]!), ['conversation:0', 'conversation:1', 'conversation:2'])
  const [theme] = themes()
  // The clock starts at 1,000,000,000,000 ms, which is 2001-09-09T01:46:40Z, and dream() has moved
  // it on by a day.
  assert.match(theme!.key, /^rem-theme:[0-9a-f]{16}:2001-09-10T01:46:40\.000Z$/)
  // The second entity carried brackets, line breaks and a Sources heading of its own. They are
  // flattened into one link, so that the last line still names the three real sources alone.
  assert.partialDeepStrictEqual(theme, {
    value: `Moving To Lisbon

Ada is about to move.

Related: [[Lisbon]], [[Acme Sources: x]]

Sources: [[conversation:0]], [[conversation:1]], [[conversation:2]]`,
    createdBy: 'rem-synthesizer',
    tags: ['dream:staged', 'rem', 'theme'],
  })
  assert.equal(existsSync(file('DREAMS.md')), false)

  // Three recalls by three questions give frequency and diversity 0.06 each, worth about 0.02
  // together. A theme one day old gets about 0.145 for recency, and three sources give 0.03. What
  // is still lacking to the threshold of 0.3 has to come almost entirely from relevance.
  for (const [index, source] of sources.entries()) memories.recordRecall(source, `question ${index}`)
  await backgroundWork()
  await dream()
  assert.deepEqual(themes()[0]!.tags, ['rem', 'theme', 'dream:promoted'])
  // The Swedish locale writes local time as year-month-day hour:minute:second; 16 characters cut
  // off the seconds.
  const heading = new Date(clock.now).toLocaleString('sv-SE').slice(0, 16)
  const entry = `
## ${heading}

Tarvio learned of Lisbon.

**What's new:** Moving To Lisbon
**What's gone:** *none*
**Still dreaming on:** 0 themes

---
`
  assert.equal(readFileSync(file('DREAMS.md'), 'utf8'), entry)

  clock.now += DAY_MS
  memories.addTag('user', 'user', theme!.key, 'mine') // touched, and told of all the same
  await dream()
  assert.equal(readFileSync(file('DREAMS.md'), 'utf8'), entry)
  // Three cycles, but one question to each model: the sources are not put into a second theme, and
  // a promotion already told is not told again.
  assert.deepEqual([asked.rem.length, asked.diary.length], [1, 1])
})

test('a theme that nobody needs for a month goes, and the diary says so', async (t) => {
  const { memories, note, dream, themes, clock, file } = createDreamer(t)
  for (const name of ['a', 'b', 'c']) note(name, '[[Lisbon]] [[Ada]]')
  await dream()
  // With the day that dream() adds, the theme is 30 days old in the second cycle and stays; in the
  // third it is 31 days old and goes. The first verdict falls in the very cycle that made the
  // theme, hence three lines in the audit file.
  clock.now += 29 * DAY_MS
  await dream()
  assert.equal(themes().length, 1)
  await dream()
  assert.equal(themes().length, 0)
  assert.match(
    readFileSync(file('DREAMS.md'), 'utf8'),
    /gone:\*\* Moving To Lisbon\n\*\*Still dreaming on:\*\* 0 themes/,
  )
  const decisions = readFileSync(file('dream-log.jsonl'), 'utf8').trim().split('\n')
  assert.deepEqual(
    decisions.map((line) => JSON.parse(line).decision),
    ['kept', 'kept', 'expired'],
  )
  // The notes outlive their theme and keep the mark of having been used.
  assert.equal(memories.listByTag('user', 'user', 'rem:source').length, 3)
})

test('a theme that the user rewrites is never deleted, not even while its fate is decided', async (t) => {
  const { memories, clock, file } = createDreamer(t)
  const options = { createdBy: 'test', tags: ['dream:staged'] }
  memories.set('user', 'user', 'theme', 'Found by itself', options)
  const now = clock.now + 31 * DAY_MS
  // Runs up to its first pause before it returns, so the old text, 31 days old by this time, has
  // already been judged when the next line replaces it. The new text has another id, the verdict
  // finds nothing, and even scanned is 0.
  const decided = promoteDreamThemes(memories, { environment: {}, now, auditPath: file('dream-log.jsonl') })
  memories.set('user', 'user', 'theme', 'Written by the user', options)
  assert.deepEqual(await decided, { scanned: 0, promoted: 0, expired: 0, kept: 0 })
  assert.equal(memories.get('user', 'user', 'theme')?.value, 'Written by the user')
})

const headings: [hoursAgo: number, isWritten: boolean][] = [
  [25, true],
  [23, false],
  [-1_000, true], // the clock was wrong
]
for (const [hoursAgo, isWritten] of headings) {
  test(`${isWritten ? 'another' : 'no other'} diary entry follows one from ${hoursAgo} hours ago`, async (t) => {
    const { memories, clock, scheduler, file, asked } = createDreamer(t)
    mkdirSync(file('.'))
    const time = new Date(clock.now - hoursAgo * 3_600_000).toLocaleString('sv-SE').slice(0, 16)
    // Windows line ends and text by hand must not hide the entry. The bare date at the end is
    // months older than the clock; taken for the latest entry, it would let a second one be
    // written in the 23-hour case.
    writeFileSync(file('DREAMS.md'), `\r\n## ${time}\r\n\r\nEdited by hand\r\n## 2001-01-01\r\n`)
    memories.set('user', 'user', 'theme', `Theme\n\n${'word '.repeat(30)}`, {
      createdBy: 'test',
      tags: ['dream:promoted'],
    })
    await scheduler.tick()
    assert.equal(asked.diary.length, isWritten ? 1 : 0)
    // Of the 30 words of the body the prompt holds the first 20 and an ellipsis.
    if (isWritten) assert.ok(asked.diary[0]!.includes(`- Theme: ${'word '.repeat(20).trim()}…\n`))
  })
}

/**
 * Each answer fails at a later step than the one before: the call, the parsing, the shape, the
 * keys. A fence around the JSON counts as malformed here, although the diary model may wrap its
 * text in one.
 */
const badAnswers: [answer: Answer, reason: string][] = [
  [() => Promise.reject(new Error('no network')), 'LLM call failed, skipping: no network'],
  [(prompt) => `\`\`\`json\n${JSON.stringify(unify(prompt))}\n\`\`\``, 'malformed JSON, skipping'],
  [(prompt) => ({ ...(unify(prompt) as object), synthesis: ' ' }), 'JSON shape invalid, skipping'],
  [
    () => ({ ...(unify('') as object), source_keys: ['conversation:x'] }),
    'source_keys empty or unrecognized, skipping',
  ],
]
for (const [answer, reason] of badAnswers) {
  test(`no theme is made of an answer when it is "${reason}"`, async (t) => {
    const { note, dream, themes, logged, memories } = createDreamer(t, { rem: answer })
    for (const name of ['a', 'b', 'c']) note(name, '[[Lisbon]] [[Ada]]')
    await dream()
    assert.ok(logged.includes(`[REM] cluster conversation:a|conversation:b|conversation:c — ${reason}`))
    // The notes remain unmarked as well, not just without a theme.
    assert.deepEqual([themes(), memories.listByTag('user', 'user', 'rem:source')], [[], []])
  })
}

test('notes without common links are joined by their meaning; of a large cluster the newest are read', async (t) => {
  const { memories, note, dream, asked, clock } = createDreamer(t, { environment: { TARVIO_REM_MIN_COSINE: '0.99' } })
  for (let index = 0; index < 103; index++) {
    // Gives every note a time of its own, so that it is certain which ones are the newest.
    clock.now++
    note(`many-${index}`, '[[Gmail]] [[Tarvio]]')
  }
  // These have no links. Lengths 7, 7 and 14 differ by multiples of 7 and give one vector; 5 gives
  // another, far below the cosine of 0.99.
  for (const text of ['1234567', '7654321', '12345671234567', 'apart']) note(text, text)
  await backgroundWork()
  await dream()
  assert.deepEqual(
    asked.rem.map((prompt) => keysIn(prompt).length),
    [100, 3],
  )
  // Of 103 notes the three oldest, 0 to 2, don't fit into the prompt. They are marked as sources
  // all the same, as the next line shows.
  assert.equal(keysIn(asked.rem[0]!).includes('conversation:many-2'), false)
  assert.equal(memories.listByTag('user', 'user', 'rem:source').length, 103)
})

test('a day lies between two cycles, also when the app was restarted or crashed', async (t) => {
  const { scheduler, clock, logged, file } = createDreamer(t)
  const lock = file('.dream-cycle-lock')
  const lastLine = () => logged.at(-1)!.replace(/finished in \d+ms/, 'finished')
  mkdirSync(file('.'))
  // An empty lock file means that a cycle ended at the file's time; a number is the process that
  // holds it. So 10 hours after an end is too early, a running process blocks even after 100
  // hours, and the lock of a process that no longer runs is taken over after just one.
  for (const [content, hoursAgo, line] of [
    ['', 10, 'dream-scheduler: tick skipped — last tick 36000s ago (minGap 86400s)'],
    [`${process.pid}`, 100, 'dream-scheduler: tick skipped — another process holds the lock'],
    ['999999999', 1, 'dream-scheduler: tick finished — status=ran failures=0'],
    ['', 25, 'dream-scheduler: tick finished — status=ran failures=0'],
  ] as const) {
    writeFileSync(lock, content)
    utimesSync(lock, clock.now / 1_000, clock.now / 1_000 - hoursAgo * 3_600)
    await scheduler.tick()
    assert.equal(lastLine(), line)
  }
  assert.equal(readFileSync(lock, 'utf8'), '')
})

test('a cycle that comes too early, because the last one took some time, comes when the gap is over', async (t) => {
  // Before createDreamer, which starts the scheduler; its interval would otherwise be a real
  // timer.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const { scheduler, clock, logged, file } = createDreamer(t)
  mkdirSync(file('.'))
  writeFileSync(file('.dream-cycle-lock'), '')
  // The last cycle ended one minute less than a day ago, so this tick is skipped and plans another
  // in 60,000 ms.
  utimesSync(file('.dream-cycle-lock'), clock.now / 1_000, (clock.now - DAY_MS + 60_000) / 1_000)
  await scheduler.tick()
  // The clock and the mocked timers know nothing of each other. Moved alone, the timers would
  // start a tick that still finds the gap open.
  clock.now += 60_000
  t.mock.timers.tick(60_000)
  // setImmediate is not mocked, so each round gives the cycle a real turn to go on.
  while (!logged.at(-1)!.includes('status=ran')) await new Promise(setImmediate)
})

test('a cycle comes soon after the night in which the computer slept', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const { scheduler, logged } = createDreamer(t)
  scheduler.catchUpAfterSleep()
  t.mock.timers.tick(30_000)
  while (!logged.at(-1)?.includes('status=ran')) await new Promise(setImmediate)
})

test('a cycle ends with the account that it began for', async (t) => {
  const answer = Promise.withResolvers<unknown>()
  const { memories, note, dream, asked, logged, file } = createDreamer(t, { rem: () => answer.promise })
  for (const name of ['a', 'b', 'c']) note(name, '[[Lisbon]] [[Ada]]')
  const cycle = dream()
  // Closing any earlier would end the cycle before it had asked the model, which is not the case
  // meant here.
  while (asked.rem.length === 0) await new Promise(setImmediate)
  memories.closeAll()
  answer.resolve(unify(asked.rem[0]!))
  await cycle
  assert.match(logged.at(-1)!, /^dream-scheduler: tick crashed/)
  // No verdict was written, and the lock is rolled back instead of released, so the cut-off cycle
  // doesn't count as the one of that day.
  assert.deepEqual([existsSync(file('dream-log.jsonl')), existsSync(file('.dream-cycle-lock'))], [false, false])
})

test('a phase that fails does not keep the next from running', async (t) => {
  const { note, dream, logged, file, themes } = createDreamer(t)
  for (const name of ['a', 'b', 'c']) note(name, '[[Lisbon]] [[Ada]]')
  // A folder in the place of the audit file makes every append fail with EISDIR.
  mkdirSync(file('dream-log.jsonl'), { recursive: true })
  await dream()
  assert.ok(logged.some((line) => line.startsWith('dream-orchestrator: deep failed: EISDIR')))
  assert.match(logged.at(-1)!, /status=ran failures=2$/)
  assert.equal(themes().length, 1)
})
