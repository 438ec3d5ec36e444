/** The quick checks: types, lint and unit tests, side by side. Ends non-zero when one of them fails. */
import { spawn } from 'node:child_process'

const BIN = 'node_modules/.bin'
const UNIT_TESTS = '{main,desktop,window-bridge,renderer,scripts}/**/*.test.ts'

const checks = [
  { name: 'Types', command: `${BIN}/tsc`, args: ['--noEmit'] },
  { name: 'Types of the pages', command: `${BIN}/tsc`, args: ['--noEmit', '-p', 'renderer'] },
  { name: 'Lint', command: `${BIN}/biome`, args: ['check', '--error-on-warnings', '.'] },
  { name: 'Unit tests', command: process.execPath, args: ['--test', '--test-reporter=spec', UNIT_TESTS] },
]

export async function check(): Promise<boolean> {
  const outcomes = await Promise.all(checks.map(run))
  return outcomes.every(Boolean)
}

/** The output of each check is kept together, and printed whole only where there is something to see. */
async function run({ name, command, args }: (typeof checks)[number]): Promise<boolean> {
  const startedAt = performance.now()
  const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
  const output: Buffer[] = []
  child.stdout.on('data', (piece) => output.push(piece))
  child.stderr.on('data', (piece) => output.push(piece))
  const passed = await new Promise<boolean>((resolve) => child.on('close', (code) => resolve(code === 0)))

  const text = Buffer.concat(output).toString()
  const seconds = ((performance.now() - startedAt) / 1_000).toFixed(1)
  console.log(`${passed ? '✔' : '✘'} ${name} (${seconds} s)`)
  if (!passed) console.log(text)
  else if (name === 'Unit tests') console.log(text.slice(text.lastIndexOf('ℹ tests')).trimEnd())
  return passed
}

if (import.meta.main) process.exit((await check()) ? 0 : 1)
