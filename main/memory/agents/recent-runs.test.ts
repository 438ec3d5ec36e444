/*
 * Takes one agent through the life of its daily summary: too few runs, a failed write, two calls
 * at once, a day's wait and the deletion of the agent. Each step relies on the files and the lock
 * that the one before has left.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestAgent } from './agent-fixture.ts'
import { writeRecentRunsMemory } from './recent-runs.ts'

const HOUR_MS = 3_600_000
const said = (role: string, content: unknown) => ({ role, content })

test('once a day, and when there is enough to tell, the latest runs are summed up', async (t) => {
  const { agentDir, writeFile, memorySync } = createTestAgent(t)
  const options = { agentDir, agentName: 'Ann', currentSessionId: 'now', memorySync, now: Date.now }
  const lock = join(agentDir, 'memory', '.consolidate-lock')
  const summary = () => readFileSync(join(agentDir, 'memory', 'recent-runs.md'), 'utf8')
  const status = async () => (await writeRecentRunsMemory(options)).status

  writeFile('transcripts/now.jsonl', [said('user', 'of this run')])
  // Of the 20 tasks the first 12 are kept, and the repeated answer counts once. The harmless tool
  // result, the system line, the entry without text and the empty line add nothing.
  writeFile('transcripts/1.jsonl', [
    ...Array.from({ length: 20 }, (_, number) => said('user', ` task ${number} `)),
    said('assistant', 'All is well'),
    said('assistant', 'All is well'),
    said('assistant', 'The deployment failed'),
    said('tool', 'read the file'),
    said('tool', `No such file: ERROR ${'x'.repeat(300)}`),
    said('system', 'error'),
    said('user', null),
    '',
  ])
  writeFile('transcripts/2.jsonl', [said('user', 'of a damaged file'), '{"role":'])
  // With these there are four other runs, one too few, since the current one doesn't count.
  for (const id of [3, 4]) writeFile(`transcripts/${id}.jsonl`, [])
  assert.equal(await status(), 'skipped')
  writeFile('transcripts/5.jsonl', [])
  // A folder in the place of the note makes the write fail.
  writeFile('memory/recent-runs.md/not-a-note', [])
  assert.equal(await status(), 'failed')
  assert.equal(existsSync(lock), false)

  rmSync(join(agentDir, 'memory', 'recent-runs.md'), { recursive: true })
  // The first call takes the lock before its first await, so the second finds the work under way.
  const [first, second] = await Promise.all([writeRecentRunsMemory(options), writeRecentRunsMemory(options)])
  assert.partialDeepStrictEqual([first, second], [{ status: 'consolidated' }, { status: 'skipped' }])
  const tasks = Array.from({ length: 12 }, (_, number) => `- task ${number}\n`).join('')
  assert.match(summary(), new RegExp(`## Recent Tasks\n${tasks}\n## Outcomes\n- All is well\n\n## Open Issues\n`))
  // "No such file: ERROR " has 20 characters, which leaves 200 x's within the limit of 220.
  assert.match(summary(), /- The deployment failed\n- No such file: ERROR x{200}$/)

  // The lock's modification time tells when the last summary was made.
  const changeLock = (hours: number) => utimesSync(lock, new Date(), new Date(Date.now() - hours * HOUR_MS))
  changeLock(23)
  assert.equal(await status(), 'skipped')
  changeLock(25)
  // The call has already listed the runs and taken the lock when the folder goes.
  const late = writeRecentRunsMemory(options)
  rmSync(agentDir, { recursive: true })
  assert.partialDeepStrictEqual(await late, { status: 'skipped', reason: 'agent_closed' })
  assert.equal(existsSync(agentDir), false)
  assert.equal(await status(), 'skipped')
})
