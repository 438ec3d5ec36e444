/** When an agent last began to work by its schedule, or its schedule began: `last-run.txt` in its folder. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import type { LoadedAgent } from '../loaded-agents.ts'

export function getLastRunTime({ agentDir }: LoadedAgent): number | null {
  try {
    return Number.parseInt(readFileSync(join(agentDir, 'last-run.txt'), 'utf8').trim(), 10) || null
  } catch {
    return null // it has never run by its schedule
  }
}

type Services = { now: () => number; log: (message: string) => void }

/** It has a new schedule, or was stopped until now: the times of it that have passed are none that it has missed. */
export function forgetMissedRuns(agent: LoadedAgent, services: Services): void {
  if (getLastRunTime(agent) !== null) noteLastRun(agent, services)
}

/** The run takes place although it can't be noted. */
export function noteLastRun({ config, agentDir }: LoadedAgent, { now, log }: Services): void {
  try {
    writeFileAtomically(join(agentDir, 'last-run.txt'), String(now()))
  } catch (error) {
    log(`[cron] The time of the run was not noted for ${config.id}: ${errorMessage(error)}`)
  }
}
