/** The plans that an agent has made for its tasks, one file each, so that it and the user can look them up. */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isBoolean, isNumber, isText, isTime, orAbsent, recordOf } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { fold } from './shortened.ts'

export type PlanDraft = {
  task: string
  plan: string
  /** "fallback" when no model answered. */
  model: string
  durationMs: number
  costUsd: number
  approved: boolean
  /** Of the run that asked for it. */
  sourceRunId?: string
}
export type PlanRecord = PlanDraft & { id: string; createdAt: number }

const isPlan = recordOf<PlanRecord>({
  id: isText,
  task: isText,
  plan: isText,
  model: isText,
  durationMs: isNumber,
  costUsd: isNumber,
  approved: isBoolean,
  sourceRunId: orAbsent(isText),
  createdAt: isTime,
})

type Dependencies = { agentDir: string; now: () => number; log: (message: string) => void }

export class PlanStore {
  readonly #dependencies: Dependencies
  readonly #folder: string
  #lastCreatedAt = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#folder = join(dependencies.agentDir, 'plans')
    mkdirSync(this.#folder, { recursive: true })
  }

  save(draft: PlanDraft): PlanRecord {
    const { agentDir, now } = this.#dependencies
    const time = now()
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0')
    this.#lastCreatedAt = Math.max(time, this.#lastCreatedAt + 1)
    const record: PlanRecord = { id: `plan-${time}-${random}`, ...draft, createdAt: this.#lastCreatedAt }
    // A model may still be planning when the agent is deleted; that must not bring its folder back.
    if (existsSync(agentDir)) {
      writeFileAtomically(join(this.#folder, `${record.id}.json`), JSON.stringify(record, null, 2))
    }
    return record
  }

  /** The newest first. None when one of the files is damaged. */
  list(limit = 20): PlanRecord[] {
    try {
      const names = readdirSync(this.#folder).filter((name) => name.endsWith('.json'))
      const files = names.map((name): unknown => JSON.parse(readFileSync(join(this.#folder, name), 'utf8')))
      return files
        .filter(isPlan)
        .sort((a, b) => b.createdAt - a.createdAt)
        .slice(0, limit)
    } catch (error) {
      this.#dependencies.log(`[plans] ${this.#folder} can't be listed: ${errorMessage(error)}`)
      return []
    }
  }

  /** For the agent's prompt; empty when there are no plans. */
  formatRecentPlans(count = 3): string {
    const plans = this.list(count)
    if (plans.length === 0) return ''
    const lines = plans.map(({ createdAt, task, plan }) => {
      const steps = plan.split('\n', 4).join(' ')
      return `- ${new Date(createdAt).toISOString()} | ${cutText(fold(task), 120)} | ${cutText(steps, 220)}`
    })
    return `\n\n## Recent Plans\n${lines.join('\n')}`
  }
}
