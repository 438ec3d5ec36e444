/** What the user's own browser starts, so that its extension finds the app. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeBridgeConfig } from '../main/browser/extension/bridge-config.ts'
import { setUp } from '../scripts/setup.ts'
import { TARVIO } from '../test/app/device.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 10

export async function measure(): Promise<Figure[]> {
  setUp()
  const home = mkdtempSync(join(tmpdir(), 'tarvio-bench-extension-'))
  try {
    // Written before the first program starts, as that program looks for it in this home. The pid
    // is that of this process, so it belongs to one that is running.
    writeBridgeConfig(home, { port: 1, token: 'token', pid: process.pid, updatedAt: 1 })
    const hearFrom = async (program: string, ...args: string[]) => {
      const child = spawn(program, args, {
        env: { HOME: home, PATH: process.env.PATH },
        stdio: ['pipe', 'pipe', 'ignore'],
      })
      // Listens for the exit before waiting for output. A program that ends right after writing
      // could otherwise exit unheard, and the wait below would never end.
      const ended = once(child, 'exit')
      await once(child.stdout, 'data')
      // The bare program keeps reading its input after its message, so it exits only once that
      // input is closed.
      child.stdin.end()
      await ended
    }
    const [measured, yardstickMeasured] = await timeInTurns(
      ROUNDS,
      () => hearFrom(TARVIO, '--chrome-native-host'),
      () => hearFrom(process.execPath, '-e', 'process.stdout.write("{}"); process.stdin.resume()'),
    )
    return [
      {
        figure: "telling the browser's extension where the app listens",
        measured: measured!,
        yardstick: 'a bare program that writes one message',
        yardstickMeasured: yardstickMeasured!,
      },
    ]
  } finally {
    rmSync(home, { recursive: true })
  }
}
