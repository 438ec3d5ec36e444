/** Everything that must hold before a change lands: the quick checks, then what needs a real browser or desktop. */
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { check } from './check.ts'
import { canHaveOwnNetwork, inOwnNetwork } from './own-network.ts'
import { type Check, runChecks } from './run-checks.ts'
import { setUp, setUpTestDesktop } from './setup.ts'

setUp()
setUpTestDesktop()
const quickChecksPassed = await check()
console.log('Driving the whole app…')
const browserTests = globSync(['test/app/**/*.test.ts', '{desktop,main}/**/*.browser.test.ts']).sort().reverse()
const runTest = [process.execPath, '--test-timeout=300000', '--test-force-exit', '--test-reporter=spec']
const checks = browserTests.map((file): Check => ({ name: file, command: inOwnNetwork([...runTest, file]) }))
// Without a network of their own they would share the app's fixed ports.
const atOnce = canHaveOwnNetwork() ? Math.ceil(availableParallelism() / 2) : 1
const browserTestsPassed = await runChecks(checks, atOnce)
process.exit(quickChecksPassed && browserTestsPassed ? 0 : 1)
