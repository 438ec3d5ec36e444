/*
 * Builds one agent for a test: a folder on disk within the test's memory folder, a clock moved by
 * hand, and helpers that write files into that folder and describe finished runs. The sync, the
 * runs and the test read the same clock, so moving it shifts them together.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { createTestMemories } from '../memory-fixture.ts'
import { MemorySync } from '../notes/memory-sync.ts'
import type { LedgerRun } from './ledger-file.ts'

/** The folder of an agent for one test, and what its runtime knows of a run. */
export function createTestAgent(t: TestContext) {
  const memories = createTestMemories(t)
  const agentDir = join(memories.folder, 'agents', 'ann-1')
  mkdirSync(agentDir, { recursive: true })
  const now = () => memories.clock.now
  const memorySync = new MemorySync({ now, log: (message) => memories.logged.push(message) })
  const writeFile = (path: string, lines: (string | object)[]) => {
    mkdirSync(dirname(join(agentDir, path)), { recursive: true })
    const texts = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)))
    writeFileSync(join(agentDir, path), texts.join('\n'))
  }
  // The given facts are spread last and so replace a default; startedAt follows the clock as it
  // stands at the call.
  const run = (facts: Partial<LedgerRun>): LedgerRun => ({
    agentDir,
    agentId: 'ann-1',
    agentName: 'Ann',
    runId: 'run-1',
    task: '',
    output: '',
    startedAt: now(),
    memoryService: memories.service,
    memorySync,
    now,
    ...facts,
  })
  return { ...memories, agentDir, memorySync, now, writeFile, run }
}
