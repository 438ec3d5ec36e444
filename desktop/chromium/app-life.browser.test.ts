/*
 * Runs a small app with a real browser window in a child process, ends it by signals and checks
 * what it printed and whether its browser is gone. The app prints a word at each stage of AppLife,
 * so the order of the lines is the order of the shutdown. The folder of built pages also holds the
 * browser profiles, one for each app process, and is deleted last.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { buildTestPages } from './test-windows.ts'

/** Holds its first quit for a moment, and says what happens. */
const APP = `
  import { AppLife } from './app-life.ts'
  import { TestWindows } from './test-windows.ts'
  const windows = new TestWindows(process.argv[1])
  const life = new AppLife(() => windows.closeAll())
  let saved = false
  life.onBeforeQuit(({ hold }) => {
    console.log(saved ? 'saved' : 'saving')
    if (saved) return
    hold()
    saved = true
    setTimeout(life.quit, 50)
  })
  life.onWillQuit(() => console.log('stopped'))
  const window = await windows.openLoaded()
  window.on('closed', () => console.log('closed'))
  console.log('open')
`
let folder: string

before(async () => {
  folder = await buildTestPages()
})
after(() => rm(folder, { recursive: true, maxRetries: 10 })) // a browser may still be writing

for (const { end, signal } of [
  { end: 'a termination', signal: 'SIGTERM' },
  { end: 'the end of the terminal', signal: 'SIGHUP' },
] as const) {
  test(`${end} waits for unfinished work, closes the windows and stops everything, in this order`, async () => {
    const { app, output } = await startApp()
    app.kill(signal)
    // Comes only after the output has ended too, so no line is missing below. Code 0 without a
    // signal shows that the app ended itself.
    assert.deepEqual(await once(app, 'close'), [0, null])
    // The first quit is held after 'saving'; the second, 50 ms later, prints 'saved' and goes
    // through.
    assert.deepEqual(output(), ['open', 'saving', 'saved', 'closed', 'stopped'])
    assert.ok(!browserRuns(app.pid))
  })
}

test('no browser outlives an app that is killed', async () => {
  const { app } = await startApp()
  assert.ok(browserRuns(app.pid))
  app.kill('SIGKILL')
  while (browserRuns(app.pid)) await wait(20)
})

async function startApp() {
  // Code given by --eval resolves its relative imports against the working directory, and the
  // folder becomes argv[1] because there is no script file.
  const app = spawn(process.execPath, ['--input-type=module', '--eval', APP, folder], {
    cwd: import.meta.dirname,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  app.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
  })
  // The first output is 'open', printed once the listeners are set and the window has loaded.
  await once(app.stdout, 'data')
  return { app, output: () => output.trim().split('\n') }
}

/** The browser keeps this link in its profile for as long as it runs. */
function browserRuns(appId: number | undefined): boolean {
  // Looks at the link itself, since its target names a host and process and is no existing file.
  return lstatSync(join(folder, `profile-${appId}`, 'SingletonLock'), { throwIfNoEntry: false }) !== undefined
}
