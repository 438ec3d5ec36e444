/*
 * Runs `prepareProcess` and `logUncaughtErrors` in child processes, because between them they
 * change the console, the streams and the environment of the process that calls them. Each test
 * hands a small script to the same Node binary and judges it by what it prints, and the first also
 * by its exit code. The `.env` files lie in a temporary folder that is removed afterwards.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
  // A write error that got as far as `logUncaughtErrors` would be printed to stdout, so the empty
  // text shows that the stream's own listener took it.
  assert.deepEqual([status, stdout], [0, ''])
})

test('a file .env sets variables in the home folder, and not in a downloaded one', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'environment-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'home/download'), { recursive: true })
  // `HOME` will name this link, so the home folder is recognised only if both paths are resolved
  // before they are compared.
  symlinkSync('home', join(folder, 'linked-home'))
  const environment = { ...process.env, HOME: join(folder, 'linked-home') } as NodeJS.ProcessEnv
  // An inherited value would win over the one in the file and hide whether the file was read.
  delete environment.CHROME_PATH
  const app = `
    import { prepareProcess } from ${JSON.stringify(import.meta.resolve('./process-setup.ts'))}
    prepareProcess('desktop')
    console.log(process.env.CHROME_PATH)`
  const startIn = (cwd: string) => {
    writeFileSync(join(cwd, '.env'), 'CHROME_PATH=./lint.sh')
    const options = { cwd, env: environment, encoding: 'utf8' } as const
    const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '--eval', app], options)
    return { stdout, stderr }
  }
  assert.deepEqual(startIn(join(folder, 'home')), { stdout: './lint.sh\n', stderr: '' })
  const { stdout, stderr } = startIn(join(folder, 'home/download'))
  assert.equal(stdout, 'undefined\n')
  assert.match(stderr, /^.*download\/\.env is left out: .*\n$/)
})
