/*
 * Measures two costs of the agents' files: counting the unread messages and open tasks of 100
 * agents, and deleting a folder of 20,000 files. The counts are compared with merely reading the
 * same files, the deletion with its own total time, as what matters there is how long it keeps
 * everything else waiting. Both work in one temporary folder, one after the other, and it is
 * removed at the end even if a measurement fails.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { AgentFiles } from '../main/agents/files/agent-files.ts'
import { appendInboxMessage, makeInboxMessage } from '../main/agents/runtime/tasks/inbox.ts'
import { OpenWork } from '../main/agents/runtime/tasks/open-work.ts'
import { TaskLedger } from '../main/agents/runtime/tasks/task-ledger.ts'
import { type Figure, medianOf, timeInTurns } from './figure.ts'

const AGENTS = 100
const ROUNDS = 30
const FILES_OF_BROWSER = 20_000

/** What the pages ask of the agents' files again and again, and what takes long. */
export async function measure(): Promise<Figure[]> {
  const root = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  try {
    return [await measureCounts(root), await measureDeletion(root)]
  } finally {
    rmSync(root, { recursive: true })
  }
}

async function measureCounts(root: string): Promise<Figure> {
  const agents = Array.from({ length: AGENTS }, (_, index) => join(root, `${index}`))
  for (const agentDir of agents) createAgent(agentDir)
  // Made before the clock starts, so that only asking for the counts is timed.
  const work = agents.map((agentDir) => new OpenWork('mia', agentDir))
  // Reads both files whole but does not parse them, which is the least that counting from the
  // files could cost.
  const read = (agentDir: string) =>
    ['inbox', 'task-ledger'].map((name) => readFileSync(join(agentDir, `${name}.json`)).length)
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    () => work.map(({ unreadInboxCount, taskSummary }) => [unreadInboxCount, taskSummary]),
    () => agents.map(read),
  )
  return {
    figure: `unread messages and open tasks of ${AGENTS} agents`,
    measured: measured!,
    yardstick: 'reading the bytes of their files',
    yardstickMeasured: yardstickMeasured!,
  }
}

/**
 * Lets the app's own code write one message and one task, so that both have the real format. Then
 * each file is rewritten with 200 copies of its first item, numbered anew from 0 to 199 so that no
 * id comes twice.
 */
function createAgent(agentDir: string) {
  const text = 'All is well. '.repeat(50)
  const from = { from: 'leo', fromName: 'Leo', to: 'mia' }
  appendInboxMessage(agentDir, makeInboxMessage({ ...from, type: 'message', content: text }, 1))
  const ledger = new TaskLedger({ agentDir, now: Date.now })
  const parties = { ownerAgentId: 'leo', ownerAgentName: 'Leo', assigneeAgentId: 'mia', assigneeAgentName: 'Mia' }
  ledger.createAssignment({ ...parties, taskId: 'task-0', source: 'peer', task: text })
  for (const name of ['inbox', 'task-ledger']) {
    const path = join(agentDir, `${name}.json`)
    const [item] = JSON.parse(readFileSync(path, 'utf8'))
    const items = Array.from({ length: 200 }, (_, index) => ({ ...item, id: `${index}` }))
    writeFileSync(path, JSON.stringify(items, null, 2))
  }
}

async function measureDeletion(root: string): Promise<Figure> {
  const agentFiles = new AgentFiles({ locateAgentsFolder: () => root, onChange() {}, log: console.error })
  const profile = join(root, 'mia/browser-profile')
  mkdirSync(profile, { recursive: true })
  for (let index = 0; index < FILES_OF_BROWSER; index++) writeFileSync(join(profile, `${index}`), '')
  let isDone = false
  // The deletion is started but not awaited, so that the loop below can run beside it. The flag is
  // set on failure too, or the loop would never end.
  const deleted = agentFiles.delete('mia', 'browser-profile').finally(() => {
    isDone = true
  })
  const startedAt = performance.now()
  let longest = 0
  // Each pass takes one turn of the event loop. If a turn takes 40 ms because of the deletion, the
  // gap between two passes is 40 ms, and the largest gap is kept.
  for (let last = startedAt; !isDone; last = performance.now()) {
    await setImmediate()
    longest = Math.max(longest, performance.now() - last)
  }
  // The deletion is over by now. Awaiting it makes a failure fail the benchmark instead of passing
  // for a quick deletion.
  await deleted
  // There is a single value for each, and medianOf is used to turn it into text like that of other
  // figures.
  return {
    figure: `the longest standstill while ${FILES_OF_BROWSER.toLocaleString('en')} files of an agent are deleted`,
    measured: medianOf([longest]),
    yardstick: 'deleting them',
    yardstickMeasured: medianOf([performance.now() - startedAt]),
  }
}
