/** Keeps the computer awake while a model works with it. */
import type { ChildProcess } from 'node:child_process'
import { endWithGuard, spawnWithApp } from '../../programs/spawn-with-app.ts'

const COMMANDS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['/usr/bin/caffeinate', '-i', '-w', String(process.pid)],
  linux: ['systemd-inhibit', '--what=idle:sleep', '--who=Tarvio', '--why=Working on the desktop', 'sleep', 'infinity'],
}

export class SleepGuard {
  readonly #platform: NodeJS.Platform
  #child: ChildProcess | null = null

  constructor(platform: NodeJS.Platform) {
    this.#platform = platform
  }

  start(): void {
    const [program, ...args] = COMMANDS[this.#platform] ?? []
    if (!program || this.#child) return
    const child = spawnWithApp(program, args, { stdio: ['ignore', 'ignore', 'ignore'] })
    const forget = () => {
      if (this.#child === child) this.#child = null
    }
    child.once('error', forget)
    child.once('exit', forget) // some systems have no such program
    this.#child = child
  }

  stop(): void {
    if (this.#child) endWithGuard(this.#child)
    this.#child = null
  }
}
