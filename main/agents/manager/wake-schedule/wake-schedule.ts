/** Wakes a Mac each day a minute before the first agent has to work. What is missed anyway is caught up later. */
import { isBoolean, isText } from '../../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../../files/json-record-file.ts'
import { type RunTool, runAsAdministrator } from './power-settings.ts'

/** While the agents are loaded, the earliest time changes again and again, and each change may ask for a password. */
const SETTLED_AFTER_MS = 2_000
const REGISTER_TIMEOUT_MS = 5_000
const SHOWN_OF_ERROR = 80
const MINUTES_PER_DAY = 24 * 60

type Dependencies = {
  /** The valid schedules of all agents that work. */
  listSchedules: () => string[]
  /** `pmset-state.json` of the account. */
  file: Pick<JsonRecordFile, 'read' | 'update'>
  platform: NodeJS.Platform
  runTool: RunTool
  log: (message: string) => void
}

export class WakeSchedule {
  readonly #dependencies: Dependencies
  #timer: NodeJS.Timeout | undefined
  #work: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** After any change of the schedules. Nobody waits for it. */
  update(): void {
    if (this.#dependencies.platform !== 'darwin') return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      const schedules = this.#dependencies.listSchedules()
      if (schedules.length === 0) return // what is registered stays
      this.#work = this.#work.then(() => this.registerPmsetWake(findWakeTime(schedules)))
    }, SETTLED_AFTER_MS)
  }

  close(): void {
    clearTimeout(this.#timer)
  }

  async registerPmsetWake(time: string): Promise<boolean> {
    const { file, runTool, log } = this.#dependencies
    const { lastWakeTime, mode, userDeclined } = file.read()
    if (lastWakeTime === time && isText(mode) && mode !== 'disabled') return true
    const plain = await runTool('pmset', ['repeat', 'wake', 'MTWRFSU', time], REGISTER_TIMEOUT_MS)
    if (plain.ok) {
      log(`[pmset] Registered wake (no admin) at ${time}`)
      file.update({ lastWakeTime: time, mode: 'wake' })
      return true
    }
    if (isBoolean(userDeclined) && userDeclined) {
      log('[pmset] Skipping admin prompt — user previously declined.')
      return false
    }
    const asked = await runAsAdministrator(runTool, `pmset repeat wakeorpoweron MTWRFSU ${time}`)
    if (asked.ok) {
      log(`[pmset] Registered wakeorpoweron at ${time}`)
      file.update({ lastWakeTime: time, mode: 'wakeorpoweron', userDeclined: false })
      return true
    }
    log(`[pmset] Admin prompt failed or declined: ${asked.error.slice(0, SHOWN_OF_ERROR)}`)
    file.update({ mode: 'disabled', userDeclined: true })
    return false
  }
}

/** A minute before the first time of day that one of the expressions names. On which days it does is left out. */
export function findWakeTime(expressions: string[]): string {
  const times = expressions.map((expression) => {
    const [minute = '', hour = ''] = expression.trim().split(/\s+/)
    return readFirst(hour) * 60 + readFirst(minute)
  })
  const first = Math.min(...times, MINUTES_PER_DAY - 1)
  const wake = (first + MINUTES_PER_DAY - 1) % MINUTES_PER_DAY
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(wake / 60))}:${twoDigits(wake % 60)}:00`
}

function readFirst(field: string): number {
  return Number.parseInt(field.split(/[,/]/, 1)[0]!, 10) || 0
}
