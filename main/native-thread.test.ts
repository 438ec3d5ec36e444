/*
 * Starts the embedding worker through `startNativeThread` in a child process that exits after 100
 * ms, and expects status 0: a crash would end the child, not the test run, and show in its status.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { test } from 'node:test'

test('a process ends in order also while a thread loads its native packages', () => {
  const thread = new URL('./memory/embedding/embedding-worker.ts', import.meta.url)
  const program = `import { startNativeThread } from '${new URL('./native-thread.ts', import.meta.url)}'
    startNativeThread(new URL('${thread}'), { modelsFolder: '/none', remoteHost: 'http://127.0.0.1:1/' })
    setTimeout(() => process.exit(), 100)`
  const { status, stderr } = spawnSync(process.execPath, ['--eval', program])
  assert.equal(status, 0, String(stderr))
})
