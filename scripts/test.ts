/** Everything that must hold before a change lands: the quick checks, then the whole app driven in a real browser. */
import { spawnSync } from 'node:child_process'
import { check } from './check.ts'
import { inOwnNetwork } from './own-network.ts'
import { setUp } from './setup.ts'

setUp()
const quickChecksPassed = await check()
console.log('Driving the whole app…')
const oneAtATime = '--test-concurrency=1' // they share the app's fixed ports
const appTests = [process.execPath, '--test', oneAtATime, '--test-reporter=spec', 'test/app/**/*.test.ts']
const [command, ...args] = inOwnNetwork(appTests)
const wholeApp = spawnSync(command!, args, { stdio: 'inherit' })
process.exit(quickChecksPassed && wholeApp.status === 0 ? 0 : 1)
