/** Runs one of the long trials in `test/endurance`, which prove that the whole app holds: `npm run endure` lists them. */
import { spawnSync } from 'node:child_process'
import { inOwnNetwork } from './own-network.ts'
import { setUp } from './setup.ts'

setUp()
const [command, ...args] = inOwnNetwork([process.execPath, 'test/endurance/run.ts', ...process.argv.slice(2)])
process.exit(spawnSync(command!, args, { stdio: 'inherit' }).status ?? 1)
