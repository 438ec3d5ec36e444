/** A desktop of X11 with a window manager and the accessibility service, on which a test can start real programs. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'

export type LinuxDesktop = {
  /** For every program that is to see this desktop. */
  environment: NodeJS.ProcessEnv
  /** Is ended with the desktop. */
  run(program: string, args?: string[]): ChildProcess
  stop(): Promise<void>
}

export async function startLinuxDesktop({ size = '1280x800' } = {}): Promise<LinuxDesktop> {
  const home = mkdtempSync(join(tmpdir(), 'linux-desktop-'))
  const children: ChildProcess[] = []
  const environment: NodeJS.ProcessEnv = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, LANG: 'C.UTF-8' }
  const run = (program: string, args: string[] = []) => {
    const child = spawn(program, args, { env: environment, cwd: home, stdio: 'ignore' })
    children.push(child)
    return child
  }
  /** Answers the first line that the program writes to its file 3. */
  const runUntilReady = async (program: string, args: string[]) => {
    const child = spawn(program, args, { env: environment, cwd: home, stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
    children.push(child)
    const output = child.stdio[3] as Readable
    const failed = once(child, 'exit').then(([code]) => Promise.reject(new Error(`${program} ended with ${code}`)))
    const [line] = await Promise.race([once(output.setEncoding('utf8'), 'data'), failed])
    failed.catch(() => {}) // it ends with the desktop
    return String(line).trim()
  }
  // Left to itself it takes the first free number, and with it the socket file of a test in another network namespace.
  const number = 100 + Math.floor(Math.random() * 30_000)
  const display = await runUntilReady('Xvfb', [
    `:${number}`,
    '-displayfd',
    '3',
    '-screen',
    '0',
    `${size}x24`,
    '-nolisten',
    'tcp',
  ])
  environment.DISPLAY = `:${display}`
  const bus = ['--session', '--nofork', '--nopidfile', '--print-address=3']
  environment.DBUS_SESSION_BUS_ADDRESS = await runUntilReady('dbus-daemon', bus)
  // A window that opens while it starts would never be shown.
  const isManaged = join(home, '.openbox-is-there')
  run('openbox', ['--startup', `touch ${isManaged}`])
  while (!existsSync(isManaged)) await wait(10)
  return {
    environment,
    run,
    async stop() {
      for (const child of children.toReversed()) {
        if (child.exitCode !== null || child.signalCode !== null) continue
        child.kill()
        await once(child, 'exit')
      }
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
