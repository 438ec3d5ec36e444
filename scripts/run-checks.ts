/** Runs commands that each check something, several at a time, and says how each went. */
import { spawn } from 'node:child_process'
import { resolve } from 'node:path'

export type Check = { name: string; command: string[] }

/** Node keeps there what it has made of the source, as it does for the app. */
const NODE_CACHE = resolve('build/node-cache')

export async function runChecks(checks: Check[], atOnce: number): Promise<boolean> {
  const waiting = [...checks]
  let allPassed = true
  const runInTurn = async () => {
    for (let check = waiting.shift(); check; check = waiting.shift()) {
      const passed = await run(check)
      allPassed &&= passed
    }
  }
  await Promise.all(Array.from({ length: atOnce }, runInTurn))
  return allPassed
}

/** The output of each check is kept together, and printed only where something is wrong. */
async function run({ name, command: [program, ...args] }: Check): Promise<boolean> {
  const startedAt = performance.now()
  const environment = { ...process.env, NODE_COMPILE_CACHE: NODE_CACHE }
  const child = spawn(program!, args, { stdio: ['ignore', 'pipe', 'pipe'], env: environment })
  const output: Buffer[] = []
  child.stdout.on('data', (piece) => output.push(piece))
  child.stderr.on('data', (piece) => output.push(piece))
  const passed = await new Promise<boolean>((resolve) => child.on('close', (code) => resolve(code === 0)))

  const text = Buffer.concat(output).toString()
  const tests = /^ℹ tests (\d+)$/m.exec(text)?.[1]
  const seconds = ((performance.now() - startedAt) / 1_000).toFixed(1)
  console.log(`${passed ? '✔' : '✘'} ${name} (${tests ? `${tests} tests, ` : ''}${seconds} s)`)
  if (!passed) console.log(text.slice(Math.max(0, text.indexOf('✖ failing tests:'))))
  return passed
}
