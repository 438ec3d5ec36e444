/**
 * Runs test files one after another in this process: `node scripts/run-test-files.ts <file> …`. With a process for each,
 * most of the time would go into starting Node and loading the same modules. Each file is a suite of its own, so that its
 * hooks are only its own, and what it changed in the process is put back after it.
 */
import { syncBuiltinESMExports } from 'node:module'
import { resolve } from 'node:path'
import { after, mock, suite } from 'node:test'
import { pathToFileURL } from 'node:url'

const MAX_MS = 300_000 // for a test that waits for what never comes
const END_TIMEOUT_MS = 30_000
const environment = { ...process.env }
const untilTheEnd = setInterval(() => {}, 60_000) // nothing else may keep the process alive while a test waits

for (const file of process.argv.slice(2)) {
  await suite(file, { timeout: MAX_MS }, async () => {
    after(putBack)
    await import(pathToFileURL(resolve(file)).href)
  })
}
clearInterval(untilTheEnd)
// A test that was given up may go on asking whether it can go on.
setTimeout(() => process.exit(1), END_TIMEOUT_MS).unref()

function putBack() {
  mock.reset()
  syncBuiltinESMExports() // what was loaded while a test had fake timers has made them the timers of all modules
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name]
  Object.assign(process.env, environment)
}
