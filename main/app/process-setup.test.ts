import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { closeSync, existsSync, openSync } from 'node:fs'
import { test } from 'node:test'

test('the app goes on when its console stands on a full disk', { skip: !existsSync('/dev/full') }, (t) => {
  const fullDisk = openSync('/dev/full', 'w')
  t.after(() => closeSync(fullDisk))
  const app = `
    import { logUncaughtErrors, prepareProcess } from './process-setup.ts'
    prepareProcess('headless')
    logUncaughtErrors((message) => console.log(message))
    console.error('nobody reads this')
    setTimeout(() => process.exit(), 100)`
  const { status, stdout } = spawnSync(process.execPath, ['--input-type=module', '--eval', app], {
    cwd: import.meta.dirname,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', fullDisk],
    timeout: 60_000,
  })
  assert.deepEqual([status, stdout], [0, ''])
})
