/** The quick checks: types, lint and unit tests, side by side. Ends non-zero when one of them fails. */
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { type Check, runChecks } from './run-checks.ts'

const BIN = 'node_modules/.bin'
/** So many share a process: neighbours need much the same modules. */
const TEST_FILES_TOGETHER = 10

const checks: Check[] = [
  { name: 'Types', command: [`${BIN}/tsc`, '--noEmit'] },
  { name: 'Types of the pages', command: [`${BIN}/tsc`, '--noEmit', '-p', 'renderer'] },
  { name: 'Lint', command: [`${BIN}/biome`, 'check', '--error-on-warnings', '.'] },
]

export function check(): Promise<boolean> {
  return runChecks([...checks, ...unitTests()], availableParallelism())
}

function unitTests(): Check[] {
  const files = globSync('{main,desktop,window-bridge,renderer,scripts,packages}/**/*.test.ts')
    .filter((file) => !file.endsWith('.browser.test.ts'))
    .sort()
  const groups = Array.from({ length: Math.ceil(files.length / TEST_FILES_TOGETHER) }, (_, index) =>
    files.slice(index * TEST_FILES_TOGETHER, (index + 1) * TEST_FILES_TOGETHER),
  )
  return groups.map((group) => ({
    name: `${group[0]} …`,
    command: [process.execPath, '--test-reporter=spec', 'scripts/run-test-files.ts', ...group],
  }))
}

if (import.meta.main) process.exit((await check()) ? 0 : 1)
