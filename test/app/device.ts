import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { buildWhatChanged } from '../../scripts/builds.ts'
import { newOnboardingState } from '../../window-bridge/onboarding-defaults.ts'

buildWhatChanged() // a developer may run one test right after a change

export const TARVIO = join(import.meta.dirname, '../../bin/tarvio')
/** So slowly an app starts on a computer that runs ten others at the same time. */
export const MAX_WAIT_MS = 120_000

/** Runs what it is given at its end, as a test does. */
export type Cleanup = { after(run: () => unknown): void }

/** A computer with a home folder of its own, on which a test starts the whole app as a user does and reads its log. */
export class Device {
  readonly home = mkdtempSync(join(tmpdir(), 'tarvio-device-'))
  readonly #processes: ChildProcess[] = []

  constructor(t: Cleanup) {
    const skill = join(this.home, '.claude/skills/skill-creator') // the user's own, or each start would download one
    mkdirSync(skill, { recursive: true })
    writeFileSync(join(skill, 'SKILL.md'), 'Make skills')
    t.after(async () => {
      for (const process of this.#processes) await stop(process)
      rmSync(this.home, { recursive: true, maxRetries: 5 }) // a browser that was killed may still be writing
    })
  }

  /** Somebody has signed in and finished the wizard here before. */
  signIn() {
    const userData = join(this.home, '.config/Tarvio')
    const account = { email: 'ada@example.com', name: 'Ada', signedInAt: 1 }
    const progress = { ...newOnboardingState(), deviceSetupCompleted: true, authRequired: false, currentStep: 'done' }
    const files = {
      'active-profile-v1.json': { version: 1, savedAt: '', clerkUserId: 'user_1', profileId: 'user_1' },
      'profiles/user_1/account.json': account,
      'onboarding-state.json': progress,
    }
    mkdirSync(join(userData, 'profiles/user_1'), { recursive: true })
    for (const [path, content] of Object.entries(files)) writeFileSync(join(userData, path), JSON.stringify(content))
  }

  launch(flags: string[] = [], environment: NodeJS.ProcessEnv = {}) {
    const child = spawn(TARVIO, flags, {
      cwd: this.home,
      // With TERM, as in a terminal: from the desktop the app would look for the user's own PATH.
      env: {
        TERM: 'dumb',
        HOME: this.home,
        PATH: process.env.PATH,
        CHROME_PATH: process.env.CHROME_PATH,
        ...environment,
      },
    })
    this.#processes.push(child)
    const output = { standard: '', error: '' }
    child.stdout.on('data', (text) => {
      output.standard += text
    })
    child.stderr.on('data', (text) => {
      output.error += text
    })
    const ended = once(child, 'close').then(([exitCode]) => ({ exitCode, ...output }))
    return {
      pid: child.pid!,
      ended,
      terminate(signal?: 'SIGKILL') {
        child.kill(signal)
        return ended
      },
    }
  }

  get log(): string {
    const path = join(this.home, '.tarvio-debug.log')
    return existsSync(path) ? readFileSync(path, 'utf8') : ''
  }

  async waitForLog(text: string): Promise<void> {
    const deadline = Date.now() + MAX_WAIT_MS
    while (!this.log.includes(text)) {
      if (Date.now() > deadline) throw new Error(`"${text}" never came into the log:\n${this.log}`)
      await wait(20)
    }
  }
}

/** In order, or the app's browser would go on writing into the folder that is deleted next. */
async function stop(process: ChildProcess) {
  if (process.exitCode !== null || process.signalCode !== null) return
  const ended = once(process, 'exit')
  process.kill()
  const force = setTimeout(() => process.kill('SIGKILL'), MAX_WAIT_MS)
  await ended
  clearTimeout(force)
}
