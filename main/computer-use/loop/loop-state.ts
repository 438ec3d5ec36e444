/** What a run remembers to its end, over all its subtasks. */
import { createHash } from 'node:crypto'
import type { InteractionTraceEntry } from '../../../window-bridge/automation-traces.ts'
import type { CuaStepRecord } from './cua-session.ts'

const ENTRIES_KEPT = 30
const SAME_SCREENS = 3

export class RunState {
  readonly steps: CuaStepRecord[] = []
  readonly trace: InteractionTraceEntry[] = []
  /** A line for each step. */
  readonly history: string[] = []
  /** With what came of each, for the subtasks that follow. */
  readonly doneSubtasks: string[] = []
  /** Also for whoever reads the result. */
  readonly failedSubtasks: string[] = []
  /** Of the model's turns, from 1. */
  stepNumber = 0
  consecutiveFailures = 0
  /** How often in a row nothing has moved. */
  stuckCount = 0
  hasBrowserIntent = false
  lastScreenshot: string | undefined
  #screens: string[] = []

  addToTrace(entry: InteractionTraceEntry): void {
    this.trace.push(entry)
    if (this.trace.length > ENTRIES_KEPT) this.trace.shift()
  }

  /** `look` is all that can be seen of the screen. Answers whether it is the same for some steps. */
  isStuck(look: string): boolean {
    this.#screens = [...this.#screens, createHash('md5').update(look).digest('hex')].slice(-SAME_SCREENS)
    const hasMoved = this.#screens.length < SAME_SCREENS || new Set(this.#screens).size > 1
    this.stuckCount = hasMoved ? 0 : this.stuckCount + 1
    return !hasMoved
  }
}
