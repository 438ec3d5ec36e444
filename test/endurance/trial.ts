/** What every endurance trial works with: chance that can be repeated, its time, and what it has to say. */
import type { Cleanup, Device } from '../app/device.ts'
import { Random } from './random.ts'

export type TrialOptions = { name: string; seed: number; minutes: number; rounds: number }

const PROGRESS_EVERY_MS = 15_000

export class CleanupList implements Cleanup {
  readonly #steps: (() => unknown)[] = []

  after(run: () => unknown): void {
    this.#steps.push(run)
  }

  /** The latest first. */
  async cleanUp(): Promise<void> {
    while (this.#steps.length > 0) await this.#steps.pop()!()
  }
}

export class Trial extends CleanupList {
  readonly random: Random
  /** Whose log is printed when the trial cannot go on. */
  device: Device | undefined
  readonly #options: TrialOptions
  readonly #startedAt = performance.now()
  readonly #findings = new Set<string>()
  #round = 0
  #toldAt = 0

  constructor(options: TrialOptions) {
    super()
    this.#options = options
    this.random = new Random(options.seed)
  }

  get round(): number {
    return this.#round
  }

  get findings(): number {
    return this.#findings.size
  }

  /** Begins the next round; false when the time is up or all rounds are done. */
  nextRound(): boolean {
    const { minutes, rounds } = this.#options
    if (this.#round >= rounds || performance.now() - this.#startedAt > minutes * 60_000) return false
    this.#round++
    return true
  }

  /** Prints a line now and then, however often it is called. */
  progress(describe: () => string): void {
    const now = performance.now()
    if (now - this.#toldAt < PROGRESS_EVERY_MS) return
    this.#toldAt = now
    this.tell(describe())
  }

  tell(line: string): void {
    const seconds = Math.round((performance.now() - this.#startedAt) / 1_000)
    console.log(`${String(seconds).padStart(5)} s  round ${this.#round}: ${line}`)
  }

  /** The trial goes on after it. The same finding is told once. */
  found(finding: string, details = ''): void {
    if (this.#findings.has(finding)) return
    this.#findings.add(finding)
    const { name, seed } = this.#options
    this.tell(`FOUND ${finding}${details && `\n${details}`}`)
    console.log(`         to repeat it: npm run endure -- ${name} --seed ${seed} --rounds ${this.#round}`)
  }
}
