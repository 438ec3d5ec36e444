/*
 * Starts the app with a fake `claude` program first on its PATH and takes one agent through three
 * causes of a run: an HTTP request, a new file in a watched folder, and a schedule that passed
 * while the app was closed. The steps share one agent folder and one growing list of runs. Each
 * step waits for the next total in the ledger and then looks at the tasks after those already
 * checked, so their order matters.
 */
import assert from 'node:assert/strict'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const TOKEN = 'known to the user and to who may post here'
const MINUTE = 60_000

test('a request, a file and a missed schedule each start one run of an agent that works with Claude Code', async (t) => {
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  const answer = { recording: 'claude/chat-two-turns.jsonl' }
  programs.replay('claude', ...Array(12).fill(answer))
  const environment = {
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    TARVIO_LOCAL_AGENT_HTTP_TOKEN: TOKEN,
    PATH: `${programs.folder}:${process.env.PATH}`,
  }
  const app = device.launch([], environment)
  const page = await findWindow(t, '/')
  const inbox = join(device.home, 'Downloads')
  mkdirSync(inbox)
  const { agentId, url } = await page.evaluate(async () => {
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Files papers', adapterType: 'claude_local' })
    if ('error' in made) throw new Error(made.error)
    const config = { path: '~/Downloads', pattern: '*.pdf' }
    await tarvio.addAgentTrigger(made.agentId, { id: 'f', type: 'file_watch', enabled: true, config })
    return { agentId: made.agentId, url: await tarvio.getWebhookUrl(made.agentId) }
  })
  const agentFolder = join(device.home, '.tarvio/users/user_1/agents', agentId)
  /** What Claude Code was asked in each run, without what stands in front of it. */
  const tasksAfter = async (count: number) => {
    // The ledger outlives a restart of the app, so `count` is the total since the agent was made,
    // not the number of new runs.
    while (countLines(join(agentFolder, 'run-ledger.jsonl')) < count) await delay(50)
    const runs = programs.runsOf('claude').filter(({ args }) => args[0] === '--print') // it is also asked who is signed in
    return runs.map(({ input }) => input.slice(input.lastIndexOf('---') + 3).trim())
  }
  await tasksAfter(1) // a new agent begins at once

  const post = async (headers = {}) => {
    const response = await fetch(url, { method: 'POST', body: 'The tulips are out', headers })
    return response.status
  }
  const signed = { authorization: `Bearer ${TOKEN}`, 'x-github-delivery': '7' }
  // The array awaits its requests in turn. Without the token the answer is 401; the signed request
  // and its repeat with the same delivery id both get 200, but the next check allows only one task
  // for the two.
  assert.deepEqual([await post(), await post(signed), await post(signed)], [401, 200, 200])
  assert.deepEqual((await tasksAfter(2)).slice(1), ['The tulips are out'])
  assert.equal(await post(signed), 200)

  const download = join(inbox, 'bill.pdf')
  writeFileSync(download, '')
  // The file grows for three seconds, as a download does. Further runs for the same file would
  // break the check below or the final count of four.
  for (const _second of [1, 2, 3]) {
    appendFileSync(download, 'page')
    await delay(1_000)
  }
  assert.deepEqual((await tasksAfter(3)).slice(2), ['New file detected: bill.pdf in ~/Downloads'])

  // The app was closed for three minutes.
  await app.terminate()
  const config = join(agentFolder, 'config.json')
  // At 10:30 this gives `28 * * * *`. With the last run set to 10:27 below, exactly one due time,
  // 10:28, lies between that run and the relaunch.
  const schedule = `${new Date(Date.now() - 2 * MINUTE).getMinutes()} * * * *`
  writeFileSync(config, JSON.stringify({ ...JSON.parse(readFileSync(config, 'utf8')), schedule }))
  writeFileSync(join(agentFolder, 'last-run.txt'), String(Date.now() - 3 * MINUTE))
  device.launch([], environment)
  const tasks = await tasksAfter(4)
  // A start between 10:30:00 and 10:30:59 is two to almost three minutes after 10:28, so both
  // figures are accepted.
  assert.match(tasks[3]!, /^Catch-up run — you were scheduled [23] minutes ago/)
  assert.equal(tasks.length, 4)
})

/**
 * Counts line breaks, so an entry still being written does not count: 'a\nb' gives 1 and 'a\nb\n'
 * gives 2. No file yet gives 0, which lets the polling start early.
 */
function countLines(path: string): number {
  return existsSync(path) ? readFileSync(path, 'utf8').split('\n').length - 1 : 0
}
