import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'

const APP = `
  import { captureProgram } from ${JSON.stringify(import.meta.resolve('./capture-program.ts'))}
  captureProgram('/bin/sh', ['-c', '(sleep 0.5; touch late) & echo started; wait'], {
    folder: process.argv[1],
    environment: process.env,
    timeoutMs: 5_000,
    isEnough: () => console.log('started'),
  })`

for (const signal of ['SIGKILL', 'SIGTERM'] as const) {
  test(`a command ends with all that it has started when the app is ended by ${signal}`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'command-'))
    t.after(() => rmSync(folder, { recursive: true }))
    const app = spawn(process.execPath, ['--input-type=module', '--eval', APP, folder])
    await once(app.stdout, 'data')
    app.kill(signal)
    await delay(700)
    assert.equal(existsSync(join(folder, 'late')), false)
  })
}
