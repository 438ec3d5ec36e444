/*
 * Runs the daemon client against a real child process, a small Node script that echoes text or
 * misbehaves on request. The tests check that answers stay matched to commands by order alone, and
 * that a timeout, a crash or a stop harms only the commands of that process. The recorded pids
 * show how many processes were started, which tells a reused daemon from a replaced one.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { InputDaemon } from './input-daemon.ts'

/** Answers each text with itself, but "hang" with nothing, "garbage" with no JSON and "crash" with its end. */
const ECHO = `
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { text } = JSON.parse(line)
  if (text === 'crash') process.exit(3)
  if (text !== 'hang') console.log(text === 'garbage' ? text : JSON.stringify({ ok: true, data: text }))
})`

function startDaemon(t: TestContext) {
  const pids: number[] = []
  const daemon = new InputDaemon({
    // The script needs no special case for the `cursor_position` sent at launch: it has no text,
    // so the answer is just `ok: true`, which counts as ready.
    launch: async () => ({ command: process.execPath, args: ['-e', ECHO], env: {} }),
    environment: process.env,
    recordDaemonPid: (pid) => pids.push(pid),
  })
  t.after(() => daemon.stopInputDaemon())
  return { pids, send: async (text: string) => (await daemon.sendCommand({ action: 'type', text })).data, daemon }
}

test('each command gets its own answer, also when one of them makes no sense', async (t) => {
  const { send, daemon, pids } = startDaemon(t)
  // Sent first and not awaited, so its senseless answer must use up its own place in the queue.
  // Otherwise "one" would get it.
  const garbage = daemon.sendCommand({ action: 'type', text: 'garbage' })
  assert.deepEqual(await Promise.all([send('one'), send('two')]), ['one', 'two'])
  assert.deepEqual(await garbage, { ok: false, error: 'invalid daemon response' })
  assert.equal(pids.length, 1)
})

test('a daemon that does not answer is replaced, and its late answer belongs to nobody', async (t) => {
  const { send, pids } = startDaemon(t)
  // The start has to be over before the timers are mocked, so that the tick below meets only the
  // timeout of "hang".
  await send('running')
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const hanging = assert.rejects(send('hang'), /^Error: daemon command timeout \(5s\)$/)
  // Only `setTimeout` is mocked, so `setImmediate` still runs. Ticking earlier would come before
  // the timeout exists, and nothing would expire.
  await new Promise(setImmediate) // it is written by then
  t.mock.timers.tick(5_000)
  t.mock.timers.reset()
  await hanging
  assert.equal(await send('next'), 'next')
  assert.equal(new Set(pids).size, 2)
})

test('the end of a daemon fails what it was told, and nothing that its successor was', async (t) => {
  const { send, daemon } = startDaemon(t)
  await assert.rejects(send('crash'), /^Error: daemon exited \(code=3, signal=null\)$/)
  await send('running')
  // Awaited only at the end: the old process may exit while its successor is already starting, and
  // that exit must reject "hang" but not "next".
  const lost = assert.rejects(send('hang'), /^Error: daemon exited/)
  await wait(0)
  daemon.stopInputDaemon()
  assert.equal(await send('next'), 'next')
  await lost
})

test('a command that is given up while the daemon starts leaves it to the next one', async (t) => {
  const { send, daemon, pids } = startDaemon(t)
  const caller = new AbortController()
  const givenUp = assert.rejects(daemon.sendCommand({ action: 'type', text: 'one' }, caller.signal), /too late/)
  // The signal is looked at once the start is over, so "one" is never written and the single
  // process stays for "next".
  caller.abort(new Error('too late'))
  await givenUp
  assert.equal(await send('next'), 'next')
  assert.equal(pids.length, 1)
})
