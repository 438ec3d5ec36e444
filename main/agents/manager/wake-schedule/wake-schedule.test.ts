/*
 * Tests the wake schedule and server mode against a make-believe Mac. The fake runTool answers the
 * reading commands from the state in "mac", records the others in "commands" and applies granted
 * changes to "mac", so that a later read shows them. Settings files are replaced by the object
 * "stored". All three are set afresh before each test, which lets a test change them freely.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { ProgramResult } from '../../../programs/run-program.ts'
import { readPmsetCustom } from './power-settings.ts'
import { ServerMode } from './server-mode.ts'
import { findWakeTime, WakeSchedule } from './wake-schedule.ts'

/**
 * In the first row 9:00 is minute 540 and 7:30 is minute 450; the smaller one less a minute is
 * 449, or 07:29. Midnight is minute 0 and wraps round to 1439, or 23:59. A star reads as 0, and of
 * a list or range the first number counts.
 */
const wakeTimes: [expressions: string[], time: string][] = [
  [['0 9 * * 1-5', '30 7 * * *'], '07:29:00'],
  [['0 0 * * *'], '23:59:00'],
  [['*/15 * * * *'], '23:59:00'],
  [['15,45 8 * * *'], '08:14:00'],
  [['0 9-17 * * *'], '08:59:00'],
]
test('the computer wakes a minute before the first agent', () => {
  for (const [expressions, time] of wakeTimes) assert.equal(findWakeTime(expressions), time)
})

/** A Mac as its tools show it. */
let mac: { ac: Record<string, number>; batteries: string; isAdministrator: boolean; canWake: boolean }
let commands: string[]
let stored: Record<string, unknown>
beforeEach(() => {
  mac = {
    ac: { sleep: 1, disksleep: 10, womp: 1, powernap: 0 },
    batteries: "Now drawing from 'AC Power'",
    isAdministrator: true,
    canWake: false,
  }
  commands = []
  stored = {}
})

async function runTool(program: string, args: string[]): Promise<ProgramResult> {
  const command = [program, ...args].join(' ')
  const refused: ProgramResult = { ok: false, reason: 'failed', error: 'User canceled.', output: '' }
  const done = (output = ''): ProgramResult => ({ ok: true, output })
  if (command === 'pmset -g batt') return done(mac.batteries)
  if (command === 'pmset -g custom') {
    const lines = Object.entries(mac.ac).map(([key, value]) => ` ${key.padEnd(20)} ${value}`)
    // The battery section carries other numbers, so a reader that took the wrong section would be
    // noticed.
    return done(`AC Power:\n${lines.join('\n')}\n\nBattery Power:\n sleep 2\n disksleep 3\n womp 0\n powernap 0\n`)
  }
  // Only commands past this point are recorded; the two reading ones have returned already.
  commands.push(command)
  if (program === 'pmset') return mac.canWake ? done() : refused
  if (!mac.isAdministrator) return refused
  // Takes the pairs out of the quoted shell command, so "sleep 0 disksleep 0" sets two values. A
  // wake command does not match and leaves the settings alone.
  const [, changes] = /pmset -c ([a-z0-9 ]+)"/.exec(command) ?? []
  for (const [, key, value] of changes?.matchAll(/(\w+) (\d+)/g) ?? []) mac.ac[key!] = Number(value)
  return done()
}

/**
 * Merges as Object.assign does: a key that is not passed keeps its old value, which the saved
 * settings of server mode depend on.
 */
const file = { read: () => stored, update: (changes: object) => void Object.assign(stored, changes) }
const setting = { file, platform: 'darwin', runTool, now: () => 7, log() {} } as const

test('whoever declines the password for the wake schedule is not asked again', async () => {
  const schedule = new WakeSchedule({ ...setting, listSchedules: () => [] })
  assert.equal(await schedule.registerPmsetWake('07:29:00'), true)
  // The time is already stored with a working mode, so this call returns before it runs any
  // command.
  assert.equal(await schedule.registerPmsetWake('07:29:00'), true)
  assert.equal(commands.length, 2) // the plain one, and the one with the password
  mac.isAdministrator = false
  // The first round tries the plain command, then the prompt, and notes the refusal. The second
  // tries only the plain one. With the prompt granted earlier, that makes two osascript calls.
  for (const _again of [1, 2]) assert.equal(await schedule.registerPmsetWake('06:00:00'), false)
  assert.equal(commands.filter((command) => command.startsWith('osascript')).length, 2)
})

test('while the agents are loaded the time is registered once', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] })
  mac.canWake = true
  const schedule = new WakeSchedule({ ...setting, listSchedules: () => ['30 7 * * *'] })
  for (const _agent of [1, 2, 3]) {
    schedule.update()
    // 1.5 seconds is less than the 2 seconds of waiting, so each update cancels the timer of the
    // one before and only the last fires.
    context.mock.timers.tick(1_500)
  }
  context.mock.timers.tick(2_000)
  // The timer only starts the registration; a turn of the real event loop lets its promises
  // finish.
  await new Promise(setImmediate)
  assert.deepEqual(commands, ['pmset repeat wake MTWRFSU 07:29:00'])
})

test('server mode goes back to the settings before it, whoever switches it on again meanwhile', async () => {
  const serverMode = new ServerMode(setting)
  const before = await readPmsetCustom(runTool)
  assert.deepEqual(before, { sleep: 1, disksleep: 10, womp: 1, powernap: 0 })
  // The second round finds the Mac already awake and must not store those values as the ones to go
  // back to.
  for (const _account of [1, 2]) assert.deepEqual(await serverMode.enableServerMode(), { ok: true })
  assert.partialDeepStrictEqual(await serverMode.getServerModeStatus(), { enabled: true, enabledAt: 7 })
  await serverMode.disableServerMode()
  assert.deepEqual(await readPmsetCustom(runTool), before)
  // An account that found it switched on knows no earlier settings.
  await serverMode.disableServerMode()
  assert.deepEqual(mac.ac, { sleep: 10, disksleep: 10, womp: 0, powernap: 0 })
})

test('server mode is refused on battery, without the password, and on other systems', async () => {
  mac.isAdministrator = false
  const enable = async (platform: NodeJS.Platform = 'darwin') => {
    const result = await new ServerMode({ ...setting, platform }).enableServerMode()
    // Gives true on success, otherwise the first sentence of the error.
    return result.ok || result.error.split('.')[0]
  }
  assert.equal(await enable(), 'Admin auth was declined or failed')
  // The administrator still refuses here, so getting the power message shows that the battery is
  // checked before the password.
  mac.batteries = "Now drawing from 'Battery Power'"
  assert.equal(await enable(), 'Plug into power first')
  assert.equal(await enable('linux'), 'This setting is macOS-only')
  // None of the three refusals may leave a trace in the file.
  assert.deepEqual(stored, {})
})
